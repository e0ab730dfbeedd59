#include "copying.h"

#include "disk_text.h"

#include "base/text/utf8.h"
#include "copyout/events.h"
#include "copyout/job/copy_files_job.h"
#include "copyout/source_facts.h"
#include "copyout/target/target_checks.h"
#include "fs/core/walk.h"

#include <cstdio>

namespace tessaro::engine {
namespace {

const char *TextOf(eCopyResult result)
{
    switch (result) {
    case eCopyResult::Done:
        return "done";
    case eCopyResult::SourceNotOpened:
        return "cannot be opened";
    case eCopyResult::SourceNotRead:
        return "cannot be read";
    case eCopyResult::TargetNotWritten:
        return "cannot be written";
    case eCopyResult::Aborted:
        return "was given up";
    case eCopyResult::FileNotMade:
    case eCopyResult::FolderNotMade:
        return "cannot be made";
    case eCopyResult::EncryptionNotKnown:
        return "is encrypted, and its keys are lost";
    case eCopyResult::DoneWithReadErrors:
        return "could be read in part only";
    case eCopyResult::Skipped:
        return "was skipped";
    case eCopyResult::DoneWithoutStreams:
        return "lacks some of its streams";
    case eCopyResult::DoneStillEncrypted:
        return "is still encrypted";
    case eCopyResult::DoneOverwritten:
        return "may hold data of other files";
    case eCopyResult::DoneBlank:
        return "holds nothing but zeros";
    case eCopyResult::CompressedByMac:
        return "was compressed by macOS, which is not decoded";
    case eCopyResult::KeptExisting:
        return "was there already";
    }
    return "?";
}

class cOwner : public cCopyFilesJobOwner, public cEventSink {
public:
    cOwner() { InstallEventSink(this); }
    ~cOwner() override { UninstallEventSink(*this); }

    // Whether everything is there, be it with unreadable parts.
    bool WaitForEnd(cVFS &source)
    {
        finished_.Wait();
        if (end_ != eCopyEnd::Complete)
            TellUntried(source);
        return !isSomethingMissing_;
    }

    void AddEvent(const sEvent &event) override
    {
        if (const auto *copy = dynamic_cast<const sCopyEvent *>(&event);
            copy && copy->code == sCopyEvent::kStreamLost)
            std::fprintf(stderr, "%s has lost %s\n", DiskText(copy->path).c_str(),
                         DiskText(copy->stream).c_str());
    }
    void OnObjectResult(eCopyResult result, std::u16string_view path, uint64_t, bool isFile) override
    {
        triedFiles_ += isFile;
        if (result == eCopyResult::Done)
            return;
        std::fprintf(stderr, "%s %s\n", DiskText(path).c_str(), TextOf(result));
        const bool lacksFiles = !isFile && result == eCopyResult::DoneWithReadErrors;
        isSomethingMissing_ = isSomethingMissing_ || lacksFiles || !HasArrived(result);
    }
    void OnObjectLost(eCopyResult, uint64_t) override { --triedFiles_; }
    void OnCopyFinished(eCopyEnd end) override
    {
        end_ = end;
        finished_.Signal();
    }

    sOverwriteAnswer AskOverwrite(std::u16string_view, uint64_t, uint32_t) override
    {
        return {eConflictAnswer::KeepBoth, true};
    }
    eSaveFailedAnswer AskSaveFailed(_guardchar<char16_t> &, _guardchar<char16_t> &, std::u16string_view,
                                    eCopyResult) override
    {
        return eSaveFailedAnswer::SkipAll;
    }

private:
    // The copy takes the files in the order of the walk.
    void TellUntried(cVFS &source)
    {
        struct cUntried : cFolderVisitor {
            explicit cUntried(uint64_t tried) : left(tried) {}
            eWalk Visit(const sWalkStep &step) override
            {
                if (step.object.kind != eFsObject::File)
                    return eWalk::Continue;
                if (left > 0)
                    --left;
                else
                    std::fprintf(stderr, "%s/%s was not tried\n", DiskText(step.folder).c_str(),
                                 DiskText(step.object.name).c_str());
                return eWalk::Continue;
            }
            bool WantsAgain(const cFSObject &folder) override { return HasSeveralNames(folder); }
            uint64_t left;
        } untried(triedFiles_);
        isSomethingMissing_ = true;
        if (const auto root = source.GetObjectById(source.GetRootId()))
            WalkFolders(source, *root, untried);
    }

    cSignal finished_;
    eCopyEnd end_ = eCopyEnd::Complete;
    uint64_t triedFiles_ = 0;
    bool isSomethingMissing_ = false;
};

} // namespace

bool CopyObjects(cVFS &fileSystem, const std::string &target)
{
    const auto root = fileSystem.GetObjectById(fileSystem.GetRootId());
    sCopyTask task{.target = HostToWideText(target)};
    if (!root)
        return false;
    if (CheckTargetOffSourceDisks(task.target, fileSystem.GetRecord()) != eTargetDisk::Other) {
        std::fprintf(stderr, "%s may lie on the disk that is read\n", target.c_str());
        return false;
    }
    task.sources = {*root};
    task.options.removeEmptyFolders = false;
    cOwner owner;
    cCopyFilesJob job;
    return job.Configure(owner, std::move(task)) && owner.WaitForEnd(fileSystem);
}

} // namespace tessaro::engine
