#include "fs/core/reading/extent_map.h"

#include <algorithm>

namespace tessaro {
namespace {

bool IsPossible(uint64_t fileOffset, int64_t volumeOffset, uint64_t length)
{
    constexpr uint64_t kLongest = cExtentMap::kLongest;
    const uint64_t start = volumeOffset == kSparse ? 0 : static_cast<uint64_t>(volumeOffset);
    return length <= kLongest && fileOffset <= kLongest - length && start <= kLongest - length;
}

bool Continues(const sExtent &before, const sExtent &after)
{
    if (before.End() != after.fileOffset || before.IsSparse() != after.IsSparse())
        return false;
    return after.IsSparse() ||
           before.volumeOffset + static_cast<int64_t>(before.length) == after.volumeOffset;
}

} // namespace

bool cExtentMap::AppendRunAt(uint64_t fileOffset, int64_t volumeOffset, uint64_t length)
{
    const uint64_t end = GetEnd();
    if (fileOffset < end || !IsPossible(fileOffset, volumeOffset, length))
        return false;
    return length == 0 ||
           (InsertRun(end, kSparse, fileOffset - end) && InsertRun(fileOffset, volumeOffset, length));
}

bool cExtentMap::InsertRun(uint64_t fileOffset, int64_t volumeOffset, uint64_t length)
{
    if (!IsPossible(fileOffset, volumeOffset, length))
        return false;
    if (length == 0)
        return true;

    const sExtent run{fileOffset, volumeOffset, length};
    const auto next =
        std::upper_bound(extents_.begin(), extents_.end(), fileOffset,
                         [](uint64_t offset, const sExtent &extent) { return offset < extent.fileOffset; });
    if (next != extents_.end() && next->fileOffset < run.End())
        return false;
    if (next == extents_.begin()) {
        extents_.insert(next, run);
        return true;
    }
    sExtent &before = *std::prev(next);
    if (before.End() > fileOffset)
        return false;
    if (Continues(before, run))
        before.length += length;
    else
        extents_.insert(next, run);
    return true;
}

void cExtentMap::LoseHoles(uint64_t missing)
{
    const auto canBeLost = [&](const sExtent &run) { return run.IsSparse() && run.length <= missing; };
    const bool isAnyShort = std::ranges::any_of(extents_, canBeLost);
    std::erase_if(extents_, [&](const sExtent &run) { return isAnyShort ? canBeLost(run) : run.IsSparse(); });
    gaps_ = eGaps::Lost;
}

void cExtentMap::TruncateAt(uint64_t fileOffset)
{
    while (!extents_.empty() && extents_.back().fileOffset >= fileOffset)
        extents_.pop_back();
    if (GetEnd() > fileOffset)
        extents_.back().length = fileOffset - extents_.back().fileOffset;
}

const sExtent *cExtentMap::FindFloor(uint64_t fileOffset) const
{
    const auto next =
        std::upper_bound(extents_.begin(), extents_.end(), fileOffset,
                         [](uint64_t offset, const sExtent &extent) { return offset < extent.fileOffset; });
    return next == extents_.begin() ? nullptr : &*std::prev(next);
}

int64_t cExtentMap::MapOffset(uint64_t fileOffset) const
{
    const sExtent *extent = FindFloor(fileOffset);
    if (!extent || extent->IsSparse() || fileOffset > extent->End())
        return kSparse;
    return extent->volumeOffset + static_cast<int64_t>(fileOffset - extent->fileOffset);
}

uint64_t cExtentMap::CountMapped() const
{
    uint64_t bytes = 0;
    for (const sExtent &run : extents_)
        bytes += run.length;
    return bytes;
}

uint64_t cExtentMap::CountStored() const
{
    uint64_t bytes = 0;
    for (const sExtent &run : extents_)
        bytes += run.IsSparse() ? 0 : run.length;
    return bytes;
}

} // namespace tessaro
