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

bool cEvidence::MayHoldFolder(const sVolumeGeometry &geometry, const sEntryFacts &folder) const
{
    const std::optional<sFolderHead> head = FindHead(geometry, folder.cluster);
    return !head || !folder.IsDeleted() || folder.parent == kUnknownParent ||
           folder.parent == (head->parent == 0 ? geometry.GetRootId() : head->parent);
}

bool cEvidence::HasEntriesIn(uint64_t first, uint64_t count) const
{
    const auto isDated = [](const sDirEntry &entry) { return entry.modified != kNoTime; };
    // What begins before the scanned range has wrapped around.
    for (auto at = sectors_.FindCeil(first + count < first ? 0 : first);
         at != sectors_.GetAll().end() && at->sector - first < count; ++at) {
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
    return fileTypes_ && fileTypes_->BeginsAsNamed(geometry.SectorOf(cluster), Utf8ToWideText(name.Bytes()));
}

bool cEvidence::WouldShowItsType(const cVRFSName &name) const
{
    return fileTypes_ && fileTypes_->TypeIdByFileName(Utf8ToWideText(name.Bytes())) != 0;
}

bool cEvidence::ReadAhead(std::vector<uint64_t> sectors, cProgressNotifyTarget &progress)
{
    constexpr uint64_t kMostAtOnce = 256; // a disk reads these in less time than it takes to seek
    std::erase_if(sectors, [end = static_cast<uint64_t>(disk_.GetBlockCount())](uint64_t sector) {
        return sector >= end;
    });
    std::ranges::sort(sectors);
    sectors.erase(std::ranges::unique(sectors).begin(), sectors.end());
    const auto known = std::ssize(readAhead_);
    std::vector<uint8_t> bytes(kMostAtOnce * kBlockSize);
    for (size_t i = 0; i < sectors.size();) {
        const uint64_t first = sectors[i];
        const auto end = std::ranges::lower_bound(sectors, first + kMostAtOnce);
        const auto count = static_cast<uint32_t>(*std::prev(end) - first + 1);
        const uint32_t got = disk_.ReadBlocksAt(static_cast<int64_t>(first), bytes.data(), count);
        // Near a bad sector they show nothing: it would take long to ask for each.
        for (; i < sectors.size() && sectors[i] < first + count; ++i) {
            const uint64_t at = sectors[i] - first;
            readAhead_.push_back(at < got
                                     ? GetSigns(sectors[i], cByteView(bytes).Sub(at * kBlockSize, kBlockSize))
                                     : sSectorSigns{sectors[i]});
        }
        if (!progress.ReportPercent(100.0 * static_cast<double>(i) / static_cast<double>(sectors.size())))
            return false;
    }
    std::ranges::inplace_merge(readAhead_, readAhead_.begin() + known, {}, &sSectorSigns::sector);
    return true;
}

cEvidence::sSectorSigns cEvidence::GetSigns(uint64_t sector, cByteView bytes)
{
    const std::string_view text = bytes.Text();
    const bool isBlank =
        (text[0] == '\0' || text[0] == '\xFF') && text.find_first_not_of(text[0]) == std::string_view::npos;
    sSectorSigns signs{sector, static_cast<uint16_t>(text.find_last_not_of('\0') + 1), isBlank};
    std::ranges::copy(bytes.Sub(0, kTellingBytes), signs.start.begin());
    return signs;
}

// Those of a sector that cannot be read are the signs of an empty one.
cEvidence::sSectorSigns cEvidence::ReadSigns(uint64_t sector) const
{
    const auto known = std::ranges::lower_bound(readAhead_, sector, {}, &sSectorSigns::sector);
    if (known != readAhead_.end() && known->sector == sector)
        return *known;
    cSector bytes;
    return ReadSector(disk_, sector, bytes) ? GetSigns(sector, bytes) : sSectorSigns{sector};
}

eEnding cEvidence::CheckEnding(uint64_t end) const
{
    constexpr size_t kLeastFilling = 8;
    constexpr size_t kMostOwnZeros = 3; // as at the end of a ZIP archive
    const size_t tail = end % kBlockSize;
    if (tail == 0)
        return eEnding::Unknown;
    const size_t filled = ReadSigns(end / kBlockSize).filledBytes;
    if (filled > tail)
        return eEnding::Differs;
    // A few zeros may stand there by chance.
    const bool isTelling =
        tail + kLeastFilling <= kBlockSize && filled != 0 && filled + kMostOwnZeros >= tail;
    return isTelling ? eEnding::Fits : eEnding::Unknown;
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

bool cEvidence::BeginsOtherwise(const sVolumeGeometry &geometry, uint32_t cluster,
                                const cVRFSName &name) const
{
    if (HasItsTypeAt(geometry, cluster, name))
        return false;
    const sSectorSigns signs = ReadSigns(geometry.SectorOf(cluster));
    return !signs.isBlank && !MayBeginWith(Utf8ToWideText(name.Bytes()), signs.start);
}

bool cEvidence::IsBlank(const sVolumeGeometry &geometry, uint32_t cluster) const
{
    return ReadSigns(geometry.SectorOf(cluster)).isBlank;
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
