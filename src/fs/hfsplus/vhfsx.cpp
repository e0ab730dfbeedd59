// The wrapper is a classic volume with one large extent that is the HFS+ volume. Of its sector 2:
//
//     0  "BD"     20  u32 block size     28  u16 sector of block 0
//   124  "H+"    126  u16 first block of the embedded volume

#include "fs/hfsplus/vhfsx.h"

#include "base/text/utf8.h"
#include "fs/core/fs_time.h"
#include "fs/core/reading/allocation_read.h"
#include "fs/core/reading/apple_streams.h"
#include "fs/core/reading/names.h"
#include "fs/core/reading/reader_tools.h"

#include <algorithm>

namespace tessaro {
namespace {

bool ReadHeader(cBaseIO &volume, uint64_t sector, std::span<uint8_t> bytes)
{
    const cHfsVolumeHeader header(bytes);
    return volume.ReadBlocksAt(static_cast<int64_t>(sector), bytes.data(), 1) == 1 && header.HasSignature() &&
           header.GetBlockSize() != 0 && header.GetBlockSize() % kBlockSize == 0 &&
           header.GetBlockCount() != 0;
}

// Answers the sector where the volume begins, inside its wrappers.
std::optional<uint64_t> ReadPrimaryHeader(cBaseIO &volume, std::span<uint8_t> bytes)
{
    constexpr int kMostWrappers = 8;
    uint64_t first = 0;
    for (int wrappers = 0; wrappers <= kMostWrappers; ++wrappers) {
        std::ranges::fill(bytes, uint8_t{0});
        if (ReadHeader(volume, first + cHfsVolumeHeader::kSector, bytes))
            return first;
        const cByteView wrapper(bytes);
        const uint64_t distance =
            uint64_t{wrapper.U32Be(20)} / kBlockSize * wrapper.U16Be(126) + wrapper.U16Be(28);
        if (!wrapper.StartsWith("BD") || !cHfsVolumeHeader::IsSignature(wrapper.U16Be(124)) || distance == 0)
            break;
        first += distance;
    }
    return std::nullopt;
}

// A disk without a table ends with the alternate header of its last volume, which would pass for that of a
// first one of like size. Its catalog tells: a volume ends less than a block before its partition does.
bool BelongsToLaterVolume(cBaseIO &volume, uint64_t end, const cHfsVolumeHeader &header)
{
    constexpr uint64_t kMostSlack = 128;
    const uint64_t sectorsPerBlock = header.GetBlockSize() / kBlockSize;
    const uint64_t size = sectorsPerBlock * header.GetBlockCount();
    const uint64_t catalog = sectorsPerBlock * header.GetFork(hfs_id::kCatalog).extents.U32Be(0);
    std::array<uint8_t, kBlockSize> node;
    for (uint64_t slack = 0; slack < std::min(sectorsPerBlock, kMostSlack) && size + slack < end; ++slack) {
        const auto sector = static_cast<int64_t>(end - slack - size + catalog);
        if (volume.ReadBlocksAt(sector, node.data(), 1) == 1 && sBTreeHeader::Read(node))
            return true;
    }
    return false;
}

bool ReadAlternateHeader(cBaseIO &volume, const sPartRecord &record, std::span<uint8_t> bytes)
{
    const uint64_t end = record.GetBlockCount();
    return end >= 2 && (ReadHeader(volume, end - 1, bytes) || ReadHeader(volume, end - 2, bytes)) &&
           !BelongsToLaterVolume(volume, end, cHfsVolumeHeader(bytes));
}

uint8_t ReverseBits(uint8_t byte)
{
    unsigned bits = byte;
    bits = (bits & 0x0F) << 4 | bits >> 4;
    bits = (bits & 0x33) << 2 | (bits >> 2 & 0x33);
    return static_cast<uint8_t>((bits & 0x55) << 1 | (bits >> 1 & 0x55));
}

} // namespace

// --- Mounting

cVHFSx::cVHFSx(const cVHFSx &other)
    : cVHFSFamily(other), header_(other.header_), usedBackup_(other.usedBackup_),
      attributes_(other.attributes_), fileLinks_{other.fileLinks_.id}, folderLinks_{other.folderLinks_.id}
{
    attributes_.SetSource(Metadata());
}

bool cVHFSx::Probe(cBaseIO &volume, const sPartRecord &)
{
    cSector header;
    return ReadPrimaryHeader(volume, header).has_value();
}

bool cVHFSx::ProbeBackup(cBaseIO &volume, const sPartRecord &record)
{
    cSector header;
    return ReadAlternateHeader(volume, record, header);
}

bool cVHFSx::MountVolume()
{
    const std::optional<uint64_t> first = ReadPrimaryHeader(*Metadata(), header_);
    usedBackup_ = !first || !OpenTrees(*first);
    if (usedBackup_ && !(ReadAlternateHeader(*Metadata(), GetRecord(), header_) && OpenTrees(0)))
        return false;
    ReadRoot();
    return true;
}

// The journal's description says at 0 whether it lies on the volume, and at 36 where. Its header, in the byte
// order of the Mac that wrote it, has the place of the first change at 8 and the end of the last one at 16.
bool cVHFSx::HasChangesInLog()
{
    constexpr uint32_t kIsOnVolume = 1;
    const uint32_t block = GetHeader().GetJournalInfoBlock();
    std::array<uint8_t, 44> description;
    std::array<uint8_t, 24> header;
    const auto volume = static_cast<uint64_t>(blocks_.origin);
    if (block == 0 || !ReadMetadata(volume + uint64_t{block} * blocks_.size, description) ||
        (cByteView(description).U32Be(0) & kIsOnVolume) == 0 ||
        !ReadMetadata(volume + cByteView(description).U64Be(36), header))
        return false;
    const cByteView journal = header;
    return (journal.StartsWith("JNLx") || journal.StartsWith("xLNJ")) && journal.U64(8) != journal.U64(16);
}

bool cVHFSx::OpenTrees(uint64_t firstSector)
{
    const cHfsVolumeHeader header = GetHeader();
    blocks_ = {static_cast<int64_t>(firstSector * kBlockSize), header.GetBlockSize(), header.GetBlockCount()};
    created_ = TimeFromHfs(header.GetCreationDate());
    const sHfsFork extents = header.GetFork(hfs_id::kExtents);
    extents_ = cBTree(Metadata(), blocks_.Map(extents), extents.size, kFileKeys);
    catalog_ = OpenTree(hfs_id::kCatalog, header.GetFork(hfs_id::kCatalog), kCatalogKeys);
    catalog_.SetKeyFormat(CatalogKeysOf(catalog_.GetHeader().attributes));
    attributes_ = OpenTree(hfs_id::kAttributes, header.GetFork(hfs_id::kAttributes), kFileKeys);
    return catalog_.GetHeader().nodeSize != 0;
}

void cVHFSx::ReadRoot()
{
    WalkCatalog(hfs_id::kParentOfRoot, [this](const sCatalogRecord &root, sRecordPlace) {
        LabelPartition(GetRecord(), DecodeUtf16BeName(root.name));
        return false;
    });
    WalkCatalog(hfs_id::kRoot, [this](const sCatalogRecord &record, sRecordPlace) {
        if (const auto links = LinksServedBy(record))
            (links == eCatalogKind::FileLink ? fileLinks_ : folderLinks_).id = record.id;
        return true;
    });
}

std::optional<sCatalogRecord> cVHFSx::ReadCatalogRecord(const sBTreeRecord &record) const
{
    return sCatalogRecord::Read(record);
}

std::optional<sExtentsRecord> cVHFSx::ReadExtentsRecord(const sBTreeRecord &record) const
{
    return sExtentsRecord::Read(record);
}

// --- The volume

std::vector<uint8_t> cVHFSx::GetIdentity() const
{
    std::vector<uint8_t> identity{static_cast<uint8_t>(GetTypeCode())};
    for (const size_t at : {16u, 44u, 48u})
        identity.insert(identity.end(), &header_[at], &header_[at + 4]);
    return identity;
}

std::optional<sFreeSpaceHolder> cVHFSx::CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                            const sFreeSpaceOptions &options)
{
    auto space = MakeFreeSpace(*this, static_cast<uint64_t>(Volume()->GetBlockCount()));
    if (!space)
        return std::nullopt;

    const std::span<uint8_t> bytes = space->used.Bytes();
    cExtentMap runs = MapFork(hfs_id::kAllocation, eFork::Data, GetHeader().GetFork(hfs_id::kAllocation));
    runs.TruncateAt(bytes.size());
    std::ranges::fill(bytes, options.unreadableIsUsed ? uint8_t{0xFF} : uint8_t{0});
    uint64_t read = 0;
    for (const sExtent &run : runs.GetExtents()) {
        if (ReadAllocation(*Volume(), static_cast<uint64_t>(run.volumeOffset),
                           bytes.subspan(run.fileOffset, run.length), options))
            read += run.length;
    }
    if (read < bytes.size() && !options.isTolerant)
        return std::nullopt;
    if (progress && !progress->ReportPercent(50))
        return std::nullopt;
    std::ranges::transform(bytes, bytes.begin(), ReverseBits);
    return space;
}

