#include "copyout/job/target_watch.h"

#include "base/host_files.h"
#include "base/interval.h"

namespace tessaro {

cTargetWatch::cTargetWatch(const sCopyTask &task, cCopyDialogue &dialogue, cCopyTarget &target,
                           sTargetFolder &top, std::function<void()> closeFolders)
    : task_(task), dialogue_(dialogue), target_(target), top_(top), closeFolders_(std::move(closeFolders))
{
}

void cTargetWatch::BeginWalk()
{
    beginsAgain_ = false;
    copied_.PassOverSettled();
}

bool cTargetWatch::EndWalk()
{
    if (!beginsAgain_ && !Leave() && !dialogue_.IsStopped())
        AskAboutLostWrites();
    if (beginsAgain_ && !dialogue_.IsStopped())
        return false;
    if (IsLost())
        GiveUpLostFiles();
    return true;
}

bool cTargetWatch::IsLost() const
{
    return top_.folder.IsOpen() ? !target_.IsStillAt(top_) : !target_.IsDiskThere();
}

bool cTargetWatch::LookAgain()
{
    if (!IsTimeAgain(lastLook_, kBetweenLooks))
        return true;
    if (top_.folder.IsOpen() && IsLost())
        return false;
    LookAtSync(std::chrono::milliseconds(0));
    if (!sync_ && copied_.IsSyncDue())
        BeginSync();
    return true;
}

eSaveFailedAnswer cTargetWatch::AskAboutFailure(eCopyResult result, _guardchar<char16_t> &name,
                                                std::u16string_view path)
{
    _guardchar<char16_t> target = target_.GetPath();
    const eSaveFailedAnswer answer = dialogue_.AskAboutFailure(target, name, path, result, IsLost());
    // The disk may have gone, and another have come, while the person was thinking.
    if (answer != eSaveFailedAnswer::Retry && IsLost())
        dialogue_.End(eCopyEnd::TargetLost);
    else if (answer == eSaveFailedAnswer::Retry &&
             (hasLostWrites_ || target != target_.GetPath() || IsLost()))
        MoveTo(target);
    return answer;
}

void cTargetWatch::AskAboutLostWrites()
{
    _guardchar<char16_t> noName;
    hasLostWrites_ = true;
    if (AskAboutFailure(eCopyResult::TargetNotWritten, noName, {}) != eSaveFailedAnswer::Retry)
        GiveUpLostFiles();
    hasLostWrites_ = false;
}

void cTargetWatch::MoveTo(const _guardchar<char16_t> &target)
{
    const bool isSameTarget = target == target_.GetPath();
    if (!Leave())
        CopyLostFilesAgain(isSameTarget);
    top_ = {};
    sync_.reset();
    hasLostWrites_ = false;
    if (!isSameTarget)
        target_.MoveTo(target);
}

void cTargetWatch::CopyLostFilesAgain(bool isSameTarget)
{
    for (cCopiedObjects::sWritten &file : copied_.TakeUnsafe()) {
        if (file.isFile)
            dialogue_.Owner().OnObjectLost(file.result, file.size);
        if (!isSameTarget)
            continue;
        const std::u16string_view name = LastNameOf(file.path);
        target_.RememberLost(file.path);
        target_.RememberLost(FolderOf(file.path) + u"._" + _guardchar<char16_t>(name));
        copied_.RememberName(file.key, name);
    }
    beginsAgain_ = true;
}

void cTargetWatch::GiveUpLostFiles()
{
    for (const cCopiedObjects::sWritten &file : copied_.TakeUnsafe()) {
        if (file.isFile)
            dialogue_.Owner().OnObjectLost(file.result, file.size);
        dialogue_.Owner().OnObjectResult(eCopyResult::TargetNotWritten, target_.WholePath(file.path),
                                         file.size, file.isFile);
        copied_.AddSettled(file.key);
    }
}

// Answers whether it has everything on its disk. USB sticks and networks tell late what they did not take.
bool cTargetWatch::Leave()
{
    closeFolders_();
    if (!top_.folder.IsOpen())
        return true;
    if (IsLost())
        return false;
    const bool isEmpty = top_.isMade && task_.options.removeEmptyFolders &&
                         !platform::RemoveFolder(HostPath(target_.GetPath()));
    if (isEmpty)
        return true;
    const auto waitForSync = [this] {
        while (sync_ && !dialogue_.IsStopped())
            LookAtSync(std::chrono::milliseconds(50));
    };
    waitForSync(); // a failed write is told only once, and the sync that goes on may be the one to tell it
    if (!hasLostWrites_ && !dialogue_.IsStopped())
        BeginSync();
    waitForSync();
    return !hasLostWrites_ && !IsLost();
}

void cTargetWatch::BeginSync()
{
    copied_.BeginSync();
    sync_ = top_.folder.SyncFileSystem();
}

void cTargetWatch::LookAtSync(std::chrono::milliseconds patience)
{
    const auto error = sync_ ? sync_->WaitFor(patience) : std::nullopt;
    if (!error)
        return;
    sync_.reset();
    if (*error)
        hasLostWrites_ = true;
    else if (!hasLostWrites_)
        copied_.EndSync();
}

} // namespace tessaro
