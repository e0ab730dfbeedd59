#include "scan/store/last_owners.h"

#include <algorithm>

namespace tessaro {

void cLastOwners::Add(const sUse &use, const cExtentMap &blocks) { Keep(use, false, blocks); }

void cLastOwners::AddLive(uint64_t owner, const cExtentMap &blocks)
{
    live_.Mark(blocks);
    Keep({.owner = owner}, true, blocks);
}

void cLastOwners::Keep(sUse use, bool isLive, const cExtentMap &blocks)
{
    if (use.owner == kNoObject)
        use.owner -= uses_.size();
    const std::span<const sExtent> runs = blocks.GetExtents();
    uses_.push_back({use, isLive, runs_.size(), runs.size()});
    runs_.insert(runs_.end(), runs.begin(), runs.end());
}

std::span<const sExtent> cLastOwners::RunsOf(const sKept &kept) const
{
    return std::span(runs_).subspan(kept.firstRun, kept.runCount);
}

void cLastOwners::Flag(cVFSRSharedMemoryStorageV4 &store)
{
    CountFromLatestChanges();
    // Of those with the same last change, each comes first once, and the others after it.
    for (const uint64_t turn : {uint64_t{0}, UINT64_MAX}) {
        std::ranges::sort(uses_, std::greater(), [turn](const sKept &kept) {
            return std::pair(kept.use.lastChange, kept.use.owner ^ turn);
        });
        FlagInOrder(store);
    }
}

void cLastOwners::CountFromLatestChanges()
{
    std::ranges::sort(uses_, std::greater(),
                      [](const sKept &kept) { return std::pair(kept.use.owner, kept.use.lastChange); });
    for (size_t i = 1; i < uses_.size(); ++i) {
        if (uses_[i].use.owner == uses_[i - 1].use.owner)
            uses_[i].use.lastChange = uses_[i - 1].use.lastChange;
    }
}

// From the last owner back.
void cLastOwners::FlagInOrder(cVFSRSharedMemoryStorageV4 &store)
{
    cOccupiedSpace taken = live_.MakeEmpty();
    for (auto first = uses_.begin(), end = first; first != uses_.end(); first = end) {
        end = std::find_if(first, uses_.end(),
                           [&](const sKept &kept) { return kept.use.owner != first->use.owner; });
        const std::span<const sKept> own(first, end);
        for (const sKept &kept : own) {
            if (kept.isLive)
                live_.Free(RunsOf(kept));
        }
        for (const sKept &kept : own) {
            cVRFSObjPtr *file = store.FindObject(kept.use.file);
            const std::span<const sExtent> runs = RunsOf(kept);
            if (file && (live_.HasAnyOf(runs) || taken.HasAnyOf(runs)))
                file->flags |= vrfs_flag::kOverwritten;
        }
        for (const sKept &kept : own)
            (kept.isLive ? live_ : taken).Mark(RunsOf(kept));
    }
}

} // namespace tessaro
