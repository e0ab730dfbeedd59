// Which objects count as lost, and which of them a person has asked to see. Listing, searching and copying
// all ask here, so that they agree.

#pragma once

#include "fs/core/fs_object.h"

#include <map>
#include <unordered_map>

namespace tessaro {

class cVirtualRFS;

enum class eViewMode { Lost, Available, All };

struct sDelObjInfo {
    bool isDeleted = false;
    // Anywhere below a folder.
    bool hasDeleted = false;
    bool hasExisting = false;

    friend bool operator==(const sDelObjInfo &, const sDelObjInfo &) = default;
};

// A value: each job takes a copy. It also knows the objects of clones, and those that a search has found.
class cDelObjInfoProvider {
public:
    // By the id of a folder: bit 0 when it holds something lost, bit 1 when it holds something else.
    using cFolderFlags = std::unordered_map<uint64_t, uint8_t>;

    // The flags are borrowed. Without them a folder is taken to hold both.
    void SetFolderFlags(const cVirtualRFS &fileSystem, const cFolderFlags &flags);
    void SetViewMode(eViewMode mode) { mode_ = mode; }
    eViewMode GetViewMode() const { return mode_; }

    sDelObjInfo GetObjectInfo(const cFSObject &object) const;
    bool IsInView(const cFSObject &object) const;

private:
    eViewMode mode_ = eViewMode::All;
    std::map<const void *, const cFolderFlags *> folderFlags_; // by the store, which clones share
};

} // namespace tessaro
