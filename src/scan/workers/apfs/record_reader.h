// Puts the objects of file-system tree leaves into a result.
//
// An object is put when its inode is met. Its attributes and extents are looked up then, wherever they stand:
// in the next leaf, or far away under the number of a data stream that a clone shares.
//
// The leaves of older trees change nothing that is live. A file that they know with other data becomes a
// second, deleted file, whose id is moved on by 2^32 until it is free.

#pragma once

#include "scan/workers/apfs/notes.h"

namespace tessaro::apfs_scan {

enum class eTree { Live, Old };

// A deleted file that was put.
struct sOldFile {
    uint64_t id;
    uint64_t changed; // the last change of its inode, which no copy keeps
};

class cRecordReader {
public:
    struct sSettings {
        uint64_t volumeFolder;
        eTree tree;
        apfs::sLayout layout;
        std::optional<uint64_t> keyIndex = {}; // without it an encrypted file does not open
        bool hasUnreadableData = false;        // no file opens, whatever its extents say
        sFreeSpaceHolder *used = nullptr;      // learns where the data lies
    };

    // The list gets the deleted files that never had a clone.
    cRecordReader(cVirtualRFS &result, sSettings settings, std::vector<sOldFile> &oldUnclonedFiles)
        : result_(result), store_(result.GetStore()), settings_(std::move(settings)),
          oldUnclonedFiles_(oldUnclonedFiles)
    {
    }

    void ParseLeafNode(const apfs::cNode &leaf, apfs::cRecordSource &records);

private:
    uint64_t IdOf(uint64_t number) const { return apfs::MakeObjectId(settings_.volumeFolder, number); }
    bool IsOld() const { return settings_.tree == eTree::Old; }

    void PutDirEntry(uint64_t folder, const apfs::sDirEntry &entry);
    void PutFolder(const apfs::sInode &inode, apfs::cRecordSource &records);
    void PutLink(const apfs::sInode &inode, apfs::cRecordSource &records);
    void PutFile(const apfs::sInode &inode, apfs::cRecordSource &records);
    std::optional<uint64_t> FindPlaceOfOldFile(uint64_t id, const cExtentMap &runs);
    void PutAttributes(uint64_t id, const std::vector<apfs::sAttribute> &attributes,
                       apfs::cRecordSource &records);
    cVRFSObjPtr *PutData(uint64_t id, const sVRFSEntry &entry, const apfs::sDataStream &stream,
                         uint64_t size);
    sVRFSEntry EntryOf(const apfs::sInode &inode) const;
    void Finish(cVRFSObjPtr *object, const apfs::sInode &inode);

    cVirtualRFS &result_;
    cVFSRSharedMemoryStorageV4 &store_;
    const sSettings settings_;
    std::vector<sOldFile> &oldUnclonedFiles_;
};

// Where the data of a file lies, also of an encrypted one.
cExtentMap RunsOf(const cVRFSObjPtr &file);

// Leads the objects whose folder had to move on to its new id.
void RepairParents(cVFSRSharedMemoryStorageV4 &store);

} // namespace tessaro::apfs_scan
