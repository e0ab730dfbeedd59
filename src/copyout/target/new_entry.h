// A file or link that a copy makes in its target. It is gone again unless it was kept, so nothing incomplete
// stays behind whatever happens; and a file whose place it takes stays until then.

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
    ~cNewEntry()
    {
        if (folder_)
            folder_->RemoveFile(name_);
    }

    // Under the name or, where that is taken, as the person wants it. The answer is nothing when it is made;
    // else how the copy of the object has ended: it is done when the other file is to stay instead. The
    // folder must outlive the entry.
    std::optional<eCopyResult> Make(const sTargetFolder &folder, std::u16string_view name,
                                    const cFSObject &object, const cCopyTarget::cMake &make,
                                    cCopyTarget &target, cCopyDialogue &dialogue);

    bool Keep();
    // Under the name that it has now, beside the file whose place it was to take.
    void KeepIncomplete() { folder_ = nullptr; }

    const std::string &GetName() const { return name_; }
    bool HasReplaced() const { return !replaced_.empty(); }

private:
    const platform::cFolder *folder_ = nullptr; // until it is kept
    std::string name_;
    std::string replaced_;
};

} // namespace tessaro
