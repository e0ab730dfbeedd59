#include "app/steps/common/scanned_types.h"

#include <algorithm>
#include <iterator>

namespace tessaro {

bool IsScannedOnlyForAllDisks(eFsType type)
{
    using enum eFsType;
    static constexpr eFsType kTypes[] = {Ext,      Ufs,     UfsBigEndian, AdaptecUfs, Xfs,  ReiserFs,
                                         LinuxJfs, HfsPlus, Apfs,         ReFs,       ReFs3};
    return std::ranges::find(kTypes, type) != std::end(kTypes);
}

} // namespace tessaro
