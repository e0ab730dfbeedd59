// The records of a store, found by their ids.
//
// They stand in pages, in the order in which they came, and never move. A hash table of eight bytes an object
// finds them. Ids from a disk mostly come in rows, so eight neighbours share a line of the processor's cache
// there: adding the objects of a volume one after the other hardly ever waits for memory.

#pragma once

#include "base/containers/arena.h"
#include "scan/store/vrfs_object.h"

#include <array>
#include <vector>

namespace tessaro {

class cVRFSObjectTable {
public:
    static constexpr uint32_t kNone = UINT32_MAX;

    // The slot of the id, or kNone.
    uint32_t Find(uint64_t id) const;
    // The same, with a new record where there is none yet.
    uint32_t FindOrAdd(uint64_t id);
    void Clear();

    uint32_t GetCount() const { return count_; }
    cVRFSObjPtr &operator[](uint32_t slot) { return (*pages_[slot / kPerPage])[slot % kPerPage]; }
    const cVRFSObjPtr &operator[](uint32_t slot) const { return (*pages_[slot / kPerPage])[slot % kPerPage]; }

    // Every slot, in ascending order of the ids.
    std::vector<uint32_t> GetSlotsById() const;

private:
    static constexpr uint32_t kPerPage = 256;
    using cPage = std::array<cVRFSObjPtr, kPerPage>;

    struct sEntry {
        uint32_t hash = 0; // of the id: tells where the entry belongs, and most other ids apart
        uint32_t slot = kNone;
    };

    // The entry of the id, or the free one where it belongs.
    size_t FindEntry(uint64_t id, uint32_t hash) const;
    void Grow();

    cArena memory_;
    std::vector<cPage *> pages_;
    uint32_t count_ = 0;
    std::pmr::vector<sEntry> entries_{LargePageHeap()}; // a power of two, never full
};

} // namespace tessaro