// --- Objects

cFSObject cVHFSx::MakeObject(const sCatalogRecord &record, uint64_t parentId)
{
    cFSObject object = MakeUnnamedObject(record, parentId);
    object.name = DecodeHfsName(record.name);
    if (record.parent == fileLinks_.id || record.parent == folderLinks_.id)
        object.attributes |= fs_attribute::kHardLinked;

    if (record.kind == eCatalogKind::SymbolicLink) {
        const auto target = ReadLinkTarget(Metadata(), blocks_.Map(record.data), record.data.size);
        object.kind = target ? eFsObject::Link : eFsObject::Bad;
        object.linkTarget = Utf8ToWideText(target.value_or(""));
    } else if (const std::optional<uint64_t> size = FindCompressedSize(record)) {
        object.size = *size;
        object.attributes |= fs_attribute::kCompressed;
    } else if (record.IsHardLink() || (record.isCompressed && record.data.size == 0)) {
        object.kind = eFsObject::Bad; // its data is elsewhere, and was not found
    }
    return object;
}

cFSObject cVHFSx::MakeListedObject(const sCatalogRecord &record, uint64_t parentId)
{
    const std::optional<sFoundRecord> target = FindLinkTarget(record);
    if (!target)
        return MakeObject(record, parentId);
    cFSObject object = MakeObject(*target, parentId);
    object.name = DecodeHfsName(record.name);
    if (object.IsFolder()) {
        object.modified = record.modified;
        object.created = record.created;
        object.accessed = record.accessed;
    }
    return object;
}

