#include "fs/ntfs/reparse_point.h"

#include <algorithm>

namespace tessaro {

bool cNtfsReparsePoint::LoseDataElsewhere(bool isFetchedWhenRead, bool isCompressed, cExtentMap &data) const
{
    constexpr uint32_t kHasAllData = 0x2000;
    if (!data.GetExtents().empty() && data.CountStored() == 0)
        return !isFetchedWhenRead && GetTag() == None;
    // Compressed data has sparse clusters behind it, which are no holes.
    if (!isCompressed && (isFetchedWhenRead || (HasCloudTag() && (GetTag() & kHasAllData) == 0)))
        data.LoseHoles(cExtentMap::kLongest);
    return true;
}

_guardchar<char16_t> cNtfsReparsePoint::GetLinkTarget() const
{
    const cByteView names = value_.Sub(GetTag() == SymbolicLink ? 20 : 16);
    _guardchar<char16_t> target = names.Sub(value_.U16(12), value_.U16(14)).WideText();
    const char16_t drive = target.size() < 3 || target[1] != u':' ? u' ' : target[0] | u' ';
    if (drive >= u'a' && drive <= u'z') {
        target.erase(0, 2);
        std::ranges::replace(target, u'\\', u'/');
    }
    return target;
}

} // namespace tessaro
