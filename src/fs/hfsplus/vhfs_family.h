// What the readers of HFS and HFS+ have in common: a catalog whose records are sorted by their parent folder,
// and a tree for the extents that have no room in those records.
//
// An object's id is the catalog id of its folder in the upper 32 bits and its own in the lower.

#pragma once

#include "fs/hfsplus/records.h"

#include <unordered_map>

namespace tessaro {

class cVHFSFamily : public cVFS {
public:
    uint32_t GetCreationTime() override { return created_; }
    uint32_t GetBlockSize() const override { return blocks_.size; }
    uint64_t GetBlockCount() const override { return blocks_.count; }
    uint64_t GetRootId() const override { return MakeId(hfs_id::kRoot, hfs_id::kRoot); }
    static uint32_t OwnIdOf(uint64_t id) { return static_cast<uint32_t>(id); }

    const sHfsBlocks &GetBlocks() const { return blocks_; }
    cBTree &GetCatalog() { return catalog_; }
    cBTree &GetExtentsTree() { return extents_; }
    // With the overflow extents, as far as their tree can be read.
    cExtentMap MapFork(uint32_t file, eFork type, const sHfsFork &fork);

protected:
    // A record with the bytes that it points into.
    struct sFoundRecord : sCatalogRecord {
        std::unique_ptr<const std::vector<uint8_t>> bytes;
        int64_t dataOffset = -1; // on the volume
    };
    using cOnRecord = std::function<bool(const sCatalogRecord &, sRecordPlace)>;

    cVHFSFamily() = default;
    cVHFSFamily(const cVHFSFamily &other);

    static uint64_t MakeId(uint32_t folder, uint32_t own) { return uint64_t{folder} << 32 | own; }

    // Nothing for a record that is damaged.
    virtual std::optional<sCatalogRecord> ReadCatalogRecord(const sBTreeRecord &record) const = 0;
    virtual std::optional<sExtentsRecord> ReadExtentsRecord(const sBTreeRecord &record) const = 0;

    cBTree OpenTree(uint32_t file, const sHfsFork &fork, sKeyFormat keys);
    std::unique_ptr<cObjectHandle> OpenFork(uint32_t file, eFork type, const sHfsFork &fork);

    // The records whose key has this parent: the folder's own thread, then what it holds.
    eListing WalkCatalog(uint32_t parent, const cOnRecord &onRecord);
    // The same for its objects only; damage is told to the log.
    eListing WalkFolder(const cFSObject &folder, const std::function<bool(const sCatalogRecord &)> &onObject);
    std::optional<sFoundRecord> FindRecord(uint64_t id);
    std::optional<sFoundRecord> ReadRecordAt(sRecordPlace place);
    // The object id of a folder, by its thread; 0 when that is lost.
    uint64_t FindFolderId(uint32_t folder);

    cFSObject MakeRoot();
    // A file or a folder with all that the record says but for its name.
    cFSObject MakeUnnamedObject(const sCatalogRecord &record, uint64_t parentId);

    sHfsBlocks blocks_;
    uint32_t created_ = kNoTime;
    cBTree extents_;
    cBTree catalog_;

private:
    struct sPlaceOfId {
        uint32_t id;
        sRecordPlace place;
    };
    std::optional<sRecordPlace> FindPlace(uint32_t folder, uint32_t id);
    void AddOverflowExtents(cExtentMap &runs, uint32_t file, eFork fork);

    // Of the large folders that were searched, in the order of the ids: opening each of their files would
    // otherwise go through all the others.
    std::unordered_map<uint32_t, std::vector<sPlaceOfId>> places_;
};

} // namespace tessaro
