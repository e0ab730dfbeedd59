// What HFS+ writes: the volume header, forks, and the records of its three trees. The reader and the scan
// both decode them here. Numbers are big-endian, names UTF-16.
//
//   volume header (at byte 1024, and again 1024 bytes before the end)
//       0  "H+" or "HX"     12  u32 block of the journal's description     16  u32 created
//      40  u32 block size   44  u32 blocks     48  u32 free blocks
//     112  forks of the files: allocation, extents, catalog, attributes, startup
//
//   fork     0  u64 size     12  u32 blocks     16  8 x {u32 first block, u32 blocks}
//
//   catalog key      2  u32 parent     6  u16 letters, the name
//   folder, file     0  u16 1 or 2     2  u16 flags     8  u32 id     12, 16, 24  created, modified, accessed
//                   41  u8  BSD flags     42  u16 mode     44  u32 link number     48  32 Finder information
//   file            88  data fork     168  resource fork
//   folder's thread (its key is the folder's own id and no name)
//                    0  u16 3     4  u32 parent     8  u16 letters, the name
//
//   extents key      2  u8 fork type     4  u32 file     8  u32 block of the fork; the data is 8 extents more
//
//   attributes key   4  u32 file     12  u16 letters, the name
//   inline           0  u32 0x10     12  u32 size     16  the value
//   in a fork        0  u32 0x20      8  the fork
//
// All views point into the bytes that they were read from.

#pragma once

#include "fs/hfsplus/btree.h"

namespace tessaro {

// The ids that every volume has.
namespace hfs_id {
constexpr uint32_t kParentOfRoot = 1;
constexpr uint32_t kRoot = 2;
constexpr uint32_t kExtents = 3;
constexpr uint32_t kCatalog = 4;
constexpr uint32_t kAllocation = 6;
constexpr uint32_t kStartup = 7;
constexpr uint32_t kAttributes = 8;
constexpr uint32_t kFirstOfUser = 16;
} // namespace hfs_id

constexpr sKeyFormat kCatalogKeys{.idAt = 2};
constexpr sKeyFormat kFileKeys{.idAt = 4}; // of extents and attributes
constexpr uint16_t kPaddedCatalogKey = 518;
constexpr uint16_t kPaddedAttributeKey = 524;
constexpr size_t kCatalogNameAt = 6;
constexpr size_t kAttributeNameAt = 12;
constexpr uint32_t kLongestHfsName = 255;

// As the header node of a catalog says.
sKeyFormat CatalogKeysOf(uint32_t treeAttributes);

// --- Forks

enum class eFork : uint8_t { Data = 0, Resource = 0xFF };

struct sHfsFork {
    static constexpr size_t kSize = 80;
    static sHfsFork Read(cByteView bytes);

    uint64_t size = 0;
    uint32_t blockCount = 0;
    cByteView extents; // up to the first empty one
};

// The extents before the first empty one, of at most eight.
cByteView UsedExtents(cByteView extents);
uint64_t CountBlocks(cByteView extents);

// Adds the extents that a fork has beyond those of its record.
using cAddOverflow = std::function<void(cExtentMap &runs)>;

// Where the allocation blocks of a volume lie.
struct sHfsBlocks {
    // Puts extents into the runs, from a block of the fork on. What lies outside the volume, or before the
    // device, stays a gap.
    void Place(cExtentMap &runs, uint64_t forkBlock, cByteView extents) const;
    // The runs of a fork, cut at its size. There are no holes: a gap is lost.
    cExtentMap Map(const sHfsFork &fork, const cAddOverflow &addOverflow = {}) const;

    int64_t origin = 0; // the byte where block 0 begins
    uint32_t size = 0;
    uint64_t count = 0;
    uint8_t numberSize = 4; // in an extent; classic HFS has 2
};

// The target of a symbolic link in UTF-8; nothing when it cannot be read, or is none.
std::optional<std::string> ReadLinkTarget(std::shared_ptr<cBaseIO> volume, cExtentMap runs, uint64_t size);

// --- The volume header

class cHfsVolumeHeader {
public:
    static constexpr uint32_t kSector = 2;

