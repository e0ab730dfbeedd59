// The records of a volume's file-system tree. A key begins with a u64: the number of an object, and in the
// top four bits the type of the record. The tree is in the order of the numbers, then of the types.
//
//   inode       value   0 parent, 8 number of its data stream, 16 created, 24 modified, 40 accessed (all u64)
//                      48 u64 flags, 56 u32 links, 68 u32 BSD flags, 80 u16 mode
//                      92 u16 fields, 94 u16 bytes of their data
//                      96 for each field {u8 type, u8 flags, u16 size}, then their data in steps of 8 bytes
//   attribute   key     8 u16 length of the name, 10 the name
//               value   0 u16 flags, 2 u16 length, 4 the data, or {u64 number of a data stream, u64 size}
//   extent      key     8 u64 offset in the data stream
//               value   {u64 length, with flags in the top byte; u64 block, 0 for a hole; u64 crypto id}...
//   entry       key     8 u32 hash, with the name's length in its low 10 bits, 12 the name;
//                       or 8 u16 length, 10 the name
//               value   0 u64 number of the inode
//
// Extents stand under the number of their data stream. That is the inode's own as a rule, but clones share
// one, and it outlives the file that it came from.

#pragma once

#include "fs/apfs/objects.h"
#include "fs/core/object_handle.h"
#include "fs/core/reading/unix_mode.h"

#include <functional>
#include <string>

namespace tessaro::apfs {

enum class eRecord : uint8_t { Inode = 3, Attribute = 4, Extent = 8, DirEntry = 9 };

constexpr uint64_t kRootFolder = 2;
constexpr uint64_t kPrivateFolder = 3; // holds files that were deleted while they were open

// Folds a number into 48 bits. Those of a system volume begin at 0x0FFFFFFF00000000, and stay the highest.
uint64_t NormaliseObjectId(uint64_t number);

// The number and the type of a key as one value, which sorts as the tree does.
constexpr uint64_t MakeKey(uint64_t number, eRecord type) { return number << 4 | static_cast<uint8_t>(type); }
inline uint64_t KeyOf(const sRecord &record)
{
    return MakeKey(NormaliseObjectId(record.key.U64(0)), eRecord(record.key.U8(7) >> 4));
}
constexpr uint64_t NumberOf(uint64_t key) { return key >> 4; }
constexpr eRecord TypeOf(uint64_t key) { return eRecord(key & 0xF); }

// A container shows as one tree, mounted or scanned. Each volume and snapshot has a folder with an id from 1
// on, which is its root; its other objects carry that id in their top 16 bits.
constexpr uint64_t kMostVolumeFolders = 32767;
constexpr uint64_t kSnapshotsFolderId = 0x10000;
constexpr std::u16string_view kSnapshotsFolderName = u".Snapshots";
constexpr uint64_t kNumberMask = (uint64_t{1} << 48) - 1;
constexpr uint64_t MakeObjectId(uint64_t volumeFolder, uint64_t number)
{
    return number <= kRootFolder ? volumeFolder : volumeFolder << 48 | number;
}

struct sInode {
    // Nothing when the value is too short for its fields.
    static std::optional<sInode> From(const sRecord &record);

    uint64_t number = 0;
    uint64_t parent = 0;
    uint64_t dataStream = 0;
    uint64_t size = 0;
    uint32_t created = 0;
    uint32_t modified = 0;
    uint32_t accessed = 0;
    uint64_t changed = 0; // in nanoseconds; nobody can set it
    uint32_t links = 0;
    uint16_t mode = 0;
    bool isCompressed = false;
    bool wasCloned = false; // it is a clone, or ever had one
    std::string name = {};

    bool IsFolder() const { return KindOfUnixMode(mode) == eFsObject::Folder; }
    bool IsFile() const { return KindOfUnixMode(mode) == eFsObject::File; }
    bool IsLink() const { return KindOfUnixMode(mode) == eFsObject::Link; }
    // Such a file is not empty, even when its attribute is lost.
    bool HasOnlyCompressedData() const { return isCompressed && size == 0; }
};

struct sDirEntry {
    static std::optional<sDirEntry> From(const sRecord &record);

    uint64_t number;       // 0 when it is lost
    std::string_view name; // in the record
};

struct sAttribute {
    static std::optional<sAttribute> From(const sRecord &record);

    std::string name;
    bool isInternal = false; // the file system's own, which is no stream
    uint64_t size = 0;
    std::optional<uint64_t> dataStream = {};
    std::vector<uint8_t> data = {}; // when there is no data stream
};

// Empty when none of the attributes holds one.
std::string_view FindLinkTarget(const std::vector<sAttribute> &attributes);
// The true size of a compressed file, from its opened attribute; nothing without one.
std::optional<uint64_t> ReadCompressedSize(cObjectHandle *decmpfs);

struct sDataStream {
    cExtentMap runs{eGaps::Lost};
    // Only of encrypted data. Where each part lay in the container when it was encrypted, which goes into
    // the cipher; holes have no part here.
    cExtentMap tweaks{eGaps::Lost};

    bool IsEncrypted() const { return !tweaks.GetExtents().empty(); }
};

// Gets a record and the block that it stands in; false ends the walk. It may begin other walks.
using cOnRecord = std::function<bool(const sRecord &record, uint64_t block)>;

// Whatever can look records up: a tree, or the leaves that are left of one.
class cRecordSource {
public:
    virtual ~cRecordSource() = default;

    // Hands over the records of that key. False when some of them may be missing.
    virtual bool WalkObjectRecords(uint64_t key, const cOnRecord &onRecord) = 0;

    std::vector<sAttribute> ReadAttributes(uint64_t number);
    // Cut at the size. What is lost, or lies on no device that is there, stays a gap.
    sDataStream ReadDataStream(uint64_t number, uint64_t size, const sLayout &layout);
};

} // namespace tessaro::apfs
