// What the scan saw of HFS+: volume headers, header nodes, journals, and the records of leaf nodes. All are
// kept by their first sector.
//
//   journal header, in the byte order of the Mac that wrote it
//       0  u32 "JNLx"     4  u32 0x12345678     24  u64 bytes

#pragma once

#include "base/containers/arena.h"
#include "fs/hfsplus/records.h"

#include <array>
#include <map>
#include <vector>

namespace tessaro {

class cScanChunk;

namespace hfs_scan {

using cHeaderSector = std::array<uint8_t, kBlockSize>;
template <class Note> using cBySector = std::map<int64_t, Note>;

// Whether the numbers of a volume header agree with each other; its signature is not looked at.
bool IsPlausible(const cHfsVolumeHeader &header);

// Keeps the bytes that records point to, which would else be gone with their node.
class cRecordPool {
public:
    cByteView Keep(cByteView bytes) { return memory_.Keep(bytes); }
    sCatalogRecord Keep(sCatalogRecord record);
    sAttributeRecord Keep(sAttributeRecord record);

private:
    cArena memory_;
};

struct sExtentsNodeRec {
    std::vector<sExtentsRecord> records; // of data forks
    bool isInJournal = false;
};

class cNotes {
public:
    // A layout is a node size, and this where keys are padded.
    static constexpr uint32_t kPaddedKeys = 0x10000;

    // Files that are larger than the source are taken for damage.
    void SetSourceSectors(uint64_t count) { sourceSectors_ = count; }

    void ScanSectors(const cScanChunk &chunk);
    // A node that was read elsewhere. False when it is no leaf of any of the three trees.
    bool NoteLeaf(const cBTreeNode &node, int64_t sector);
    bool HasAnyIn(int64_t first, int64_t end) const;

    cBySector<sBTreeHeader> headerNodes;
    cBySector<cHeaderSector> volumeHeaders;
    cBySector<uint64_t> journals; // their lengths in sectors
    // Of the Finder's information these records keep the two bytes of flags.
    std::map<uint32_t, cBySector<std::vector<sCatalogRecord>>> catalogLayouts;
    cBySector<sExtentsNodeRec> extentsNodes;
    cBySector<std::vector<sAttributeRecord>> attributeNodes;
    // From the journal of the mounted volume, in its order.
    std::vector<sAttributeRecord> journalAttributes;
    cRecordPool pool;

private:
    std::optional<int64_t> FindJournalAround(int64_t sector) const;
    bool NoteHeaderNode(cByteView bytes, int64_t sector);
    bool NoteJournal(cByteView bytes, int64_t sector);
    bool NoteVolumeHeader(cByteView bytes, int64_t sector);
    void NoteLeafOfAnySize(const cScanChunk &chunk, uint32_t index);

    void ParseCatalogLeaf(const cBTreeNode &node, int64_t sector);
    void ParseExtentsLeaf(const cBTreeNode &node, int64_t sector);
    void ParseAttributesLeaf(const cBTreeNode &node, int64_t sector);

    uint64_t sourceSectors_ = 0;
};

} // namespace hfs_scan
} // namespace tessaro
