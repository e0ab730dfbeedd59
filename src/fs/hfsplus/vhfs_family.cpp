#include "fs/hfsplus/vhfs_family.h"

#include "fs/core/reading/reader_tools.h"

#include <algorithm>

namespace tessaro {

cVHFSFamily::cVHFSFamily(const cVHFSFamily &other)
    : cVFS(other), blocks_(other.blocks_), created_(other.created_), extents_(other.extents_),
      catalog_(other.catalog_)
{
    extents_.SetSource(Metadata());
    catalog_.SetSource(Metadata());
}

// --- Forks

void cVHFSFamily::AddOverflowExtents(cExtentMap &runs, uint32_t file, eFork fork)
{
    extents_.Walk(file, [&](const sBTreeRecord &record, sRecordPlace) {
        if (const auto overflow = ReadExtentsRecord(record); overflow && overflow->fork == fork)
            blocks_.Place(runs, overflow->forkBlock, overflow->extents);
        return true;
    });
}

cExtentMap cVHFSFamily::MapFork(uint32_t file, eFork type, const sHfsFork &fork)
{
    return blocks_.Map(fork, [&](cExtentMap &runs) { AddOverflowExtents(runs, file, type); });
}

cBTree cVHFSFamily::OpenTree(uint32_t file, const sHfsFork &fork, sKeyFormat keys)
{
    return {Metadata(), MapFork(file, eFork::Data, fork), fork.size, keys};
}

std::unique_ptr<cObjectHandle> cVHFSFamily::OpenFork(uint32_t file, eFork type, const sHfsFork &fork)
{
    return std::make_unique<cDirectlyMappedObjectHandle>(Volume(), MapFork(file, type, fork), fork.size);
}

// --- The catalog

eListing cVHFSFamily::WalkCatalog(uint32_t parent, const cOnRecord &onRecord)
{
    // Every catalog holds the record of its root.
    bool isDamaged = catalog_.GetHeader().root == 0;
    const eListing ended = catalog_.Walk(parent, [&](const sBTreeRecord &record, sRecordPlace place) {
        const std::optional<sCatalogRecord> read = ReadCatalogRecord(record);
        isDamaged |= !read;
        return !read || onRecord(*read, place);
    });
    return ended == eListing::Complete && isDamaged ? eListing::Damaged : ended;
}

eListing cVHFSFamily::WalkFolder(const cFSObject &folder,
                                 const std::function<bool(const sCatalogRecord &)> &onObject)
{
    const eListing ended = WalkCatalog(OwnIdOf(folder.id), [&](const sCatalogRecord &record, sRecordPlace) {
        return !record.IsObject() || onObject(record);
    });
    if (ended == eListing::Damaged)
        ReportDamagedFolder(folder, -1);
    return ended;
}

std::optional<sRecordPlace> cVHFSFamily::FindPlace(uint32_t folder, uint32_t id)
{
    constexpr size_t kWorthKeeping = 16;
    const auto [known, isNew] = places_.try_emplace(folder);
    std::vector<sPlaceOfId> &places = known->second;
    if (isNew) {
        WalkCatalog(folder, [&](const sCatalogRecord &record, sRecordPlace place) {
            if (record.IsObject())
                places.push_back({record.id, place});
            return true;
        });
        std::ranges::stable_sort(places, {}, &sPlaceOfId::id);
    }
    const auto found = std::ranges::lower_bound(places, id, {}, &sPlaceOfId::id);
    const auto place = found != places.end() && found->id == id ? std::optional(found->place) : std::nullopt;
    if (places.size() < kWorthKeeping)
        places_.erase(known);
    return place;
}

std::optional<cVHFSFamily::sFoundRecord> cVHFSFamily::FindRecord(uint64_t id)
{
    const uint32_t folder = id == GetRootId() ? hfs_id::kParentOfRoot : static_cast<uint32_t>(id >> 32);
    const std::optional<sRecordPlace> place = FindPlace(folder, OwnIdOf(id));
    return place ? ReadRecordAt(*place) : std::nullopt;
}

std::optional<cVHFSFamily::sFoundRecord> cVHFSFamily::ReadRecordAt(sRecordPlace place)
{
    auto bytes = std::make_unique<const std::vector<uint8_t>>(catalog_.ReadRecord(place));
    const auto record = sBTreeRecord::Read(*bytes, catalog_.GetKeyFormat());
    const auto read = record ? ReadCatalogRecord(*record) : std::nullopt;
    if (!read)
        return std::nullopt;
    const auto dataAt = static_cast<uint32_t>(place.offset + record->key.Size());
    return sFoundRecord{*read, std::move(bytes), catalog_.MapToDevice(place.node, dataAt)};
}

uint64_t cVHFSFamily::FindFolderId(uint32_t folder)
{
    if (folder == hfs_id::kRoot)
        return GetRootId();
    uint64_t id = 0;
    WalkCatalog(folder, [&](const sCatalogRecord &first, sRecordPlace) {
        if (first.kind == eCatalogKind::Thread)
            id = MakeId(std::max(first.parent, hfs_id::kRoot), folder);
        return false;
    });
    return id;
}

cFSObject cVHFSFamily::MakeRoot() { return MakeFsObject(*this, eFsObject::Folder, GetRootId(), GetRootId()); }

cFSObject cVHFSFamily::MakeUnnamedObject(const sCatalogRecord &record, uint64_t parentId)
{
    const eFsObject kind = record.kind == eCatalogKind::Folder ? eFsObject::Folder : eFsObject::File;
    cFSObject object = MakeFsObject(*this, kind, MakeId(record.parent, record.id), parentId);
    object.size = record.data.size;
    object.modified = record.modified;
    object.created = record.created;
    object.accessed = record.accessed;
    return object;
}

} // namespace tessaro
