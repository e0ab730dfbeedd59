#include "scan/workers/fat/family/evidence.h"

#include "base/rounding.h"
#include "base/text/utf8.h"

#include <algorithm>
#include <array>
#include <bit>
#include <bitset>

namespace tessaro::fat_scan {
namespace {

using cSector = std::array<uint8_t, kBlockSize>;

bool ReadSector(cBaseIO &disk, uint64_t sector, cSector &bytes)
{
    return sector < static_cast<uint64_t>(disk.GetBlockCount()) &&
           disk.ReadBlocksAt(static_cast<int64_t>(sector), bytes.data(), 1) == 1;
}

} // namespace

std::optional<sFolderHead> cEvidence::FindHead(const sVolumeGeometry &geometry, uint32_t cluster) const
{
    const sDirSectorRec *record =
        geometry.HasCluster(cluster) ? sectors_.Find(geometry.SectorOf(cluster)) : nullptr;
    const std::optional<sFolderHead> head = record ? format_.GetHead(record->GetBytes()) : std::nullopt;
    return head && head->self == cluster ? head : std::nullopt;
}

bool cEvidence::HasFolderAt(const sVolumeGeometry &geometry, uint32_t cluster) const
{
    if (format_.HasHeads())
        return FindHead(geometry, cluster).has_value();
    return geometry.HasCluster(cluster) && sectors_.Find(geometry.SectorOf(cluster));
}

bool cEvidence::HasEntriesIn(uint64_t first, uint64_t count) const
{
    const auto isDated = [](const sDirEntry &entry) { return entry.modified != kNoTime; };
    for (auto at = sectors_.FindCeil(first); at != sectors_.GetAll().end() && at->sector - first < count;
         ++at) {
        if (format_.GetHead(at->GetBytes()) ||
            std::ranges::any_of(format_.Read(at->GetBytes(), cFolderFormat::eStart::Entries, {}).entries,
                                isDated))
            return true;
    }
    return false;
}

int cEvidence::CountFoundFolders(const sVolumeGeometry &geometry, std::span<const sDirEntry> entries) const
{
    return static_cast<int>(std::ranges::count_if(entries, [&](const sDirEntry &entry) {
        return entry.isFolder && HasFolderAt(geometry, entry.cluster);
    }));
}

bool cEvidence::HasHeaderAt(const sVolumeGeometry &geometry, uint32_t cluster) const
{
    return fileTypes_ && fileTypes_->HasHeaderAt(geometry.SectorOf(cluster));
}

bool cEvidence::HasItsTypeAt(const sVolumeGeometry &geometry, uint32_t cluster, const cVRFSName &name) const
{
    const uint32_t type = fileTypes_ ? fileTypes_->GetTypeAt(geometry.SectorOf(cluster)) : 0;
    return type != 0 && type == fileTypes_->TypeIdByFileName(Utf8ToWideText(name.Bytes()));
}

bool cEvidence::WouldShowItsType(const cVRFSName &name) const
{
    return fileTypes_ && fileTypes_->TypeIdByFileName(Utf8ToWideText(name.Bytes())) != 0;
}

eEnding cEvidence::CheckEnding(uint64_t end) const
{
    constexpr size_t kLeastFilling = 8;
    constexpr size_t kMostOwnZeros = 3; // as at the end of a ZIP archive
    const size_t tail = end % kBlockSize;
    cSector bytes;
    if (tail == 0 || tail > kBlockSize - kLeastFilling || !ReadSector(disk_, end / kBlockSize, bytes))
        return eEnding::Unknown;
    const size_t lastByte = cByteView(bytes).Text().find_last_not_of('\0');
    if (lastByte == std::string_view::npos || lastByte + 1 + kMostOwnZeros < tail)
        return eEnding::Unknown;
    return lastByte < tail ? eEnding::Fits : eEnding::Differs;
}

bool cEvidence::EndsAtItsSize(const sVolumeGeometry &geometry, uint32_t cluster, uint64_t size) const
{
    return CheckEnding(geometry.SectorOf(cluster) * kBlockSize + size) == eEnding::Fits;
}

sFileSigns cEvidence::LookForFiles(const sVolumeGeometry &geometry, std::span<const sDirEntry> entries) const
{
    constexpr int kMostFiles = 8;
    sFileSigns signs;
    for (const sDirEntry &file : entries) {
        if (!file.HasData())
            continue;
        signs.seen += geometry.HasCluster(file.cluster) && (HasItsTypeAt(geometry, file.cluster, file.name) ||
                                                            EndsAtItsSize(geometry, file.cluster, file.size));
        if (++signs.asked == kMostFiles)
            break;
    }
    return signs;
}

bool cEvidence::BeginUnlike(const sVolumeGeometry &geometry, uint32_t cluster, uint32_t other) const
{
    const auto countValues = [&](uint32_t at) {
        std::bitset<256> values;
        if (cSector bytes; ReadSector(disk_, geometry.SectorOf(at), bytes))
            std::ranges::for_each(bytes, [&values](uint8_t byte) { values.set(byte); });
        return values.count();
    };
    const auto [fewer, more] = std::minmax({countValues(cluster), countValues(other)});
    return more > 3 * fewer;
}

bool cEvidence::IsBlank(const sVolumeGeometry &geometry, uint32_t cluster) const
{
    cSector bytes;
    return !ReadSector(disk_, geometry.SectorOf(cluster), bytes) ||
           ((bytes[0] == 0 || bytes[0] == 0xFF) && std::ranges::count(bytes, bytes[0]) == std::ssize(bytes));
}

int WeighClusterSize(uint32_t clusterSize, std::span<const sDirEntry> entries)
{
    int weight = 0;
    const sDirEntry *before = nullptr;
    for (const sDirEntry &entry : entries) {
        if (!entry.HasData())
            continue;
        if (before && entry.cluster > before->cluster) {
            const uint64_t clusters = entry.cluster - before->cluster;
            const auto fits = [&](uint64_t size) { return DivideUp(before->size, size) == clusters; };
            // Only the smallest size that is large enough can fit, if any does.
            const uint64_t enough = std::min<uint64_t>(DivideUp(before->size, clusters), UINT32_MAX);
            // A small gap fits some size by chance.
            const bool tellsOtherSize = clusters == 1 || clusters > 3;
            if (fits(clusterSize))
                ++weight;
            else if (tellsOtherSize && fits(std::bit_ceil(std::max<uint64_t>(enough, kBlockSize))))
                --weight;
        }
        before = &entry;
    }
    return weight;
}

bool CanHold(const sVolumeRec &volume, uint64_t sector, std::span<const sDirEntry> entries)
{
    constexpr uint64_t kNearClusters = 1024;
    const sVolumeGeometry &geometry = volume.geometry;
    const uint32_t cluster = geometry.ClusterAt(sector);
    if (cluster == 0)
        return false;
    uint64_t reach = 0;
    size_t outside = 0;
    for (const sDirEntry &entry : entries) {
        reach = std::max(reach, entry.cluster + geometry.CountClusters(entry.size));
        outside += entry.cluster != 0 && !geometry.HasCluster(entry.cluster);
    }
    return 2 * outside <= entries.size() &&
           (!volume.IsOpenEnded() || reach == 0 || cluster <= reach + kNearClusters);
}

} // namespace tessaro::fat_scan
