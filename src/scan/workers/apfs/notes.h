// What the scan saw of APFS, by the sector where it begins. All of it but the keys comes from ScanSectors.

#pragma once

#include "base/text/code_pages.h"
#include "fs/apfs/encryption.h"
#include "scan/store/virtual_rfs.h"

#include <map>

namespace tessaro::apfs_scan {

using apfs::sUuid;

// Where the container begins in which that sector is the start of that block. Before the scanned range the
// number wraps around.
constexpr uint64_t ContainerStartOf(uint64_t sector, uint64_t block,
                                    uint32_t blockSize = apfs::kUsualBlockSize)
{
    return sector - block * (blockSize / kBlockSize);
}

struct sContainerSbRec {
    uint64_t xid;
    uint64_t objectMap;
    uint32_t blockSize;
    uint32_t nextDescriptor;
};

struct sOmapObjRec {
    uint64_t tree;
    uint64_t id;
};

struct sVolumeVersion {
    uint64_t objectMap;
    uint64_t rootTreeId;
};

struct sVolumeRec {
    static constexpr int32_t kNoIndex = -1;

    // An older superblock adds its version and changes nothing else.
    void AddVersion(const apfs::cVolumeSuperblock &superblock);

    uint64_t xid = 0;
    int32_t index = kNoIndex; // among the volumes of its container
    _guardchar<char> name;
    std::map<uint64_t, sVolumeVersion> versions; // by transaction

    // Not saved, but worked out when results are built.
    bool isEncrypted = false;
    std::optional<uint64_t> importedXid = {};
};
using cVolumes = std::map<sUuid, sVolumeRec>;

struct sSnapshotSbRec {
    uint64_t rootTreeId;
    uint32_t localTime;
};

struct sOmapNodeEntry {
    uint64_t target = 0; // the block of the object, or of the child node
    uint64_t id = 0;
};

struct sOmapNodeRec {
    uint64_t id;
    uint64_t xid;
    uint8_t level;
    std::vector<sOmapNodeEntry> entries;
};

struct sFsLeafRec {
    uint64_t id;
    uint64_t xid;
    bool isUsed = false; // a tree of some volume has it
};

struct sVolumeKey {
    sSecret<std::array<uint8_t, cAPFSDecrypt::kKeySize>> bytes;
    int32_t index = 0;
};

struct sVolumeKeySet {
    uint16_t count = 0;
    std::map<sUuid, sVolumeKey> keys;
};

struct sNotes {
    std::map<uint64_t, sContainerSbRec> containerSuperblocks;
    std::map<uint64_t, sOmapObjRec> objectMaps;
    std::map<uint64_t, sUuid> volumeSuperblocks;
    std::map<uint64_t, sOmapNodeRec> objectMapNodes;
    std::map<uint64_t, sFsLeafRec> leaves;

    cVolumes volumes;
    std::map<sUuid, std::map<uint64_t, sSnapshotSbRec>> snapshots; // of each volume, by transaction
    std::map<uint64_t, sVolumeKeySet> keySets;                     // by the first sector of their container
};

// How a container was found.
enum class eLevel : uint32_t {
    Mounted = 0,
    Checkpoint = 1,
    VolumeObjectMap = 2,
    ObjectMapNodes = 3,
    Leaves = 100
};

struct sContainerRec {
    uint64_t start = 0; // a sector
    uint32_t blockSize = apfs::kUsualBlockSize;
    eLevel level = eLevel::Leaves;
    uint64_t checkpointXid = 0; // of the newest one that was found
    cVolumes volumes = {};
    std::map<int32_t, sUuid> importedVolumes = {}; // by their index
    bool hasLostVolumes = false;                   // the import could not read them all
    std::unique_ptr<cVirtualRFS> result = {};

    uint64_t SectorOf(uint64_t block) const { return start + block * (blockSize / kBlockSize); }
};

// The leaves that lie in one container and in no other.
struct sOwnLeaves {
    std::vector<const sOmapNodeRec *> ofObjectMaps;
    std::vector<uint64_t> ofFileTrees; // sectors
};

// The scanned range, for what is read after the scan.
struct sSource {
    sPartRecord *record = nullptr;
    std::shared_ptr<cBaseIO> io; // begins with the range
    std::vector<uint64_t> memberStarts;
    int codePage = kUtf8CodePage;

    apfs::sLayout LayoutOf(const sContainerRec &container) const;
    apfs::sBlockSource BlocksOf(const sContainerRec &container) const;
    // With nothing but its root; null when the range cannot be opened.
    std::unique_ptr<cVirtualRFS> MakeResult() const;
};

} // namespace tessaro::apfs_scan
