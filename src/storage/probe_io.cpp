#include "storage/probe_io.h"

#include "io/devices/physical_dev.h"

#include <algorithm>
#include <cstring>

namespace tessaro {
namespace {

constexpr size_t kMostBlocksKept = 32768;

} // namespace

uint32_t cProbeIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap * /*readMap*/)
{
    return Read(first, buffer, count, eBadAreas::Spared);
}

uint32_t cProbeIO::Read(int64_t first, uint8_t *buffer, uint32_t count, eBadAreas badAreas)
{
    uint32_t done = 0;
    while (done < count) {
        const int64_t block = first + done;
        uint8_t *to = buffer + size_t{done} * kBlockSize;
        const auto next = known_.lower_bound(block);
        if (next != known_.end() && next->first == block) {
            if (!next->second)
                break;
            std::ranges::copy(*next->second, to);
            ++done;
        } else {
            const int64_t end = next == known_.end() ? first + count : std::min(first + count, next->first);
            const auto wanted = static_cast<uint32_t>(end - block);
            const bool isSpared = badAreas == eBadAreas::Spared && IsInBadArea(block, wanted);
            const uint32_t got = isSpared ? 0 : ReadUnknown(block, to, wanted);
            done += got;
            if (got < wanted)
                break;
        }
    }
    return done;
}

// Behind several failures in a row the next tries are made at growing distances. Each megabyte has a chance
// of its own, for that is where partitions begin. So has what follows the first physical sector of eight
// blocks, which disks lose as a whole: metadata begins there, and so do copies of what the sector held.
// Within that sector only a short request is tried, as that for the copy of a boot sector.
bool cProbeIO::IsInBadArea(int64_t block, uint32_t wanted) const
{
    constexpr int64_t kMegabyte = 2048;
    constexpr int64_t kPhysicalSector = 8;
    constexpr int kSeveral = 3;
    constexpr int64_t kGrowth = 4;
    int failures = 0;
    int64_t areaFirst = 0, areaLast = -1;
    for (auto before = known_.lower_bound(block); before != known_.begin();) {
        const auto &[place, data] = *--before;
        if (data || place / kMegabyte != block / kMegabyte)
            break;
        areaFirst = place;
        areaLast = std::max(areaLast, place);
        ++failures;
    }
    const int64_t length = areaLast - areaFirst + 1, distance = block - areaLast;
    if (failures < kSeveral)
        return false;
    if (length < kPhysicalSector)
        return block % kPhysicalSector != 0 && (distance <= length || wanted > kPhysicalSector);
    return distance <= kGrowth * length;
}

uint32_t cProbeIO::ReadUnknown(int64_t first, uint8_t *buffer, uint32_t count)
{
    const uint32_t got = device_.ReadBlocksAt(first, buffer, count);
    Keep(first, buffer, got);
    if (got < count) {
        hasFailed_ = true;
        known_[first + got] = std::nullopt;
        std::memset(buffer + size_t{got} * kBlockSize, 0,
                    size_t{count - got} * kBlockSize); // no half results
    }
    return got;
}

void cProbeIO::ReadAhead(int64_t first, uint32_t count)
{
    int64_t end = std::min(first + count, GetBlockCount());
    while (first < end && known_.contains(first))
        ++first;
    while (first < end && known_.contains(end - 1))
        --end;
    if (hasFailed_ || first >= end)
        return;
    const auto wanted = static_cast<uint32_t>(end - first);
    std::vector<uint8_t> ahead(size_t{wanted} * kBlockSize);
    auto *disk = static_cast<cIOPhysicalDev *>(device_.QueryInterface(eInterface::PhysicalDev));
    const uint32_t got = disk ? disk->ReadAhead(first, ahead.data(), wanted)
                              : device_.ReadBlocksAt(first, ahead.data(), wanted);
    Keep(first, ahead.data(), got);
    hasFailed_ = got < wanted;
    if (hasFailed_ && !disk) // which does not tell where it failed
        known_.try_emplace(first + got);
}

void cProbeIO::Keep(int64_t first, const uint8_t *buffer, uint32_t count)
{
    if (kept_ + count > kMostBlocksKept) { // the search has moved on; only the failures must stay known
        std::erase_if(known_, [](const auto &block) { return block.second.has_value(); });
        kept_ = 0;
    }
    for (uint32_t i = 0; i < count && kept_ < kMostBlocksKept; ++i, ++kept_)
        std::memcpy(known_[first + i].emplace().data(), buffer + size_t{i} * kBlockSize, kBlockSize);
}

std::vector<uint8_t> ReadWithZeros(cBaseIO &io, uint64_t first, uint32_t count)
{
    std::vector<uint8_t> blocks(size_t{count} * kBlockSize);
    for (uint32_t at = 0; at < count; ++at)
        at += io.ReadBlocksAt(static_cast<int64_t>(first + at), &blocks[size_t{at} * kBlockSize], count - at);
    return blocks;
}

} // namespace tessaro
