// The entries of a FAT folder, one after the other, with their long names.
//
// An entry that is damaged is passed over alone where the rest of its sector is sound. Else the folder goes
// on at the next sector that holds entries beyond doubt.

#pragma once

#include "fs/fat/dir_entry.h"

#include <cstddef>
#include <optional>

namespace tessaro {

// Whether a folder begins here that is not the root.
bool BeginsFatFolder(cByteView data);

class cFatFolderEntries {
public:
    enum class eFolder { Root, Other };

    cFatFolderEntries(cByteView data, eFolder folder);

    // The next file, folder or label, deleted ones too; nothing behind the last one.
    std::optional<cFatDirEntry> Next();
    // The long name of the entry that Next has given, or nothing.
    const _guardchar<char16_t> &GetLongName() const { return longName_; }

    // Goes on behind the last entry, where entries from former times stand. False when there are none.
    bool GoBehindEnd();

    // Where the first damage was.
    const std::optional<size_t> &GetDamage() const { return damage_; }
    // Whether the last entry has been seen, and not just the end of the data.
    bool HasEnded() const { return hasEnded_; }

private:
    size_t FindEntries(size_t sector) const;
    size_t FindInSector(size_t at) const;
    size_t FindBehind(size_t at) const;
    size_t FindBehindFalseEnd(const cFatDirEntry &end) const;
    void SkipDamage(size_t sector);

    cByteView data_;
    size_t at_ = 0;
    cFatLongName pieces_;
    _guardchar<char16_t> longName_;
    std::optional<size_t> damage_;
    bool hasEnded_ = false;
};

} // namespace tessaro
