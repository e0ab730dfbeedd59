#include "fs/fat/vfat.h"

#include "base/rounding.h"
#include "base/text/code_pages.h"
#include "base/text/format.h"
#include "fs/core/reading/allocation_read.h"
#include "fs/core/reading/reader_tools.h"
#include "fs/fat/folder_entries.h"

#include <algorithm>
#include <array>
#include <utility>

namespace tessaro {
namespace {

std::optional<sFatLayout> ReadFirstSector(cBaseIO &volume)
{
    std::array<uint8_t, kBlockSize> block;
    return volume.ReadBlocksAt(0, block.data(), 1) == 1 ? ReadFatBootSector(block, volume, 0) : std::nullopt;
}

// A deleted label is nothing that anyone wants back. Where an old formatter has filled a folder with E5, what
// follows its last entry looks deleted.
bool IsObject(const cFatDirEntry &entry, bool isFat32)
{
    return !entry.IsDeleted() || (!entry.IsLabel() && (isFat32 || entry.GetBytes().U8(1) != 0xE5));
}

} // namespace

bool cVFAT::ProbeFat(cBaseIO &volume, const sPartRecord &)
{
    const auto layout = ReadFirstSector(volume);
    return layout && !layout->IsFat32();
}

bool cVFAT::ProbeFat32(cBaseIO &volume, const sPartRecord &)
{
    const auto layout = ReadFirstSector(volume);
    return layout && layout->IsFat32();
}

bool cVFAT::ProbeFat32Backup(cBaseIO &volume, const sPartRecord &)
{
    return ReadBackupFatBootSector(volume).has_value();
}

bool cVFAT::MountVolume()
{
    std::optional<sFatLayout> layout = ReadFirstSector(*Metadata());
    usedBackup_ = !layout;
    if (!layout)
        layout = ReadBackupFatBootSector(*Metadata());
    if (!layout || !SetClusters(layout->clusters))
        return false;
    layout_ = *layout;
    NamePartition(MultiByteToWideText(TrimEnd(TrimStart(layout_.label)), kUtf8CodePage));
    SetCodePage(kDosCodePage);
    return true;
}

bool cVFAT::MountFromHint(sPartRecord &record, const sHint &hint)
{
    if ((hint.entryBits != 12 && hint.entryBits != 16) || hint.clusterSize < kBlockSize ||
        !OpenVolume(record))
        return false;
    isMountedFromHint_ = true;
    layout_ = {};
    sClusterLayout &clusters = layout_.clusters;
    clusters.entryBits = hint.entryBits;
    clusters.clusterSize = hint.clusterSize;
    clusters.clusterCount = hint.clusterCount;
    const uint64_t fatBytes = uint64_t{hint.clusterCount} * static_cast<uint32_t>(hint.entryBits) / 8;
    clusters.fatSize = RoundUp(fatBytes, kBlockSize);
    clusters.fatCount = 2;
    layout_.rootStart = clusters.fatCount * clusters.fatSize;
    layout_.rootSize = 4 * hint.clusterSize;
    clusters.dataStart = layout_.rootStart + layout_.rootSize;
    SetCodePage(kDosCodePage);
    return SetClusters(clusters);
}

std::optional<sFreeSpaceHolder> cVFAT::CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                           const sFreeSpaceOptions &options)
{
    const sClusterLayout &clusters = Clusters();
    sFreeSpaceHolder space;
    space.firstSector = GetDataStartSector();
    space.sectorsPerUnit = GetBlockSize() / kBlockSize;
    if (options.metadataCopy >= clusters.fatCount || clusters.clusterCount <= kFirstCluster ||
        !space.used.Create(clusters.clusterCount - kFirstCluster, false))
        return std::nullopt;

    constexpr uint32_t kPieces = 128;
    const uint32_t entryCount = kPieces * clusters.GetEntriesPerPiece();
    std::vector<uint8_t> pieces(kPieces * clusters.GetPieceSize());
    uint64_t position = clusters.fatStart + options.metadataCopy * clusters.fatSize;
    const uint64_t end = position + clusters.fatSize;
    for (uint64_t first = 0; first < clusters.clusterCount; first += entryCount) {
        pieces.resize(std::min<uint64_t>(pieces.size(), end - position));
        if (!ReadAllocation(*Volume(), position, pieces, options))
            return std::nullopt;
        position += pieces.size();
        for (uint32_t i = 0; i < entryCount; ++i) {
            if (first + i >= kFirstCluster && FatEntryAt(pieces, clusters.entryBits, i) != 0)
                space.used.SetBit(first + i - kFirstCluster, true);
        }
        if (progress && !progress->ReportPercent(100.0 * static_cast<double>(first) / clusters.clusterCount))
            return std::nullopt;
    }
    return space;
}

