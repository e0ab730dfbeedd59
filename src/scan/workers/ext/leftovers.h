// Formatting leaves most of the inode tables as they were. An inode that stands in a slot which the bitmap
// calls free is such a leftover. It has the number by which the former folders know it only if the new table
// of its group begins where the former one did.

#pragma once

#include <cstdint>
#include <map>

namespace tessaro::ext_scan {

// Tells for each group whether its leftovers have kept their numbers, by the votes of former folders: the "."
// of a folder holds the number that it had. A group without a folder goes with the majority. It errs when
// only that group's table has moved.
class cLeftoverNumbering {
public:
    void Vote(uint64_t group, int64_t votesForKept)
    {
        byGroup_[group] += votesForKept;
        all_ += votesForKept;
    }
    bool IsKept(uint64_t group) const
    {
        const auto votes = byGroup_.find(group);
        return (votes != byGroup_.end() ? votes->second : all_) > 0;
    }

private:
    std::map<uint64_t, int64_t> byGroup_;
    int64_t all_ = 0;
};

} // namespace tessaro::ext_scan
