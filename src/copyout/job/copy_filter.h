// Which objects are copied.

#pragma once

#include "fs/core/fs_object.h"

#include <cstdint>
#include <functional>
#include <vector>

namespace tessaro {

// What a person ticked.
class cFileCopyFilter {
public:
    enum class eChosen {
        No,
        OneByOne, // a folder; what it holds is asked for by itself
        Whole,    // with everything below it, unless that is asked for and was left out
    };

    virtual ~cFileCopyFilter() = default;
    // `isInWhole` says that the folder around it was chosen whole.
    virtual eChosen Accept(const cFSObject &object, bool isInWhole) = 0;
};

struct sCopyFilterOptions {
    // Of files. Times are UTC; an unknown one passes.
    uint64_t minSize = 0;
    uint64_t maxSize = UINT64_MAX;
    uint32_t notOlderThan = 0;
    uint32_t notNewerThan = 0; // 0 for any

    // Lists as MatchMaskList takes them. Without one to include, every name is.
    _guardchar<char16_t> includeMasks = {};
    _guardchar<char16_t> excludeMasks = {};
    bool masksCaseSensitive = false;
    bool masksApplyToFolders = false;

    // Each says which objects are left out.
    std::vector<std::function<bool(const cFSObject &)>> skipRules = {};

    bool copyExisting = true;
    bool copyDeleted = true; // what a scan found and takes for deleted

    bool removeEmptyFolders = true; // that the copy made, and that nothing came into
    bool deleteFailedFiles = true;
};

bool PassesFilter(const cFSObject &object, const sCopyFilterOptions &options);

} // namespace tessaro
