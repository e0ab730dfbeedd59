#include "scan/workers/apfs/apfs_worker.h"

#include "scan/workers/apfs/container_builder.h"
#include "scan/workers/common/open_range.h"
#include "scan/workers/common/partial_progress.h"
#include "scan/workers/common/result_trees.h"

namespace tessaro {

using namespace apfs;
using namespace apfs_scan;

bool cVRFSUniScanWorkerAPFS::Attach(sPartRecord &source, const sScanSettings &settings)
{
    std::unique_ptr<cBaseIO> device = OpenRange(source);
    if (!device)
        return false;
    source_ = {&source, std::move(device), BuildMemberStartTable(*source.GetIO()), settings.unixCodePage};
    readsSnapshots_ = settings.readsSnapshots;
    return true;
}

std::optional<sFreeSpaceHolder> cVRFSUniScanWorkerAPFS::MapIntactVolume(cVFS &mounted,
                                                                        cProgressNotifyTarget &progress)
{
    auto *container = dynamic_cast<cVAPFS *>(&mounted);
    if (!container)
        return std::nullopt;
    source_.codePage = mounted.GetCodePage();
    import_ = {.blockSize = mounted.GetBlockSize(), .result = source_.MakeResult()};
    if (!import_.result)
        return std::nullopt;
    return ImportContainer(*container, readsSnapshots_, source_, notes_, import_, progress);
}

// --- The sectors

void cVRFSUniScanWorkerAPFS::ScanSectors(const cScanChunk &chunk)
{
    // Every type of interest is a number from 1 to 15 with flags in the top byte.
    const cByteView bytes = chunk.From(0);
    for (uint32_t i = 0; i < chunk.GetCount(); ++i) {
        if ((bytes.U32(uint64_t{i} * kBlockSize + 24) & 0xFFFFFF) - 1 < 15)
            NoteObject(chunk.GetFirstSector() + i, bytes.Sub(uint64_t{i} * kBlockSize));
    }
}

void cVRFSUniScanWorkerAPFS::NoteObject(uint64_t sector, cByteView bytes)
{
    // Numbers as low as those of the checkpoint area stand in all kinds of data.
    const auto isBlock = [this](uint64_t block) {
        return block > 128 && block < source_.record->GetBlockCount();
    };
    const cObject object(bytes);
    const uint32_t type = object.GetType();
    if (type == (kEphemeral | kContainerType)) {
        if (const cContainerSuperblock superblock(bytes); superblock.IsValid())
            notes_.containerSuperblocks[sector] = {superblock.GetXid(), superblock.GetObjectMap(),
                                                   superblock.GetBlockSize(), superblock.GetNextDescriptor()};
    } else if (type == (kPhysical | kObjectMapType)) {
        if (const cObjectMapHead map(bytes);
            map.GetSubtype() == 0 && isBlock(map.GetId()) && isBlock(map.GetTree()))
            notes_.objectMaps[sector] = {map.GetTree(), map.GetId()};
    } else if ((type & ~kPhysical) == kVolumeType) {
        NoteVolume(sector, cVolumeSuperblock(bytes));
    } else if (bytes.Has(0, kUsualBlockSize)) {
        NoteNode(sector, bytes.Sub(0, kUsualBlockSize));
    }
}

void cVRFSUniScanWorkerAPFS::NoteVolume(uint64_t sector, const cVolumeSuperblock &superblock)
{
    if (!superblock.IsValid() || superblock.IsPhysical() != (superblock.GetObjectMap() == 0))
        return;
    if (superblock.IsPhysical()) {
        notes_.snapshots[superblock.GetUuid()].try_emplace(superblock.GetXid(), superblock.GetRootTreeId(),
                                                           UnixTimeUtcToLocal(superblock.GetModifyTime()));
    } else {
        notes_.volumes[superblock.GetUuid()].AddVersion(superblock);
        notes_.volumeSuperblocks[sector] = superblock.GetUuid();
    }
}

void cVRFSUniScanWorkerAPFS::NoteNode(uint64_t sector, cByteView block)
{
    const cObject object(block);
    const uint32_t type = object.GetType();
    const bool isOfObjectMap = object.GetSubtype() == kObjectMapType &&
                               (type == (kPhysical | kNodeType) || type == (kPhysical | kRootNodeType));
    const bool isOfFileTree = object.GetSubtype() == kFileTreeType && (type & 0xFFFFFF) == kNodeType;
    const std::optional<cNode> node = isOfObjectMap || isOfFileTree ? cNode::From(block) : std::nullopt;
    if (!node || node->GetCount() == 0)
        return;
    if (isOfFileTree) {
        if (node->IsLeaf())
            notes_.leaves[sector] = {node->GetId(), node->GetXid()};
        return;
    }
    std::vector<sOmapNodeEntry> entries(node->GetCount());
    for (uint32_t i = 0; i < node->GetCount(); ++i) {
        if (const std::optional<sRecord> record = node->GetRecord(i))
            entries[i] = {record->value.U64(node->IsLeaf() ? 8 : 0), record->key.U64(0)};
    }
    notes_.objectMapNodes[sector] = {node->GetId(), node->GetXid(), static_cast<uint8_t>(node->GetLevel()),
                                     std::move(entries)};
}

bool cVRFSUniScanWorkerAPFS::IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const
{
    const auto isIn = [=](const auto &notes) {
        const auto next = notes.lower_bound(firstSector);
        return next != notes.end() && next->first - firstSector < sectorCount;
    };
    return isIn(notes_.containerSuperblocks) || isIn(notes_.objectMaps) || isIn(notes_.volumeSuperblocks) ||
           isIn(notes_.objectMapNodes) || isIn(notes_.leaves);
}

// --- The results

void cVRFSUniScanWorkerAPFS::ListImported(eImported imported)
{
    sContainerRec &container = containers_.FindOrAddContainer(0, import_.blockSize, eLevel::Mounted);
    container.volumes = import_.volumes;
    container.importedVolumes = import_.importedVolumes;
    container.hasLostVolumes = import_.hasLostVolumes;
    for (auto &[uuid, volume] : container.volumes)
        volume.importedXid = volume.xid;
    container.result = TakeImportedTree(import_.result, imported);
}

void cVRFSUniScanWorkerAPFS::BuildResults(const cFileByTypeInfoProvider *, cProgressNotifyTarget &progress,
                                          eImported imported)
{
    containers_ = {};
    if (import_.result)
        ListImported(imported);
    for (auto &[sector, leaf] : notes_.leaves)
        leaf.isUsed = false;
    FindContainers(notes_, source_, containers_);

    std::map<const sContainerRec *, sOwnLeaves> leaves;
    for (const auto &[sector, node] : notes_.objectMapNodes) {
        if (node.level == 0)
            leaves[&containers_.FindOrAddContainer(ContainerStartOf(sector, node.id), kUsualBlockSize,
                                                   eLevel::Leaves)]
                .ofObjectMaps.push_back(&node);
    }
    ShareOutLeaves(notes_, source_, containers_, leaves);

    // A container's share of the work goes by its nodes.
    const auto count = containers_.end() - containers_.begin();
    const auto all = static_cast<double>(notes_.objectMapNodes.size()) + static_cast<double>(count);
    double done = 0;
    for (sContainerRec &container : containers_) {
        const double before =
            std::exchange(done, done + 1 + static_cast<double>(leaves[&container].ofObjectMaps.size()));
        cPartialProgress share(progress, before * 100 / all, done * 100 / all);
        if (!container.result)
            container.result = source_.MakeResult();
        if (!container.result || !BuildContainer(source_, notes_, leaves[&container], container, share))
            return;
        if (!container.result->GetStore().RootHasChildren())
            container.result.reset();
    }
}

std::vector<sScanResultEntry> cVRFSUniScanWorkerAPFS::CollectResults()
{
    std::vector<sScanResultEntry> results;
    for (sContainerRec &container : containers_) {
        if (container.result && container.result->GetStore().RootHasChildren())
            results.push_back({std::move(container.result),
                               {},
                               container.start,
                               source_.record->GetBlockCount() - container.start,
                               container.blockSize,
                               eFsType::Apfs,
                               static_cast<uint32_t>(container.level)});
    }
    containers_ = {};
    return results;
}

} // namespace tessaro
