// Which file systems the explorer offers, and in which order.

#pragma once

#include "app/steps/common/scan_results.h"
#include "scan/search/object_state.h"

namespace tessaro {

class cChildElement;

// What stands before a root in the tree.
enum class eRootPicture { Own, Good, Fair, Doubtful, Poor, Raw, Search };

struct sResultRoot {
    cVFS *fileSystem;
    _guardchar<char16_t> label;
    eRootPicture picture;
};

struct sResultRoots {
    std::vector<sResultRoot> roots;
    // Of all results that hold anything, in view or not.
    bool hasLostFiles = false;
    bool hasAvailableFiles = false;
    // The area has a file system of its own and the scan rebuilt none, as on one that no worker knows. Then
    // the area's files are the available ones.
    bool offersOwnFiles = false;
};

// The results that have something in view, the most promising first. The area's own file system follows where
// no other one was found, unless lost files are what is to be seen. While nobody has chosen what to see, that
// is chosen here. The view learns what the folders of the results hold. The texts are the explorer's.
sResultRoots ChooseRoots(cScanResultList &results, const sPartRecord &area, bool choosesView,
                         cDelObjInfoProvider &view, const cChildElement &explorer);

} // namespace tessaro
