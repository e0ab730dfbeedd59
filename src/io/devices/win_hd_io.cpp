#include "io/devices/win_hd_io.h"

#include "base/interval.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "platform/in_time.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>
#include <vector>

namespace tessaro {
namespace {

using platform::cDrive;

constexpr uint32_t kMostPlainBlocks = 2048; // of one request; more is no faster
constexpr uint32_t kMostCommandBlocks = 128;
constexpr std::chrono::seconds kPatience{5}; // with a drive that is asked who it is

bool IsAligned(const uint8_t *buffer) { return reinterpret_cast<uintptr_t>(buffer) % alignof(sPage) == 0; }

uint64_t OffsetOf(int64_t block) { return static_cast<uint64_t>(block) * kBlockSize; }

// An open drive is asked once, however many objects read it: a dying one might answer otherwise the next
// time. What it does not tell in time is taken from the system.
sDriveIdentity IdentityOf(const std::shared_ptr<cDrive> &drive)
{
    static std::mutex mutex;
    static std::map<std::weak_ptr<cDrive>, sDriveIdentity, std::owner_less<>> known;

    std::unique_lock lock(mutex);
    std::erase_if(known, [](const auto &entry) { return entry.first.expired(); });
    if (const auto found = known.find(drive); found != known.end())
        return found->second;
    lock.unlock();
    const std::optional<sDriveIdentity> told =
        platform::AskInTime(kPatience, [drive] { return QueryDriveIdentity(*drive); });
    const sDriveIdentity identity = told ? *told : GetSystemIdentity(drive->Info());
    lock.lock();
    return known.emplace(drive, identity).first->second;
}

int ErrorOf(const platform::sScsiAnswer &answer)
{
    if (answer.error)
        return sReadFailed::kLost;
    const sSenseSummary sense = SummarizeSense(answer);
    const int error = sense.code << 8 | sense.qualifier;
    return error != 0 ? error : (answer.status << 8 | sense.key) << 16; // it gives no closer reason
}

int ErrorOf(const sATAResult &result) { return result.status << 8 | result.error; }

// It was put to sleep and waits for an order to start.
bool IsSpunDown(const platform::sScsiAnswer &answer)
{
    const sSenseSummary sense = SummarizeSense(answer);
    return sense.key == 2 && sense.code == 0x04 && sense.qualifier == 0x02;
}

// Of the ATA registers.
constexpr uint8_t kLbaMode = 0x40;
constexpr uint8_t kReady = 0x40, kError = 0x01;

} // namespace

cXInterface *cWinHDIO::QueryInterface(eInterface wanted)
{
    return wanted == eInterface::PhysicalDev ? static_cast<cIOPhysicalDev *>(this) : nullptr;
}

bool cWinHDIO::IsSameSource(const cBaseIO &other) const
{
    const auto *disk = dynamic_cast<const cWinHDIO *>(&other);
    return disk && disk->GetIOKind() == GetIOKind() && disk->Resource().Equals(Resource());
}

bool cWinHDIO::Open(const cBaseIoResource &number, bool readOnly)
{
    Close();
    const auto *numbered = ResourceAs<cNumberedDeviceResource>(number);
    if (!numbered)
        return false;
    number_ = *numbered;
    std::error_code error;
    return OpenDrive(platform::MachineDrives().Open(number_.number, error), readOnly);
}

bool cWinHDIO::OpenDrive(std::shared_ptr<cDrive> drive, bool readOnly)
{
    if (!drive)
        return false;
    const platform::sDriveInfo &info = drive->Info();
    if (info.sectorSize < kBlockSize || info.sectorSize % kBlockSize != 0) {
        DispatchGlobalEvent(sOddSectorSize(*this, info.sectorSize));
        return false;
    }

    identity_ = IdentityOf(drive);
    identity_.logicalSectorSize = std::max(identity_.logicalSectorSize, info.sectorSize);
    if (identity_.model.empty())
        identity_.model = u"[n/a]";
    drive_ = std::move(drive);
    StartReader();
    SetPath(HostToWideText(info.path));
    SetName(Describe());
    SeekBlock(0);
    if (readOnly || SetReadOnly(false))
        return true;
    Close();
    return false;
}

void cWinHDIO::Close()
{
    drive_.reset();
    writer_.reset();
    transport_.reset();
    identity_ = {};
    mode_ = eAccessMode::Plain;
    isReadOnly_ = true;
    isNotResponding_ = false;
}

bool cWinHDIO::SetReadOnly(bool readOnly)
{
    if (readOnly == isReadOnly_)
        return true;
    if (!drive_)
        return false;
    if (!readOnly && !writer_) {
        platform::eVolumes volumes;
        writer_ = drive_->OpenForWriting(CanLockVolumes(), volumes);
        if (!writer_)
            return false;
    }
    if (readOnly && !CanLockVolumes()) // nobody would ever unlock them
        writer_.reset();
    isReadOnly_ = readOnly;
    return true;
}

int64_t cWinHDIO::GetBlockCount() const
{
    if (!drive_)
        return 0;
    const auto size = static_cast<int64_t>(drive_->Info().size / kBlockSize);
    return IsPassThrough() ? std::max(size, identity_.blockCount) : size;
}

int64_t cWinHDIO::GetReportedBlockCount() const
{
    return identity_.blockCount != 0 ? identity_.blockCount : GetBlockCount();
}

sGeometry cWinHDIO::GetGeometry() const
{
    return {.bytesPerBlock = identity_.logicalSectorSize, .bytesPerSector = identity_.logicalSectorSize};
}

_guardchar<char16_t> cWinHDIO::GetSourceId() const
{
    return identity_.serialNumber.empty() ? u"[n/a]" : identity_.serialNumber;
}

_guardchar<char16_t> cWinHDIO::Describe() const
{
    if (!drive_)
        return {};
    return FormatWideText(u"Drive%d: %s", number_.number, DescribeDrive(identity_, drive_->Info()));
}

bool cWinHDIO::IsRemovable() const
{
    return (drive_ && drive_->Info().isRemovable) || GetBusClass() == eBusClass::Usb;
}

eBusClass cWinHDIO::GetBusClass() const
{
    switch (identity_.busKind) {
    case eBusKind::Scsi:
        return eBusClass::Scsi;
    case eBusKind::AtaBehindScsi:
        return eBusClass::AtaBehindScsi;
    case eBusKind::Usb:
    case eBusKind::UsbRemovable:
        return eBusClass::Usb;
    case eBusKind::Nvme:
        return eBusClass::Nvme;
    default:
        return eBusClass::Unknown;
    }
}

std::unique_ptr<cATATransport> cWinHDIO::CreateATATransport() const
{
    return drive_ ? CreateAtaTransport(*drive_, identity_.busKind, identity_.bridgeKind) : nullptr;
}

std::unique_ptr<cDriveHealth> cWinHDIO::GetHealth() const
{
    return drive_ ? HealthOf(*drive_, identity_) : nullptr;
}

bool cWinHDIO::SupportsAccessMode(eAccessMode mode) const
{
    if (mode != eAccessMode::Ata)
        return true;
    // These commands count in blocks of 512 bytes.
    return identity_.logicalSectorSize == kBlockSize &&
           (identity_.busKind == eBusKind::AtaBehindScsi ||
            (identity_.busKind == eBusKind::Usb && identity_.bridgeKind != eBridgeKind::Stabilizer));
}

bool cWinHDIO::SetAccessMode(eAccessMode mode)
{
    if (mode == mode_)
        return true;
    if (!drive_ || !SupportsAccessMode(mode))
        return false;
    std::unique_ptr<cATATransport> transport;
    if (mode == eAccessMode::Scsi && Inquiry(*drive_).empty()) // it takes no commands
        return false;
    if (mode == eAccessMode::Ata) {
        std::array<uint8_t, 512> identity;
        transport = CreateATATransport();
        if (!transport || !transport->SupportsBlockTransfer(*drive_) ||
            !IdentifyThroughTransport(*transport, *drive_, identity))
            return false;
    }
    transport_ = std::move(transport);
    mode_ = mode;
    StartReader();
    return true;
}

std::optional<eAccessMode> cWinHDIO::GetForcedAccessMode() const
{
    if (identity_.busKind == eBusKind::Usb && identity_.bridgeKind == eBridgeKind::Stabilizer)
        return eAccessMode::Plain;
    return {};
}

bool cWinHDIO::SetCommandTimeout(uint32_t seconds)
{
    if (seconds != 0)
        timeout_ = seconds;
    return seconds != 0;
}

bool cWinHDIO::SpinDown(uint32_t timeout)
{
    if (mode_ == eAccessMode::Scsi)
        return StartStopUnit(*drive_, false, timeout);
    if (mode_ != eAccessMode::Ata)
        return false;
    constexpr uint8_t kIdle = 0xE1, kStandby = 0xE0;
    return std::ranges::all_of(std::array{kIdle, kStandby}, [&](uint8_t command) {
        sATAResult result;
        return transport_->Execute(*drive_, {.command = command, .wantsResult = true, .timeout = timeout},
                                   result);
    });
}

platform::eVolumes cWinHDIO::LockVolumes(bool lock)
{
    platform::eVolumes volumes = platform::eVolumes::InUse;
    if (!drive_ || !CanLockVolumes() || (!lock && !writer_))
        return volumes;
    isReadOnly_ = true;
    writer_.reset();
    if (!lock)
        return platform::eVolumes::Unmounted;
    writer_ = drive_->OpenForWriting(true, volumes);
    return volumes;
}

void cWinHDIO::StartReader()
{
    const uint32_t physical =
        std::max(identity_.physicalSectorSize, drive_->Info().physicalSectorSize) / kBlockSize;
    reader_ = cCarefulReader(SectorBlocks(), IsPassThrough() ? kMostCommandBlocks : kMostPlainBlocks,
                             std::clamp(physical, SectorBlocks(), kMostCommandBlocks));
}

// A drive that was unplugged is looked for once a second, so that people can plug it in again and go on.
bool cWinHDIO::IsThere()
{
    if (!drive_ || !drive_->IsGone())
        return drive_ != nullptr;
    return IsTimeAgain(lastLook_, std::chrono::seconds(1)) && drive_->ComeBack();
}

uint32_t cWinHDIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap * /*readMap*/)
{
    if (!IsThere() || cDiskWait::HasGivenUp(drive_.get()))
        return 0;
    return reader_.Read(*this, drive_.get(), first, buffer, count, GetRequest());
}