std::optional<cVHFSx::sFoundRecord> cVHFSx::FindLinkTarget(const sCatalogRecord &link)
{
    sLinkFolder &folder = link.kind == eCatalogKind::FileLink ? fileLinks_ : folderLinks_;
    if (!link.IsHardLink() || folder.id == 0)
        return std::nullopt;
    if (!folder.targets) {
        folder.targets.emplace();
        WalkCatalog(folder.id, [&](const sCatalogRecord &record, sRecordPlace place) {
            if (const std::optional<uint32_t> number = LinkNumberOf(record))
                folder.targets->emplace(*number, place);
            return true;
        });
    }
    const auto found = folder.targets->find(link.linkNumber);
    return found != folder.targets->end() ? ReadRecordAt(found->second) : std::nullopt;
}

std::optional<cVHFSx::sFoundRecord> cVHFSx::FindThroughLink(uint64_t id)
{
    std::optional<sFoundRecord> record = FindRecord(id);
    return record && record->IsHardLink() ? FindLinkTarget(*record) : std::move(record);
}

std::optional<cFSObject> cVHFSx::GetObjectById(uint64_t id)
{
    if (id == GetRootId())
        return MakeRoot();
    const std::optional<sFoundRecord> record = FindThroughLink(id);
    return record ? std::optional(MakeObject(*record, FindFolderId(record->parent))) : std::nullopt;
}

