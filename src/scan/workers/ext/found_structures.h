// What the scan has seen of ext and UFS: superblocks, descriptors, inodes, extent leaves and the first blocks
// of folders. An inode knows neither its number nor its volume; only its place in a table tells both, and so
// inodes are kept by their places until the volumes are known.

#pragma once

#include "base/containers/arena.h"
#include "fs/ext/superblock.h"
#include "fs/ufs/ufs_layout.h"
#include "scan/core/scan_worker.h"

#include <algorithm>
#include <deque>
#include <map>

namespace tessaro {

class cScanStateReader;
class cScanStateWriter;

namespace ext_scan {

using cVolumeKey = std::pair<uint64_t, uint64_t>; // the halves of a UUID

// One ext volume, whatever copies of its superblock were seen.
struct sExtVolumeRec {
    static constexpr uint32_t kVotesOfMounted = 0xFFFF;

    int64_t start = 0; // sector; it may lie before the scanned range
    uint64_t blockCount = 0;
    uint32_t groupCount = 0;
    uint32_t descriptorSize = 0;
    uint32_t blockSize = 0;
    uint32_t inodeSize = 0;
    uint32_t journalInode = 0;
    uint32_t inodesPerGroup = 0;
    std::map<uint32_t, uint64_t> inodeTables = {}; // blocks, by group
    std::map<uint64_t, uint32_t> votes = {};       // how many superblocks put the start at a sector
    uint64_t superblockSector = 0;                 // of one that agrees with the start; not saved
    uint64_t presentSectors = 0; // of the smaller one that lies over a former one; not saved

    uint64_t GetSectorCount() const { return blockCount * (blockSize / kBlockSize); }
    void SetGeometry(const sExtSuperblock &superblock, int64_t startSector);
    // Takes the tables of groups that have none yet.
    void AddDescriptors(uint64_t firstGroup, cByteView descriptors);
    bool IsMounted() const { return start == 0 && votes.contains(0) && votes.at(0) >= kVotesOfMounted; }
    // The rebuild has put it where a later one begins, whatever its only superblock said.
    bool IsFormer() const
    {
        return blockSize != 0 && votes.size() == 1 && !votes.contains(static_cast<uint64_t>(start));
    }
};

struct sUFSVolumeRec {
    int64_t start = 0;
    sUfsGeometry geometry;
    bool isMounted = false; // not saved
};

// Whether two volumes have no sector in common. A clone lies beside its volume; where they overlap, one is
// what the other was before it was moved.
constexpr bool LieApart(int64_t start, uint64_t sectorCount, int64_t otherStart, uint64_t otherSectorCount)
{
    const uint64_t distance = static_cast<uint64_t>(otherStart) - static_cast<uint64_t>(start);
    return start < otherStart ? distance >= sectorCount : 0 - distance >= otherSectorCount;
}

// In the order in which they are saved.
enum class eInodeMap { ExtBlockMap, Ufs1, Snap, Ufs1BigEndian, Ufs2, Ufs2BigEndian, ExtExtents };
constexpr size_t kInodeMaps = 7;

// What the rebuild needs of an inode that cannot be read again. One without a type only says that an inode
// stands here: an empty or an inline one, of which too little can be tested to trust its content.
struct sInodeRec {
    uint64_t place = 0; // byte of the range
    uint64_t size = 0;
    const uint8_t *area = nullptr; // the pointers as on the disk, without the zeros behind them
    uint32_t modified = 0;
    uint32_t accessed = 0;
    uint32_t changed = 0;
    eInodeType type = eInodeType::None;
    uint8_t permissions = 0;
    uint8_t areaSize = 0;