uint32_t cWinHDIO::ReadAhead(int64_t first, uint8_t *buffer, uint32_t count)
{
    if (!IsThere() || cDiskWait::HasGivenUp(drive_.get()))
        return 0;
    return reader_.ReadOnce(first, buffer, count, GetRequest());
}

cCarefulReader::cRequest cWinHDIO::GetRequest()
{
    return [this](int64_t at, uint8_t *target, uint32_t blocks, bool withCare) {
        return Ask(at, target, blocks, withCare);
    };
}

cWinHDIO::sAnswer cWinHDIO::Ask(int64_t first, uint8_t *buffer, uint32_t count, bool withCare)
{
    // Much of an image file may be in the memory already. For a bad sector the cache asks a disk twice, and
    // then it is still to be found in its page: too long for who is in a hurry.
    const bool usesCache = drive_->Info().isImage || (count < kMostPlainBlocks && !cDiskWait::IsInHurry());
    if (mode_ == eAccessMode::Plain && !withCare && usesCache) {
        const sAnswer answer = ReadPlain(first, buffer, count, cDrive::eCache::Use);
        // The cache loses a whole page with a bad sector, so a single one is asked for again by itself.
        if (answer.error == 0 || answer.isGone || count > SectorBlocks())
            return answer;
    }

    const auto before = static_cast<uint32_t>(first % SectorBlocks());
    const uint32_t whole = (before + count + SectorBlocks() - 1) / SectorBlocks() * SectorBlocks();
    if (whole == count && IsAligned(buffer))
        return ReadSectors(first, buffer, count);

    thread_local std::vector<sPage> pages; // as many as were ever needed at once: 1 MiB at the most
    pages.resize(std::max(pages.size(), size_t{whole} * kBlockSize / sizeof(sPage) + 1));
    auto *sectors = reinterpret_cast<uint8_t *>(pages.data());
    sAnswer answer = ReadSectors(first - before, sectors, whole);
    answer.blocks = std::min(count, answer.blocks - std::min(answer.blocks, before));
    std::memcpy(buffer, sectors + OffsetOf(before), OffsetOf(answer.blocks));
    return answer;
}

