// Watches over what a copy has brought to its target.
//
// A disk takes files into the memory of this machine first. When it is taken away before it has them, or
// fails to write them, they are lost, and nothing says so but the disk's absence or a sync. So the target is
// brought up to date from time to time, and what it may have lost is copied once more, in another walk
// through the source, to the same target or to the one that the person names instead.

#pragma once

#include "copyout/job/copied_objects.h"
#include "copyout/job/copy_dialogue.h"
#include "copyout/target/copy_target.h"

#include <chrono>
#include <functional>
#include <optional>

namespace tessaro {

class cTargetWatch {
public:
    // A disk that was pulled out may take data for a while, so the copy looks from time to time whether the
    // target is still there.
    static constexpr std::chrono::milliseconds kBetweenLooks{250};

    // `top` is the open folder of the target itself, and `closeFolders` finishes and closes all that are open
    // in it, before the target is left. The task, the dialogue, the target and its folder must outlive this.
    cTargetWatch(const sCopyTask &task, cCopyDialogue &dialogue, cCopyTarget &target, sTargetFolder &top,
                 std::function<void()> closeFolders);

    cCopiedObjects &Copied() { return copied_; }

    // Around each walk through the source. False when another one has to follow.
    void BeginWalk();
    bool EndWalk();
    // Whether the rest of this walk would be in vain.
    bool IsWalkOver() const { return beginsAgain_ || dialogue_.IsStopped(); }

    bool IsLost() const;
    // Between two objects. False when the target is lost.
    bool LookAgain();

    // What to do about a target that does not take something. After Retry it may be another one.
    eSaveFailedAnswer AskAboutFailure(eCopyResult result, _guardchar<char16_t> &name,
                                      std::u16string_view path);
    // What it was given earlier and has not kept, as a sync has said.
    bool HasLostWrites() const { return hasLostWrites_; }
    void AskAboutLostWrites();
    // The copy goes on in this target, where its folders are made again. The same target is opened anew.
    void MoveTo(const _guardchar<char16_t> &target);

private:
    void CopyLostFilesAgain(bool isSameTarget);
    void GiveUpLostFiles();
    bool Leave();
    void BeginSync();
    void LookAtSync(std::chrono::milliseconds patience);

    const sCopyTask &task_;
    cCopyDialogue &dialogue_;
    cCopyTarget &target_;
    sTargetFolder &top_;
    const std::function<void()> closeFolders_;

    cCopiedObjects copied_;
    bool beginsAgain_ = false;
    uint64_t lastLook_ = 0;
    std::optional<platform::cFileSystemSync> sync_; // that goes on
    bool hasLostWrites_ = false;
};

} // namespace tessaro