    sInodeInfo Unpack(eInodeMap map) const;
};
using cInodeRecs = std::pmr::deque<sInodeRec>;

struct sExtentLeafRec {
    uint32_t logicalSpan = 0;
    cByteView entries;
};

struct sDirBlockRec {
    uint32_t parent = 0;
    uint32_t self = 0;
    uint32_t entryCount = 0;
    cByteView entries; // for each: inode u32, name length u8, name
};

// Whether bytes that may be anything are an ext inode, by its flags, its empty fields and its times. Random
// ones pass once in some millions.
bool IsPlausibleExtInode(cByteView slot);
// Whether an inode counts as many sectors as its data has in blocks of this size. One that a former volume
// with other blocks has left does not. A volume with clusters counts whole ones, and one with inodes for
// large attributes counts those too: more sectors are right when the blocks hold the whole file, unless
// larger blocks explain them. True where the inode alone cannot tell: its data needs a tree, is encrypted, or
// is so large that blocks are counted in place of sectors.
bool CountsBlocksOf(cByteView inode, uint32_t blockSize);
// Whether the bytes begin with the "." and ".." of an ext folder.
bool IsFirstDirBlock(cByteView bytes);

class cFoundStructures {
public:
    explicit cFoundStructures(uint64_t sourceSectors) : sourceSectors_(sourceSectors) {}

    void Scan(const cScanChunk &chunk);
    bool RecordExtentLeaf(uint64_t sector, cByteView bytes);
    bool IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const;

    // In ascending order of their places.
    const cInodeRecs &GetInodes(eInodeMap map) const { return inodes_[static_cast<size_t>(map)]; }
    const std::map<uint64_t, sDirBlockRec> &GetDirBlocks() const { return dirBlocks_; }

    // See saved_state.cpp.
    void Save(cScanStateWriter &out) const;
    bool Load(cScanStateReader &in);

    std::map<cVolumeKey, sExtVolumeRec> extVolumes;
    std::multimap<uint64_t, sUFSVolumeRec> ufsVolumes; // by id, which clones share

    // The descriptors behind the last superblock, which later sectors will bring.
    struct sPendingTable {
        sExtVolumeRec *volume = nullptr;
        uint64_t start = 0;
        uint64_t end = 0;
    };
    sPendingTable pending;

private:
    void CollectDescriptors(uint64_t sector, cByteView bytes);
    bool RecordExtSuperblock(uint64_t sector, cByteView bytes);
    bool RecordUfsSuperblock(uint64_t sector, cByteView bytes);
    void RecordInodeSlots(uint64_t sector, cByteView bytes);
    bool RecordExtInode(uint64_t place, cByteView slot);
    bool RecordUfsInode(eInodeMap map, uint64_t place, cByteView slot);
    void RecordDirBlock(uint64_t sector, cByteView bytes);
    // False when the place has one already.
    bool AddInode(eInodeMap map, uint64_t place, const sInodeInfo &inode);

    void SaveInodes(cScanStateWriter &out, eInodeMap map) const;
    bool LoadInodes(cScanStateReader &in, eInodeMap map);
    bool LoadExtentInodes(cScanStateReader &in);
    bool LoadExtentLeaves(cScanStateReader &in);
    bool LoadDirBlock(cScanStateReader &in);

    uint64_t sourceSectors_;
    cArena pages_;
    std::pmr::vector<cInodeRecs> inodes_{kInodeMaps, &pages_};
    std::map<uint32_t, std::map<uint64_t, sExtentLeafRec>> extentLeaves_; // by first logical block and sector
    std::map<uint64_t, sDirBlockRec> dirBlocks_;                          // by sector
};

inline cVolumeKey KeyOf(const cExtUuid &uuid) { return {cByteView(uuid).U64(0), cByteView(uuid).U64(8)}; }

constexpr bool IsBigEndian(eInodeMap map)
{
    return map == eInodeMap::Ufs1BigEndian || map == eInodeMap::Ufs2BigEndian;
}

// For ext it gives the width of the pointers.
constexpr const sUfsInodeLayout &LayoutOf(eInodeMap map)
{
    const bool isUfs2 = map == eInodeMap::Ufs2 || map == eInodeMap::Ufs2BigEndian;
    return isUfs2 ? kUfs2Inode : map == eInodeMap::Snap ? kSnapInode : kUfs1Inode;
}

} // namespace ext_scan
} // namespace tessaro