std::vector<sMetadataCopy> cVFAT::ListMetadataCopies() const
{
    if (Clusters().fatCount < 2 || isMountedFromHint_)
        return {};
    std::vector<sMetadataCopy> copies;
    for (uint32_t i = 0; i < Clusters().fatCount; ++i)
        copies.push_back({i, FormatWideText(u"FAT%d", i + 1)});
    return copies;
}

std::optional<cFSObject> cVFAT::GetObjectById(uint64_t id)
{
    if (id == GetRootId())
        return MakeFolder(id, id);
    const auto cluster = static_cast<uint32_t>(id);
    std::array<uint8_t, 2 * kFatEntrySize> start;
    if (id > UINT32_MAX || !Clusters().HasCluster(cluster) ||
        !ReadMetadata(Clusters().PositionOf(cluster), start))
        return std::nullopt;

    if (BeginsFatFolder(start)) {
        const uint64_t above = GetIdOf(cFatDirEntry(cByteView(start).Sub(kFatEntrySize)));
        return FindChildById(MakeFolder(above, above), id);
    }
    const sClusterChain chain = chains_.Follow(cluster);
    if (!chain.isWhole)
        return std::nullopt;
    cFSObject file;
    file.id = id;
    file.size = chain.extents.GetEnd();
    file.name = FormatWideText(u"file%d", id);
    file.fileSystem = this;
    return file;
}

// Where a folder lies, as far as its chain leads.
sClusterChain cVFAT::FindFolder(uint64_t id)
{
    if (id != GetRootId() || layout_.IsFat32())
        return chains_.Follow(static_cast<uint32_t>(id), kMostFatFolderBytes);
    sClusterChain root{.isWhole = true};
    root.extents.AppendRun(static_cast<int64_t>(layout_.rootStart), layout_.rootSize);
    return root;
}

uint64_t cVFAT::GetIdOf(const cFatDirEntry &entry) const
{
    const uint32_t cluster = entry.GetFirstCluster(layout_.IsFat32());
    return entry.IsDotDot() && cluster < kFirstCluster ? GetRootId() : cluster;
}

cFSObject cVFAT::MakeObject(const cFatDirEntry &entry, std::u16string_view longName, uint64_t parentId)
{
    cFSObject object;
    object.kind = entry.IsFolder() ? eFsObject::Folder : eFsObject::File;
    if (entry.IsLabel()) {
        object.kind = eFsObject::VolumeName;
    } else if (entry.IsDeleted()) {
        object.kind = eFsObject::Deleted;
        object.target = entry.IsFolder() ? eFsTarget::Folder : eFsTarget::File;
    }
    object.id = GetIdOf(entry);
    object.parentId = parentId;
    object.size = entry.GetSize();
    if (entry.IsLabel())
        object.name = entry.GetLabel(codePage_);
    else
        object.name = longName.empty() ? entry.GetShortName(codePage_) : _guardchar<char16_t>(longName);
    object.modified = entry.GetModified();
    object.created = entry.GetCreated();
    object.accessed = entry.GetAccessed();
    object.attributes = AttributesFromDos(entry.GetAttributes());
    object.fileSystem = this;
    return object;
}

eListing cVFAT::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    const sClusterChain chain = folder.IsFolder() ? FindFolder(folder.id) : sClusterChain();
    std::vector<uint8_t> data(chain.extents.GetEnd());
    cDirectlyMappedObjectHandle handle(Metadata(), chain.extents, data.size(), eBadSectors::Mark);
    data.resize(handle.ReadAt(0, data));
    if (data.empty())
        return eListing::NotFolder;

    const bool isRoot = IsRoot(folder);
    if (isRoot && (!callback(MakeFolder(folder.id, folder.id, u".")) ||
                   !callback(MakeFolder(folder.id, folder.id, u".."))))
        return eListing::Stopped;
    cFatFolderEntries entries(data,
                              isRoot ? cFatFolderEntries::eFolder::Root : cFatFolderEntries::eFolder::Other);
    while (const std::optional<cFatDirEntry> entry = entries.Next()) {
        if (IsObject(*entry, layout_.IsFat32()) &&
            !callback(MakeObject(*entry, entries.GetLongName(), folder.id)))
            return eListing::Stopped;
    }

    const bool isWhole = chain.isWhole && data.size() == chain.extents.GetEnd();
    if (!entries.GetDamage() && (isWhole || entries.HasEnded()))
        return eListing::Complete;
    ReportDamagedFolder(folder, static_cast<int64_t>(entries.GetDamage().value_or(data.size())));
    return eListing::Damaged;
}

std::unique_ptr<cObjectHandle> cVFAT::OpenObject(const cFSObject &object)
{
    if (!object.IsFolder())
        return OpenChain(chains_.Follow(static_cast<uint32_t>(object.id), object.size), object.size);
    const sClusterChain chain = FindFolder(object.id);
    return OpenChain(chain, chain.extents.GetEnd());
}

} // namespace tessaro
