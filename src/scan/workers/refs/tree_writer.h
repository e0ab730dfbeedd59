// Puts the folders and files of a ReFS volume into the store of a result.
//
// A scan sees a file once for each old copy of its folder's page. The rows come newest first, and one that
// tells of a file which is there already is dropped. Two rows mean the same file when its data begins at the
// same byte and it was created at the same time: clones share the bytes, but not the time. A file without
// such a byte is known by folder, name and time, and so comes back twice when it was renamed.

#pragma once

#include "fs/refs/tables.h"
#include "scan/store/occupied_space.h"
#include "scan/store/vrfs_storage.h"

#include <cstdint>
#include <optional>
#include <unordered_map>
#include <unordered_set>

namespace tessaro::refs_scan {

// The tables of version 1 below the root are the volume's own, though they look like folders.
constexpr uint16_t FlagsOfEntriesIn(uint64_t folder)
{
    return folder < kReFsRootFolder ? vrfs_flag::kSystem : 0;
}

// Name, parent and times.
sVRFSEntry StoreEntryOf(const sReFsEntry &entry, uint64_t folder);

// A file's id is made of its first byte; where it has none, or a clone has that id, of the byte of its row.
// Data that is unreadable or broken makes a file that does not open.
cVRFSObjPtr *PutFileData(cVFSRSharedMemoryStorageV4 &store, const sVRFSEntry &entry, const sReFsData &data,
                         std::optional<uint64_t> rowPlace, eVRFSTransform transform = eVRFSTransform::None);

struct sFoundFile {
    sVRFSEntry entry;
    uint64_t version = 0; // of its page
    uint64_t created = 0; // as Windows counts; version 1 has no clones, and does not ask
    std::optional<uint64_t> rowPlace = {};
    uint16_t flags = 0;
    // It comes behind all others, and takes the place of a name that the file had before it was moved.
    bool isMoved = false;
};

class cTreeWriter {
public:
    // What the store holds already is live and never changes, and whatever is added to that is deleted.
    cTreeWriter(cVFSRSharedMemoryStorageV4 &store, eReFs version, bool isImported, uint64_t sectorCount);

    void PutFolder(uint64_t folder, const sVRFSEntry &entry);
    void PutFile(const sFoundFile &file, const sReFsData &data);

    // Whether a newer page of the folder had this name. Then the page that has it now was replaced, and what
    // only that one tells of is deleted.
    bool NoteName(uint64_t folder, std::string_view name, uint64_t version);

    // Equal for the rows of one name of one file.
    static uint64_t KeyOfName(const sFoundFile &file);

private:
    struct sKnown {
        uint64_t replaceable; // the id, while a later name may take its place
        uint64_t version;
    };

    bool IsLive(const sFoundFile &file, const sReFsData &data) const;
    bool MakeRoom(const sFoundFile &file, const sReFsData &data, uint64_t key);
    bool IsOverwritten(const sFoundFile &file, const cExtentMap &runs) const;
    uint64_t KeyOfPlace(int64_t place, uint64_t created) const;

    cVFSRSharedMemoryStorageV4 &store_;
    const eReFs version_;
    const bool isImported_;
    cOccupiedSpace occupied_;           // by the files of the import, or else by those of newer rows
    std::unordered_set<uint64_t> live_; // their keys, with the time in seconds: the store keeps no more
    std::unordered_map<uint64_t, sKnown> found_;
    std::unordered_map<uint64_t, uint64_t> newestOfPath_; // the version, by the key of folder and name
};

} // namespace tessaro::refs_scan
