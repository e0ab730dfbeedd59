#include "scan/store/vrfs_object_table.h"

#include <algorithm>
#include <numeric>
#include <random>
#include <utility>

namespace tessaro {
namespace {

constexpr size_t kFewestEntries = 256;
constexpr uint64_t kRow = 8; // ids that stand side by side

// A random seed for the hash, so that a crafted disk cannot choose ids that all collide.
uint64_t Secret()
{
    static const uint64_t secret = (uint64_t{std::random_device()()} << 32) | std::random_device()();
    return secret;
}

uint32_t HashOf(uint64_t id)
{
    uint64_t row = (id / kRow ^ Secret()) * 0x9E3779B97F4A7C15;
    row = (row ^ (row >> 32)) * 0xD6E8FEB86659FD93;
    return static_cast<uint32_t>((row >> 32) * kRow + id % kRow);
}

} // namespace

size_t cVRFSObjectTable::FindEntry(uint64_t id, uint32_t hash) const
{
    const size_t last = entries_.size() - 1;
    size_t at = hash & last;
    while (entries_[at].slot != kNone &&
           (entries_[at].hash != hash || (*this)[entries_[at].slot].GetId() != id))
        at = (at + 1) & last;
    return at;
}

uint32_t cVRFSObjectTable::Find(uint64_t id) const
{
    return entries_.empty() ? kNone : entries_[FindEntry(id, HashOf(id))].slot;
}

uint32_t cVRFSObjectTable::FindOrAdd(uint64_t id)
{
    if (count_ >= entries_.size() / 4 * 3)
        Grow();
    const uint32_t hash = HashOf(id);
    sEntry &entry = entries_[FindEntry(id, hash)];
    if (entry.slot != kNone)
        return entry.slot;

    if (count_ % kPerPage == 0)
        pages_.push_back(std::pmr::polymorphic_allocator<>(&memory_).new_object<cPage>());
    entry = {hash, count_++};
    (*this)[entry.slot].id_ = id;
    return entry.slot;
}

void cVRFSObjectTable::Clear()
{
    entries_.clear();
    entries_.shrink_to_fit();
    count_ = 0;
    pages_.clear();
    memory_.Release();
}

void cVRFSObjectTable::Grow()
{
    const std::pmr::vector<sEntry> old = std::move(entries_);
    entries_.assign(std::max(kFewestEntries, 2 * old.size()), {});
    const size_t last = entries_.size() - 1;
    for (const sEntry &entry : old) {
        if (entry.slot == kNone)
            continue;
        size_t at = entry.hash & last;
        while (entries_[at].slot != kNone)
            at = (at + 1) & last;
        entries_[at] = entry;
    }
}

std::vector<uint32_t> cVRFSObjectTable::GetSlotsById() const
{
    const auto idOf = [this](uint32_t slot) { return (*this)[slot].GetId(); };
    std::vector<uint32_t> slots(count_);
    std::iota(slots.begin(), slots.end(), 0);
    if (std::ranges::is_sorted(slots, {}, idOf))
        return slots;

    // With their ids beside them, so that no comparison waits for a record.
    struct sSlot {
        uint64_t id;
        uint32_t slot;
    };
    std::pmr::vector<sSlot> ids(count_, LargePageHeap());
    std::ranges::transform(slots, ids.begin(), [&](uint32_t slot) { return sSlot{idOf(slot), slot}; });
    std::ranges::sort(ids, {}, &sSlot::id);
    std::ranges::transform(ids, slots.begin(), &sSlot::slot);
    return slots;
}

} // namespace tessaro
