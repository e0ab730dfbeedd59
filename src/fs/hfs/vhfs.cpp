// Numbers are big-endian, a name stands behind its length in one byte, and three extents of
// {u16 first block, u16 blocks} stand together.
//
//   master directory block (sector 2)
//       0  "BD"      2  u32 created     18  u16 blocks     20  u32 block size     24  u32 clump size
//      28  u16 sector of block 0        36  the label     124  "H+" in a wrapper
//     130  u32 size and extents of the extents file       146  the same of the catalog
//
//   catalog key     2  u32 parent     6  the name
//   folder          0  u8 1     6  u32 id
//   file            0  u8 2    20  u32 id     26  u32 size     74  extents
//   thread          0  u8 3 (of a folder) or 4     10  u32 parent
//
//   extents key     1  u8 fork type     2  u32 file     6  u16 block of the fork; the data is three extents

#include "fs/hfs/vhfs.h"

#include "base/text/code_pages.h"
#include "fs/core/fs_time.h"
#include "fs/core/reading/reader_tools.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr int kMacRomanCodePage = 10000;
constexpr size_t kExtentsSize = 12;
constexpr size_t kLongestLabel = 27;
constexpr sKeyFormat kKeys{.lengthSize = 1, .idAt = 2};

bool ReadMasterBlock(cBaseIO &volume, std::span<uint8_t> bytes)
{
    const cByteView master(bytes);
    return volume.ReadBlocksAt(2, bytes.data(), 1) == 1 && master.StartsWith("BD") && master.U32Be(20) != 0 &&
           master.U32Be(20) % kBlockSize == 0 && master.U32Be(24) != 0 && master.U16Be(18) != 0 &&
           !cHfsVolumeHeader::IsSignature(master.U16Be(124));
}

sHfsFork ReadFork(cByteView bytes, size_t sizeAt, size_t extentsAt)
{
    return {.size = bytes.U32Be(sizeAt), .extents = bytes.Sub(extentsAt, kExtentsSize)};
}

} // namespace

bool cVHFS::Probe(cBaseIO &volume, const sPartRecord &)
{
    std::array<uint8_t, kBlockSize> master;
    return ReadMasterBlock(volume, master);
}

bool cVHFS::MountVolume()
{
    if (!ReadMasterBlock(*Metadata(), master_))
        return false;
    const cByteView master(master_);
    SetCodePage(kMacRomanCodePage);
    blocks_ = {int64_t{master.U16Be(28)} * kBlockSize, master.U32Be(20), master.U16Be(18), 2};
    created_ = TimeFromHfs(master.U32Be(2));
    extents_ = OpenTree(hfs_id::kExtents, ReadFork(master, 130, 134), kKeys);
    catalog_ = OpenTree(hfs_id::kCatalog, ReadFork(master, 146, 150), kKeys);
    if (catalog_.GetHeader().nodeSize == 0)
        return false;
    LabelPartition(GetRecord(), DecodeName(master.Sub(37, std::min<size_t>(master.U8(36), kLongestLabel))));
    return true;
}

std::vector<uint8_t> cVHFS::GetIdentity() const
{
    return {static_cast<uint8_t>(GetTypeCode()), master_[2], master_[3], master_[4], master_[5]};
}

std::optional<sCatalogRecord> cVHFS::ReadCatalogRecord(const sBTreeRecord &record) const
{
    const cByteView data = record.data;
    const uint8_t type = data.U8(0);
    sCatalogRecord read;
    read.parent = record.id;
    read.name = record.key.Sub(7, record.key.U8(6));
    const bool isNamed = !read.name.IsEmpty() && read.name.Size() == record.key.U8(6);
    if (type == 1 && isNamed && data.Has(6, 4)) {
        read.kind = eCatalogKind::Folder;
        read.id = data.U32Be(6);
    } else if (type == 2 && isNamed && data.Has(74, kExtentsSize)) {
        read.kind = eCatalogKind::File;
        read.id = data.U32Be(20);
        read.data = ReadFork(data, 26, 74);
    } else if (type == 3) {
        read.kind = eCatalogKind::Thread;
        read.id = record.id;
        read.parent = data.U32Be(10);
    } else if (type != 4) {
        return std::nullopt;
    }
    return read;
}

std::optional<sExtentsRecord> cVHFS::ReadExtentsRecord(const sBTreeRecord &record) const
{
    if (!record.key.Has(0, 8))
        return std::nullopt;
    return sExtentsRecord{record.id, eFork{record.key.U8(1)}, record.key.U16Be(6),
                          record.data.Sub(0, kExtentsSize)};
}

// A name may hold any byte, also a zero.
_guardchar<char16_t> cVHFS::DecodeName(cByteView name) const
{
    std::string bytes(name.Text());
    std::ranges::replace(bytes, '\0', '.');
    return MultiByteToWideText(bytes, codePage_);
}

cFSObject cVHFS::MakeObject(const sCatalogRecord &record, uint64_t parentId)
{
    cFSObject object = MakeUnnamedObject(record, parentId);
    object.name = WithoutSlashes(DecodeName(record.name));
    return object;
}

std::optional<cFSObject> cVHFS::GetObjectById(uint64_t id)
{
    if (id == GetRootId())
        return MakeRoot();
    const std::optional<sFoundRecord> record = FindRecord(id);
    return record ? std::optional(MakeObject(*record, FindFolderId(record->parent))) : std::nullopt;
}

eListing cVHFS::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    if (!folder.IsFolder())
        return eListing::NotFolder;
    if (!DeliverDots(folder, GetObjectById(folder.parentId), callback))
        return eListing::Stopped;
    return WalkFolder(folder,
                      [&](const sCatalogRecord &record) { return callback(MakeObject(record, folder.id)); });
}

std::unique_ptr<cObjectHandle> cVHFS::OpenObject(const cFSObject &object)
{
    const std::optional<sFoundRecord> file = FindRecord(object.id);
    return file && file->kind == eCatalogKind::File ? OpenFork(file->id, eFork::Data, file->data) : nullptr;
}

} // namespace tessaro