cWinHDIO::sAnswer cWinHDIO::ReadPlain(int64_t first, uint8_t *buffer, uint32_t count,
                                      cDrive::eCache cache) const
{
    const platform::sTransfer read =
        cDiskWait::Read(drive_.get(), {buffer, OffsetOf(count)},
                        [drive = drive_, offset = OffsetOf(first), cache](std::span<uint8_t> bytes) {
                            return drive->ReadAt(bytes, offset, cache);
                        });
    return {.blocks = static_cast<uint32_t>(read.bytes / kBlockSize),
            .error = read.error.value(),
            .isGone = IsGone()};
}

cWinHDIO::sAnswer cWinHDIO::ReadSectors(int64_t first, uint8_t *buffer, uint32_t count)
{
    switch (mode_) {
    case eAccessMode::Scsi:
        return ReadByScsi(first, buffer, count);
    case eAccessMode::Ata:
        return ReadByAta(first, buffer, count);
    default:
        return ReadPlain(first, buffer, count, cDrive::eCache::Bypass);
    }
}

cWinHDIO::sAnswer cWinHDIO::ReadByScsi(int64_t first, uint8_t *buffer, uint32_t count)
{
    const sScsiRange range = RangeOf(first, count);
    const auto read = [&] {
        return tessaro::ReadSectors(*drive_, range, {buffer, OffsetOf(count)}, timeout_);
    };
    platform::sScsiAnswer answer = read();
    for (int starts = 0; starts < 2 && IsSpunDown(answer); ++starts) {
        constexpr uint32_t kTimeToSpinUp = 30;
        StartStopUnit(*drive_, true, kTimeToSpinUp);
        answer = read();
    }

    if (isNotResponding_ && !answer.error)
        DispatchGlobalEvent(sReadFailed(*this, first, eIOProtocol::Scsi, sReadFailed::kFoundAgain));
    isNotResponding_ = static_cast<bool>(answer.error);
    if (Succeeded(answer))
        return {.blocks =
                    static_cast<uint32_t>(answer.transferred / identity_.logicalSectorSize) * SectorBlocks(),
                .protocol = eIOProtocol::Scsi};

    // The buffer may hold anything now. Only what lies before the sector that the drive names is good.
    const uint64_t failed = FailedSector(answer).value_or(range.first);
    const bool isInside = failed >= range.first && failed - range.first < range.count;
    const uint64_t good = std::min(isInside ? failed - range.first : 0,
                                   uint64_t{answer.transferred / identity_.logicalSectorSize});
    return {.blocks = static_cast<uint32_t>(good) * SectorBlocks(),
            .error = ErrorOf(answer),
            .protocol = eIOProtocol::Scsi,
            .isGone = drive_->IsGone()};
}

