// The answer of an ATA drive has 256 words, in which texts stand with the bytes of each word swapped:
//
//    10  10 words  serial number           60   2 words  sectors, 28-bit addressing
//    23   4 words  revision                86   bit 10: 48-bit addressing
//    27  20 words  model                  100   4 words  sectors, 48-bit addressing
//    49   bit 9: has sectors at all       106   bits 12, 13: the sector sizes below are valid
//   117   2 words  words in a sector            bits 0-3: sectors in a physical one, as a power of two
//   217   rotation rate

#include "io/devices/drive_identity.h"

#include "base/byte_view.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "io/devices/scsi.h"

#include <algorithm>
#include <array>

namespace tessaro {
namespace {

using platform::eBus;

// The suffix of a description: by the bridge for USB, else by the bus.
constexpr std::pair<eBusKind, std::u16string_view> kBusSuffixes[] = {
    {eBusKind::Scsi, u" (SCSI)"},
    {eBusKind::AtaBehindScsi, u" (SAT)"},
    {eBusKind::Usb, u" (USB)"},
    {eBusKind::Nvme, u" (NVMe)"},
};
constexpr std::pair<eBridgeKind, std::u16string_view> kBridgeSuffixes[] = {
    {eBridgeKind::Sat16, u" (USB/SAT)"},
    {eBridgeKind::Sat12, u" (USB/SAT12)"},
    {eBridgeKind::JMicron, u" (USB/JM)"},
    {eBridgeKind::JMicronLong, u" (USB/JMp)"},
    {eBridgeKind::JMicronThird, u" (USB/JMx)"},
    {eBridgeKind::SunPlus, u" (USB/SP)"},
    {eBridgeKind::Cy, u" (USB/CY)"},
    {eBridgeKind::Pl, u" (USB/PL)"},
    {eBridgeKind::Stabilizer, u" (DeepSpar)"},
};

// Names of the connections over which no drive is asked.
constexpr std::pair<eBus, std::u16string_view> kBusNames[] = {
    {eBus::FireWire, u"FireWire"},
    {eBus::Sd, u"SD"},
    {eBus::Mmc, u"MMC"},
    {eBus::Virtual, u"Virtual"},
};

template <class Key, size_t Size>
std::u16string_view FindText(const std::pair<Key, std::u16string_view> (&table)[Size], Key key)
{
    const auto *row = std::ranges::find(table, key, [](const auto &entry) { return entry.first; });
    return row == std::end(table) ? std::u16string_view() : row->second;
}

_guardchar<char16_t> JoinWords(std::initializer_list<std::u16string_view> words)
{
    _guardchar<char16_t> text;
    for (const std::u16string_view word : words)
        if (!word.empty())
            text.append(text.empty() ? u"" : u" ").append(word);
    return text;
}

// A text of fixed length, up to a zero and without the blanks around it.
_guardchar<char16_t> FieldText(cByteView field)
{
    return Utf8ToWideText(TrimEnd(TrimStart(UpToZero(field.Text()))));
}

_guardchar<char16_t> AtaFieldText(cByteView identity, size_t firstWord, size_t words)
{
    std::string text(identity.Sub(2 * firstWord, 2 * words).Text());
    for (size_t i = 0; i + 1 < text.size(); i += 2)
        std::swap(text[i], text[i + 1]);
    return FieldText(text);
}

int RotationRate(uint16_t reported)
{
    if (reported == 1)
        return 0;
    return reported < 1024 || reported == 0xFFFF ? sDriveIdentity::kRotationUnknown : reported;
}

// Sizes that make sense; others are as good as none.
bool IsSectorSize(uint64_t size) { return size >= 512 && size <= 65536 && size % 512 == 0; }

bool ReadAtaIdentity(const platform::cDrive &drive, const cATATransport &transport, sDriveIdentity &identity)
{
    std::array<uint8_t, 512> answer = {};
    if (!IdentifyThroughTransport(transport, drive, answer))
        return false;
    const cByteView words(answer);
    const auto word = [&](size_t index) { return words.U16(2 * index); };

    uint64_t sectorSize = 512;
    if ((word(106) & 0x1000) != 0 && IsSectorSize(uint64_t{words.U32(2 * 117)} * 2))
        sectorSize = uint64_t{words.U32(2 * 117)} * 2;
    identity.logicalSectorSize = identity.physicalSectorSize = static_cast<uint32_t>(sectorSize);
    if ((word(106) & 0x2000) != 0 && IsSectorSize(sectorSize << (word(106) & 15)))
        identity.physicalSectorSize <<= word(106) & 15;

    uint64_t sectors = 0;
    if ((word(49) & 0x200) != 0)
        sectors = (word(86) & 0x400) != 0 ? words.U64(2 * 100) : words.U32(2 * 60);
    if (sectors != 0 && sectors < (uint64_t{1} << 48))
        identity.blockCount = static_cast<int64_t>(sectors * (sectorSize / 512));

    identity.rotationRate = word(217) == 0 ? sDriveIdentity::kRotationNotReported : RotationRate(word(217));
    identity.serialNumber = AtaFieldText(words, 10, 10);
    identity.revision = AtaFieldText(words, 23, 4);
    identity.model = AtaFieldText(words, 27, 20);
    return true;
}

bool ReadScsiIdentity(const platform::cDrive &drive, sDriveIdentity &identity)
{
    const std::optional<sScsiCapacity> capacity = ReadCapacity(drive);
    const std::vector<uint8_t> inquiry = Inquiry(drive);
    if (!capacity || inquiry.empty())
        return false;
    if (IsSectorSize(capacity->sectorSize) && capacity->sectors < (uint64_t{1} << 48)) {
        identity.logicalSectorSize = capacity->sectorSize;
        identity.blockCount = static_cast<int64_t>(capacity->sectors * (capacity->sectorSize / 512));
    }

    const cByteView answer(inquiry);
    identity.model = JoinWords({FieldText(answer.Sub(8, 8)), FieldText(answer.Sub(16, 16))});
    identity.revision = FieldText(answer.Sub(32, 4));
    if (const std::vector<uint8_t> page = InquiryPage(drive, 0x80); !page.empty())
        identity.serialNumber = FieldText(cByteView(page).Sub(4, page[3]));
    if (const std::vector<uint8_t> page = InquiryPage(drive, 0xB1); !page.empty())
        identity.rotationRate = RotationRate(cByteView(page).U16Be(4));
    return true;
}

// The controller has the names, the namespace is the drive.
void ReadNvmeIdentity(const platform::cDrive &drive, sDriveIdentity &identity)
{
    identity.rotationRate = 0;
    if (const std::vector<uint8_t> page = drive.ReadNvmePage(platform::eNvmePage::Controller);
        !page.empty()) {
        const cByteView controller(page);
        identity.serialNumber = FieldText(controller.Sub(4, 20));
        identity.model = FieldText(controller.Sub(24, 40));
        identity.revision = FieldText(controller.Sub(64, 8));
    }
    if (const std::vector<uint8_t> page = drive.ReadNvmePage(platform::eNvmePage::Namespace); !page.empty()) {
        const cByteView own(page);
        const uint8_t sizeBits = own.U8(128 + 4 * (own.U8(26) & 15) + 2);
        if (sizeBits >= 9 && sizeBits <= 16 && own.U64(0) < (uint64_t{1} << 48)) {
            identity.logicalSectorSize = 1U << sizeBits;
            identity.blockCount = static_cast<int64_t>(own.U64(0) << (sizeBits - 9));
        }
    }
}

} // namespace

eBusKind DetectBusKind(const platform::sDriveInfo &info)
{
    switch (info.bus) {
    case eBus::Scsi:
    case eBus::Fibre:
    case eBus::Iscsi:
    case eBus::Sas:
    case eBus::Sata:
        return info.vendor == "ATA" ? eBusKind::AtaBehindScsi : eBusKind::Scsi;
    case eBus::Usb:
        return info.isRemovable ? eBusKind::UsbRemovable : eBusKind::Usb;
    case eBus::Nvme:
        return eBusKind::Nvme;
    default:
        return eBusKind::Unknown;
    }
}

sDriveIdentity GetSystemIdentity(const platform::sDriveInfo &info)
{
    return {.logicalSectorSize = info.sectorSize,
            .physicalSectorSize = info.physicalSectorSize,
            .blockCount = static_cast<int64_t>(info.size / 512),
            .model = JoinWords({Utf8ToWideText(info.vendor), Utf8ToWideText(info.model)}),
            .serialNumber = Utf8ToWideText(info.serial),
            .revision = Utf8ToWideText(info.revision),
            .busKind = DetectBusKind(info)};
}

sDriveIdentity QueryDriveIdentity(const platform::cDrive &drive)
{
    const platform::sDriveInfo &info = drive.Info();
    sDriveIdentity identity = GetSystemIdentity(info);
    if (identity.busKind == eBusKind::Usb || identity.busKind == eBusKind::UsbRemovable) {
        if (info.usbVendor != 0)
            identity.bridgeKind = LookupBridgeKind(info.usbVendor, info.usbProduct);
        // A stick is no ATA drive, unless it is a drive in a case that is known.
        const bool isKnown =
            identity.bridgeKind != eBridgeKind::None && identity.bridgeKind != eBridgeKind::Sat16;
        if (identity.busKind == eBusKind::UsbRemovable && !isKnown)
            return identity;
        identity.busKind = eBusKind::Usb;
    }
    if (identity.busKind == eBusKind::Nvme) {
        ReadNvmeIdentity(drive, identity);
        return identity;
    }
    if (identity.busKind == eBusKind::Unknown)
        return identity;

    const std::unique_ptr<cATATransport> transport =
        CreateAtaTransport(drive, identity.busKind, identity.bridgeKind);
    const bool isAta = transport && ReadAtaIdentity(drive, *transport, identity);
    if (!isAta && (!transport || transport->IsScsiTranslation()))
        ReadScsiIdentity(drive, identity);
    return identity;
}

_guardchar<char16_t> DescribeDrive(const sDriveIdentity &identity, const platform::sDriveInfo &info)
{
    const bool isUsb = identity.busKind == eBusKind::Usb || identity.busKind == eBusKind::UsbRemovable;
    const std::u16string_view model = identity.model;
    std::u16string_view suffix = FindText(kBusSuffixes, identity.busKind);
    if (identity.busKind == eBusKind::Usb && !FindText(kBridgeSuffixes, identity.bridgeKind).empty())
        suffix = FindText(kBridgeSuffixes, identity.bridgeKind);
    return JoinWords({info.isRemovable || isUsb ? u"Removable" : u"Fixed", FindText(kBusNames, info.bus),
                      model.empty() ? u"[n/a]" : model}) +
           _guardchar<char16_t>(suffix);
}

} // namespace tessaro
