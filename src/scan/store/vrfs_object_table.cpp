#include "scan/store/vrfs_object_table.h"

#include <algorithm>
#include <bit>
#include <random>

namespace tessaro {
namespace {

constexpr size_t kFewestEntries = 256;
constexpr uint64_t kRow = 8; // ids that stand side by side

// Unknown to whoever made the disk, who could otherwise choose ids that all fall into one place.
uint64_t Secret()
{
    static const uint64_t secret = (uint64_t{std::random_device()()} << 32) | std::random_device()();
    return secret;
}

uint64_t Mix(uint64_t number)
{
    number = (number ^ Secret()) * 0x9E3779B97F4A7C15;
    number = (number ^ (number >> 32)) * 0xD6E8FEB86659FD93;
    return number ^ (number >> 32);
}

} // namespace

cVRFSObjectTable::sPlace cVRFSObjectTable::PlaceOf(uint64_t id) const
{
    const uint64_t row = Mix(id / kRow);
    const uint64_t inRow = id % kRow;
    return {(row * kRow + inRow) & (entries_.size() - 1), static_cast<uint32_t>((row >> 32) * kRow + inRow)};
}

size_t cVRFSObjectTable::FindEntry(uint64_t id) const
{
    const sPlace place = PlaceOf(id);
    size_t at = place.at;
    while (entries_[at].slot != kNone &&
           (entries_[at].check != place.check || (*this)[entries_[at].slot].GetId() != id))
        at = (at + 1) & (entries_.size() - 1);
    return at;
}

uint32_t cVRFSObjectTable::Find(uint64_t id) const
{
    return entries_.empty() ? kNone : entries_[FindEntry(id)].slot;
}

uint32_t cVRFSObjectTable::FindOrAdd(uint64_t id)
{
    if (count_ >= entries_.size() / 4 * 3)
        Grow();
    sEntry &entry = entries_[FindEntry(id)];
    if (entry.slot != kNone)
        return entry.slot;

    if (count_ % kPerPage == 0)
        pages_.push_back(std::make_unique<cPage>());
    entry = {PlaceOf(id).check, count_++};
    (*this)[entry.slot].id_ = id;
    return entry.slot;
}

void cVRFSObjectTable::Grow()
{
    const size_t size = std::max(kFewestEntries, 2 * entries_.size());
    entries_ = {}; // first, so that the two tables never take memory together
    entries_.resize(size);
    for (uint32_t slot = 0; slot < count_; ++slot) {
        const sPlace place = PlaceOf((*this)[slot].GetId());
        size_t at = place.at;
        while (entries_[at].slot != kNone)
            at = (at + 1) & (size - 1);
        entries_[at] = {place.check, slot};
    }
}

std::vector<uint32_t> cVRFSObjectTable::GetSlotsById() const
{
    struct sSlot {
        uint64_t id;
        uint32_t slot;
    };
    std::vector<sSlot> ids(count_);
    for (uint32_t slot = 0; slot < count_; ++slot)
        ids[slot] = {(*this)[slot].GetId(), slot};
    const auto byId = [](const sSlot &a, const sSlot &b) { return a.id < b.id; };
    if (!std::is_sorted(ids.begin(), ids.end(), byId))
        std::sort(ids.begin(), ids.end(), byId);

    std::vector<uint32_t> slots(count_);
    std::transform(ids.begin(), ids.end(), slots.begin(), [](const sSlot &entry) { return entry.slot; });
    return slots;
}

} // namespace tessaro