    explicit cHfsVolumeHeader(cByteView sector) : bytes_(sector) {}
    static bool IsSignature(uint16_t word) { return word == 0x482B || word == 0x4858; }

    bool HasSignature() const { return IsSignature(bytes_.U16Be(0)); }
    uint32_t GetJournalInfoBlock() const { return bytes_.U32Be(12); }
    uint32_t GetCreationDate() const { return bytes_.U32Be(16); }
    uint32_t GetBlockSize() const { return bytes_.U32Be(40); }
    uint32_t GetBlockCount() const { return bytes_.U32Be(44); }
    // Of one of the five files of hfs_id.
    sHfsFork GetFork(uint32_t file) const;

private:
    cByteView bytes_;
};

// --- Records

enum class eCatalogKind : uint8_t { Other, Folder, Thread, File, SymbolicLink, FileLink, FolderLink };

struct sCatalogRecord {
    // Nothing when it is damaged. The threads of files are of the kind Other.
    static std::optional<sCatalogRecord> Read(const sBTreeRecord &record);

    bool IsObject() const { return kind != eCatalogKind::Other && kind != eCatalogKind::Thread; }
    bool IsHardLink() const { return kind == eCatalogKind::FileLink || kind == eCatalogKind::FolderLink; }

    eCatalogKind kind = eCatalogKind::Other;
    bool isCompressed = false; // by its flag; also where the record has lost what it says of the data
    bool isNameOnly = false;   // a file of which a lost sector has left nothing else
    // Whether the mode is that of a folder, a regular file or a symbolic link, as the kind is. Mac OS 9
    // writes none, which fits all.
    bool hasFittingMode = true;
    uint32_t id = 0;
    uint32_t parent = 0;
    uint32_t linkNumber = 0; // of a hard link: see LinkNumberOf
    uint32_t modified = kNoTime;
    uint32_t accessed = kNoTime;
    uint32_t created = kNoTime;
    cByteView name;
    cByteView finderInfo;
    sHfsFork data;
    sHfsFork resource;
};

struct sExtentsRecord {
    static std::optional<sExtentsRecord> Read(const sBTreeRecord &record);

    uint32_t file = 0;
    eFork fork = eFork::Data;
    uint32_t forkBlock = 0;
    cByteView extents;
};

struct sAttributeRecord {
    // Nothing for one that is damaged or has no value, and for the further extents of another.
    static std::optional<sAttributeRecord> Read(const sBTreeRecord &record);

    uint64_t GetSize() const { return isInFork ? sHfsFork::Read(value).size : value.Size(); }

    uint32_t file = 0;
    bool isInFork = false;
    cByteView name;
    cByteView value; // or its fork
};

// The records of a leaf, as one of the three kinds above; those that are damaged are passed over.
template <class Record, class Visit>
void ForEachRecord(const cBTreeNode &leaf, sKeyFormat keys, const Visit &visit)
{
    for (uint32_t i = 0; i < leaf.GetCount() && i < leaf.Bytes().Size() / 2; ++i) {
        const std::optional<sBTreeRecord> raw = sBTreeRecord::Read(leaf.GetRecord(i), keys);
        if (const std::optional<Record> record = raw ? Record::Read(*raw) : std::nullopt)
            visit(*record);
    }
}

// --- Names

// A name may hold '/' and no ':'. macOS shows the one as the other, and so do we.
_guardchar<char16_t> WithoutSlashes(_guardchar<char16_t> name);
_guardchar<char16_t> DecodeHfsName(cByteView name);

// What hard links lead to stands in two hidden folders of the root, as "iNode<number>" and "dir_<number>".
// These answer which kind of link such a folder serves, and the number in such a name.
std::optional<eCatalogKind> LinksServedBy(const sCatalogRecord &folder);
std::optional<uint32_t> LinkNumberOf(const sCatalogRecord &target);

} // namespace tessaro
