#include "scan/store/occupied_space.h"

#include "base/rounding.h"
#include "io/base_io.h"

#include <algorithm>

namespace tessaro {
namespace {

// On a larger disk places are told apart by the 4 KiB that nearly all clusters have, or the map alone would
// take gigabytes.
constexpr uint64_t kManySectors = uint64_t{1} << 27;

} // namespace

cOccupiedSpace::cOccupiedSpace(uint64_t sectorCount, int64_t start, uint64_t blockSize)
    : blockSize_(blockSize), shift_(blockSize - static_cast<uint64_t>(start) % blockSize)
{
    blocks_.Create(sectorCount * kBlockSize / blockSize_ + 2, false);
}

cOccupiedSpace::cOccupiedSpace(uint64_t sectorCount)
    : blockSize_(sectorCount > kManySectors ? 4096 : kBlockSize), shift_(0)
{
    blocks_.Create(sectorCount * kBlockSize / blockSize_, false);
}

cOccupiedSpace cOccupiedSpace::MakeEmpty() const
{
    cOccupiedSpace empty;
    empty.blockSize_ = blockSize_;
    empty.shift_ = shift_;
    empty.blocks_.Create(blocks_.GetSize(), false);
    return empty;
}

void cOccupiedSpace::Mark(std::span<const sExtent> runs) { Set(runs, true); }

void cOccupiedSpace::Free(std::span<const sExtent> runs) { Set(runs, false); }

void cOccupiedSpace::Set(std::span<const sExtent> runs, bool isOccupied)
{
    for (const sExtent &run : runs) {
        const auto [first, count] = BlocksIn(run);
        blocks_.SetRange(first, count, isOccupied);
    }
}

bool cOccupiedSpace::HasAnyOf(std::span<const sExtent> runs) const
{
    return std::ranges::any_of(runs, [this](const sExtent &run) {
        const auto [first, count] = BlocksIn(run);
        return blocks_.AnySet(first, count);
    });
}

cOccupiedSpace::sBlocks cOccupiedSpace::BlocksIn(const sExtent &run) const
{
    const uint64_t place = static_cast<uint64_t>(run.volumeOffset) + shift_;
    const uint64_t first = DivideUp(place, blockSize_), end = DivideUp(place + run.length, blockSize_);
    return run.IsSparse() || first >= end ? sBlocks() : sBlocks{first, end - first};
}

} // namespace tessaro
