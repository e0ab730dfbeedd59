// The folder that a copy writes into, and what the copy has written there.
//
// A name that is taken is never touched here: whatever is made gets a free one.

#pragma once

#include "copyout/target/target_names.h"
#include "platform/folders.h"

#include <cstdint>
#include <functional>
#include <string>
#include <system_error>
#include <unordered_map>
#include <unordered_set>

namespace tessaro {

struct sTargetFolder {
    platform::cFolder folder;
    _guardchar<char16_t> path; // from the target on, which is ""
    uint64_t key = 0;          // of the path, whatever the case of its letters
    bool isMade = false;       // by the copy

    _guardchar<char16_t> PathOf(std::u16string_view name) const;
    size_t GetDepth() const; // 0 for the target
};

// Makes the file that is to get the name when it is whole, and answers what it is called until then. Fails
// with file_exists when the name is taken.
std::error_code MakePartialFile(const platform::cFolder &folder, const std::string &name,
                                platform::cFile &file, std::string &partialName);

class cCopyTarget {
public:
    // The target's disk is the one mounted at `mountPath`, or when that is empty the one that holds the path
    // now.
    cCopyTarget(_guardchar<char16_t> path, std::string mountPath);

    const _guardchar<char16_t> &GetPath() const { return path_; }
    const std::string &GetMountPath() const { return mountPath_; }
    void MoveTo(_guardchar<char16_t> path);
    // Of something in it, as people read it.
    _guardchar<char16_t> WholePath(std::u16string_view pathInTarget) const;

    // The target itself, which is made when it is missing, but only on its disk: what lies below the mount
    // point of one that was taken away is not the target.
    std::error_code Open(sTargetFolder &folder);
    bool IsDiskThere() const;
    bool IsStillAt(const sTargetFolder &folder) const;
    // Whether it lies on NTFS, exFAT or FAT. Known once it was opened.
    bool IsOfWindows() const { return namesFor_ == eNamesFor::Windows; }
    eNamesFor GetNamesFor() const { return namesFor_; }

    // A new folder of that name, or the one that is there. When something else has the name it is numbered:
    // "a(1)".
    enum class eExisting { Enter, LeaveAlone };
    std::error_code EnterFolder(const sTargetFolder &parent, std::u16string_view name, sTargetFolder &folder,
                                eExisting existing = eExisting::Enter);

    // Makes something that answers file_exists when its name is taken.
    using cMake = std::function<std::error_code(const std::string &name)>;
    // On a disk of Windows "a" is taken by "A", too. NTFS as Linux mounts it holds both, but Windows opens
    // one of them, whichever is meant.
    std::error_code Make(const sTargetFolder &folder, std::u16string_view name, const cMake &make);
    // The same under that name or the first free one.
    std::error_code MakeUnderFreeName(const sTargetFolder &folder, std::u16string_view name, eNumberAt place,
                                      const cMake &make, _guardchar<char16_t> &made);
    // The same when it is known that the name is taken.
    std::error_code MakeNumbered(const sTargetFolder &folder, std::u16string_view name, eNumberAt place,
                                 const cMake &make, _guardchar<char16_t> &made);

    // Whether the copy wrote the file, on a target that may take "A" for "a".
    bool HasWritten(const sTargetFolder &folder, std::u16string_view name) const;
    void RememberWritten(const sTargetFolder &folder, std::u16string_view name);

    // The disk was taken away before it had a file that the copy wrote. When it is back, what it has under
    // that name is of no use, and the copy may replace it.
    void RememberLost(std::u16string_view pathInTarget);
    bool HasLost(const sTargetFolder &folder, std::u16string_view name) const;

private:
    void NoteNamesIn(const sTargetFolder &folder);

    _guardchar<char16_t> path_;
    std::string mountPath_;
    eNamesFor namesFor_ = eNamesFor::Host;
    // On a disk of Windows, of each name in whatever letters: a hash of how it is written there.
    std::unordered_map<uint64_t, size_t> spellings_;
    std::unordered_set<uint64_t> noted_; // the folders that were there before, and whose names are known
    std::unordered_set<uint64_t> written_;
    std::unordered_set<uint64_t> lost_;
    std::unordered_map<uint64_t, unsigned> numbers_; // the highest that was given to a name
};

} // namespace tessaro
