// What people type to find files. Words are separated by blanks, and their case does not matter:
//
//   report            a part of the name         over:10kb    below:0x400    sizes: kb, mb, gb, tb, sec
//   img_??.*          the whole name             newer:2019   older:20190315 YYYY[MM[DD[hh[mm[ss]]]]]
//   ext:jpg           the extension              dated:201903                all of that month
//
// A file needs one of the parts or patterns, one of the extensions, and all of the bounds. A word that makes
// no sense is passed over, and so is a bound that contradicts an earlier one. A "~" in front of a short name
// stands for any letter.

#pragma once

#include "fs/core/fs_object.h"

#include <optional>
#include <vector>

namespace tessaro {

std::optional<uint64_t> ParseSearchSize(std::u16string_view text);

// The first and the last second of the period that a date names. Both are local, as people see times.
struct sSearchPeriod {
    cDateTime first;
    cDateTime last;
};
std::optional<sSearchPeriod> ParseSearchDateRange(std::u16string_view text);

class cSearchQuery {
public:
    explicit cSearchQuery(std::u16string_view text);

    // It has no criterion, and is not worth a search.
    bool IsEmpty() const { return !LooksAtNames() && sizes_ == sBounds{} && times_ == sBounds{}; }
    // A file whose time is unknown passes all dates.
    bool Matches(const cFSObject &file);

private:
    struct sBounds {
        uint64_t least = 0;
        uint64_t most = UINT64_MAX;

        bool Contains(uint64_t value) const { return value >= least && value <= most; }
        friend bool operator==(const sBounds &, const sBounds &) = default;
    };

    void AddWord(std::u16string_view word);
    void AddCondition(std::u16string_view key, std::u16string_view value);
    bool LooksAtNames() const { return !parts_.empty() || !patterns_.empty() || !extensions_.empty(); }
    bool MatchesName(std::u16string_view name) const;

    sBounds sizes_;
    sBounds times_; // UTC
    std::vector<_guardchar<char16_t>> parts_;
    std::vector<_guardchar<char16_t>> patterns_;
    std::vector<_guardchar<char16_t>> extensions_;
    _guardchar<char16_t> folded_; // the name in question; kept for its memory
};

} // namespace tessaro
