#include "scan/workers/hfs/import.h"

#include "base/inv_bit_map.h"
#include "scan/workers/common/open_range.h"
#include "scan/workers/common/volume_import.h"
#include "scan/workers/hfs/journal_search.h"
#include "scan/workers/hfs/result_builder.h"

#include <algorithm>

namespace tessaro::hfs_scan {
namespace {

constexpr uint64_t kMetadataFolder = cResultBuilder::kNextVersion;
constexpr uint16_t kMetadataFlags = vrfs_flag::kHidden | vrfs_flag::kSystem;
constexpr struct {
    uint32_t id;
    std::u16string_view name;
} kMetadataFiles[] = {{hfs_id::kExtents, u".extents_file"},
                      {hfs_id::kCatalog, u".catalog_file"},
                      {hfs_id::kAllocation, u".allocation_file"},
                      {hfs_id::kStartup, u".startup_file"},
                      {hfs_id::kAttributes, u".attributes_file"}};

// Which nodes of a tree are in use: a bit for each, from the highest of a byte down. The third record of the
// header node begins the map, and a chain of map nodes goes on with it.
class cNodeMap {
public:
    cNodeMap(cBTree &tree, uint64_t nodeCount)
    {
        std::vector<uint8_t> &bits = used_.Bytes();
        std::set<uint32_t> visited;
        for (uint32_t number = 0; bits.size() * 8 < nodeCount && visited.insert(number).second;) {
            const std::vector<uint8_t> bytes = tree.ReadNode(number);
            const cBTreeNode node(bytes);
            const uint32_t records = number == 0 ? 3 : 1;
            if ((number != 0 && node.GetKind() != eNodeKind::Map) || node.GetCount() != records ||
                !node.HasSoundOffsets())
                break;
            const cByteView map = node.GetRecord(records - 1);
            bits.insert(bits.end(), map.begin(), map.end());
            number = node.GetNext();
        }
        // The header node is always in use: such a map was wiped.
        if (IsFree(0))
            bits.clear();
    }

    // Where the map is lost, every node counts as used.
    bool IsFree(uint64_t node) const { return !used_.TestBit(node); }

private:
    cInvBitMap used_;
};

class cImport {
public:
    cImport(cVHFSx &mounted, cVFSRSharedMemoryStorageV4 &store, cNotes &notes,
            cProgressNotifyTarget &progress)
        : mounted_(mounted), store_(store), notes_(notes), progress_(progress),
          source_(OpenRange(mounted.GetRecord())),
          builder_(
              store, mounted.GetRecord(), mounted.GetBlocks(),
              [&mounted](uint32_t file, eFork type, const sHfsFork &fork, eOwner) {
                  return mounted.MapFork(file, type, fork);
              },
              &space_)
    {
    }

    std::optional<sFreeSpaceHolder> Run()
    {
        auto space = MakeFreeSpace(mounted_, mounted_.GetRecord().GetBlockCount());
        if (!source_ || !space)
            return std::nullopt;
        space_ = std::move(*space);
        cBTree &catalog = mounted_.GetCatalog();
        cBTree &attributes = mounted_.GetAttributesTree();
        cBTree &extents = mounted_.GetExtentsTree();
        allNodes_ = CountNodes(catalog) + CountNodes(attributes) + CountNodes(extents);
        if (!ReadLeaves(catalog, &cImport::ImportCatalogNode) ||
            !ReadLeaves(attributes, &cImport::ImportAttributesNode) || !ReadLeaves(extents, nullptr))
            return std::nullopt;
        builder_.PutHardLinks();
        const auto idOf = [](const cFSObject &object) { return uint64_t{cVHFSFamily::OwnIdOf(object.id)}; };
        if (catalogRecords_ < catalog.GetHeader().recordCount &&
            !MarkDamagedFolders(mounted_, store_, progress_, idOf))
            return std::nullopt;
        PutMetadataFiles();
        if (!SearchJournal())
            return std::nullopt;
        for (const sCatalogRecord &file : nameOnly_) {
            if (!store_.FindObject(file.id))
                builder_.PutLive(file);
        }
        store_.LinkObjectsIntoTree(&progress_);
        return std::move(space_);
    }

private:
    uint64_t GetSourceBytes() const { return mounted_.GetRecord().GetBlockCount() * kBlockSize; }

    uint64_t CountNodes(const cBTree &tree) const
    {
        const uint32_t nodeSize = tree.GetHeader().nodeSize;
        return nodeSize == 0 ? 0 : std::min(tree.GetRuns().GetEnd(), GetSourceBytes()) / nodeSize;
    }

