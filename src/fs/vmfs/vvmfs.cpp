// A partition begins with the header of the volume manager, which says where the volume begins. A volume that
// was found by its superblock begins at once.
//
//   at 1 MiB of the partition     0  u32  0xC001D00D    0x7A  u64  first byte of the volume
//   at 2 MiB of the volume        0  u32  0x2FABF15E       4  u32  version     0x1D  128  label
//                              0xA1  u64  block size    0xA9  u32  creation time
//
// An entry of a folder has the address of a descriptor as u32 at 4; see sFolderFormat for the rest. In VMFS6
// entries stand in blocks with a head:
//
//   2  u16  1 entries, 2 and 3 the folder's own bookkeeping      8  u16  a bit for each entry, set when free
//
// The map of free blocks (not of VMFS6) is a resource file of bitmap entries alone:
//
//   0  u32  0x10C00002     0x200  u32  its number     0x204  u32  bits     0x210  the bits, set when free

#include "fs/vmfs/vvmfs.h"

#include "base/rounding.h"
#include "base/text/code_pages.h"
#include "base/text/format.h"
#include "fs/core/fs_time.h"
#include "fs/core/reading/reader_tools.h"

#include <algorithm>
#include <array>

namespace tessaro {
namespace {

constexpr uint64_t kMegabyte = 1 << 20;
constexpr uint64_t kFreeBlocksAddress = 0x400004;
constexpr uint64_t kSubBlocksAddress = 0x1000004;

using cSector = std::array<uint8_t, kBlockSize>;

struct sSuperblock {
    uint64_t volumeStart;
    cSector bytes{};

    bool IsVmfs6() const { return cByteView(bytes).U32(4) >= 24; }
};

std::optional<sSuperblock> ReadSuperblock(cBaseIO &partition)
{
    cSector bytes{};
    const auto read = [&](uint64_t offset, uint32_t magic) {
        return partition.ReadBytesExact(bytes.data(), offset, kBlockSize) && cByteView(bytes).U32(0) == magic;
    };
    const auto isVolumeAt = [&](uint64_t start) { return read(start + 2 * kMegabyte, 0x2FABF15E); };
    if (isVolumeAt(0))
        return sSuperblock{0, bytes};
    if (!read(kMegabyte, 0xC001D00D))
        return std::nullopt;
    const uint64_t start = cByteView(bytes).U64(0x7A);
    if (start % kBlockSize != 0 || start > cExtentMap::kLongest || !isVolumeAt(start))
        return std::nullopt;
    return sSuperblock{start, bytes};
}

struct sFolderFormat {
    uint32_t entrySize;
    uint32_t name; // its place in an entry, which it fills to the end
    uint32_t dot;  // the place of "." in the folder; ".." follows
    uint32_t firstBlock;
    uint32_t blockSize;
    uint32_t blockHead;

