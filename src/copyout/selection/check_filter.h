// Ticks as the copy asks for them.

#pragma once

#include "copyout/job/copy_filter.h"
#include "scan/search/object_state.h"

#include <unordered_map>

namespace tessaro {

// Tells one entry of a folder from all others in its file system. The id alone does not: all names of a file
// have the same, and so have all empty files on FAT. A root has the empty key.
struct sEntryKey {
    sEntryKey() = default;
    explicit sEntryKey(const cFSObject &entry);

    uint64_t id = 0;
    uint64_t parentId = 0;
    size_t nameHash = 0;

    friend bool operator==(const sEntryKey &, const sEntryKey &) = default;
    struct sHash {
        size_t operator()(const sEntryKey &key) const { return key.nameHash + key.id + 31 * key.parentId; }
    };
};

using cCheckStateMap = std::unordered_map<sEntryKey, cFileCopyFilter::eChosen, sEntryKey::sHash>;

// What is not in the map follows the folder around it.
class cCheckBoxFileCopyFilter : public cFileCopyFilter {
public:
    explicit cCheckBoxFileCopyFilter(cCheckStateMap states) : states_(std::move(states)) {}

    eChosen Accept(const cFSObject &object, bool isInWhole) override;
    // By its own entry in the map.
    bool IsWhole(const cFSObject &object) { return Accept(object, false) == eChosen::Whole; }

private:
    const cCheckStateMap states_;
};

// Also leaves out what the explorer's view hides: the lost files, or the available ones.
class cCBDFileCopyFilter : public cCheckBoxFileCopyFilter {
public:
    cCBDFileCopyFilter(cCheckStateMap states, cDelObjInfoProvider view)
        : cCheckBoxFileCopyFilter(std::move(states)), view_(std::move(view))
    {
    }

    eChosen Accept(const cFSObject &object, bool isInWhole) override;

private:
    const cDelObjInfoProvider view_;
};

} // namespace tessaro
