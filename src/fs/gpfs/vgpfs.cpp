// A disk has its descriptor at byte 4096 or at 1 MiB. All numbers are big-endian.
//
//     0  59 A2 B9 6F         28  u32  creation time     136  u32  unit size     140  u32  units per block
//   144  u32  inode size    148  u32  size of an indirect block
//   276  u32  place of the disk's name, counted from 512
//   behind the zero that ends the name:  u32  number of the disk,  u64  sector of the inode file's inode
//
// A block of a folder is slots of 32 bytes, but for its last sixteenth. The first one is a header that begins
// with D1 42 87 B1, unless the folder lies in its inode. An entry has its inode as u32 at 4 and its name from
// 12 on. The name goes on in a second slot when byte 31 is not 0, and in further ones while byte 30 is not.

#include "fs/gpfs/vgpfs.h"

#include "base/text/code_pages.h"
#include "fs/core/fs_time.h"
#include "fs/core/reading/reader_tools.h"
#include "io/raid/raid_io.h"

#include <algorithm>
#include <array>
#include <bit>

namespace tessaro {
namespace {

constexpr uint64_t kInodeFileId = 0;
constexpr uint64_t kSlotSize = 32;
constexpr std::string_view kFolderMagic = "\xD1\x42\x87\xB1";

using cDescriptor = std::array<uint8_t, 1024>;

bool ReadDescriptor(cBaseIO &volume, cDescriptor &descriptor)
{
    return std::ranges::any_of(std::array{8, 2048}, [&](int64_t sector) {
        return volume.ReadBlocksAt(sector, descriptor.data(), 2) == 2 &&
               cByteView(descriptor).StartsWith("\x59\xA2\xB9\x6F");
    });
}

// The 12 bytes behind the disk's name; empty when there is no name, or no room behind it.
cByteView FindInodeFileAddress(cByteView descriptor)
{
    const uint32_t place = descriptor.U32Be(276);
    const size_t name = place > 0 && place < 480                 ? 512 + place
                        : descriptor.Sub(576).StartsWith("gpfs") ? 580
                        : descriptor.Sub(592).StartsWith("gpfs") ? 596
                                                                 : descriptor.Size();
    const size_t end = descriptor.Text().find('\0', name);
    return end < descriptor.Size() - 12 ? descriptor.Sub(end + 1, 12) : cByteView();
}

bool IsSoundSize(uint32_t size, uint32_t most)
{
    return size >= kBlockSize && size <= most && std::has_single_bit(size);
}

std::vector<uint64_t> FindDiskStarts(const cBaseIO &device)
{
    std::vector<uint64_t> starts = {0};
    const auto *array = dynamic_cast<const cRaidIO *>(&device);
    if (array && array->GetRaidLevel() == eRaidLevel::Span) {
        for (int32_t member = 1; member < array->GetMemberCount(); ++member)
            starts.push_back(array->MemberToArrayOffset(member, 0).offset / kBlockSize);
    }
    // What an image that was cut short lacks is missed when it is read.
    starts.push_back(cExtentMap::kLongest / kBlockSize);
    return starts;
}

eListing ForEachEntryIn(cByteView slots, const std::function<bool(uint32_t, std::string_view)> &callback)
{
    constexpr size_t kLongestName = 254;
    while (slots.Has(0, kSlotSize)) {
        uint64_t length = kSlotSize;
        if (slots.U8(12) != 0) {
            for (bool goesOn = slots.U8(31) != 0; goesOn; length += kSlotSize)
                goesOn = slots.U8(length + 30) != 0;
            const std::string_view name = UpToZero(slots.Sub(12, length - 12).Text());
            if (!slots.Has(0, length) || name.size() > kLongestName)
                return eListing::Damaged;
            if (slots.U32Be(4) != 0 && !callback(slots.U32Be(4), name))
                return eListing::Stopped;
        }
        slots = slots.Sub(length);
    }
    return eListing::Complete;
}

} // namespace

// --- Mounting

cVGPFS::cVGPFS(const cVGPFS &other)
    : cVFS(other), layout_(other.layout_), created_(other.created_), inodeFileInode_(other.inodeFileInode_),
      inodeFile_(other.inodeFile_)
{
    if (inodeFile_)
        inodeFile_->SetSource(Metadata());
}

bool cVGPFS::Probe(cBaseIO &volume, const sPartRecord &)
{
    cDescriptor descriptor{};
    return ReadDescriptor(volume, descriptor);
}

bool cVGPFS::MountVolume()
{
    constexpr uint32_t kLargest = sGpfsLayout::kLargestBlock;
    constexpr uint32_t kLargestInode = 65536;
    cDescriptor bytes{};
    if (!ReadDescriptor(*Metadata(), bytes))
        return false;
    const cByteView descriptor = bytes;
    const uint32_t unitSize = descriptor.U32Be(136);
    const uint64_t blockSize = uint64_t{unitSize} * descriptor.U32Be(140);
    layout_ = {static_cast<uint32_t>(blockSize), descriptor.U32Be(144), descriptor.U32Be(148),
               GetPartitionSectors() * kBlockSize, FindDiskStarts(*GetRecord().GetIO())};
    if (!IsSoundSize(unitSize, kLargest) || blockSize == 0 || blockSize > kLargest ||
        !IsSoundSize(layout_.inodeSize, kLargestInode) || !IsSoundSize(layout_.indirectSize, kLargest))
        return false;
    created_ = descriptor.U32Be(28);

    const cByteView address = FindInodeFileAddress(descriptor);
    const std::optional<uint64_t> position = layout_.PositionOf(address.U32Be(0), address.U64Be(4));
    const std::optional<sGpfsInode> inode = position ? ReadInodeAt(*position) : std::nullopt;
    if (!inode || inode->HoldsData() || inode->GetMode() != 0)
        return false;
    const bool isOneDisk = layout_.diskStarts.size() == 2;
    std::optional<cExtentMap> runs = inode->MapData(*Metadata(), layout_);
    if (!runs || (isOneDisk && inode->View().U32Be(sGpfsInode::kHeadSize) != 1))
        return false;
    inodeFileInode_ = *position;
    inodeFile_.emplace(Metadata(), std::move(*runs), inode->GetSize());
    return true;
}

std::vector<uint8_t> cVGPFS::GetIdentity() const
{
    std::vector<uint8_t> identity{static_cast<uint8_t>(GetTypeCode())};
    for (int shift = 0; shift < 32; shift += 8)
        identity.push_back(static_cast<uint8_t>(created_ >> shift));
    return identity;
}

uint32_t cVGPFS::GetCreationTime() { return TimeFromUnix(created_); }

// --- Objects

std::optional<sGpfsInode> cVGPFS::ReadInodeAt(uint64_t position) const
{
    sGpfsInode inode{std::vector<uint8_t>(layout_.inodeSize)};
    if (position > cExtentMap::kLongest || !ReadWholeMetadata(position, inode.bytes))
        return std::nullopt;
    return inode;
}

std::optional<sGpfsInode> cVGPFS::ReadInode(uint64_t id)
{
    if (id == kInodeFileId)
        return ReadInodeAt(inodeFileInode_);
    sGpfsInode inode{std::vector<uint8_t>(layout_.inodeSize)};
    if (id > UINT32_MAX || inodeFile_->ReadAt(id * layout_.inodeSize, inode.bytes) < inode.bytes.size())
        return std::nullopt;
    return inode;
}

std::unique_ptr<cObjectHandle> cVGPFS::AttachGpfsInode(const std::optional<sGpfsInode> &inode,
                                                       std::shared_ptr<cBaseIO> source) const
{
    if (inode && inode->HoldsData()) {
        return std::make_unique<cStoredObjectHandle>(
            inode->View().Sub(sGpfsInode::kHeadSize, inode->GetSize()));
    }
    std::optional<cExtentMap> runs = inode ? inode->MapData(*Metadata(), layout_) : std::nullopt;
    if (!runs)
        return nullptr;
    return std::make_unique<cDirectlyMappedObjectHandle>(std::move(source), std::move(*runs),
                                                         inode->GetSize());
}

std::unique_ptr<cObjectHandle> cVGPFS::OpenObject(const cFSObject &object)
{
    return AttachGpfsInode(ReadInode(object.id), Volume());
}

std::unique_ptr<cObjectHandle> cVGPFS::OpenObjectById(uint64_t id)
{
    return AttachGpfsInode(ReadInodeAt(id - id % kBlockSize), Volume());
}

int64_t cVGPFS::GetObjectRecordOffset(const cFSObject &object)
{
    return object.id == kInodeFileId ? static_cast<int64_t>(inodeFileInode_)
                                     : inodeFile_->MapToDevice(object.id * layout_.inodeSize);
}

// Nothing for an inode of another type, and for a link whose target cannot be read.
std::optional<cFSObject> cVGPFS::GetGpfsInode(uint64_t id)
{
    constexpr uint64_t kLongestTarget = 4096;
    const std::optional<sGpfsInode> inode = ReadInode(id);
    if (!inode)
        return std::nullopt;
    cFSObject object = MakeFsObject(*this, eFsObject::File, id, GetRootId());
    object.size = inode->GetSize();
    object.modified = TimeFromUnix(inode->View().U32Be(48));
    if (id == kInodeFileId) {
        object.attributes = fs_attribute::kHidden | fs_attribute::kSystem;
        return Renamed(object, u".inodes");
    }
    object.created = TimeFromUnix(inode->View().U32Be(40));
    object.accessed = TimeFromUnix(inode->View().U32Be(56));

    if (inode->GetType() == sGpfsInode::eType::Folder) {
        object.kind = eFsObject::Folder;
    } else if (inode->GetType() == sGpfsInode::eType::Link) {
        const std::unique_ptr<cObjectHandle> data = AttachGpfsInode(inode, Metadata());
        const auto target = data ? data->ReadAll(kLongestTarget) : std::nullopt;
        if (!target)
            return std::nullopt;
        object.kind = eFsObject::Link;
        object.linkTarget = MultiByteToWideText(cByteView(*target).Text(), codePage_);
    } else if (inode->GetType() != sGpfsInode::eType::File) {
        return std::nullopt;
    }
    return object;
}

std::optional<cFSObject> cVGPFS::GetObjectById(uint64_t id)
{
    std::optional<cFSObject> object = GetGpfsInode(id);
    if (!object || !object->IsFolder())
        return object;
    object->parentId = FindParent(id);
    if (object->parentId != id) {
        ForEachEntry(object->parentId, [&](uint32_t inode, std::string_view name) {
            if (inode == id)
                object->name = MultiByteToWideText(name, codePage_);
            return inode != id;
        });
    }
    return object;
}

// --- Folders

// The root, when the folder does not tell.
uint64_t cVGPFS::FindParent(uint64_t folderId)
{
    std::array<uint8_t, 2 * kSlotSize> bytes{};
    const cByteView start = bytes;
    const std::unique_ptr<cObjectHandle> data = AttachGpfsInode(ReadInode(folderId), Metadata());
    if (data && data->ReadAt(0, bytes) == bytes.size() && start.StartsWith(kFolderMagic))
        return start.U32Be(kSlotSize + 4);

    uint64_t parent = GetRootId();
    ForEachEntry(folderId, [&parent](uint32_t inode, std::string_view name) {
        if (name == "..")
            parent = inode;
        return name != "..";
    });
    return parent;
}

eListing cVGPFS::ForEachEntry(uint64_t folderId, const cEntryCallback &callback)
{
    constexpr int kMostEmptyBlocks = 64; // a forged folder may have terabytes of holes
    const std::optional<sGpfsInode> inode = ReadInode(folderId);
    const std::unique_ptr<cObjectHandle> data = AttachGpfsInode(inode, Metadata());
    if (!data || inode->GetType() != sGpfsInode::eType::Folder || data->GetSize() > layout_.volumeSize)
        return eListing::Damaged;
    const uint64_t length = data->GetSize() / std::max<uint64_t>(inode->GetBlockCount(), 1);
    if (length == 0 || length > sGpfsLayout::kLargestBlock)
        return eListing::Damaged;

    const bool hasHeader = length != layout_.inodeSize - sGpfsInode::kHeadSize;
    std::vector<uint8_t> bytes(length);
    const cByteView block = bytes;
    int emptyBlocks =
        0; // harmless at the folder's end; at its start or before further entries they were wiped
    bool hasLost = false;
    for (uint64_t at = 0; at < data->GetSize() && emptyBlocks < kMostEmptyBlocks; at += length) {
        size_t lost = 0;
        const int64_t place = data->MapToDevice(at);
        const size_t came = place == kSparse ? data->ReadAt(at, bytes)
                                             : ReadBytesTolerant(*Metadata(), static_cast<uint64_t>(place),
                                                                 bytes, eBadSectors::Zeros, &lost);
        hasLost |= came < length || lost > 0;
        if (came < length) {
            ++emptyBlocks;
            continue;
        }
        if (hasHeader && !block.StartsWith(kFolderMagic)) {
            if (block.U32(0) != 0)
                return eListing::Damaged;
            hasLost |= at == 0;
            ++emptyBlocks;
            continue;
        }
        hasLost |= emptyBlocks > 0;
        const eListing ended =
            ForEachEntryIn(block.Sub(0, length - length / 16).Sub(hasHeader ? kSlotSize : 0), callback);
        if (ended != eListing::Complete)
            return ended;
    }
    return hasLost ? eListing::Damaged : eListing::Complete;
}

eListing cVGPFS::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    if (!folder.IsFolder())
        return eListing::NotFolder;
    if (!callback(Renamed(folder, u".")))
        return eListing::Stopped;
    const eListing ended = ForEachEntry(folder.id, [&](uint32_t inode, std::string_view name) {
        const bool isParent = name == "..";
        const std::optional<cFSObject> found = GetGpfsInode(inode);
        if (isParent && !(found && found->IsFolder()))
            return true;
        cFSObject object = found.value_or(MakeFsObject(*this, eFsObject::Bad, inode, 0));
        object.parentId = isParent ? FindParent(inode) : folder.id;
        object.name = MultiByteToWideText(name, codePage_);
        return callback(object);
    });
    if (ended != eListing::Complete || !IsRoot(folder))
        return ended;
    const std::optional<cFSObject> inodeFile = GetGpfsInode(kInodeFileId);
    return !inodeFile ? eListing::Damaged : callback(*inodeFile) ? eListing::Complete : eListing::Stopped;
}

} // namespace tessaro
