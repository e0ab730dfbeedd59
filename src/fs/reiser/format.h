// The nodes of ReiserFS 3.5 and 3.6, as views that need no mounted volume.
//
// All of a volume is one balanced tree of items, sorted by their keys. An object has a stat item, and behind
// it the items of its data: block numbers (indirect), the bytes themselves (direct), or folder entries.
//
//   node           0 level u16 (1: leaf), 2 count u16, 4 free bytes u16
//   internal node  24 count x key; then count + 1 children: block u32, used bytes u16, 2 spare
//   leaf           24 count x item head: key, 16 entries u16, 18 length u16, 20 location u16, 22 version u16
//   key            0 directory id u32, 4 object id u32, 8 offset and type:
//                  u32 and u32 in version 0, 60 and 4 bits in version 1. A file's first byte has offset 1.
//   stat data      version 0: 0 mode u16, 2 links u16, 8 size u32, 24 sectors u32;
//                  12 access, 16 modification, 20 change time
//                  version 1: 0 mode u16, 4 links u32, 8 size u64, 36 sectors u32;
//                  24 access, 28 modification, 32 change time
//   folder item    entries x (0 hash, 4 directory id, 8 object id, 12 location u16, 14 state u16); the names
//                  fill the item from its end backwards

#pragma once

#include "base/byte_view.h"
#include "fs/core/reading/extent_map.h"

#include <bit>
#include <compare>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

namespace tessaro::reiser {

// An object's id has the directory id of its key in the upper half, and the object id in the lower.
constexpr uint64_t kRootId = 0x1'0000'0002;
constexpr uint32_t kLargestBlock = 32768;

constexpr bool IsBlockSize(uint64_t size)
{
    return size >= 512 && size <= kLargestBlock && std::has_single_bit(size);
}

struct sKey {
    uint64_t object = 0;
    uint64_t offsetWord = 0; // offset and type as they stand, which sorts the items of one object well enough

    friend auto operator<=>(const sKey &, const sKey &) = default;
};

enum class eItem { Stat, Indirect, Direct, Folder, Other };

struct sStatData {
    uint32_t mode = 0;
    uint32_t links = 0;
    uint64_t size = 0;
    uint32_t accessed = 0;
    uint32_t modified = 0;
    uint32_t changed = 0;
    uint32_t sectors = 0; // that a file's data takes
};

// Blocks of a file that follow each other on the volume; a hole when the first is 0.
struct sBlockRun {
    uint32_t first = 0;
    uint32_t count = 0;
};

// Of the block numbers of an indirect item.
std::vector<sBlockRun> ToRuns(cByteView blockNumbers);
// For a volume that begins at the byte `origin`. A run that would lie on another, or before byte 0, is
// dropped.
void InsertRuns(cExtentMap &file, uint64_t fileOffset, std::span<const sBlockRun> runs, uint32_t blockSize,
                int64_t origin);

inline bool IsDots(std::string_view name) { return name == "." || name == ".."; }

struct sItem {
    uint64_t object = 0;
    eItem type = eItem::Other;
    uint64_t fileOffset = 0;
    uint16_t version = 0;
    uint16_t entryCount = 0;
    uint16_t location = 0; // of the body in its block
    cByteView body;

    // Nothing when it is no stat item, or too short for one.
    std::optional<sStatData> GetStatData() const;
    // Of a folder item, "." and ".." too, until the callback answers false. False when entries are damaged;
    // those before them have been delivered.
    bool ForEachEntry(const std::function<bool(uint64_t target, std::string_view name)> &callback) const;
    // Adds what a direct or an indirect item maps, given the number of its leaf.
    void AddRunsTo(cExtentMap &runs, uint32_t leafBlock, uint32_t blockSize) const;
};

class cNode {
public:
    static constexpr uint32_t kLeafLevel = 1;

    explicit cNode(cByteView bytes) : bytes_(bytes) {}

    uint32_t GetLevel() const { return bytes_.U16(0); }
    uint32_t GetCount() const { return bytes_.U16(2); }
    uint32_t GetFreeBytes() const { return bytes_.U16(4); }
    bool IsLeaf() const { return GetLevel() == kLeafLevel; }
    // The bytes up to the end of the last item head or child.
    uint32_t GetHeadsEnd() const { return 24 + 24 * GetCount() + (IsLeaf() ? 0 : 8); }
    sKey GetKey(uint32_t i) const
    {
        const uint32_t at = 24 + (IsLeaf() ? 24 : 16) * i;
        return {uint64_t{bytes_.U32(at)} << 32 | bytes_.U32(at + 4), bytes_.U64(at + 8)};
    }

    // Child i holds the keys below key i, from key i - 1 on.
    uint32_t GetChild(uint32_t i) const { return bytes_.U32(24 + 16 * GetCount() + 8 * i); }
    uint32_t GetChildUsedBytes(uint32_t i) const { return bytes_.U16(28 + 16 * GetCount() + 8 * i); }

    // Nothing when it is empty or does not lie within the node.
    std::optional<sItem> GetItem(uint32_t i) const;

private:
    cByteView bytes_;
};

} // namespace tessaro::reiser
