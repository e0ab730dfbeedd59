#include "fs/exfat/vexfat.h"

#include "fs/core/reading/allocation_read.h"
#include "fs/exfat/folder_entries.h"
#include "fs/fat/boot_sector.h"

#include <algorithm>
#include <array>
#include <utility>

namespace tessaro {
namespace {

using eKind = sExFatEntrySet::eKind;

std::optional<sExFatLayout> ReadFirstSector(cBaseIO &volume)
{
    std::array<uint8_t, kBlockSize> block;
    return volume.ReadBlocksAt(0, block.data(), 1) == 1 ? ReadExFatBootSector(block) : std::nullopt;
}

uint64_t MakeId(uint32_t folderCluster, uint64_t offset, uint32_t length)
{
    const uint64_t entry = offset / kExFatEntrySize;
    const uint64_t count = length / kExFatEntrySize;
    return uint64_t{folderCluster} << 32 | (count & 0xFF) << 24 | (entry & 0xFFFFFF);
}

uint32_t FolderClusterOf(uint64_t id) { return static_cast<uint32_t>(id >> 32); }
uint64_t LengthOf(uint64_t id) { return (id >> 24 & 0xFF) * kExFatEntrySize; }
uint64_t OffsetOf(uint64_t id) { return (id & 0xFFFFFF) * kExFatEntrySize; }

bool IsObject(const sExFatEntrySet &set)
{
    return set.kind == eKind::Folder || set.kind == eKind::File || set.kind == eKind::VolumeName;
}

} // namespace

cVExFAT::cVExFAT(const cVExFAT &other)
    : cVFATFamily(other), rootCluster_(other.rootCluster_), index_(other.index_)
{
}

bool cVExFAT::Probe(cBaseIO &volume, const sPartRecord &) { return ReadFirstSector(volume).has_value(); }

bool cVExFAT::ProbeBackup(cBaseIO &volume, const sPartRecord &)
{
    std::array<uint8_t, kBlockSize> block;
    const bool isFat = volume.ReadBlocksAt(0, block.data(), 1) == 1 && ReadFatBootSector(block);
    return !isFat && ReadBackupExFatBootSector(volume);
}

bool cVExFAT::MountVolume()
{
    std::optional<sExFatLayout> layout = ReadFirstSector(*Metadata());
    usedBackup_ = !layout;
    if (!layout)
        layout = ReadBackupExFatBootSector(*Metadata());
    if (!layout || !SetClusters(layout->clusters))
        return false;
    rootCluster_ = layout->rootCluster;
    index_ = std::make_shared<cVExFATIndex>();
    NamePartition({});
    return true;
}

std::optional<sFreeSpaceHolder> cVExFAT::CreateFreeSpaceInfo(cProgressNotifyTarget * /*progress*/,
                                                             const sFreeSpaceOptions &options)
{
    sFreeSpaceHolder space;
    space.firstSector = GetDataStartSector();
    space.sectorsPerUnit = GetBlockSize() / kBlockSize;
    // Every formatter puts the map of the used clusters into the first ones.
    if (!space.used.Create(GetBlockCount(), false) ||
        !ReadAllocation(*Volume(), Clusters().dataStart, space.used.Bytes(), options))
        return std::nullopt;
    return space;
}

// Where the data lies that was written, as far as it can be found.
sClusterChain cVExFAT::FindData(const sExFatData &data)
{
    if (!data.isOnePiece)
        return chains_.Follow(data.firstCluster, data.written);
    sClusterChain piece{.isWhole = data.written == 0};
    if (!Clusters().HasCluster(data.firstCluster))
        return piece;
    const uint64_t start = Clusters().PositionOf(data.firstCluster);
    const uint64_t rest = Clusters().dataStart + Clusters().GetCapacity() - start;
    piece.extents.AppendRun(static_cast<int64_t>(start), std::min(data.written, rest));
    piece.isWhole = data.written <= rest;
    return piece;
}

sClusterChain cVExFAT::FindFolder(const sExFatData &data)
{
    sClusterChain chain = FindData(data);
    if (chain.unlisted != 0)
        lostLinks_.Mend(chain, chains_, *Metadata());
    return chain;
}

std::unique_ptr<cObjectHandle> cVExFAT::OpenEntries(const sClusterChain &chain) const
{
    return std::make_unique<cDirectlyMappedObjectHandle>(
        Metadata(), chain.extents, std::min(chain.extents.GetEnd(), kMostExFatFolderBytes),
        eBadSectors::Mark);
}

std::optional<sExFatEntrySet> cVExFAT::ReadEntrySet(uint64_t id)
{
    const uint32_t cluster = FolderClusterOf(id);
    if (!lastFolder_ || cluster != lastFolderCluster_) {
        const auto folder = index_->Find(cluster);
        if (!folder)
            return std::nullopt;
        lastFolder_ = OpenEntries(FindFolder(folder->data));
        lastFolderCluster_ = cluster;
    }
    std::vector<uint8_t> bytes(LengthOf(id));
    bytes.resize(lastFolder_->ReadAt(OffsetOf(id), bytes));
    sExFatEntrySet set = ParseExFatDirEntry(bytes);
    return IsObject(set) ? std::optional(std::move(set)) : std::nullopt;
}

cFSObject cVExFAT::MakeObject(sExFatEntrySet set, uint64_t id, uint64_t parentId)
{
    cFSObject object;
    object.kind = set.kind == eKind::Folder ? eFsObject::Folder
                  : set.kind == eKind::File ? eFsObject::File
                                            : eFsObject::VolumeName;
    object.id = id;
    object.parentId = parentId;
    object.size = set.data.size;
    object.name = std::move(set.name);
    object.modified = set.modified;
    object.created = set.created;
    object.accessed = set.accessed;
    object.attributes = set.attributes;
    object.fileSystem = this;
    return object;
}

std::optional<cFSObject> cVExFAT::GetObjectById(uint64_t id)
{
    if (id == GetRootId())
        return MakeFolder(id, id);
    auto set = ReadEntrySet(id);
    if (!set)
        return std::nullopt;
    return MakeObject(std::move(*set), id, index_->Find(FolderClusterOf(id))->id);
}

int64_t cVExFAT::GetObjectRecordOffset(const cFSObject &object)
{
    return ReadEntrySet(object.id) ? lastFolder_->MapToDevice(OffsetOf(object.id)) : -1;
}

std::optional<sExFatData> cVExFAT::ReadDataOf(uint64_t id)
{
    if (id == GetRootId())
        return sExFatData{rootCluster_, false, kMostExFatFolderBytes, kMostExFatFolderBytes};
    const std::optional<sExFatEntrySet> set = ReadEntrySet(id);
    return set ? std::optional(set->data) : std::nullopt;
}

std::unique_ptr<cObjectHandle> cVExFAT::OpenObject(const cFSObject &object)
{
    const std::optional<sExFatData> data = ReadDataOf(object.id);
    if (!data)
        return nullptr;
    sClusterChain chain = FindData(*data);
    const uint64_t size = IsRoot(object) ? chain.extents.GetEnd() : data->size;
    if (data->size <= Clusters().GetCapacity()) // behind what was written
        chain.extents.InsertRun(data->written, kSparse, data->size - data->written);
    return OpenChain(std::move(chain), size);
}

eListing cVExFAT::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    const std::optional<sExFatData> data = folder.IsFolder() ? ReadDataOf(folder.id) : std::nullopt;
    const sClusterChain chain = data ? FindFolder(*data) : sClusterChain();
    if (chain.extents.GetEnd() == 0 && !chain.isWhole)
        return eListing::NotFolder;
    index_->Add({folder.id, *data});
    if (!callback(MakeFolder(folder.id, folder.parentId, u".")) ||
        !callback(MakeFolder(folder.parentId, folder.parentId, u"..")))
        return eListing::Stopped;

    const std::unique_ptr<cObjectHandle> handle = OpenEntries(chain);
    cExFatFolderEntries entries(*handle);
    while (std::optional<sExFatEntrySet> set = entries.Next()) {
        const uint64_t id = MakeId(data->firstCluster, entries.GetOffset(), set->length);
        if (IsObject(*set) && !callback(MakeObject(std::move(*set), id, folder.id)))
            return eListing::Stopped;
    }

    const bool isWhole = chain.isWhole || (entries.HasEnded() && chain.unlisted == 0);
    if (!entries.GetDamage() && isWhole)
        return eListing::Complete;
    ReportDamagedFolder(folder, static_cast<int64_t>(entries.GetDamage().value_or(handle->GetSize())));
    return eListing::Damaged;
}

} // namespace tessaro
