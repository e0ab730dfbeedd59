#include "fs/unix/block_map.h"

#include "base/rounding.h"
#include "base/zeros.h"
#include "io/base_io.h"

#include <algorithm>
#include <set>
#include <utility>

namespace tessaro {
namespace {

constexpr uint32_t kDirectPointers = 12;

class cBlockMapWalker {
public:
    cBlockMapWalker(const sUnixFormat &format, const cReadVolume &read, uint64_t size)
        : format_(format), read_(read), size_(size), remaining_(size)
    {
    }

    std::optional<sBlockMap> Walk(const sInodeInfo &inode)
    {
        const cByteView area(inode.area);
        if (!AddPointers(area.Sub(0, kDirectPointers * format_.pointerSize), 0))
            return std::nullopt;
        for (treeLevels_ = 1; treeLevels_ <= 3 && remaining_ > 0; ++treeLevels_) {
            if (!AddPointer(PointerAt(area, kDirectPointers + treeLevels_ - 1), treeLevels_))
                return std::nullopt;
        }
        if (!Append(kSparse, remaining_))
            return std::nullopt;

        const uint64_t stored = inode.sectors * kBlockSize;
        const uint64_t found = blocks_ * format_.blockSize + RoundUp(inode.attributeBytes, format_.unitSize);
        const cByteView unused = area.Sub((kDirectPointers + treeLevels_ - 1) * format_.pointerSize);
        const bool foundAll = !map_.hasPointersBehindEnd && IsZeroFilled(unused);
        // A hole in a folder is damage anyway.
        if (inode.type == eInodeType::File && foundAll && found < stored)
            map_.runs.LoseHoles(stored - found);
        return std::move(map_);
    }

private:
    uint64_t PointerAt(cByteView pointers, uint64_t index) const
    {
        return cOrderedView(pointers, format_.IsBigEndian())
            .Number(index * format_.pointerSize, format_.pointerSize);
    }

    // `levels` of indirect blocks stand between these pointers and the data.
    bool AddPointers(cByteView pointers, uint32_t levels)
    {
        uint64_t next = 0;
        while (next < pointers.Size() / format_.pointerSize && remaining_ > 0) {
            if (!AddPointer(PointerAt(pointers, next++), levels))
                return false;
        }
        // Large files may have one block more than their size asks for.
        if (levels == 0 && treeLevels_ > (format_.pointerSize == 8 ? 0 : 1))
            blocks_ += PointerAt(pointers, next++) != 0;
        map_.hasPointersBehindEnd |= !IsZeroFilled(pointers.Sub(next * format_.pointerSize));
        return true;
    }

    bool AddPointer(uint64_t pointer, uint32_t levels)
    {
        uint64_t span = format_.blockSize;
        for (uint32_t level = 0; level < levels; ++level)
            span *= format_.blockSize / format_.pointerSize;
        if (pointer == 0)
            return Append(kSparse, span);
        ++blocks_;
        mapped_ += std::min<uint64_t>(format_.blockSize, remaining_);
        if (pointer > cExtentMap::kLongest / format_.unitSize || mapped_ > format_.GetVolumeEnd())
            return false;
        const uint64_t offset = pointer * format_.unitSize;
        if (levels == 0)
            return Append(static_cast<int64_t>(offset), format_.blockSize);

        std::vector<uint8_t> block(format_.blockSize);
        if (!visited_.insert(pointer).second)
            return false;
        if (!read_(offset, block)) {
            map_.hasLostIndirectBlock = true;
            map_.runs.SetGaps(eGaps::Lost);
            remaining_ -= std::min(span, remaining_);
            return true;
        }
        map_.indirectBlocks.push_back({0, static_cast<int64_t>(offset), block.size()});
        map_.hasEmptyIndirectBlock |= IsZeroFilled(block);
        return AddPointers(block, levels - 1);
    }

    bool Append(int64_t offset, uint64_t most)
    {
        const uint64_t length = std::min(most, remaining_);
        const uint64_t fileOffset = size_ - std::exchange(remaining_, remaining_ - length);
        return map_.runs.InsertRun(fileOffset, offset, length);
    }

    const sUnixFormat &format_;
    const cReadVolume &read_;
    const uint64_t size_;
    uint64_t remaining_;
    uint64_t mapped_ = 0;
    uint64_t blocks_ = 0;     // to which pointers lead
    uint32_t treeLevels_ = 0; // of the tree that is being walked
    std::set<uint64_t> visited_;
    sBlockMap map_;
};

} // namespace

std::optional<sBlockMap> MapBlockMap(const sInodeInfo &inode, const sUnixFormat &format,
                                     const cReadVolume &read)
{
    return cBlockMapWalker(format, read, inode.size).Walk(inode);
}

bool CheckBlockMap(const sBlockMap &map, const sUnixFormat &format)
{
    std::vector<sExtent> places = map.indirectBlocks;
    std::ranges::copy_if(map.runs.GetExtents(), std::back_inserter(places),
                         [](const sExtent &run) { return !run.IsSparse(); });
    std::ranges::sort(places, {}, &sExtent::volumeOffset);
    uint64_t end = 0;
    for (const sExtent &place : places) {
        if (static_cast<uint64_t>(place.volumeOffset) < end)
            return false;
        end = static_cast<uint64_t>(place.volumeOffset) + place.length;
    }
    return !map.hasPointersBehindEnd && end <= format.GetVolumeEnd() + format.blockSize;
}

} // namespace tessaro