cWinHDIO::sAnswer cWinHDIO::ReadByAta(int64_t first, uint8_t *buffer, uint32_t count) const
{
    constexpr uint8_t kReadSectorsExt = 0x24;
    const sATACommand command = {.command = kReadSectorsExt,
                                 .count = static_cast<uint16_t>(count),
                                 .lba = static_cast<uint64_t>(first),
                                 .device = kLbaMode,
                                 .isLong = true,
                                 .fromDrive = {buffer, OffsetOf(count)},
                                 .timeout = timeout_};
    sATAResult result;
    bool isDone = transport_->Execute(*drive_, command, result);
    // Some drives need to be asked again, and say that there is no error.
    for (int attempt = 1; attempt < 10 && !isDone && (result.status & (kReady | kError)) == kReady; ++attempt)
        isDone = transport_->Execute(*drive_, command, result);
    if (isDone)
        return {.blocks = count, .protocol = eIOProtocol::Ata};

    // Here, too, only what lies before the named sector is good, as long as it is one of these.
    const uint64_t good = result.lba - static_cast<uint64_t>(first);
    return {.blocks = good < count ? static_cast<uint32_t>(good) : 0,
            .error = ErrorOf(result),
            .protocol = eIOProtocol::Ata,
            .isGone = drive_->IsGone()};
}