    std::string_view NameOf(cByteView entry) const { return UpToZero(entry.Sub(name).Text()); }
};
constexpr sFolderFormat kVmfs3Folder = {140, 12, 0, 280, 140, 0}; // each entry is a block of its own
constexpr sFolderFormat kVmfs6Folder = {288, 24, 952, 0x11000, 4096, 64};

// Gives each entry in use but "." and ".." to the callback. Each is read by itself, so that a bad sector
// costs no more of them than it holds.
eListing ForEachEntry(cObjectHandle &folder, const sFolderFormat &format,
                      const std::function<bool(cByteView)> &callback)
{
    constexpr int kMostLost = 1024; // a damaged size may lead far behind the end of the disk
    int lost = 0;
    const auto read = [&](uint64_t at, std::vector<uint8_t> &bytes) {
        if (folder.ReadAt(at, bytes) < bytes.size()) {
            std::ranges::fill(bytes, uint8_t{0});
            ++lost;
        }
        return cByteView(bytes);
    };
    std::vector<uint8_t> headBytes(format.blockHead);
    std::vector<uint8_t> entryBytes(format.entrySize);
    for (uint64_t at = format.firstBlock; at + format.blockSize <= folder.GetSize() && lost < kMostLost;
         at += format.blockSize) {
        const cByteView head = read(at, headBytes);
        if (head.U16(2) == 2 || head.U16(2) == 3)
            continue;
        for (uint32_t i = 0; i < (format.blockSize - format.blockHead) / format.entrySize; ++i) {
            if ((head.U16(8) >> i & 1) != 0)
                continue;
            const cByteView entry = read(at + format.blockHead + i * format.entrySize, entryBytes);
            if (entry.U32(4) != 0 && !callback(entry))
                return eListing::Stopped;
        }
    }
    return lost > 0 ? eListing::Damaged : eListing::Complete;
}

// The bits of one entry of the map of free blocks; empty when it is not the entry that it should be.
cByteView FreeBitsOf(cByteView entry, uint64_t number, uint32_t mostBits)
{
    const uint32_t bits = entry.U32(0x204);
    const bool isSound = entry.U32(0) == 0x10C00002 && entry.U32(0x200) == number && bits % 8 == 0 &&
                         bits <= mostBits && entry.Has(0x210, bits / 8);
    return isSound ? entry.Sub(0x210, bits / 8) : cByteView();
}

} // namespace

// --- Mounting

cVVMFS::cVVMFS(const cVVMFS &other) : cVFS(other), layout_(other.layout_), created_(other.created_)
{
    for (auto *file : {&layout_.descriptors, &layout_.pointerBlocks, &layout_.subBlocks}) {
        if (*file)
            (*file)->data.SetSource(Metadata());
    }
}

bool cVVMFS::ProbeVmfs3(cBaseIO &volume, const sPartRecord &)
{
    const std::optional<sSuperblock> found = ReadSuperblock(volume);
    return found && !found->IsVmfs6();
}

bool cVVMFS::ProbeVmfs6(cBaseIO &volume, const sPartRecord &)
{
    const std::optional<sSuperblock> found = ReadSuperblock(volume);
    return found && found->IsVmfs6();
}

bool cVVMFS::MountVolume()
{
    const std::optional<sSuperblock> found = ReadSuperblock(*Metadata());
    if (!found)
        return false;
    const cByteView superblock = found->bytes;
    const uint64_t blockSize = superblock.U64(0xA1);
    const uint64_t partitionSize = GetPartitionSectors() * kBlockSize;
    if (blockSize == 0 || blockSize % kMegabyte != 0 || blockSize > UINT32_MAX ||
        found->volumeStart > partitionSize)
        return false;
    layout_.format = found->IsVmfs6() ? &kVmfs6 : &kVmfs3;
    layout_.start = found->volumeStart;
    layout_.blockSize = blockSize;
    layout_.blockCount = (partitionSize - layout_.start) / blockSize;
    created_ = TimeFromUnix(superblock.U32(0xA9));
    LabelPartition(GetRecord(), MultiByteToWideText(superblock.Sub(0x1D, 128).Text(), kUtf8CodePage));

    if (!BindDescriptorFile())
        return false;
    layout_.pointerBlocks = OpenResourceFile(layout_.format->pointerFileAddress);
    layout_.subBlocks = OpenResourceFile(kSubBlocksAddress);
    return layout_.pointerBlocks && layout_.subBlocks;
}

// The file of the descriptors begins at a fixed place, and its third item is its own.
bool cVVMFS::BindDescriptorFile()
{
    const sVmfsFormat &format = *layout_.format;
    const uint64_t start = layout_.start + std::max<uint64_t>(format.descriptorFileStart, layout_.blockSize);
    cSector header{};
    if (!ReadMetadata(start, header))
        return false;
    const sVMFSResourceGeometry geometry(header, format, format.descriptorSize);
    sVmfsDescriptor own{&format, std::vector<uint8_t>(format.descriptorSize)};
    if (!geometry.IsUsable() ||
        !ReadMetadata(start + geometry.dataOffset + 2 * format.descriptorSize, own.bytes))
        return false;
    std::optional<cExtentMap> runs = own.IsSound() ? layout_.MapFile(own) : std::nullopt;
    if (runs)
        layout_.descriptors = sVmfsResourceFile{{Metadata(), std::move(*runs), own.GetSize()}, geometry};
    return runs.has_value();
}

std::optional<sVmfsResourceFile> cVVMFS::OpenResourceFile(uint64_t address)
{
    const std::optional<sVmfsDescriptor> descriptor = layout_.ReadDescriptor(address);
    std::optional<cExtentMap> runs = descriptor ? layout_.MapFile(*descriptor) : std::nullopt;
    if (!runs)
        return std::nullopt;
    cDirectlyMappedObjectHandle data(Metadata(), std::move(*runs), descriptor->GetSize());
    cSector header{};
    if (data.ReadAt(0, header) < header.size())
        return std::nullopt;
    return sVmfsResourceFile{std::move(data), {header, *layout_.format}};
}

std::vector<uint8_t> cVVMFS::GetIdentity() const { return IdentityByPlace(*this); }

std::optional<sFreeSpaceHolder> cVVMFS::CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                            const sFreeSpaceOptions &options)
{
    constexpr uint32_t kHeaderSize = 65536;
    const cEndAtBadSectors noMarkers;
    const std::unique_ptr<cObjectHandle> file = IsVmfs6() ? nullptr : Open(kFreeBlocksAddress, Metadata());
    cSector bytes{};
    const cByteView header = bytes;
    sFreeSpaceHolder space{{}, GetDataStartSector(), layout_.blockSize / kBlockSize};
    if (!file || file->ReadAt(0, bytes) < bytes.size() || header.U32(8) != kHeaderSize || header.U32(0) < 8 ||
        !space.used.Create(GetBlockCount(), false))
        return std::nullopt;

    const std::span<uint8_t> map =
        space.used.Bytes().first(DivideUp(std::min<uint64_t>(header.U32(20), GetBlockCount()), 8));
    for (uint64_t number = 0, done = 0; done < map.size(); ++number) {
        std::array<uint8_t, 1024> entry{};
        if (file->ReadAt(kHeaderSize + number * entry.size(), entry) == entry.size()) {
            const cByteView isFree = FreeBitsOf(entry, number, header.U32(0)).Sub(0, map.size() - done);
            if (isFree.IsEmpty())
                return std::nullopt;
            for (const uint8_t bits : isFree)
                map[done++] = static_cast<uint8_t>(~bits);
        } else if (options.isTolerant) {
            space.used.SetRange(8 * done, header.U32(0), options.unreadableIsUsed);
            done = std::min<uint64_t>(done + header.U32(0) / 8, map.size());
        } else {
            return std::nullopt;
        }
        if (progress &&
            !progress->ReportPercent(100.0 * static_cast<double>(done) / static_cast<double>(map.size())))
            return std::nullopt;
    }
    return space;
}

