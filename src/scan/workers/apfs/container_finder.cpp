#include "scan/workers/apfs/container_finder.h"

#include <algorithm>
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

class cContainerFinder {
public:
    cContainerFinder(const sNotes &notes, const sSource &source, cContainers &containers)
        : notes_(notes), source_(source), containers_(containers)
    {
        for (const auto &[sector, map] : notes.objectMaps)
            objectMapSectors_.emplace(map.id, sector);
        for (const auto &[sector, uuid] : notes.volumeSuperblocks)
            superblocks_.emplace(uuid, sector);
    }

    void Run()
    {
        FindByCheckpoints();
        for (const auto &[uuid, volume] : notes_.volumes) {
            if (const std::optional<uint64_t> start = FindStartOf(uuid, volume))
                containers_.FindOrAddContainer(*start, kUsualBlockSize, eLevel::VolumeObjectMap);
        }
        FindByObjectMapNodes();

        for (const auto &[sector, superblock] : notes_.containerSuperblocks) {
            for (const uint64_t start : {sector, StartOfCopy(sector, superblock)}) {
                if (sContainerRec *container = containers_.Find(start, superblock.blockSize))
                    WalkContainerOmap(*container, superblock.objectMap);
            }
        }
        for (const auto &[uuid, volume] : notes_.volumes) {
            if (const std::optional<uint64_t> start =
                    placed_.contains(uuid) ? std::nullopt : FindStartOf(uuid, volume))
                Place(uuid, *containers_.Find(*start, kUsualBlockSize));
        }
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

    void FindByCheckpoints()
    {
        for (const auto &[sector, superblock] : notes_.containerSuperblocks) {
            const sContainerRec guess{StartOfCopy(sector, superblock), superblock.blockSize};
            if (superblock.nextDescriptor != 0 && !containers_.Find(guess.start, guess.blockSize) &&
                FindTree(guess, superblock.objectMap) != 0)
                containers_.FindOrAddContainer(guess.start, guess.blockSize, eLevel::Checkpoint);
        }
    }

    // Containers that were made alike have object maps at the same blocks. So the start wins on which most
    // versions agree, and of equals the one nearest to the volume's superblocks.
    std::optional<uint64_t> FindStartOf(const sUuid &uuid, const sVolumeRec &volume) const
    {
        const auto [superblock, none] = superblocks_.equal_range(uuid);
        std::map<int64_t, size_t> votes;
        for (const auto &[xid, version] : volume.versions) {
            for (auto [at, end] = objectMapSectors_.equal_range(version.objectMap); at != end; ++at) {
                const auto start = static_cast<int64_t>(ContainerStartOf(at->second, version.objectMap));
                if (superblock == none || start <= static_cast<int64_t>(superblock->second))
                    ++votes[start];
            }
        }
        if (votes.empty())
            return std::nullopt;
        const auto hasFewer = [](const auto &a, const auto &b) { return a.second < b.second; };
        return std::max_element(votes.rbegin(), votes.rend(), hasFewer)->first;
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

    void WalkContainerOmap(sContainerRec &container, uint64_t block)
    {
        if (!visited_.emplace(&container, block).second)
            return;
        const sBlockSource blocks = source_.BlocksOf(container);
        const cObjectMap objects = cObjectMap::ReadObjectMap(blocks, FindTree(container, block));
        // The block of an old checkpoint's map may hold that of a volume by now.
        if (objects.GetMappings().size() > kMostVolumeFolders)
            return;
        for (const sMapping &mapping : objects.GetMappings()) {
            if (visited_.emplace(&container, mapping.block).second)
                AddVolume(container, blocks.ReadBlock(mapping.block));
        }
    }

    void AddVolume(sContainerRec &container, cByteView block)
    {
        const cVolumeSuperblock superblock(block);
        if (!superblock.IsValid() || superblock.IsPhysical())
            return;
        Place(superblock.GetUuid(), container);
        sVolumeRec &volume = container.volumes[superblock.GetUuid()];
        volume.AddVersion(superblock);
        if (volume.index == sVolumeRec::kNoIndex)
            volume.index = static_cast<int32_t>(superblock.GetIndex());
        if (superblock.GetXid() == volume.xid)
            volume.isEncrypted = superblock.IsEncrypted();
    }

    // All that the scan saw of a volume goes to the first container that has it.
    void Place(const sUuid &uuid, sContainerRec &container)
    {
        const auto scanned = notes_.volumes.find(uuid);
        if (scanned == notes_.volumes.end() || !placed_.insert(uuid).second)
            return;
        sVolumeRec &volume = container.volumes[uuid];
        volume.Merge(scanned->second);

        for (auto [at, end] = superblocks_.equal_range(uuid); at != end; ++at) {
            std::array<uint8_t, kBlockSize> sector;
            if (source_.io->ReadBytesExact(sector.data(), at->second * kBlockSize, kBlockSize) &&
                cObject(sector).GetXid() == volume.xid)
                volume.isEncrypted = cVolumeSuperblock(sector).IsEncrypted();
        }
    }

    const sNotes &notes_;
    const sSource &source_;
    cContainers &containers_;
    std::multimap<uint64_t, uint64_t> objectMapSectors_; // by their ids
    std::multimap<sUuid, uint64_t> superblocks_;         // the sectors of each volume's
    std::set<sUuid> placed_;
    std::set<std::pair<const sContainerRec *, uint64_t>> visited_;
};

} // namespace

void FindContainers(const sNotes &notes, const sSource &source, cContainers &containers)
{
    cContainerFinder(notes, source, containers).Run();
}

} // namespace tessaro::apfs_scan
