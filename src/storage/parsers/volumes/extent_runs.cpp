#include "storage/parsers/volumes/extent_runs.h"

#include <algorithm>

namespace tessaro {
namespace {

using cRuns = std::map<uint32_t, sExtentRun>;

// The copies of a mirrored volume may break into runs at different extents. Cut at the start of every other,
// they come to the same runs on all disks.
void CutOverlaps(cRuns &runs)
{
    sExtentRun *before = nullptr;
    for (auto &[first, run] : runs) {
        if (before && before->GetEnd() > first) {
            sExtentRun rest = *before;
            before->length = first - before->start.number;
            rest.start.number = first;
            rest.firstOnDisk += before->length;
            rest.length -= before->length;
            if (rest.isOnThisDisk || (!run.isOnThisDisk && rest.length > run.length))
                run = rest;
        }
        before = &run;
    }
}

bool HasGaps(const cRuns &runs)
{
    return std::ranges::adjacent_find(runs, [](const auto &run, const auto &next) {
               return run.second.GetEnd() != next.first;
           }) != runs.end();
}

// A striped volume changes the disk with every extent. So does one that was only spread over its disks, which
// could be joined but looks the same.
bool MayBeStriped(const cRuns &runs)
{
    return std::ranges::all_of(runs, [](const auto &run) { return run.second.length == 1; }) &&
           std::ranges::adjacent_find(runs, {}, [](const auto &run) { return run.second.disk; }) ==
               runs.end();
}

} // namespace

std::vector<sExtentRun> FindExtentRuns(cByteView map, uint32_t entrySize,
                                       const std::function<std::optional<sLogicalExtent>(cByteView)> &decode)
{
    std::vector<sExtentRun> runs;
    for (uint32_t index = 0; index < map.Size() / entrySize; ++index) {
        const auto extent = decode(map.Sub(uint64_t{index} * entrySize, entrySize));
        if (!extent)
            continue;
        sExtentRun *last = runs.empty() ? nullptr : &runs.back();
        if (last && last->firstOnDisk + last->length == index && last->start.volume == extent->volume &&
            last->start.number + last->length == extent->number)
            ++last->length;
        else
            runs.push_back({*extent, index, 1});
    }
    return runs;
}

bool sVolumeGroupRuns::Add(const sExtentRun &run)
{
    return volumes[run.start.volume].emplace(run.start.number, run).second;
}

bool sVolumeGroupRuns::AddItems(cPartTreeItem &parent, const sExtentGrid &grid, cPartTreeBuilder &builder)
{
    for (auto &[number, runs] : volumes) {
        CutOverlaps(runs);
        cPartSoftRAIDInfo piece;
        piece.metadata = metadata;
        piece.arrayId = groupId;
        for (size_t i = 0; i < volumeNumberSize; ++i)
            piece.arrayId += static_cast<char>(number >> 8 * i);
        piece.level = HasGaps(runs) || MayBeStriped(runs) ? eSoftRaidLevel::None : eSoftRaidLevel::Span;
        piece.memberCount = static_cast<uint32_t>(runs.size());
        if (const auto name = names.find(number); name != names.end())
            piece.arrayName = name->second;

        for (const auto &[first, run] : runs) {
            cPartTreeItem *item = run.isOnThisDisk
                                      ? AddBoundedChild(builder, parent, grid.PlaceOf(run.firstOnDisk),
                                                        grid.BlocksOf(run.length))
                                      : nullptr;
            if (item && runs.size() > 1)
                item->record.SetExtension(piece.CloneExtension());
            else if (item && !piece.arrayName.empty())
                item->record.SetExtension(std::make_unique<cPartNameData>(piece.arrayName));
            ++piece.memberIndex;
        }
    }
    return !volumes.empty();
}

std::optional<sGroupDescriptor> FindGroupDescriptor(const sPartStart &start, uint64_t firstCopy,
                                                    uint64_t secondCopy, std::string_view groupId)
{
    for (const uint64_t block : {firstCopy, secondCopy}) {
        std::vector<uint8_t> bytes = start.ReadBlocks(block);
        if (cByteView(bytes).Sub(8).StartsWith(groupId))
            return sGroupDescriptor{block, std::move(bytes)};
    }
    return std::nullopt;
}

} // namespace tessaro
