#include "scan/workers/apfs/container_finder.h"

#include <algorithm>
#include <ranges>
#include <set>

namespace tessaro::apfs_scan {

using namespace apfs;

sContainerRec &cContainers::FindOrAddContainer(uint64_t start, uint32_t blockSize, eLevel level)
{
    const auto [at, isNew] = byPlace_.try_emplace({start, blockSize}, list_.size());
    if (isNew)
        list_.push_back({start, blockSize});
    sContainerRec &container = list_[at->second];
    container.level = std::min(container.level, level);
    return container;
}

sContainerRec *cContainers::Find(uint64_t start, uint32_t blockSize)
{
    const auto at = byPlace_.find({start, blockSize});
    return at == byPlace_.end() ? nullptr : &list_[at->second];
}

namespace {

// The first sector of a container, which may lie before the range, and its block size.
using cPlace = std::pair<int64_t, uint32_t>;
using cSuperblockBytes = std::array<uint8_t, cVolumeSuperblock::kSize>;

class cContainerFinder {
public:
    cContainerFinder(const sNotes &notes, const sSource &source, cContainers &containers)
        : notes_(notes), source_(source), containers_(containers)
    {
    }

    void Run()
    {
        FindByCheckpoints();
        for (const auto &[sector, map] : notes_.objectMaps)
            objectMapPlaces_.emplace(map.id, PlaceOf(sector, map));
        std::map<sUuid, std::vector<uint64_t>> superblocks;
        for (const auto &[sector, uuid] : notes_.volumeSuperblocks)
            superblocks[uuid].push_back(sector);
        for (const auto &[uuid, sectors] : superblocks)
            PlaceVersions(uuid, sectors);
        FindByObjectMapNodes();
    }

private:
    static uint64_t StartOfCopy(uint64_t sector, const sContainerSbRec &superblock)
    {
        return ContainerStartOf(sector, superblock.nextDescriptor, superblock.blockSize);
    }

    // The tree of the object map at that block; 0 when something else lies there.
    uint64_t FindTree(const sContainerRec &container, uint64_t block) const
    {
        const auto noted = notes_.objectMaps.find(container.SectorOf(block));
        if (noted != notes_.objectMaps.end())
            return noted->second.id == block ? noted->second.tree : 0;
        return cObjectMapHead(source_.BlocksOf(container).ReadObject(block)).GetTree();
    }

    // Block 0 tells no level: the container gets that from its volumes or its nodes.
    void FindByCheckpoints()
    {
        for (const auto &[sector, superblock] : notes_.containerSuperblocks) {
            for (const uint64_t start : {sector, StartOfCopy(sector, superblock)}) {
                const uint64_t tree = FindTree({start, superblock.blockSize}, superblock.objectMap);
                if (tree == 0)
                    continue;
                sContainerRec &container = containers_.FindOrAddContainer(
                    start, superblock.blockSize, start == sector ? eLevel::Leaves : eLevel::Checkpoint);
                container.checkpointXid = std::max(container.checkpointXid, superblock.xid);
                WalkContainerOmap(container, tree);
            }
        }
    }

    // Of the container that has this object map.
    cPlace PlaceOf(uint64_t sector, const sOmapObjRec &map) const
    {
        for (uint32_t blockSize = kBlockSize; IsBlockSize(blockSize); blockSize *= 2) {
            if (const uint64_t start = ContainerStartOf(sector, map.id, blockSize);
                containers_.Find(start, blockSize))
                return {start, blockSize};
        }
        return {ContainerStartOf(sector, map.id), kUsualBlockSize};
    }

    // Containers that were made alike have object maps at the same blocks, and the copy of a partition even
    // has the same volumes. So each superblock votes for all containers that have its object map. Going
    // backwards over the disk, a container takes the superblocks behind its start unless they favour one that
    // begins earlier; then it lies inside that one, as the file of a disk image does.
    void PlaceVersions(const sUuid &uuid, std::span<const uint64_t> sectors)
    {
        std::map<cPlace, size_t> votes;
        std::vector<cSuperblockBytes> pending;
        for (size_t i = sectors.size(); i-- > 0;) {
            if (cSuperblockBytes bytes;
                source_.io->ReadBytesExact(bytes.data(), sectors[i] * kBlockSize, cVolumeSuperblock::kSize) &&
                cVolumeSuperblock(bytes).GetUuid() == uuid) {
                Vote(sectors[i], cVolumeSuperblock(bytes), votes);
                pending.push_back(bytes);
            }
            const int64_t next = i == 0 ? INT64_MIN : static_cast<int64_t>(sectors[i - 1]);
            while (!votes.empty() && votes.rbegin()->first.first > next) {
                const auto [place, count] = *votes.rbegin();
                votes.erase(place);
                if (std::ranges::any_of(votes,
                                        [most = count](const auto &vote) { return vote.second > most; }))
                    continue;
                sContainerRec &container = containers_.FindOrAddContainer(
                    static_cast<uint64_t>(place.first), place.second, eLevel::VolumeObjectMap);
                for (const cSuperblockBytes &version : std::exchange(pending, {}))
                    container.volumes[uuid].AddVersion(cVolumeSuperblock(version));
                votes.clear();
            }
        }
    }

