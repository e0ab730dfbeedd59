#include "scan/workers/ntfs/volumes/record_matcher.h"

#include "base/text/utf8.h"
#include "fs/ntfs/run_list.h"
#include "scan/workers/common/disk_clues.h"

#include <algorithm>
#include <bitset>
#include <map>
#include <optional>
#include <ranges>

namespace tessaro::ntfs_scan {
namespace {

// Whether the file's data ends where its record says, in a volume of this shape. Nothing when the file cannot
// tell, as one that is resident or compressed.
std::optional<bool> EndsInPlace(const sPartRecord &source, const sFoundPart &data, sShape shape)
{
    std::vector<sNtfsRun> runs;
    if (data.isResident || data.unit != 0 || !CanTellItsEnd(data.size) ||
        !DecodeNtfsRunList(data.value, data.firstVcn, runs))
        return std::nullopt;
    const uint64_t vcn = data.size / shape.clusterSize;
    const auto run =
        std::ranges::find_if(runs, [vcn](const sNtfsRun &one) { return vcn - one.vcn < one.length; });
    if (run == runs.end() || run->cluster == kSparse)
        return std::nullopt;
    const uint64_t cluster = static_cast<uint64_t>(run->cluster) + (vcn - run->vcn);
    const uint64_t end = cluster * shape.clusterSize + data.size % shape.clusterSize;
    return EndsInSector(source, data.size, shape.start + end / kBlockSize);
}

} // namespace

cRecordMatcher::cRecordMatcher(const cFoundStructures &found, const sPartRecord &source,
                               const cFileByTypeInfoProvider *fileTypes)
    : found_(found), records_(found.records), source_(source), fileTypes_(fileTypes)
{
    for (const sFoundIndex &index : found_.indexes) {
        if (index.isFirst)
            firstIndexes_.emplace_back(index.folder, index.sector);
    }
    std::ranges::sort(firstIndexes_);
}

cRecordMatcher::sStarts cRecordMatcher::CountStarts(uint32_t first, uint32_t end, sShape shape) const
{
    constexpr uint32_t kEnough = 1000;
    sStarts starts;
    for (uint32_t i = first; i < end && starts.files.asked + starts.folders.asked < kEnough; ++i) {
        const sFoundRecord &record = records_[i];
        const uint64_t cluster = records_.FirstClusterOf(record);
        if (cluster == 0)
            continue;
        const uint64_t sector = shape.SectorOf(cluster);
        if (record.Is(sFoundRecord::kIsFolder)) {
            const auto index = std::ranges::lower_bound(found_.indexes, sector, {}, &sFoundIndex::sector);
            ++starts.folders.asked;
            if (index != found_.indexes.end() && index->sector == sector && index->isFirst &&
                RecordNumberOf(index->folder) == record.number)
                ++starts.folders.found;
        } else if (fileTypes_) {
            ++starts.files.asked;
            starts.files.found += fileTypes_->HasHeaderAt(sector) ? 1 : 0;
        }
    }
    return starts;
}

sTally cRecordMatcher::CountNamedHeaders(uint32_t first, uint32_t end, sShape shape) const
{
    sTally headers;
    for (uint32_t i = first; fileTypes_ && i < end; ++i) {
        const sFoundRecord &record = records_[i];
        const uint64_t cluster = record.Is(sFoundRecord::kIsFolder) ? 0 : records_.FirstClusterOf(record);
        const uint64_t sector = shape.SectorOf(cluster);
        if (cluster == 0 || !fileTypes_->HasHeaderAt(sector))
            continue;
        ++headers.asked;
        const std::optional<sFoundPart> name = records_.FindPart(record, sFoundPart::Name);
        if (name && fileTypes_->IsTypeAt(sector, fileTypes_->TypeIdByFileName(Utf8ToWideText(name->name))))
            ++headers.found;
    }
    return headers;
}

// Files of one size end alike, and one would pass for the other: only the first of them is asked.
sTally cRecordMatcher::CountEnds(uint32_t first, uint32_t end, sShape shape) const
{
    constexpr uint32_t kEnough = 30;
    sTally ends;
    std::bitset<kBlockSize> asked;
    for (uint32_t i = first; i < end && ends.asked < kEnough && !ends.Refutes(); ++i) {
        const std::optional<sFoundPart> data = records_.FindPart(records_[i], sFoundPart::Data);
        if (!data || asked[data->size % kBlockSize])
            continue;
        if (const std::optional<bool> isInPlace = EndsInPlace(source_, *data, shape)) {
            asked.set(data->size % kBlockSize);
            ++ends.asked;
            ends.found += *isInPlace ? 1 : 0;
        }
    }
    return ends;
}

// Each pair of a folder record and its index block votes for the starts and cluster sizes that put the index
// where it was found.
cRecordMatcher::sVote cRecordMatcher::VoteByIndexes(const sRecordGroup &group) const
{
    constexpr size_t kMostFolders = 1000;
    constexpr size_t kMostIndexes = 64; // of one folder
    constexpr int kClusterSizes = 13;   // from one sector on
    const auto firstSector = static_cast<int64_t>(records_[group.first].sector);
    std::map<sShape, uint32_t> counts;
    size_t folders = 0;
    for (uint32_t i = group.first; i < group.end && folders < kMostFolders; ++i) {
        const sFoundRecord &record = records_[i];
        const uint64_t cluster = record.Is(sFoundRecord::kIsFolder) ? records_.FirstClusterOf(record) : 0;
        if (cluster == 0)
            continue;
        ++folders;
        const auto indexes = std::ranges::equal_range(firstIndexes_, record.Reference(), {},
                                                      &std::pair<uint64_t, uint64_t>::first);
        for (const auto &[folder, sector] : indexes | std::views::take(kMostIndexes)) {
            for (int shift = 0; shift < kClusterSizes; ++shift) {
                const sShape shape{sector - (cluster << shift), kBlockSize << shift};
                if ((group.clusterSize == 0 || group.clusterSize == shape.clusterSize) &&
                    static_cast<int64_t>(shape.start) <= firstSector && group.CanBeginAt(shape.start))
                    ++counts[shape];
            }
        }
    }

    sVote vote;
    for (const auto &[shape, count] : counts) {
        if (count > vote.folders)
            vote = {.shapes = {}, .folders = count};
        if (count == vote.folders)
            vote.shapes.push_back(shape);
    }
    return vote;
}

} // namespace tessaro::ntfs_scan
