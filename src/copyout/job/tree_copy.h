// One run of a copy, from the first source to the last.
//
// The walk through the source and the folders of the target go together: every folder that the walk is in has
// a level here, with the open folder that its content goes to. When the person sends the copy to another
// target, these folders are made there once more. When a target has lost what it was given, the whole walk is
// made once more, and passes over all that needs no second copy.

#pragma once

#include "copyout/job/copy_dialogue.h"
#include "copyout/job/file_copy.h"
#include "copyout/job/target_watch.h"
#include "copyout/target/copy_target.h"
#include "fs/core/walk.h"

#include <deque>
#include <map>
#include <optional>
#include <utility>

namespace tessaro {

class cTreeCopy : private cFolderVisitor {
public:
    // Both must outlive it.
    cTreeCopy(const sCopyTask &task, cCopyDialogue &dialogue);

    void Run();

private:
    struct sLevel {
        cFSObject source = {};
        bool isWhole = false;           // everything in it was chosen
        _guardchar<char16_t> name = {}; // wanted for the target; empty for the target itself
        bool isShared = false;          // a folder of several names: stands apart, and each name is a link
        uint64_t key = 0;               // of the source
        sTargetFolder target = {};
    };

    void CopySources();
    void CopySingleFile(const cFSObject &file);
    void CopySource(const cFSObject &source);
    eWalk Visit(const sWalkStep &step) override { return Save(step.object); }
    bool Leave(const sWalkStep &step, eListing ended) override;
    bool WantsAgain(const cFSObject &folder) override;

    // --- One object

    // Of an object in the folder that the walk is in.
    uint64_t KeyOf(const cFSObject &object) const;
    eWalk Save(const cFSObject &object);
    // Nothing when it has to be tried again.
    std::optional<eWalk> TrySave(const cFSObject &object, bool isWhole, _guardchar<char16_t> &name);
    std::optional<eWalk> EnterFolder(const cFSObject &folder, bool isWhole, _guardchar<char16_t> &name,
                                     const _guardchar<char16_t> &targetName);
    // Tells what became of it, after asking what to do about a target that does not take it.
    std::optional<eWalk> Conclude(eCopyResult result, const cFSObject &object, _guardchar<char16_t> &name,
                                  std::u16string_view targetName);

    void Tell(eCopyResult result, const cFSObject &object, std::u16string_view targetName);

    // --- Folders of the target

    sTargetFolder &Here() { return levels_.back().target; }
    bool OpenFolders();
    std::error_code OpenFolder(size_t level);
    void CloseFolders(); // before the target is left; the walk is still in them
    void FinishFolder(size_t level);
    bool CopyFolderStreams(sLevel &folder, const sTargetFolder &parent, const std::string &name);
    void PlaceSharedFolder(const sLevel &shared, const sTargetFolder &place);
    bool LinkSharedFolder(const sTargetFolder &place, std::u16string_view name,
                          const _guardchar<char16_t> &sharedPath);

    const sCopyTask &task_;
    const bool isSingleFile_;
    cCopyDialogue &dialogue_;
    cCopyTarget target_;
    std::deque<sLevel> levels_; // the target first
    cTargetWatch watch_;
    cFileCopy files_;

    // Their paths in the target.
    std::map<std::pair<const cVFS *, uint64_t>, _guardchar<char16_t>> sharedFolders_;
};

} // namespace tessaro
