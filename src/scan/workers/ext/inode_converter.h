// Turns the inodes of one volume into objects of a store. The import of a mounted volume, the rebuild of a
// found one and the journal all go this way.

#pragma once

#include "fs/core/space/free_space.h"
#include "fs/ext/superblock.h"
#include "fs/ufs/ufs_layout.h"
#include "fs/unix/dir_entries.h"
#include "io/base_io.h"
#include "scan/store/vrfs_storage.h"
#include "scan/workers/ext/leftovers.h"

#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

namespace tessaro::ext_scan {

struct sDirBlockRec;

// The scanned range, read through a cache.
class cSource {
public:
    explicit cSource(std::unique_ptr<cBaseIO> range);

    uint64_t GetSize() const { return size_; }
    // All of it, or the answer is false.
    bool Read(int64_t offset, std::span<uint8_t> buffer) const;

private:
    uint64_t size_;
    std::unique_ptr<cBaseIO> io_;
};

// Where the inodes of a volume stand.
struct sIGrpInfo {
    struct sTable {
        uint32_t group = 0;
        uint64_t offset = 0; // from the volume's first byte
        uint64_t firstInode = 0;
        uint32_t inodeCount = 0;
        // Of the object that the first inode has in the store. Where volumes share a table, it is that of the
        // one whose inodes were converted.
        uint64_t firstId = 0;
    };

    uint32_t inodeSize = 0;
    std::vector<sTable> tables;
};

// What is the same for all inodes of a volume.
struct sTarget {
    int64_t start = 0; // byte of the range
    sUnixFormat format;
    const sUfsInodeLayout *ufsInode = nullptr; // null for ext
    uint32_t inodesPerGroup = 1;
    // Of a volume that shares its result with another one. It is added to every inode number but the root's.
    uint64_t idBase = 0;
    bool isFormer = false;             // it lies under a mounted volume, and so all its objects are deleted
    sFreeSpaceHolder *space = nullptr; // learns of the blocks of live objects
};

// An older state of an inode has the number of that version added to its id, times this.
constexpr uint64_t kVersionStep = uint64_t{1} << 32;
constexpr uint64_t kMostVersions = 0xFFFE; // the next is kept for a folder of a former volume

// Runs of a volume that begins at this byte as runs of the range. What lies before the range is lost.
cExtentMap PlaceRuns(const cExtentMap &runs, int64_t start);

class cInodeConverter {
public:
    // An inode, and what is to become of it.
    struct sInode {
        sInodeInfo info;
        cByteView bytes; // empty where only the scan's record is left
        uint64_t number = 0;
        uint64_t id = 0;
        bool isDeleted = false;
    };
    struct sFolder {
        uint64_t number = 0;
        uint64_t id = 0;
        bool isDeleted = false;
        cExtentMap runs; // on the volume
    };

    cInodeConverter(const cSource &source, cVFSRSharedMemoryStorageV4 &store, const sTarget &target);
    cInodeConverter(const cInodeConverter &) = delete;

    const sTarget &GetTarget() const { return target_; }
    const cSource &GetSource() const { return source_; }
    cVFSRSharedMemoryStorageV4 &GetStore() const { return store_; }
    const cReadVolume &GetReader() const { return read_; }
    uint64_t IdOf(uint64_t number) const { return number == kRootInode ? number : target_.idBase + number; }

    // The bits of the slots of a table that are in use; empty when they are not known.
    std::vector<uint8_t> ReadInodeBitmap(const sExtGroup &group) const;
    std::vector<uint8_t> ReadInodeBitmap(const sUfsGeometry &geometry, uint32_t group) const;

    // Makes an object of a slot of an inode table, unless its id has one or its blocks cannot be found.
    void ConvertInode(cByteView bytes, const sIGrpInfo::sTable &table, uint64_t index, cByteView bitmap);
    void ConvertRecord(const sInodeInfo &info, uint64_t number);

    // The two halves of that. The runs are those on the volume, none for data that lies in none; nothing when
    // the inode is to give no object.
    std::optional<cExtentMap> MapInode(const sInode &inode, const cReadVolume &read) const;
    void PutInodeObject(const sInode &inode, const cExtentMap &runs, const cReadVolume &read);

    // Tells the store the entries of the folders that were put since the last time. The objects come first,
    // for the store would take a name from slack for good when its object comes later. Where the tables are
    // given, a live folder that names an inode in a bad sector counts as one that lost entries.
    void ReadFolders(const sIGrpInfo &geometry = {});
    const std::vector<sFolder> &GetFolders() const { return folders_; }
    // The extent nodes, indirect blocks and attributes of live inodes, as runs of the range.
    const std::vector<sExtent> &GetLiveMetadata() const { return liveMetadata_; }
    // Of the deleted objects: seconds, above 30 bits of nanoseconds.
    const std::unordered_map<uint64_t, uint64_t> &GetLastChanges() const { return lastChanges_; }
    // The object is a version from the journal. Its slot may show that the driver deleted it.
    void NoteVersion(uint64_t id, bool wasDeleted) { versions_[id] = wasDeleted; }
    // Takes names and parents from the first blocks of folders that no live object has. Such a block may be
    // one of a former volume.
    void LinkDirBlocks(std::span<const sDirBlockRec *const> blocks, const sIGrpInfo &geometry);
    // What the ".." of a folder says; it holds unless the folder is listed somewhere.
    void SuggestParent(uint64_t folder, uint64_t parent);
    // Keeps the files of which an ext volume is made from being taken for the person's.
    void NameSystemFiles(uint32_t journalInode, const std::optional<sExtSuperblock> &superblock);

    cLeftoverNumbering numbering;

private:
    void RestoreLostBits(std::vector<uint8_t> &bitmap, uint64_t offset, uint64_t freeInodes,
                         uint64_t writtenInodes) const;
    bool IsLeftoverInode(cByteView slot) const;
    void Convert(sInode inode);
    cVRFSObjPtr *PutObject(const sInode &inode, const cExtentMap &runs);
    void PutExtAttributes(const sInode &inode, const cReadVolume &read);
    void ReadFolder(const sFolder &folder, const sIGrpInfo &geometry);
    bool IsInodeLost(uint64_t number, const sIGrpInfo &geometry) const;
    void AddName(const sDirEntry &entry, uint64_t folder, eDirEntry kind);
    void AddStrayName(const sDirEntry &entry, uint64_t folder);
    void VoteOnNumbering(std::span<const sDirBlockRec *const> blocks, const sIGrpInfo &geometry);
    bool IsLive(uint64_t id) const;
    bool IsLeftover(uint64_t id) const;
    uint64_t GroupOf(uint64_t number) const;
    uint64_t FormerIdOf(uint64_t number) const;

    const cSource &source_;
    cVFSRSharedMemoryStorageV4 &store_;
    sTarget target_;
    cReadVolume read_;
    cReadVolume readAndMark_;
    std::vector<sFolder> folders_;
    size_t foldersRead_ = 0;
    std::vector<sExtent> liveMetadata_;
    std::unordered_map<uint64_t, uint64_t> lastChanges_;
    std::unordered_map<uint64_t, bool> versions_;
};

} // namespace tessaro::ext_scan
