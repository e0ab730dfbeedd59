// Copies one file or link into an open folder of the target, with what it keeps beside its data.

#pragma once

#include "copyout/job/copy_dialogue.h"
#include "copyout/job/linked_files.h"
#include "copyout/job/new_entry.h"
#include "copyout/target/copy_data.h"
#include "copyout/target/copy_target.h"

#include <string>

namespace tessaro {

class cFileCopy {
public:
    // All of them must outlive it. `top` is the open folder of the target itself.
    cFileCopy(const sCopyTask &task, cCopyDialogue &dialogue, cCopyTarget &target, const sTargetFolder &top);

    eCopyResult CopyFile(const cFSObject &file, const sTargetFolder &folder, std::u16string_view name);
    eCopyResult CopyLink(const cFSObject &link, const sTargetFolder &folder, std::u16string_view name);
    // Of the last one that arrived.
    const std::string &GetMadeName() const { return madeName_; }

    // Makes the "._" file beside the copy of a file or folder from an Apple volume. False when a stream was
    // lost.
    bool CopyAppleTwin(const cFSObject &object, const sTargetFolder &folder, const std::string &name,
                       bool hasReplaced);

    // Before the target is left.
    void ForgetLinkedFiles() { linkedFiles_.Forget(top_); }

private:
    eCopyResult MakeCopy(const cFSObject &file, const sTargetFolder &folder, std::u16string_view name);
    eCopyResult CopyContent(const cFSObject &file, platform::cFile &target, std::u16string_view path);
    bool Keep(cNewEntry &entry, const cFSObject &object, const sTargetFolder &folder);
    void SetBadFileApart(const sTargetFolder &folder, const std::string &name);

    const sCopyTask &task_;
    cCopyDialogue &dialogue_;
    cCopyTarget &target_;
    const sTargetFolder &top_;
    cDataCopier data_;
    cLinkedFiles linkedFiles_;
    std::string madeName_;
};

} // namespace tessaro
