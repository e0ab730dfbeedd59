// The requests of the driver. All but the probe go to its control device, which is opened for each operation.
//
//   settings   256 bytes in and out: see cStabilizerSettings
//   state      the device in, 1024 bytes out:   536  i32  1 when the disk runs
//   about      the device in, 256 bytes out:      6  the serial number   128  i32  the model
//   command    4096 bytes in and out:  0  u32  signature   4  u16  3   44  u8  command   64  i32  the device
//   link       two or three words in, 4 bytes out
//   probe      256 bytes in and out, to the disk:  0  u32  signature   4  i32  1 in the answer

#include "io/devices/deep_spar_usb_io.h"

#include "base/byte_view.h"
#include "base/job.h"
#include "base/text/format.h"
#include "base/text/utf8.h"

#include <cstring>

namespace tessaro {
namespace {

constexpr std::string_view kControlDevice = R"(\\.\DDDF)";

enum eRequest : uint32_t {
    kSettings = 0x220C84,
    kState = 0x220C88,
    kAbout = 0x220C9C,
    kCommand = 0x220CAC,
    kLink = 0x220CB4,
    kProbe = 0x220DB4,
};

// The maker does not publish these two. They have to be those that the installed driver expects.
constexpr uint32_t kCommandSignature = 0x444D4344;
constexpr uint32_t kProbeSignature = 0x42525044;

constexpr uint32_t kOurDevice = 0xFFFFFFFE; // -2
constexpr uint8_t kStart = 6, kStop = 9;
constexpr int64_t kMostBlocksWithoutDrive = 102400;

constexpr int32_t kLinkOption = 11;
constexpr int32_t kUsualLinkMode = 1;

std::span<const uint8_t> BytesOf(const std::initializer_list<uint32_t> &words)
{
    return {reinterpret_cast<const uint8_t *>(words.begin()), 4 * words.size()};
}

void SendLinkMode(cControlChannel &control, int32_t mode)
{
    uint8_t answer[4];
    if (mode == 1 || mode == 2)
        control.Control(kLink, BytesOf({0xFFFE000A, mode == 1 ? 1u : 3u}), answer);
    if (mode >= 0 && mode <= 2)
        control.Control(kLink, BytesOf({0xFFFE0009, mode == 0 ? 1u : 0u, 0}), answer);
}

// Zeros when the driver does not tell.
std::array<uint8_t, 256> AskAbout(cControlChannel &control)
{
    std::array<uint8_t, 256> about{};
    return control.Control(kAbout, BytesOf({kOurDevice}), about) ? about : decltype(about){};
}

bool SendCommand(uint8_t code)
{
    std::array<uint8_t, 4096> command{};
    std::memcpy(&command[0], &kCommandSignature, 4);
    command[4] = 3;
    command[44] = code;
    std::memcpy(&command[64], &kOurDevice, 4);
    const auto control = OpenControlChannel(kControlDevice);
    return control && control->Control(kCommand, command, command);
}

} // namespace

bool cDeepSparUSBIO::ProbeAdapter(std::string_view path)
{
    std::array<uint8_t, 256> probe{};
    std::memcpy(probe.data(), &kProbeSignature, 4);
    const auto disk = OpenControlChannel(path);
    return disk && disk->Control(kProbe, probe, probe) == probe.size() &&
           cByteView(probe).U32(0) == kProbeSignature && cByteView(probe).U32(4) == 1;
}

cXInterface *cDeepSparUSBIO::QueryInterface(eInterface wanted)
{
    return wanted == eInterface::StorageAdapter ? static_cast<cStorageIOAdapter *>(this)
                                                : cWinHDIO::QueryInterface(wanted);
}

bool cDeepSparUSBIO::Open(const cBaseIoResource &number, bool readOnly)
{
    if (!Refresh() || !cWinHDIO::Open(number, readOnly))
        return false;
    if (!HasDrive())
        TakeIdentityOfAdapter();
    return true;
}

void cDeepSparUSBIO::TakeIdentityOfAdapter()
{
    if (const auto control = OpenControlChannel(kControlDevice)) {
        const auto about = AskAbout(*control);
        if (const std::string_view serial = UpToZero(cByteView(about).Sub(6).Text()); !serial.empty())
            identity_.serialNumber = Utf8ToWideText(serial);
    }
    identity_.blockCount = 0;
    identity_.rotationRate = 0;
    identity_.busKind = eBusKind::Usb;
    identity_.bridgeKind = eBridgeKind::Stabilizer;
}

bool cDeepSparUSBIO::HasDrive() const { return cWinHDIO::GetBlockCount() > kMostBlocksWithoutDrive; }

_guardchar<char16_t> cDeepSparUSBIO::Describe() const
{
    if (!drive_ || HasDrive())
        return cWinHDIO::Describe();
    return FormatWideText(u"Drive%d: %s device", GetDeviceNumber(), GetAdapterName());
}

std::u16string_view cDeepSparUSBIO::GetAdapterName() const
{
    if (!config_)
        return {};
    const int32_t model = config_->model;
    return model == 1 || model == 2 ? u"Guardonix" : u"USB Stabilizer";
}

bool cDeepSparUSBIO::RestartDevice(std::chrono::milliseconds pause)
{
    if (IsDeviceActive()) {
        if (!StopDevice())
            return false;
        cSignal().WaitFor(pause);
    }
    return StartDevice();
}

bool cDeepSparUSBIO::StartDevice() { return SendCommand(kStart); }
bool cDeepSparUSBIO::StopDevice() { return SendCommand(kStop); }

bool cDeepSparUSBIO::IsDeviceActive()
{
    std::array<uint8_t, 1024> state{};
    if (const auto control = OpenControlChannel(kControlDevice))
        control->Control(kState, BytesOf({kOurDevice}), state);
    return cByteView(state).U32(536) == 1;
}

bool cDeepSparUSBIO::Refresh()
{
    if (!config_)
        config_ = std::make_shared<sConfig>();
    settings_ = {};
    const auto control = OpenControlChannel(kControlDevice);
    if (!control || !control->Control(kSettings, settings_.bytes, settings_.bytes))
        return false;
    if (int32_t mode = sConfig::kNotSent; config_->linkMode.compare_exchange_strong(mode, kUsualLinkMode))
        SendLinkMode(*control, kUsualLinkMode);
    config_->model = static_cast<int32_t>(cByteView(AskAbout(*control)).U32(128));
    return true;
}

std::optional<uint64_t> cDeepSparUSBIO::ReadOption(int32_t option) const
{
    return option == kLinkOption ? static_cast<uint64_t>(config_->linkMode) : settings_.Get(option);
}

std::optional<uint64_t> cDeepSparUSBIO::GetOption(int32_t option)
{
    return Refresh() ? ReadOption(option) : std::nullopt;
}

bool cDeepSparUSBIO::GetOptions(cOptions &options)
{
    options.clear();
    if (!Refresh())
        return false;
    for (const int32_t option : {0, 1, 2, 3, 4, 5, 6, 8, 9, 10, 11, 12})
        if (const auto value = ReadOption(option))
            options[option] = *value;
    return true;
}

bool cDeepSparUSBIO::SetOptions(const cOptions &options)
{
    if (options.empty() || !Refresh())
        return false;
    int32_t linkMode = config_->linkMode;
    for (const auto &[option, value] : options) {
        if (option == kLinkOption && value <= INT32_MAX)
            linkMode = static_cast<int32_t>(value);
        else if (!settings_.Set(option, value))
            return false;
    }
    const auto control = OpenControlChannel(kControlDevice);
    if (!control || !control->Control(kSettings, settings_.bytes, settings_.bytes))
        return false;
    config_->linkMode = linkMode;
    SendLinkMode(*control, linkMode);
    return true;
}

} // namespace tessaro
