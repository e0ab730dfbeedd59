#include "fs/ntfs/vntfs.h"

#include "fs/core/events.h"
#include "fs/core/fs_time.h"
#include "fs/core/reading/allocation_read.h"
#include "fs/core/reading/reader_tools.h"

#include <algorithm>
#include <array>

namespace tessaro {
namespace {

std::optional<sNtfsGeometry> ReadBootSector(cBaseIO &volume, uint64_t sector)
{
    std::array<uint8_t, kBlockSize> bytes = {};
    volume.ReadBytes(bytes.data(), sector * kBlockSize, kBlockSize);
    return ReadNtfsBootSector(bytes);
}

// From the copy of the boot sector, else from the MFT itself.
std::optional<sNtfsGeometry> FindLostGeometry(cBaseIO &volume, uint64_t partitionSectors)
{
    for (const uint64_t sectorSize : {512, 4096}) {
        const uint64_t blocks = sectorSize / kBlockSize;
        if (partitionSectors <= blocks)
            continue;
        if (const auto geometry = ReadBootSector(volume, partitionSectors - blocks))
            return geometry;
    }
    std::vector<uint8_t> records(size_t{2} * cNtfsMftRecord::kLargest);
    for (const uint64_t offset : kUsualNtfsMftOffsets) {
        const size_t came = ReadBytesTolerant(volume, offset, records);
        if (const auto geometry =
                InferNtfsGeometry(cByteView(records).Sub(0, came), offset, partitionSectors))
            return geometry;
    }
    return std::nullopt;
}

} // namespace

cVNTFS::cVNTFS(const cVNTFS &other)
    : cVFS(other), cVFSwithMSDedup(other), geometry_(other.geometry_), usedBackup_(other.usedBackup_),
      mft_(other.mft_), recordsOfRoot_(other.recordsOfRoot_)
{
    if (mft_)
        mft_->SetSource(Metadata());
}

// --- Mounting

bool cVNTFS::Probe(cBaseIO &volume, const sPartRecord & /*record*/)
{
    return ReadBootSector(volume, 0).has_value();
}

bool cVNTFS::ProbeBackup(cBaseIO &volume, const sPartRecord &record)
{
    return FindLostGeometry(volume, record.GetBlockCount()).has_value();
}

bool cVNTFS::MountVolume()
{
    std::optional<sNtfsGeometry> geometry = ReadBootSector(*Metadata(), 0);
    if (!geometry) {
        geometry = FindLostGeometry(*Metadata(), GetPartitionSectors());
        usedBackup_ = true;
    }
    if (!geometry)
        return false;
    if (!OpenMft(*geometry)) {
        DispatchGlobalEvent(sMetadataLost(*this, static_cast<int64_t>(geometry->mftOffset)));
        return false;
    }
    ReadLabel();
    // Names in a lost root take long to find.
    hasChunkStore_ = mft_->GetRecord(GetRootId()) && HasDedupChunkStore(*this);
    return true;
}

// $LogFile begins with two restart pages, of which the newer one counts:
//
//   0  "RSTR"     16  u32 size of the page     24  u16 place of the restart area
//
//   restart area     0  u64 sequence number     12  u16 first client, or FFFF     14  u16 flags
//
// An empty log is full of FF.
bool cVNTFS::HasChangesInLog()
{
    constexpr uint64_t kLogRecord = 2;
    constexpr uint16_t kNoClient = 0xFFFF;
    constexpr uint16_t kIsClean = 2;
    const cNtfsMftRecord *record = mft_->GetRecord(kLogRecord);
    const auto log = record ? OpenObjectStream(kLogRecord, *record, false) : nullptr;
    uint64_t newest = 0;
    bool hasChanges = false;
    std::array<uint8_t, kBlockSize> page;
    for (uint64_t at = 0, copy = 0; copy < 2 && log && log->ReadAt(at, page) == page.size(); ++copy) {
        const cByteView bytes = page;
        const cByteView area = bytes.Sub(bytes.U16(24));
        if (bytes.StartsWith("RSTR") && area.U64(0) >= newest) {
            newest = area.U64(0);
            hasChanges = area.U16(12) != kNoClient && (area.U16(14) & kIsClean) == 0;
        }
        at = bytes.StartsWith("RSTR") ? bytes.U32(16) : 4096;
    }
    return hasChanges;
}

bool cVNTFS::MountFromHint(sPartRecord &record, const sHint &hint)
{
    const std::optional<sNtfsGeometry> geometry = MakeNtfsGeometry(
        hint.clusterSize, hint.recordSize, hint.mftSector * kBlockSize, record.GetBlockCount());
    return geometry && OpenVolume(record) && OpenMft(*geometry) && !mft_->IsAssumed();
}

bool cVNTFS::OpenMft(const sNtfsGeometry &geometry)
{
    geometry_ = geometry;
    mft_.emplace(Metadata(), geometry.clusterSize, geometry.recordSize);
    if (!mft_->Open(geometry.mftOffset, GetPartitionSectors() * kBlockSize, geometry.mirrorOffset))
        return false;
    usedBackup_ |= mft_->IsAssumed() || mft_->UsedMirror();
    return true;
}

void cVNTFS::ReadLabel()
{
    constexpr uint64_t kVolumeRecord = 3;
    const cNtfsMftRecord *record = mft_->GetRecord(kVolumeRecord);
    const auto label = record ? record->Find(eNtfsAttribute::VolumeName) : std::nullopt;
    if (label)
        LabelPartition(GetRecord(), label->GetValue().WideText());
}

// --- The volume

std::vector<uint8_t> cVNTFS::GetIdentity() const
{
    return MakeIdentity({geometry_.sectorCount, geometry_.serialNumber});
}

uint32_t cVNTFS::GetCreationTime()
{
    // That of $MFT, record 0.
    const cNtfsMftRecord *record = mft_->GetRecord(0);
    return record ? TimeFromWindows(record->GetStandardInformation().U64(0)) : kNoTime;
}

std::optional<sFreeSpaceHolder> cVNTFS::CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                            const sFreeSpaceOptions &options)
{
    constexpr uint64_t kBitmapRecord = 6;
    constexpr size_t kPiece = size_t{1} << 20;
    sFreeSpaceHolder holder;
    holder.sectorsPerUnit = GetBlockSize() / kBlockSize;
    // A damaged count is not worth memory for clusters that the partition has no room for.
    if (GetBlockCount() > GetPartitionSectors() || !holder.used.Create(GetBlockCount(), false))
        return std::nullopt;
    const cNtfsMftRecord *record = mft_->GetRecord(kBitmapRecord);
    const auto bitmap = record ? OpenObjectStream(kBitmapRecord, *record, false) : nullptr;
    if (!bitmap)
        return std::nullopt;

    const cReadAt readAt = std::bind_front(&cObjectHandle::ReadAt, bitmap.get());
    const std::span<uint8_t> bytes = holder.used.Bytes();
    for (size_t done = 0; done < bytes.size(); done += kPiece) {
        if (progress &&
            !progress->ReportPercent(100.0 * static_cast<double>(done) / static_cast<double>(bytes.size())))
            return std::nullopt;
        if (!ReadAllocation(readAt, done, bytes.subspan(done, std::min(kPiece, bytes.size() - done)),
                            options))
            return std::nullopt;
    }
    return holder;
}

} // namespace tessaro