// --- Objects

std::optional<cFSObject> cVVMFS::MakeObject(uint64_t address)
{
    const std::optional<sVmfsDescriptor> descriptor = layout_.ReadDescriptor(address);
    const cByteView fields = descriptor ? descriptor->GetFields() : cByteView();
    const uint32_t type = fields.U32(0x0C);
    const uint32_t mode = fields.U32(0x40);
    if (type != 2 && type != 3 && type != 5)
        return std::nullopt;
    const bool isFolder = type == 2 || (type == 5 && (mode & 0xF000) == 0x4000);
    cFSObject object =
        MakeFsObject(*this, isFolder ? eFsObject::Folder : eFsObject::File, address, GetRootId());
    object.size = descriptor->GetSize();
    object.modified = TimeFromUnix(fields.U32(0x2C));
    object.created = TimeFromUnix(fields.U32(0x30));
    object.accessed = TimeFromUnix(fields.U32(0x34));
    object.attributes = mode >> 6 & 7;
    return object;
}

std::optional<cFSObject> cVVMFS::GetObjectById(uint64_t id)
{
    std::optional<cFSObject> object = MakeObject(id);
    if (object && object->IsFolder())
        PlaceFolder(*this, *object);
    else if (object)
        object->name = FormatWideText(u"file%lld", id);
    return object;
}

