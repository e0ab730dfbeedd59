#include "fs/exfat/folder_entries.h"

#include <algorithm>

namespace tessaro {
namespace {

using eKind = sExFatEntrySet::eKind;

constexpr uint64_t kWindow = uint64_t{1} << 18;
constexpr uint64_t kLongestSet = 256 * kExFatEntrySize;

// Whether a set can be believed where there may be anything. What was lost often reads as zeros, so those are
// not the end there.
bool IsBeyondDoubt(const sExFatEntrySet &set, cByteView bytes)
{
    return set.kind == eKind::Other || (set.kind != eKind::End && HasRightSum(bytes));
}

} // namespace

cExFatFolderEntries::cExFatFolderEntries(cObjectHandle &folder)
    : folder_(folder), window_(std::min(folder.GetSize(), kWindow))
{
}

std::optional<sExFatEntrySet> cExFatFolderEntries::Next()
{
    while (next_ < folder_.GetSize() && !hasEnded_) {
        if (bytes_.Size() < std::min(kLongestSet, folder_.GetSize() - next_))
            bytes_ = cByteView(window_).Sub(0, folder_.ReadAt(next_, window_));
        sExFatEntrySet set = ParseExFatDirEntry(bytes_);
        if (set.kind == eKind::End && !damage_ && HasLostSector())
            set.kind = eKind::Damaged;
        const bool isSet = set.kind != eKind::Damaged && set.kind != eKind::Cut &&
                           (!damage_ || IsBeyondDoubt(set, bytes_.Sub(0, set.length)));
        if (!isSet && !damage_)
            damage_ = next_;
        if (bytes_.IsEmpty()) // the device is gone
            return std::nullopt;

        offset_ = next_;
        const uint32_t step = isSet ? set.length : kExFatEntrySize;
        next_ += step;
        bytes_ = bytes_.Sub(step);
        hasEnded_ = isSet && set.kind == eKind::End;
        if (isSet && set.isNameCut && !cutName_)
            cutName_ = offset_;
        if (isSet && !hasEnded_)
            return set;
    }
    return std::nullopt;
}

// Whether sets follow a sector that reads like the end of the folder.
bool cExFatFolderEntries::HasLostSector() const
{
    if (!IsEmptyFolderSector(bytes_, next_))
        return false;
    std::vector<uint8_t> rest(std::min(folder_.GetSize() - next_, kWindow));
    const cByteView behind = cByteView(rest).Sub(0, folder_.ReadAt(next_, rest));
    for (uint64_t at = 0; at < behind.Size(); at += kExFatEntrySize) {
        const sExFatEntrySet set = ParseExFatDirEntry(behind.Sub(at));
        if ((set.kind == eKind::File || set.kind == eKind::Folder) && HasRightSum(behind.Sub(at, set.length)))
            return true;
    }
    return false;
}

} // namespace tessaro
