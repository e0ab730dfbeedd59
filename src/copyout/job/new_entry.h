// A file or link that a copy makes in its target. It is gone again unless it was kept, and a file whose place
// it takes stays until then. A file gets its name only when it is kept: what a killed program leaves behind
// is called "NAME.partial".

#pragma once

#include "copyout/job/copy_dialogue.h"
#include "copyout/target/copy_target.h"

#include <optional>
#include <string>

namespace tessaro {

class cNewEntry {
public:
    cNewEntry() = default;
    cNewEntry(const cNewEntry &) = delete;
    cNewEntry &operator=(const cNewEntry &) = delete;
    ~cNewEntry();

    // Under the name or, where that is taken, as the person wants it. The answer is nothing when it is made;
    // else how the copy of the object has ended. Folder and target must outlive the entry.
    std::optional<eCopyResult> Make(const sTargetFolder &folder, std::u16string_view name,
                                    const cFSObject &object, const cCopyTarget::cMake &make,
                                    cCopyTarget &target, cCopyDialogue &dialogue);
    // The same for a file that is yet to be written.
    std::optional<eCopyResult> MakeFile(const sTargetFolder &folder, std::u16string_view name,
                                        const cFSObject &object, platform::cFile &file, cCopyTarget &target,
                                        cCopyDialogue &dialogue);

    bool Keep();
    // Beside the file whose place it was to take.
    void KeepIncomplete();

    // The name that the entry has once it is kept.
    const std::string &GetName() const { return HasReplaced() ? replaced_ : name_; }
    bool HasReplaced() const { return !replaced_.empty(); }

private:
    const sTargetFolder *folder_ = nullptr; // until it is kept
    cCopyTarget *target_ = nullptr;
    std::string name_;
    std::string present_; // what it is called until it is kept
    std::string replaced_;
};

} // namespace tessaro
