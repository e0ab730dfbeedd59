// The buffers that were used last, all of one size, each under a number: the pieces of a disk or the nodes of
// a tree that many small reads come back to.
//
// A cache has no lock; its owner holds one while it uses a buffer.

#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace tessaro {

class cListCache {
public:
    // Without a size or a capacity nothing is cached, and every Acquire answers an empty buffer.
    explicit cListCache(uint32_t unitSize = 0, uint32_t capacity = 0);

    // The buffer under the key. When there is none, the one that was not used for longest is given up for
    // it, and `fill(buffer)` has to fill that: when that answers false or throws, nothing is cached and the
    // answer is an empty buffer. It must not use this cache.
    //
    // The buffer stays good until as many other keys were acquired as the cache holds.
    template <class Fill> std::span<uint8_t> Acquire(uint64_t key, Fill &&fill)
    {
        uint32_t entry = Find(key);
        if (entry == kNone) {
            entry = FreeOldest();
            if (entry == kNone || !fill(BufferOf(entry)))
                return {};
            AddToIndex(entry, key);
        }
        MakeNewest(entry);
        return BufferOf(entry);
    }

    // Forgets what is cached under the key; false when there was nothing.
    bool Drop(uint64_t key);

private:
    // Entries are linked twice: in a ring from the one used last to the one not used for longest, and with
    // those whose keys fall into the same slot of the index. Entry 0 only closes the ring, and ends every
    // slot.
    static constexpr uint32_t kNone = 0;
    struct sEntry {
        uint64_t key = 0;
        uint32_t newer = 0;
        uint32_t older = 0;
        uint32_t nextInSlot = kNone;
        std::unique_ptr<uint8_t[]> buffer; // made when it is first needed
    };

    std::span<uint8_t> BufferOf(uint32_t entry) { return {entries_[entry].buffer.get(), unitSize_}; }

    uint32_t &SlotOf(uint64_t key);
    uint32_t Find(uint64_t key);
    void AddToIndex(uint32_t entry, uint64_t key);
    void RemoveFromIndex(uint32_t entry);
    uint32_t FreeOldest();
    // Moves an entry to either end of the ring.
    void MakeNewest(uint32_t entry);
    void MakeOldest(uint32_t entry);
    void Unlink(uint32_t entry);
    void LinkAfter(uint32_t newer, uint32_t entry);

    uint32_t unitSize_;
    std::vector<sEntry> entries_;
    std::vector<uint32_t> slots_;
};

} // namespace tessaro
