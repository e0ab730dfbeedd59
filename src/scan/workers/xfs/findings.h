// What a scan keeps of the XFS structures that it meets. Nothing here knows to which volume they belong, so
// block and inode numbers stay as the disk has them. Positions count from the start of the scanned range.

#pragma once

#include "base/containers/arena.h"
#include "base/containers/tree_map.h"
#include "fs/xfs/attributes.h"
#include "fs/xfs/directory.h"
#include "fs/xfs/extents.h"
#include "fs/xfs/log_record.h"

#include <vector>

namespace tessaro {
class cScanStateReader;
class cScanStateWriter;
} // namespace tessaro

namespace tessaro::xfs_scan {

// Folder entries are kept packed: u64 inode, u8 length, name.
void PackEntry(std::vector<uint8_t> &packed, uint64_t inode, std::string_view name);
// Takes the first one off.
sXfsDirEntry UnpackEntry(cByteView &packed);

// EM: with extent records, BT: with a bmap B+tree, Lcl: with its data in the inode, Del: deleted. A deleted
// inode has lost its mode, so only its blocks can tell what a DelObj was. Saved scans hold the numbers.
enum class eInode : uint8_t {
    None,
    EMFile,
    BTFile,
    LclFolder,
    LclDelFolder,
    EMFolder,
    EMDelObj,
    BTFolder,
    BTDelObj,
    LclLink,
    EMLink,
    LclLinkDel,
};

struct sInodeRec {
    uint64_t ownNumber = 0; // 0 before version 3
    uint64_t size = 0;      // of a local folder: its parent
    // Extent records, a tree's candidate children (u64 each), a link's target, or a local folder's live
    // entries followed by the salvaged ones.
    cByteView bytes = {};
    uint32_t modified = 0;
    uint32_t accessed = 0;
    uint32_t changed = 0;
    uint32_t generation = 0;
    uint32_t volume = 0;    // the first bytes of its volume's UUID; 0 before version 3
    uint64_t lastWrite = 0; // orders the inodes with the same `volume`
    uint16_t level = 0;     // of a tree's root
    uint16_t liveBytes = 0; // of a local folder's entries
    eInode kind = eInode::None;
    uint8_t ownerBits = 0;

    bool isProcessed = false; // some volume has made an object of it
    uint32_t emittedBy = 0;   // the last rebuild that dealt with it

    bool IsTree() const
    {
        return kind == eInode::BTFile || kind == eInode::BTFolder || kind == eInode::BTDelObj;
    }
    bool IsFile() const { return kind == eInode::EMFile || kind == eInode::BTFile; }
    bool IsLocalFolder() const { return kind == eInode::LclFolder || kind == eInode::LclDelFolder; }
    bool IsLiveFolder() const
    {
        return kind == eInode::LclFolder || kind == eInode::EMFolder || kind == eInode::BTFolder;
    }
    bool IsDeletedObject() const { return kind == eInode::EMDelObj || kind == eInode::BTDelObj; }
    bool IsDeleted() const
    {
        return IsDeletedObject() || kind == eInode::LclDelFolder || kind == eInode::LclLinkDel;
    }
};

struct sDirBlockRec {
    uint64_t dot = kXfsNone;
    uint64_t dotDot = kXfsNone;
    uint64_t owner = 0; // these two are 0 before version 5
    uint64_t ownSector = 0;
    cByteView live = {}; // without "." and ".."
    cByteView salvaged = {};
    uint32_t blockSize = 0;
    uint32_t consumedBy = 0; // the last rebuild in which a folder took its entries
};

struct sBmapNodeRec {
    uint64_t firstChild = 0;
    uint16_t blockSize = 0; // a guess, on which the first child depends
    uint16_t level = 0;
};

// A file as the log knew it last. The inode may be another's by now.
struct sLoggedFileRec {
    cByteView extents = {};    // empty also where the log tells only that the file was deleted
    uint64_t extentsWrite = 0; // their own `lastWrite`
    uint64_t size = 0;
    uint64_t extentCount = 0; // more than there are where it had outgrown its list
    uint64_t lastWrite = 0;   // these two as those of an inode
    uint32_t volume = 0;
};

class cFindings {
public:
    void SetSourceSectors(uint64_t count) { sourceSectors_ = count; }

    // Each of these gets the bytes from the structure's start on, as many as there are, and answers whether
    // one begins there.
    bool RecordSymlinkBlock(cByteView bytes, uint64_t sector);
    bool RecordDirBlock(cByteView bytes, uint64_t sector);
    bool RecordBmapBlock(cByteView bytes, uint64_t sector);
    void RecordInode(cByteView bytes, uint64_t position);
    bool RecordLogRecord(cByteView bytes);

    bool IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const;

    // The notes stand behind all else, as saved_state.cpp says.
    void Save(cScanStateWriter &out, bool notesFollow) const;
    void SaveNotes(cScanStateWriter &out) const;
    bool Load(cScanStateReader &in, bool &notesFollow);
    void LoadNotes(cScanStateReader &in);

    // By sector.
    cArenaTreeMap<uint64_t, sDirBlockRec> dirBlocks;
    cArenaTreeMap<uint64_t, sXfsBmapBlock> bmapLeaves;
    cArenaTreeMap<uint64_t, sBmapNodeRec> bmapNodes;
    // By byte.
    cArenaTreeMap<uint64_t, sInodeRec> inodes;
    cArenaTreeMap<uint64_t, sXfsAttrFork> attrForks;
    cArenaTreeMap<uint64_t, uint32_t> symlinkBlocks; // the bytes of the target in each
    // By inode and generation. A saved scan does without.
    cArenaTreeMap<std::pair<uint64_t, uint32_t>, sLoggedFileRec> loggedFiles;

private:
    // Block numbers have gaps, at most as many as there are blocks.
    bool CanBeBlock(uint64_t number) const { return number != 0 && number / 2 <= sourceSectors_; }

    void SalvageDirEntries(const sXfsDirBlock &block, const sXfsDirEntries &entries, bool hasFileTypes);

    // Each fills in the kind and what belongs to it, or answers false.
    bool RecordLiveInode(const sXfsInode &inode, sInodeRec &record);
    bool RecordDeletedInode(const sXfsInode &inode, sInodeRec &record);
    bool RecordBmapRoot(sXfsBmapRoot root, eInode kind, sInodeRec &record);
    bool RecordShortformDir(const sXfsInode &inode, eInode kind, sInodeRec &record);
    bool RecordDeletedLocalLink(cByteView fork, sInodeRec &record);
    uint64_t CountExtentRecords(cByteView fork) const;

    bool LoadInode(cScanStateReader &in, sInodeRec &inode);

    uint64_t sourceSectors_ = 0;
    cXfsLogReader log_;
    cArena pages_;                // for the bytes of all records
    std::vector<uint8_t> packed_; // the entries of the record that is being made
};

} // namespace tessaro::xfs_scan
