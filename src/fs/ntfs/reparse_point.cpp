#include "fs/ntfs/reparse_point.h"

#include <algorithm>

namespace tessaro {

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