int64_t cVVMFS::GetObjectRecordOffset(const cFSObject &object)
{
    const auto offset = layout_.descriptors->geometry.OffsetOf(layout_.ItemOfDescriptor(object.id));
    return offset ? layout_.descriptors->data.MapToDevice(*offset) : -1;
}

std::unique_ptr<cObjectHandle> cVVMFS::Open(uint64_t address, std::shared_ptr<cBaseIO> source,
                                            eBadSectors badSectors)
{
    const std::optional<sVmfsDescriptor> file = layout_.ReadDescriptor(address);
    if (!file)
        return nullptr;
    if (file->GetAddressing() == eVmfsAddressing::Resident) {
        const cByteView data = file->GetResidentData();
        if (data.Size() < file->GetSize())
            return nullptr;
        return std::make_unique<cStoredObjectHandle>(data);
    }
    std::optional<cExtentMap> runs = layout_.MapFile(*file);
    if (!runs)
        return nullptr;
    return std::make_unique<cDirectlyMappedObjectHandle>(std::move(source), std::move(*runs), file->GetSize(),
                                                         badSectors);
}

std::unique_ptr<cObjectHandle> cVVMFS::OpenObject(const cFSObject &object)
{
    return Open(object.id, Volume());
}

eListing cVVMFS::ListDotEntries(const cFSObject &folder, cObjectHandle &data, const cFolderCallback &callback)
{
    const sFolderFormat &format = IsVmfs6() ? kVmfs6Folder : kVmfs3Folder;
    std::vector<uint8_t> bytes(2 * format.entrySize);
    const cByteView dot = cByteView(bytes).Sub(0, format.entrySize);
    const cByteView dotDot = cByteView(bytes).Sub(format.entrySize);
    if (data.ReadAt(format.dot, bytes) < bytes.size() || dot.U32(4) != folder.id || format.NameOf(dot) != ".")
        return eListing::Damaged;
    if (!callback(Renamed(folder, u".")))
        return eListing::Stopped;
    const std::optional<cFSObject> parent = MakeObject(dotDot.U32(4));
    if (!parent || !parent->IsFolder() || format.NameOf(dotDot) != "..")
        return eListing::Damaged;
    return callback(Renamed(*parent, u"..")) ? eListing::Complete : eListing::Stopped;
}

eListing cVVMFS::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    if (!folder.IsFolder())
        return eListing::NotFolder;
    const std::unique_ptr<cObjectHandle> data = Open(folder.id, Metadata(), eBadSectors::Zeros);
    // A size of terabytes would be read as holes, entry by entry.
    if (!data || data->GetSize() > layout_.blockCount * layout_.blockSize)
        return eListing::Damaged;
    if (const eListing ended = ListDotEntries(folder, *data, callback); ended != eListing::Complete)
        return ended;

    const sFolderFormat &format = IsVmfs6() ? kVmfs6Folder : kVmfs3Folder;
    return ForEachEntry(*data, format, [&](cByteView entry) {
        const uint32_t address = entry.U32(4);
        cFSObject object = MakeObject(address).value_or(MakeFsObject(*this, eFsObject::Bad, address, 0));
        object.parentId = folder.id;
        object.name = MultiByteToWideText(format.NameOf(entry), codePage_);
        return callback(object);
    });
}

} // namespace tessaro
