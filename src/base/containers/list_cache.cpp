#include "base/containers/list_cache.h"

#include <bit>

namespace tessaro {

cListCache::cListCache(uint32_t unitSize, uint32_t capacity)
    : unitSize_(unitSize), entries_(unitSize == 0 ? 1 : size_t{capacity} + 1),
      slots_(std::bit_ceil(2 * entries_.size()))
{
    for (uint32_t i = 1; i < entries_.size(); ++i)
        LinkAfter(i - 1, i);
}

bool cListCache::Drop(uint64_t key)
{
    const uint32_t entry = Find(key);
    if (entry == kNone)
        return false;
    RemoveFromIndex(entry);
    MakeOldest(entry);
    return true;
}

uint32_t &cListCache::SlotOf(uint64_t key)
{
    // Keys are often multiples of a power of two; the upper bits of the product depend on all of theirs.
    return slots_[(key * 0x9E3779B97F4A7C15) >> 32 & (slots_.size() - 1)];
}

uint32_t cListCache::Find(uint64_t key)
{
    uint32_t entry = SlotOf(key);
    while (entry != kNone && entries_[entry].key != key)
        entry = entries_[entry].nextInSlot;
    return entry;
}

void cListCache::AddToIndex(uint32_t entry, uint64_t key)
{
    uint32_t &slot = SlotOf(key);
    entries_[entry].key = key;
    entries_[entry].nextInSlot = slot;
    slot = entry;
}

void cListCache::RemoveFromIndex(uint32_t entry)
{
    uint32_t *link = &SlotOf(entries_[entry].key);
    while (*link != kNone && *link != entry)
        link = &entries_[*link].nextInSlot;
    if (*link == entry)
        *link = entries_[entry].nextInSlot;
}

// The entry that was not used for longest, without a key; kNone in a cache without a capacity.
uint32_t cListCache::FreeOldest()
{
    const uint32_t oldest = entries_[0].newer;
    if (oldest != kNone) {
        RemoveFromIndex(oldest);
        if (!entries_[oldest].buffer)
            entries_[oldest].buffer = std::make_unique_for_overwrite<uint8_t[]>(unitSize_);
    }
    return oldest;
}

void cListCache::MakeNewest(uint32_t entry)
{
    Unlink(entry);
    LinkAfter(0, entry);
}

void cListCache::MakeOldest(uint32_t entry)
{
    Unlink(entry);
    LinkAfter(entries_[0].newer, entry);
}

void cListCache::Unlink(uint32_t entry)
{
    const sEntry &leaving = entries_[entry];
    entries_[leaving.newer].older = leaving.older;
    entries_[leaving.older].newer = leaving.newer;
}

void cListCache::LinkAfter(uint32_t newer, uint32_t entry)
{
    const uint32_t older = entries_[newer].older;
    entries_[entry].newer = newer;
    entries_[entry].older = older;
    entries_[newer].older = entry;
    entries_[older].newer = entry;
}

} // namespace tessaro
