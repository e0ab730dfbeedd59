// What is to be copied, and how.

#pragma once

#include "copyout/job/copy_filter.h"
#include "copyout/job/copy_owner.h"
#include "fs/core/fs_object.h"

#include <cstdint>
#include <string>
#include <vector>

namespace tessaro {

namespace copy_flag {
constexpr uint32_t kStreams = 0x2;    // named streams and extended attributes too
constexpr uint32_t kTolerant = 0x4;   // what cannot be read arrives as a marker
constexpr uint32_t kLinks = 0x8;      // symbolic links, as files that say where they lead ...
constexpr uint32_t kRealLinks = 0x10; // ... or as links where the target can hold them
// Folders and files of several names are copied once, and linked. Without these every name gets a copy.
constexpr uint32_t kLinkFolders = 0x20;
constexpr uint32_t kLinkFiles = 0x80;
constexpr uint32_t kSetBadFilesApart = 0x80000000; // files with unreadable parts go to "$BadFiles"

// What everyone uses who has no reason for something else.
constexpr uint32_t kUsual = kStreams | kTolerant | kLinks | kRealLinks;
} // namespace copy_flag

// What one copy leaves to the next, where several belong together.
struct sCopySeries {
    eConflictAnswer conflictAnswer = eConflictAnswer::Ask; // to every clash
    bool skipsAllFailures = false;
    std::string mountPath = {}; // of the target's disk
};

struct sCopyTask {
    // Of mounted file systems. One single file is copied to the path `target` itself, everything else into
    // the folder of that path; the root of a file system becomes that folder.
    std::vector<cFSObject> sources = {};
    _guardchar<char16_t> target = {};

    uint32_t flags = copy_flag::kUsual;
    sCopyFilterOptions options = {};
    cFileCopyFilter *selection = nullptr; // everything, when there is none; must outlive the copy

    bool sumsUpFirst = false;                              // tells the size of everything before it begins
    eConflictAnswer conflictAnswer = eConflictAnswer::Ask; // to every clash
    bool tellsConflicts = false;                           // how each was resolved
    sCopySeries *series = nullptr; // whose answer holds instead, if there is one; must outlive the copy
};

// Whether it is to be copied, when the folder around it was chosen whole or not.
cFileCopyFilter::eChosen ChoiceOf(const sCopyTask &task, const cFSObject &object, bool isInWhole);

} // namespace tessaro
