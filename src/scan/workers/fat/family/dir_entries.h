// What folders say of their files, whichever of the two formats they have.

#pragma once

#include "scan/store/vrfs_storage.h"

#include <algorithm>
#include <cstdint>
#include <deque>
#include <string>
#include <string_view>

namespace tessaro::fat_scan {

constexpr uint32_t kUnknownParent = 0;

// A file or folder without its name.
struct sEntryFacts {
    uint64_t size = 0;      // 0 for a folder of FAT
    uint64_t unwritten = 0; // of it, at its end: exFAT says so of what was only reserved, and reads as zeros
    uint32_t cluster = 0;
    uint32_t parent = kUnknownParent; // the first cluster of that folder, or the id of the root
    uint32_t nearCluster = 0;         // of its neighbour in the folder, or else of the folder
    uint32_t modified = kNoTime;
    uint32_t accessed = kNoTime;
    uint32_t created = kNoTime;
    uint16_t flags = 0; // vrfs_flag: deleted, hidden, system
    bool isFolder = false;
    bool isOnePiece = false;    // exFAT says so of data that has no chain
    bool isUnreachable = false; // on a mounted volume, which does not lead to it

    // What a mounted volume does not lead to is not live, whatever its entry says.
    uint16_t GetShownFlags() const { return isUnreachable ? flags | vrfs_flag::kDeleted : flags; }
    bool IsDeleted() const { return (flags & vrfs_flag::kDeleted) != 0; }
    bool HasData() const { return !isFolder && size != 0; }
    // It lies in its clusters, unless a later volume has used them.
    bool HasCertainPlace() const { return isOnePiece && !IsDeleted(); }
    sVRFSTimes GetTimes() const { return {modified, accessed, created}; }
    // When it came onto the volume at the earliest. A copy keeps the modification time of its original.
    uint32_t GetWritten() const
    {
        return std::max(modified == kNoTime ? 0 : modified, created == kNoTime ? 0 : created);
    }
};

struct sDirEntry : sEntryFacts {
    cVRFSName name;
};

// The entries whose place has to be guessed. They wait until all is known that is certain, and after a format
// they are all files of the volume: hence the names stand side by side in one text.
class cDeferredEntries {
public:
    void Add(const sDirEntry &entry)
    {
        names_ += entry.name.IsInCodePage() ? kInCodePage : kInUtf8;
        names_ += entry.name.Bytes();
        entries_.push_back({entry, names_.size()});
    }

    uint32_t GetCount() const { return static_cast<uint32_t>(entries_.size()); }
    sEntryFacts &operator[](uint32_t i) { return entries_[i].facts; }
    const sEntryFacts &operator[](uint32_t i) const { return entries_[i].facts; }
    sDirEntry GetWithName(uint32_t i) const
    {
        return {entries_[i].facts,
                cVRFSName(std::string(GetNameBytes(i)), names_[BeginOf(i)] == kInCodePage)};
    }
    std::string_view GetNameBytes(uint32_t i) const
    {
        const size_t at = BeginOf(i) + 1;
        return std::string_view(names_).substr(at, entries_[i].nameEnd - at);
    }

private:
    // One of these stands before each name.
    static constexpr char kInUtf8 = 0;
    static constexpr char kInCodePage = 1;

    struct sKept {
        sEntryFacts facts;
        size_t nameEnd;
    };
    size_t BeginOf(uint32_t i) const { return i == 0 ? 0 : entries_[i - 1].nameEnd; }

    std::deque<sKept> entries_;
    std::string names_;
};

} // namespace tessaro::fat_scan
