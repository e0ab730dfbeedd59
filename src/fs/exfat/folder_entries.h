// The entry sets of an exFAT folder, one after the other.
//
// Where the folder is damaged, it goes on at the next set whose sum is right.

#pragma once

#include "fs/core/object_handle.h"
#include "fs/exfat/entry_set.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace tessaro {

class cExFatFolderEntries {
public:
    explicit cExFatFolderEntries(cObjectHandle &folder);

    // The next set of any kind; nothing behind the last one.
    std::optional<sExFatEntrySet> Next();
    // Where the set began that Next has given.
    uint64_t GetOffset() const { return offset_; }

    // Where the first damage was. A name of which a part is lost is one, too.
    const std::optional<uint64_t> &GetDamage() const { return damage_ ? damage_ : cutName_; }
    // Whether the last entry has been seen, and not just the end of the folder.
    bool HasEnded() const { return hasEnded_; }

private:
    bool HasLostSector() const;

    cObjectHandle &folder_;
    std::vector<uint8_t> window_;
    cByteView bytes_;   // what is left of the window
    uint64_t next_ = 0; // where that begins in the folder
    uint64_t offset_ = 0;
    std::optional<uint64_t> damage_; // behind it there may be anything
    std::optional<uint64_t> cutName_;
    bool hasEnded_ = false;
};

} // namespace tessaro
