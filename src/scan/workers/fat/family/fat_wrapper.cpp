/*
 * Follows cluster chains through a FAT that may be damaged, by merging its two copies entry by
 * entry. Follow asks GetNext for one cluster after another; GetNext takes the answer from the
 * reader of a mounted volume, or else from a cache of pieces that ReadPiece filters and
 * PickFATEntry merges. Both the cache and visited_ change with use, even though a lookup seems
 * only to read.
 */
#include "scan/workers/fat/family/fat_wrapper.h"

#include "fs/core/reading/tolerant_read.h"

#include <algorithm>

namespace tessaro::fat_scan {
namespace {

// A piece has the place of its number modulo this, so pieces 2 and 258 displace each other.
constexpr size_t kCachedPieces = 256;

// The geometry counts in sectors, the layout in bytes; the size of the FAT is widened before it is
// multiplied.
sClusterLayout LayoutOf(const sVolumeGeometry &geometry)
{
    return {.entryBits = geometry.entryBits,
            .fatStart = geometry.fat1 * kBlockSize,
            .fatSize = uint64_t{geometry.fatSize} * kBlockSize,
            .fatCount = geometry.fat2 == kNoSector ? 1u : 2u,
            .firstFat = geometry.firstFat,
            .dataStart = geometry.dataStart * kBlockSize,
            .clusterSize = geometry.clusterSize,
            .clusterCount = geometry.clusterCount};
}

} // namespace

cFATWrapper::cFATWrapper(std::shared_ptr<cBaseIO> disk, const sVolumeRec &volume)
    : disk_(std::move(disk)), geometry_(volume.geometry), layout_(LayoutOf(geometry_))
{
    sVolumeGeometry present = geometry_;
    // A cluster that the end of the disk cuts through still counts. With 8 sectors to a cluster
    // and 1003 on the disk, the limit is 1010, and a cluster from 996 to 1003 lies wholly before
    // it. The limit is never put before the first cluster, even on a shorter disk.
    const int64_t end = disk_->GetBlockCount() + geometry_.GetClusterSectors() - 1;
    present.EndBefore(static_cast<uint64_t>(std::max(end, static_cast<int64_t>(geometry_.dataStart))));
    visited_.Create(uint64_t{present.clusterCount} + kFirstCluster, false);
    if (volume.origin == eOrigin::Mounted)
        mounted_.emplace(disk_, LayoutOf(present));
}

bool cFATWrapper::IsEndOfChain(uint32_t entry) const
{
    // Some drivers of FAT32 leave the highest bit of the mark clear.
    constexpr uint32_t kFat32Mark = 0x07FFFFF8;
    // The mask lets both 0x0FFFFFF8 and 0x07FFFFF8 pass, but not the mark of a bad cluster,
    // 0x0FFFFFF7, which gives 0x07FFFFF0.
    return layout_.entryBits == 28 ? (entry & kFat32Mark) == kFat32Mark : entry >= layout_.GetEndMark();
}

uint32_t cFATWrapper::GetNext(uint32_t cluster)
{
    if (mounted_)
        return mounted_->ReadFatEntry(cluster);
    if (!geometry_.HasFat() || !geometry_.HasCluster(cluster))
        return 0;
    // With 128 entries to a piece, cluster 300 is entry 44 of piece 2.
    const uint32_t perPiece = layout_.GetEntriesPerPiece();
    const uint32_t number = cluster / perPiece;
    cache_.resize(kCachedPieces);
    sPiece &piece = cache_[number % kCachedPieces];
    if (piece.number != number) {
        piece = {number, ReadPiece(geometry_.fat1, number)};
        // Without a second FAT these are all zeros, and the merge keeps the entries of the first.
        const std::vector<uint32_t> second = ReadPiece(geometry_.fat2, number);
        for (uint32_t i = 0; i < perPiece; ++i)
            piece.entries[i] = PickFATEntry(number * perPiece + i, piece.entries[i], second[i]);
    }
    return piece.entries[cluster % perPiece];
}

// Zeros for what cannot be read or cannot be. One entry of FAT32 that cannot be shows that the whole sector
// holds something else.
std::vector<uint32_t> cFATWrapper::ReadPiece(uint64_t fatStart, uint32_t number) const
{
    std::vector<uint32_t> entries(layout_.GetEntriesPerPiece());
    const uint64_t offset = uint64_t{number} * layout_.GetPieceSize();
    if (fatStart == kNoSector || offset >= layout_.fatSize)
        return entries;
    std::vector<uint8_t> bytes(std::min<uint64_t>(layout_.GetPieceSize(), layout_.fatSize - offset));
    bytes.resize(ReadBytesTolerant(*disk_, fatStart * kBlockSize + offset, bytes, eBadSectors::Short));

    const uint32_t badCluster = layout_.GetEndMark() - 1;
    // The first two entries of a FAT belong to no cluster and can look like end marks, so they
    // stay 0.
    for (uint32_t i = number == 0 ? kFirstCluster : 0; i < entries.size(); ++i) {
        const uint32_t entry = FatEntryAt(bytes, layout_.entryBits, i);
        if (layout_.HasCluster(entry) || IsEndOfChain(entry))
            entries[i] = entry;
        else if (layout_.entryBits == 28 && entry >= kFirstCluster && entry != badCluster)
            return std::vector<uint32_t>(entries.size());
    }
    return entries;
}

// Where the two FATs differ, a next cluster wins over an end mark, that over a free entry, and of two next
// clusters the nearer one.
uint32_t cFATWrapper::PickFATEntry(uint32_t cluster, uint32_t a, uint32_t b) const
{
    // A cluster that points to itself would be a loop, so it counts as free.
    a = a == cluster ? 0 : a;
    b = b == cluster ? 0 : b;
    if (a == 0 || b == 0)
        return a | b;
    if (IsEndOfChain(a) || IsEndOfChain(b))
        return IsEndOfChain(a) ? b : a;
    const auto distance = [cluster](uint32_t next) {
        return std::max(next, cluster) - std::min(next, cluster);
    };
    // For cluster 100, 101 wins over 5000.
    return distance(a) < distance(b) ? a : b;
}

sChain cFATWrapper::Follow(uint32_t first, uint64_t mostClusters)
{
    sChain chain;
    for (uint32_t cluster = first; chain.length < mostClusters && !chain.hasEnded;) {
        // The size is tested before the bit, which also ends a chain that leaves the disk. A loop
        // 5, 6, 7, 5 ends on the second 5, with length 3 and without hasEnded.
        const uint32_t next =
            cluster < visited_.GetSize() && !visited_.TestBit(cluster) ? GetNext(cluster) : 0;
        // Leaves before the cluster is added, so a free one does not become part of the chain.
        if (next == 0)
            break;
        visited_.SetBit(cluster, true);
        AppendClusters(chain.runs, {cluster, 1});
        ++chain.length;
        chain.hasEnded = IsEndOfChain(next);
        cluster = next;
    }
    // Only the bits of this chain are cleared, which spares going through the whole map and leaves
    // it empty for the next call.
    for (const sClusterRun &run : chain.runs)
        visited_.SetRange(run.first, run.count, false);
    return chain;
}

} // namespace tessaro::fat_scan