eListing cVHFSx::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    if (!folder.IsFolder())
        return eListing::NotFolder;
    return WalkFolder(
        folder, [&](const sCatalogRecord &record) { return callback(MakeListedObject(record, folder.id)); });
}

int64_t cVHFSx::GetObjectRecordOffset(const cFSObject &object)
{
    const std::optional<sFoundRecord> record = FindRecord(object.id);
    return record ? record->dataOffset : -1;
}

// --- Data

std::unique_ptr<cObjectHandle> cVHFSx::OpenObject(const cFSObject &object)
{
    const std::optional<sFoundRecord> file = object.IsFolder() ? std::nullopt : FindThroughLink(object.id);
    if (!file || file->kind == eCatalogKind::Folder ||
        (file->isCompressed && (file->data.size == 0 || FindCompressedSize(*file))))
        return nullptr;
    return OpenFork(file->id, eFork::Data, file->data);
}

void cVHFSx::WalkAttributes(uint32_t file, const std::function<bool(const sAttributeRecord &)> &onAttribute)
{
    attributes_.Walk(file, [&](const sBTreeRecord &record, sRecordPlace) {
        const std::optional<sAttributeRecord> attribute = sAttributeRecord::Read(record);
        return !attribute || onAttribute(*attribute);
    });
}

std::unique_ptr<cObjectHandle> cVHFSx::OpenAttribute(uint32_t file, std::u16string_view name)
{
    std::unique_ptr<cObjectHandle> value;
    WalkAttributes(file, [&](const sAttributeRecord &attribute) {
        if (DecodeUtf16BeName(attribute.name) != name)
            return true;
        if (attribute.isInFork)
            value = std::make_unique<cDirectlyMappedObjectHandle>(
                Volume(), blocks_.Map(sHfsFork::Read(attribute.value)), attribute.GetSize());
        else
            value = std::make_unique<cStoredObjectHandle>(attribute.value);
        return false;
    });
    return value;
}

std::optional<uint64_t> cVHFSx::FindCompressedSize(const sCatalogRecord &file)
{
    const auto attribute = file.isCompressed ? OpenAttribute(file.id, kDecmpfsStream) : nullptr;
    std::array<uint8_t, kDecmpfsHeadSize> head;
    return attribute ? DecmpfsFileSize({head.data(), attribute->ReadAt(0, head)}) : std::nullopt;
}

std::vector<sFsStream> cVHFSx::GetStreams(const cFSObject &object)
{
    const std::optional<sFoundRecord> record = FindThroughLink(object.id);
    if (!record)
        return {};
    std::vector<sFsStream> streams{{_guardchar<char16_t>(kFinderInfoStream), record->finderInfo.Size()}};
    if (record->resource.size != 0) {
        sFsStream &fork = streams.emplace_back();
        fork.name = kResourceForkStream;
        fork.size = record->resource.size;
    }
    WalkAttributes(record->id, [&](const sAttributeRecord &attribute) {
        _guardchar<char16_t> name = DecodeUtf16BeName(attribute.name);
        if (name != kFinderInfoStream && name != kResourceForkStream)
            streams.push_back({std::move(name), attribute.GetSize()});
        return true;
    });
    return streams;
}

std::unique_ptr<cObjectHandle> cVHFSx::OpenStream(const cFSObject &object, std::u16string_view name)
{
    const std::optional<sFoundRecord> record = FindThroughLink(object.id);
    if (!record)
        return nullptr;
    if (name == kFinderInfoStream)
        return std::make_unique<cStoredObjectHandle>(record->finderInfo);
    if (name == kResourceForkStream)
        return record->resource.size != 0 ? OpenFork(record->id, eFork::Resource, record->resource) : nullptr;
    return OpenAttribute(record->id, name);
}

} // namespace tessaro