    void Vote(uint64_t sector, const cVolumeSuperblock &superblock, std::map<cPlace, size_t> &votes) const
    {
        // The word of a container's own object map outweighs all guesses.
        if (const auto listed = listed_.find(sector); listed != listed_.end())
            votes[listed->second] += notes_.volumeSuperblocks.size();
        for (auto [at, end] = objectMapPlaces_.equal_range(superblock.GetObjectMap()); at != end; ++at) {
            if (at->second.first <= static_cast<int64_t>(sector))
                ++votes[at->second];
        }
    }

    void FindByObjectMapNodes()
    {
        std::set<uint64_t> seen;
        for (const auto &[sector, node] : notes_.objectMapNodes) {
            const uint64_t start = ContainerStartOf(sector, node.id);
            if (!seen.insert(start).second)
                containers_.FindOrAddContainer(start, kUsualBlockSize, eLevel::ObjectMapNodes);
        }
    }

    void WalkContainerOmap(sContainerRec &container, uint64_t tree)
    {
        if (!visited_.emplace(&container, tree).second)
            return;
        const sBlockSource blocks = source_.BlocksOf(container);
        const cObjectMap objects = cObjectMap::ReadObjectMap(blocks, tree);
        // The block of an old checkpoint's map may hold that of a volume by now.
        if (objects.GetMappings().size() > kMostVolumeFolders)
            return;
        for (const sMapping &mapping : objects.GetMappings()) {
            if (visited_.emplace(&container, mapping.block).second)
                AddVolume(container, mapping.block, cVolumeSuperblock(blocks.ReadBlock(mapping.block)));
        }
    }

    void AddVolume(sContainerRec &container, uint64_t block, const cVolumeSuperblock &superblock)
    {
        if (!superblock.IsValid() || superblock.IsPhysical())
            return;
        listed_[container.SectorOf(block)] = {container.start, container.blockSize};
        sVolumeRec &volume = container.volumes[superblock.GetUuid()];
        volume.AddVersion(superblock);
        if (volume.index == sVolumeRec::kNoIndex)
            volume.index = static_cast<int32_t>(superblock.GetIndex());
    }

    const sNotes &notes_;
    const sSource &source_;
    cContainers &containers_;
    std::multimap<uint64_t, cPlace> objectMapPlaces_; // by the ids of the maps
    std::map<uint64_t, cPlace> listed_; // the volume superblocks that a container names, by sector
    std::set<std::pair<const sContainerRec *, uint64_t>> visited_;
};

// Behind its last sector; where its superblock is lost, that of the disk.
uint64_t EndOf(const sContainerRec &container, const sSource &source)
{
    const std::vector<uint8_t> block = source.BlocksOf(container).ReadBlock(0);
    const cContainerSuperblock superblock(block);
    const uint64_t most = source.record->GetBlockCount();
    return superblock.IsValid() && superblock.GetBlockCount() < most
               ? container.SectorOf(superblock.GetBlockCount())
               : most;
}

} // namespace

void ShareOutLeaves(const sNotes &notes, const sSource &source, cContainers &containers,
                    std::map<const sContainerRec *, sOwnLeaves> &leaves)
{
    // By their starts, which lie before the range where they are negative.
    std::multimap<int64_t, const sContainerRec *> ahead;
    for (const sContainerRec &container : containers)
        ahead.emplace(static_cast<int64_t>(container.start), &container);

    std::vector<std::pair<const sContainerRec *, uint64_t>> around; // with their ends, the innermost last
    for (const uint64_t sector : notes.leaves | std::views::keys) {
        for (; !ahead.empty() && ahead.begin()->first <= static_cast<int64_t>(sector);
             ahead.erase(ahead.begin())) {
            const sContainerRec *container = ahead.begin()->second;
            around.emplace_back(container, EndOf(*container, source));
        }
        while (!around.empty() && around.back().second <= sector)
            around.pop_back();
        if (!around.empty())
            leaves[around.back().first].ofFileTrees.push_back(sector);
    }
}

void FindContainers(const sNotes &notes, const sSource &source, cContainers &containers)
{
    cContainerFinder(notes, source, containers).Run();
}

} // namespace tessaro::apfs_scan
