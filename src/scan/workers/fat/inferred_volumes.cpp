// Volumes without a boot sector.
//
// The head of a folder tells its own cluster. With a cluster size, that says where cluster 2 lies; and the
// heads of one volume all say the same for the right size. So each head that no volume explains votes for
// eight shapes, and those with the most votes become volumes. A head counts for one volume only, or two
// volumes side by side would give a third one between them.
//
// A stick without folders has no heads. On FAT12 and FAT16 its root lies behind two tables of one size, and
// the chains in them tell the size of a cluster: each has as many as its file needs.

#include "scan/workers/fat/family/fat_wrapper.h"
#include "scan/workers/fat/family/sharing_out.h"
#include "scan/workers/fat/fat_worker.h"

#include <algorithm>
#include <array>
#include <climits>
#include <optional>
#include <utility>

namespace tessaro {

using namespace fat_scan;

namespace {

constexpr uint32_t kMostClusterSectors = 128;
constexpr uint64_t kUsualRootSectors = 32;
constexpr uint64_t kMostRootSectors = 128; // formatters round the root up to a cluster
// The usual one first, then those of floppy disks and others.
constexpr uint64_t kRootSectors[] = {kUsualRootSectors, 14, 7, 16, 64, kMostRootSectors};

struct sHead {
    uint64_t sector;
    uint32_t self;
    bool isExplained = false;

