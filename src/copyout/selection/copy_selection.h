// What a person ticked, on its way from the explorer to the copy.

#pragma once

#include "copyout/job/copy_filter.h"
#include "storage/fs_type.h"

#include <map>
#include <memory>
#include <vector>

namespace tessaro {

class cVFS;
class sPartRecord;

// The ticked files of one file system. The copy begins at its root and asks the filter.
struct sCopyDataset {
    cVFS *fileSystem; // belongs to the explorer, or to the steps before it
    _guardchar<char16_t> name;
    std::unique_ptr<cFileCopyFilter> filter;
    uint64_t fileCount = 0;
    uint64_t bytes = 0;     // of these files
    uint64_t linkCount = 0; // symbolic links in the ticked folders, which the explorer does not list
};
using cCopySelectionList = std::vector<sCopyDataset>;

// What a target has to hold.
struct sCopySelectionSummary {
    struct sOfType {
        uint64_t fileCount = 0;
        uint64_t bytes = 0;
        uint64_t largeFileCount = 0; // of 4 GiB and more
        uint64_t largeBytes = 0;
    };

    uint64_t totalBytes = 0;
    uint64_t storedBytes = 0; // without the holes of large files, which some targets can keep
    uint64_t fileCount = 0;
    uint64_t largestFile = 0;
    uint64_t smallestFile = UINT64_MAX;  // that is not empty
    const sPartRecord *source = nullptr; // where the first file lies: no target may lie there
    std::map<eFsType, sOfType> byType;   // a rebuilt file system counts as the one that it was
};

// Who keeps the ticks.
class cCopySelectionSource {
public:
    virtual ~cCopySelectionSource() = default;

    // Walks what is ticked, and adds a dataset for each file system in which that is any file. Runs in a job,
    // while nobody else uses the ticks or the file systems, and ends early when that job is asked to stop.
    virtual void Collect(cCopySelectionList &list, sCopySelectionSummary &summary) = 0;
};

} // namespace tessaro