uint32_t cWinHDIO::WriteRange(int64_t first, const uint8_t *data, uint32_t count)
{
    uint32_t done = 0;
    while (done < count) {
        const int64_t at = first + done;
        const uint32_t left = count - done;
        const auto before = static_cast<uint32_t>(at % SectorBlocks());
        uint32_t blocks = std::min(left, kMostCommandBlocks) / SectorBlocks() * SectorBlocks();
        sAnswer answer;
        if (before == 0 && blocks != 0) {
            answer = WriteSectors(at, data + OffsetOf(done), blocks);
        } else {
            // A part of a sector is written with the rest of it.
            std::vector<uint8_t> sector(identity_.logicalSectorSize);
            blocks = std::min(left, SectorBlocks() - before);
            if (ReadBlocksAt(at - before, sector.data(), SectorBlocks()) != SectorBlocks())
                break;
            std::memcpy(sector.data() + OffsetOf(before), data + OffsetOf(done), OffsetOf(blocks));
            answer = WriteSectors(at - before, sector.data(), SectorBlocks());
            answer.blocks = answer.blocks == SectorBlocks() ? blocks : 0;
        }
        done += answer.blocks;
        if (answer.blocks != blocks) {
            DispatchGlobalEvent(sWriteFailed(*this, first + done, answer.protocol, answer.error));
            break;
        }
    }
    return done;
}

cWinHDIO::sAnswer cWinHDIO::WriteSectors(int64_t first, const uint8_t *data, uint32_t count)
{
    const std::span<const uint8_t> sectors(data, OffsetOf(count));
    if (mode_ == eAccessMode::Scsi) {
        const platform::sScsiAnswer answer =
            tessaro::WriteSectors(*writer_, RangeOf(first, count), sectors, timeout_);
        return {
            .blocks = Succeeded(answer) ? count : 0, .error = ErrorOf(answer), .protocol = eIOProtocol::Scsi};
    }
    if (mode_ == eAccessMode::Ata) {
        constexpr uint8_t kWriteSectorsExt = 0x34;
        sATAResult result;
        const bool isDone = transport_->Execute(*writer_,
                                                {.command = kWriteSectorsExt,
                                                 .count = static_cast<uint16_t>(count),
                                                 .lba = static_cast<uint64_t>(first),
                                                 .device = kLbaMode,
                                                 .isLong = true,
                                                 .toDrive = sectors,
                                                 .timeout = timeout_},
                                                result);
        return {.blocks = isDone ? count : 0, .error = ErrorOf(result), .protocol = eIOProtocol::Ata};
    }
    const platform::sTransfer written = writer_->WriteAt(sectors, OffsetOf(first));
    return {.blocks = static_cast<uint32_t>(written.bytes / kBlockSize), .error = written.error.value()};
}

sScsiRange cWinHDIO::RangeOf(int64_t first, uint32_t count) const
{
    return {static_cast<uint64_t>(first) / SectorBlocks(), count / SectorBlocks(),
            GetBlockCount() > UINT32_MAX};
}

bool cNamedWinHDIO::Open(const cBaseIoResource &name, bool readOnly)
{
    Close();
    const auto *named = ResourceAs<cNamedFileResource>(name);
    if (!named)
        return false;
    name_ = *named;
    std::error_code error;
    return OpenDrive(platform::OpenDrive(WideToHostText(name_.name), error), readOnly);
}

_guardchar<char16_t> cNamedWinHDIO::Describe() const
{
    if (!drive_)
        return {};
    constexpr std::u16string_view kDevices = u"/dev/";
    std::u16string_view name = name_.name;
    if (name.starts_with(kDevices))
        name.remove_prefix(kDevices.size());
    return FormatWideText(u"%s: %s", name, DescribeDrive(GetIdentity(), drive_->Info()));
}

bool cWinVolIO::Open(const cBaseIoResource &letter, bool readOnly)
{
    Close();
    const auto *numbered = ResourceAs<cNumberedDeviceResource>(letter);
    if (!numbered)
        return false;
    number_ = *numbered;
    const std::map<char, platform::sVolume> volumes = platform::MachineDrives().Volumes();
    const auto volume =
        std::ranges::find(volumes, number_.number, [](const auto &entry) { return entry.first; });
    if (volume == volumes.end())
        return false;
    mountPath_ = HostToWideText(volume->second.mountPath);
    std::error_code error;
    return OpenDrive(platform::OpenDrive(volume->second.device, error), readOnly);
}

_guardchar<char16_t> cWinVolIO::Describe() const
{
    return drive_ ? FormatWideText(u"Local Disk (%c:) %s", GetLetter(), mountPath_) : _guardchar<char16_t>();
}

} // namespace tessaro