    uint64_t GetDataStart(uint32_t clusterSectors) const
    {
        return sector - uint64_t{self - kFirstCluster} * clusterSectors;
    }
};

struct sVotedShape : sShape {
    std::vector<uint32_t> heads;
};

std::vector<sHead> FindUnexplainedHeads(const sBuildContext &context, const cVolumes &volumes)
{
    std::vector<sHead> heads;
    for (const sDirSectorRec &record : context.sectors.GetAll()) {
        const std::optional<sFolderHead> head =
            record.isUsed ? std::nullopt : context.format.GetHead(record.GetBytes());
        if (head && head->self >= kFirstCluster && std::ranges::none_of(volumes, [&](const auto &volume) {
                const sVolumeGeometry &geometry = volume.second.geometry;
                return geometry.HasCluster(head->self) && geometry.SectorOf(head->self) == record.sector;
            }))
            heads.push_back({record.sector, head->self});
    }
    return heads;
}

// The shapes on which at least two heads agree, the one with the most votes first.
std::vector<sVotedShape> Vote(const std::vector<sHead> &heads)
{
    std::vector<sVotedShape> shapes;
    for (uint32_t sectors = 1; sectors <= kMostClusterSectors; sectors *= 2) {
        std::vector<std::pair<uint64_t, uint32_t>> votes;
        for (uint32_t i = 0; i < heads.size(); ++i)
            votes.emplace_back(heads[i].GetDataStart(sectors), i);
        std::ranges::sort(votes);
        for (size_t i = 0; i < votes.size();) {
            sVotedShape shape{{votes[i].first, sectors}, {}};
            for (; i < votes.size() && votes[i].first == shape.dataStart; ++i)
                shape.heads.push_back(votes[i].second);
            if (shape.heads.size() > 1)
                shapes.push_back(std::move(shape));
        }
    }
    std::ranges::stable_sort(shapes, std::greater(),
                             [](const sVotedShape &shape) { return shape.heads.size(); });
    return shapes;
}

// For a volume with one folder: the cluster size with which a root that lists it lies so many sectors before
// the clusters, or in the first one; 0 when there is none. A folder in cluster 2 fits all sizes, so its files
// decide.
uint32_t FindClusterSectorsByRoot(const sHead &head, std::span<const uint64_t> rootSectors,
                                  sBuildContext &context)
{
    const auto readAt = [&context](uint64_t sector) {
        const cFolderSectors::cRange found = context.sectors.GetRange(sector, 1);
        return found.empty() || found.front().isUsed
                   ? std::vector<sDirEntry>()
                   : ReadStretch(GetStretch(found.begin(), context), context.format);
    };
    const auto listsFolder = [&](uint64_t sector) {
        return sector != head.sector && std::ranges::any_of(readAt(sector), [&](const sDirEntry &entry) {
                   return entry.isFolder && entry.cluster == head.self;
               });
    };
    const std::vector<sDirEntry> entries = readAt(head.sector);
    uint32_t best = 0;
    int bestWeight = head.self == kFirstCluster ? 0 : INT_MIN;
    for (uint32_t sectors = 1; sectors <= kMostClusterSectors; sectors *= 2) {
        const uint64_t dataStart = head.GetDataStart(sectors);
        if (std::ranges::none_of(rootSectors, [&](uint64_t size) { return listsFolder(dataStart - size); }))
            continue;
        // Small files fit many sizes, but are seen with the right one alone.
        const sVolumeGeometry geometry{
            .dataStart = dataStart, .clusterSize = sectors * kBlockSize, .clusterCount = UINT32_MAX};
        const int weight = WeighClusterSize(geometry.clusterSize, entries) +
                           context.evidence.LookForFiles(geometry, entries).seen;
        if (weight > bestWeight) {
            best = sectors;
            bestWeight = weight;
        }
    }
    return best;
}

uint32_t GetMostClusters(int entryBits) { return (1u << entryBits) - 11; }

// Whether a folder begins here that no volume has yet, and that is no other one's child.
bool MayBeginRoot(cFolderSectors::cRange found, const sBuildContext &context)
{
    return !found.empty() && !found.front().isUsed && !context.format.GetHead(found.front().GetBytes());
}

// How many files have a chain of their length, and how many of the first ones are seen where it begins. The
// chains are the same for a root of any size, so nothing counts unless a file is seen.
int CountFittingFiles(const sVolumeGeometry &geometry, std::span<const sDirEntry> entries,
                      const sBuildContext &context)
{
    cFATWrapper fat(context.disk, {.geometry = geometry});
    const auto hasItsChain = [&](const sDirEntry &entry) {
        const uint64_t length = geometry.CountClusters(entry.size);
        const sChain chain = entry.HasData() ? fat.Follow(entry.cluster, length + 1) : sChain();
        return chain.hasEnded && chain.length == length;
    };
    const int seen = context.evidence.LookForFiles(geometry, entries).seen;
    return seen == 0 ? 0 : seen + static_cast<int>(std::ranges::count_if(entries, hasItsChain));
}

} // namespace

void cVRFSUniScanWorkerFAT::InferVolumes(sBuildContext &context, const cOnVolume &onVolume,
                                         cProgressNotifyTarget &progress)
{
    std::vector<sHead> heads = FindUnexplainedHeads(context, volumes_);
    for (const sVotedShape &shape : Vote(heads)) {
        if (std::ranges::count_if(shape.heads, [&](uint32_t i) { return !heads[i].isExplained; }) < 2)
            continue;
        for (const uint32_t i : shape.heads)
            heads[i].isExplained = true;
        AddInferredVolume(shape, context, onVolume);
    }
    for (const sHead &head : heads) {
        if (!progress.ReportPercent(100))
            return;
        if (head.isExplained)
            continue;
        // With a root of any size, more cluster sizes fit by chance.
        uint32_t sectors =
            FindClusterSectorsByRoot(head, std::array{uint64_t{0}, kUsualRootSectors}, context);
        if (sectors == 0)
            sectors = FindClusterSectorsByRoot(head, kRootSectors, context);
        if (sectors != 0)
            AddInferredVolume({head.GetDataStart(sectors), sectors}, context, onVolume);
    }
    InferVolumesByRoots(context, onVolume);
}

void cVRFSUniScanWorkerFAT::InferVolumesByRoots(sBuildContext &context, const cOnVolume &onVolume)
{
    for (const uint64_t root : FindRootsBehindFats(context)) {
        if (const std::optional<sShape> shape = FindShapeByRoot(root, context))
            AddInferredVolume(*shape, context, onVolume);
    }
}

// The shape in which most files of the root are where it says, if any is.
std::optional<sShape> cVRFSUniScanWorkerFAT::FindShapeByRoot(uint64_t root, sBuildContext &context) const
{
    const cFolderSectors::cRange found = context.sectors.GetRange(root, 1);
    if (!MayBeginRoot(found, context))
        return std::nullopt;
    const std::vector<sDirEntry> entries = ReadStretch(GetStretch(found.begin(), context), context.format);
    std::optional<sShape> best;
    int most = 0;
    for (uint32_t size = 1; size <= kMostClusterSectors; size *= 2) {
        for (const uint64_t rootSectors : kRootSectors) {
            const sShape shape{root + rootSectors, size};
            const sVolumeGeometry geometry = InferVolume(shape.dataStart, size, context.evidence);
            if (!geometry.HasRootArea() || geometry.fat2 + geometry.fatSize != root)
                continue;
            const int fitting = CountFittingFiles(geometry, entries, context);
            if (fitting > most) {
                most = fitting;
                best = shape;
            }
        }
    }
    return best;
}

// The places behind two tables of one size. Those of FAT12 are not noted by the scan, but can only be on a
// small disk, where they are looked for before each folder.
std::vector<uint64_t> cVRFSUniScanWorkerFAT::FindRootsBehindFats(sBuildContext &context) const
{
    constexpr uint64_t kLargestFat12 = 1 << 19; // sectors

    std::vector<uint64_t> roots;
    std::optional<uint64_t> first;
    for (const auto &[second, sectors] : fat16Runs_.GetRuns()) {
        if (first)
            roots.push_back(second + (second - *first));
        first = second;
    }
    if (GetSourceSectors() > kLargestFat12)
        return roots;
    for (const sDirSectorRec &record : context.sectors.GetAll()) {
        const uint64_t root = record.sector;
        if (!context.sectors.Find(root - 1) && MayBeginRoot(context.sectors.GetRange(root, 1), context)) {
            const std::optional<sVolumeGeometry> fats = FindFat12({.dataStart = root + 1});
            if (fats && fats->fat2 + fats->fatSize == root)
                roots.push_back(root);
        }
    }
    return roots;
}

void cVRFSUniScanWorkerFAT::AddInferredVolume(sShape shape, sBuildContext &context, const cOnVolume &onVolume)
{
    AddNewVolume(volumes_, InferVolume(shape.dataStart, shape.clusterSectors, context.evidence),
                 eOrigin::Inferred, onVolume);
}

sVolumeGeometry cVRFSUniScanWorkerFAT::InferVolume(uint64_t dataStart, uint32_t clusterSectors,
                                                   const cEvidence &evidence) const
{
    sVolumeGeometry geometry{.dataStart = dataStart, .clusterSize = clusterSectors * kBlockSize};
    const sDirSectorRec *first = sectors_.Find(dataStart);
    const bool beginsWithRoot = !first || !format_.GetHead(first->GetBytes());

    // Two copies are better evidence than one.
    std::optional<sVolumeGeometry> best;
    for (const std::optional<sVolumeGeometry> &found :
         {FindFat12(geometry), FindFat(geometry, 28, evidence), FindFat(geometry, 16, evidence)}) {
        if (found && (!best || (best->fat2 == kNoSector && found->fat2 != kNoSector)))
            best = found;
    }
    if (best) {
        geometry = *best;
        const uint64_t entryBits = geometry.entryBits == 28 ? 32 : static_cast<uint64_t>(geometry.entryBits);
        geometry.clusterCount = static_cast<uint32_t>(
            std::min<uint64_t>(uint64_t{geometry.fatSize} * kBlockSize * 8 / entryBits - kFirstCluster,
                               GetMostClusters(geometry.entryBits)));
    } else {
        geometry.entryBits =
            evidence.HasEntriesIn(dataStart - kUsualRootSectors, kUsualRootSectors) ? 16 : 28;
        geometry.clusterCount = GetMostClusters(geometry.entryBits);
    }
    geometry.EndBefore(GetSourceSectors() + clusterSectors - 1);
    geometry.rootCluster = !geometry.HasRootArea() && beginsWithRoot ? kFirstCluster : 0;
    return geometry;
}

// The FAT that lies last before the clusters, with its first copy where that is there too. Those of a volume
// that was made later are passed over. An inferred volume is believed to own its FAT only if it has two.
std::optional<sVolumeGeometry> cVRFSUniScanWorkerFAT::FindFat(sVolumeGeometry geometry, int entryBits,
                                                              const cEvidence &evidence) const
{
    const auto &runs = (entryBits == 16 ? fat16Runs_ : fat32Runs_).GetRuns();
    const auto isOfKnownVolume = [this](const auto &run) {
        return std::ranges::any_of(volumes_, [fat = run.first](const auto &known) {
            const sVolumeRec &volume = known.second;
            return (volume.origin != eOrigin::Inferred || volume.geometry.fat2 != kNoSector) &&
                   (volume.geometry.fat1 == fat || volume.geometry.fat2 == fat);
        });
    };
    const uint64_t mostSectors = entryBits == 16 ? 256 : 0x200000;
    const uint64_t mostRoom = std::min(geometry.dataStart, mostSectors + kMostRootSectors);
    const std::reverse_iterator nearest(runs.FindCeil(geometry.dataStart));
    const std::reverse_iterator end(runs.FindCeil(geometry.dataStart - mostRoom));
    const auto last = std::find_if_not(nearest, end, isOfKnownVolume);
    if (last == end || geometry.dataStart > GetSourceSectors())
        return std::nullopt;
    const uint64_t room = geometry.dataStart - last->first;
    const auto copy = std::next(last);
    const uint64_t between = copy == runs.rend() ? 0 : last->first - copy->first;
    const bool hasCopy =
        between != 0 &&
        (entryBits == 16 ? room > between && room - between <= kMostRootSectors : room == between);
    const uint64_t size = hasCopy ? between : room - (entryBits == 16 ? kUsualRootSectors : 0);
    // A folder inside it shows that the FAT is that of a volume farther ahead.
    if (size == 0 || size > mostSectors || evidence.HasEntriesIn(last->first, size))
        return std::nullopt;
    geometry.entryBits = entryBits;
    geometry.fatSize = static_cast<uint32_t>(size);
    geometry.fat1 = hasCopy ? last->first - size : last->first;
    geometry.fat2 = hasCopy ? last->first : kNoSector;
    return geometry;
}

// Any bytes pass for the entries of FAT12, so the scan does not note such a FAT. But it is short: two equal
// sectors that begin like one are looked for before the root.
std::optional<sVolumeGeometry> cVRFSUniScanWorkerFAT::FindFat12(sVolumeGeometry geometry) const
{
    constexpr uint64_t kMostSectors = 12;
    std::optional<sVolumeGeometry> nearest;
    uint64_t first = kNoSector;
    for (uint64_t room = kMostRootSectors + 2 * kMostSectors; room > 0; --room) {
        const uint64_t position = geometry.dataStart - room;
        const auto sector = ReadSector(position);
        if (!BeginsLikeFat(sector, 12) || (sector[0] != 0xF0 && sector[0] != 0xF8 && sector[0] != 0xF9))
            continue;
        const uint64_t size = position - first;
        if (first != kNoSector && size <= kMostSectors && room > size && sector == ReadSector(first)) {
            geometry.entryBits = 12;
            geometry.fat1 = first;
            geometry.fat2 = position;
            geometry.fatSize = static_cast<uint32_t>(size);
            nearest = geometry;
        }
        first = position;
    }
    return nearest;
}

} // namespace tessaro