    // In large pieces and past the cache. False when the progress target asked to stop.
    bool ReadLeaves(cBTree &tree, void (cImport::*importLeaf)(const cBTreeNode &))
    {
        constexpr uint64_t kPiece = uint64_t{16} << 20;
        const uint64_t nodeSize = tree.GetHeader().nodeSize;
        const uint64_t count = CountNodes(tree);
        const cNodeMap map(tree, count);
        cDirectlyMappedObjectHandle file(source_, tree.GetRuns(), count * nodeSize, eBadSectors::Short);
        cDirectlyMappedObjectHandle damaged(source_, tree.GetRuns(), count * nodeSize, eBadSectors::Zeros);
        std::vector<uint8_t> buffer(std::min(kPiece, file.GetSize()));
        for (uint64_t first = 0; first < count;) {
            uint64_t came = file.ReadAt(first * nodeSize, buffer) / nodeSize;
            const bool hasBadSectors = came == 0;
            if (hasBadSectors) // such a node comes alone
                came = damaged.ReadAt(first * nodeSize, std::span(buffer).first(nodeSize)) / nodeSize;
            for (uint64_t i = 0; i < came; ++i) {
                const cBTreeNode node(cByteView(buffer).Sub(i * nodeSize, nodeSize), hasBadSectors);
                if (node.GetKind() != eNodeKind::Leaf)
                    continue;
                if (map.IsFree(first + i))
                    notes_.NoteLeaf(node, file.MapToDevice((first + i) * nodeSize) / kBlockSize);
                else if (importLeaf)
                    (this->*importLeaf)(node);
            }
            const uint64_t step = std::max<uint64_t>(came, 1);
            first += step;
            doneNodes_ += step;
            if (!progress_.ReportPercent(static_cast<double>(doneNodes_) * 100 /
                                         static_cast<double>(allNodes_)))
                return false;
        }
        return true;
    }

    void ImportCatalogNode(const cBTreeNode &node)
    {
        ForEachRecord<sCatalogRecord>(
            node, mounted_.GetCatalog().GetKeyFormat(), [&](const sCatalogRecord &record) {
                if (record.isNameOnly) {
                    nameOnly_.push_back(notes_.pool.Keep(record));
                    return;
                }
                ++catalogRecords_;
                if (record.kind == eCatalogKind::Other)
                    return;
                builder_.PutLive(record);
                if (record.parent == hfs_id::kRoot && record.kind == eCatalogKind::File &&
                    DecodeHfsName(record.name) == u".journal")
                    journal_ = mounted_.MapFork(record.id, eFork::Data, record.data);
            });
    }

    void ImportAttributesNode(const cBTreeNode &node)
    {
        ForEachRecord<sAttributeRecord>(node, kFileKeys, [&](const sAttributeRecord &attribute) {
            builder_.PutAttribute(attribute.file, attribute);
        });
    }

    void PutMetadataFiles()
    {
        store_.PutFolder(kMetadataFolder, {hfs_id::kRoot, u".metadata"});
        store_.AddFlags(kMetadataFolder, kMetadataFlags);
        for (const auto &[id, name] : kMetadataFiles) {
            const cExtentMap runs = mounted_.MapFork(id, eFork::Data, mounted_.GetHeader().GetFork(id));
            space_.MarkUsed(runs.GetExtents());
            if (cVRFSObjPtr *file = store_.PutFile(id, {kMetadataFolder, name}, runs))
                file->flags |= kMetadataFlags;
        }
    }

    bool SearchJournal()
    {
        cDirectlyMappedObjectHandle journal(source_, journal_, std::min(journal_.GetEnd(), GetSourceBytes()),
                                            eBadSectors::Short);
        cRecordPool pool;
        std::vector<sCatalogRecord> deleted;
        const sJournalFinds finds{.onObject =
                                      [&](const sCatalogRecord &record) {
                                          if (!store_.FindObject(record.id))
                                              deleted.push_back(pool.Keep(record));
                                      },
                                  .onAttribute =
                                      [&](const sAttributeRecord &attribute) {
                                          if (!store_.FindObject(attribute.file))
                                              notes_.journalAttributes.push_back(notes_.pool.Keep(attribute));
                                      }};
        if (!ScanJournalForDeleted(journal, mounted_.GetCatalog().GetKeyFormat(), mounted_.GetBlockSize(),
                                   finds, progress_))
            return false;
        std::vector<const sCatalogRecord *> records;
        for (const sCatalogRecord &record : deleted)
            records.push_back(&record);
        builder_.PutDeleted(std::move(records), eTakenId::Drop);
        return true;
    }

    cVHFSx &mounted_;
    cVFSRSharedMemoryStorageV4 &store_;
    cNotes &notes_;
    std::vector<sCatalogRecord> nameOnly_; // of which the journal may know more
    cProgressNotifyTarget &progress_;
    const std::shared_ptr<cBaseIO> source_;
    sFreeSpaceHolder space_;
    cResultBuilder builder_;
    cExtentMap journal_;
    uint64_t catalogRecords_ = 0;
    uint64_t allNodes_ = 0;
    uint64_t doneNodes_ = 0;
};

} // namespace

sVolumeRec DescribeMounted(cVHFSx &mounted)
{
    const sHfsBlocks &blocks = mounted.GetBlocks();
    const cBTree &catalog = mounted.GetCatalog();
    return {.start = blocks.origin / kBlockSize,
            .catalogOffset = (catalog.MapToDevice(0) - blocks.origin) / kBlockSize,
            .size = static_cast<int64_t>(blocks.count * (blocks.size / kBlockSize)),
            .blockSize = blocks.size,
            .nodeSize = catalog.GetHeader().nodeSize,
            .treeAttributes = catalog.GetHeader().attributes,
            .rank = rank::kMounted};
}

std::optional<sFreeSpaceHolder> ImportMountedFS(cVHFSx &mounted, cVFSRSharedMemoryStorageV4 &store,
                                                cNotes &notes, cProgressNotifyTarget &progress)
{
    return cImport(mounted, store, notes, progress).Run();
}

} // namespace tessaro::hfs_scan
