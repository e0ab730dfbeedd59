#include "scan/workers/hfs/volume_finder.h"

#include "scan/workers/common/disk_clues.h"

#include <algorithm>
#include <bitset>
#include <set>

namespace tessaro::hfs_scan {
namespace {

constexpr int64_t kHeaderSector = cHfsVolumeHeader::kSector;
// On the disk of a Mac, behind the 200 MiB of its EFI partition.
constexpr int64_t kUsualStart = 409640;
// Without that partition, and where other systems or an Apple partition map begin their first one.
constexpr int64_t kOtherStarts[] = {40, 63, 64, 2048};
constexpr uint32_t kLikelyBlockSize = 4096;
// What a Mac formats with, for a catalog whose header node is lost.
constexpr sBTreeHeader kUsualCatalog{.nodeSize = 8192,
                                     .attributes = sBTreeHeader::kBigKeys | sBTreeHeader::kVariableKeys};

// The last sector of a file's data, counted from the start of its volume.
struct sFileEnd {
    uint64_t size;
    int64_t sector;
};

// How many files end where their records say. Where many of one size lie side by side, one passes for the
// other from a wrong start too, so their different sizes count as well.
struct sInPlace {
    size_t files;
    size_t sizes;
};

// A volume header that was seen, and what it says in sectors.
struct sHeader {
    explicit sHeader(const cBySector<cHeaderSector>::value_type &note)
        : sector(note.first), bytes(note.second), blockSize(cHfsVolumeHeader(bytes).GetBlockSize()),
          catalog(cHfsVolumeHeader(bytes).GetFork(hfs_id::kCatalog))
    {
    }

    int64_t SectorsOf(uint32_t blocks) const { return int64_t{blocks} * (blockSize / kBlockSize); }
    uint32_t GetCatalogBlock() const { return catalog.extents.U32Be(0); }
    int64_t GetCatalogOffset() const { return SectorsOf(GetCatalogBlock()); }
    int64_t GetVolumeSize() const { return SectorsOf(cHfsVolumeHeader(bytes).GetBlockCount()); }

    int64_t sector;
    const cHeaderSector &bytes;
    uint32_t blockSize;
    sHfsFork catalog;
};

class cVolumeFinder {
public:
    cVolumeFinder(const cNotes &notes, const sPartRecord &source, std::vector<sVolumeRec> &volumes)
        : notes_(notes), nodes_(notes.headerNodes), source_(source), volumes_(volumes),
          usualStart_(kUsualStart - static_cast<int64_t>(source.GetFirstBlock())),
          sourceSectors_(static_cast<int64_t>(source.GetBlockCount()))
    {
    }

    void Run()
    {
        ForEachUnclaimedHeader(&cVolumeFinder::MatchWithCatalog);
        ForEachUnclaimedHeader(&cVolumeFinder::MatchWithShiftedCatalog);
        TryUsualStart();
        if (volumes_.empty())
            ForEachUnclaimedHeader(&cVolumeFinder::TakeLoneHeader);
        if (notes_.catalogLayouts.empty())
            return;
        TakeLeavesOutsideVolumes();
        if (volumes_.empty())
            TakeAllLeaves();
    }

private:
    using cNode = cBySector<sBTreeHeader>::const_iterator;

    void ForEachUnclaimedHeader(void (cVolumeFinder::*examine)(const sHeader &))
    {
        for (const auto &note : notes_.volumeHeaders) {
            if (!claimed_.contains(note.first))
                (this->*examine)(sHeader(note));
        }
    }

    // The last header node at the sector or before it, or the end.
    cNode FindNodeUpTo(int64_t sector) const
    {
        const cNode behind = nodes_.upper_bound(sector);
        return behind == nodes_.begin() ? nodes_.end() : std::prev(behind);
    }

    // As the primary header, or else as the alternate one. That stands at the end of the partition, up to a
    // block behind the end of the volume.
    void MatchWithCatalog(const sHeader &header)
    {
        const int64_t offset = header.GetCatalogOffset();
        cNode node = nodes_.find(header.sector - kHeaderSector + offset);
        if (node == nodes_.end()) {
            const int64_t expected = header.sector + kHeaderSector - header.GetVolumeSize() + offset;
            node = FindNodeUpTo(expected);
            if (node == nodes_.end() || node->first + header.SectorsOf(1) < expected)
                return;
        }
        FindOrAddVolume(node->first - offset, offset, header, node->second, rank::kHeaderAndCatalog);
        claimed_.insert(header.sector);
    }

    // A copy of a header that lies elsewhere: its catalog is a tree of the size that it names, with no other
    // tree and no header within its first extent.
    void MatchWithShiftedCatalog(const sHeader &header)
    {
        const int64_t extent = header.SectorsOf(header.catalog.extents.U32Be(4));
        for (cNode node = FindNodeUpTo(header.sector + header.GetCatalogOffset());
             node != nodes_.end() && node->first > header.sector; node = FindNodeUpTo(node->first - 1)) {
            const cNode nextNode = std::next(node);
            const auto nextHeader = notes_.volumeHeaders.lower_bound(node->first);
            const bool hasNextHeader = nextHeader != notes_.volumeHeaders.end();
            if ((nextNode != nodes_.end() && nextNode->first < node->first + extent) ||
                (hasNextHeader && nextHeader->first < node->first + extent))
                return;
            if (header.catalog.size != uint64_t{node->second.nodeSize} * node->second.nodeCount ||
                header.GetCatalogOffset() > node->first)
                continue;
            // The header behind the catalog is its volume's alternate one.
            const uint32_t block = hasNextHeader ? sHeader(*nextHeader).GetCatalogBlock() : 0;
            const int64_t offset = header.SectorsOf(block != 0 ? block : header.GetCatalogBlock());
            const int64_t start =
                std::abs(node->first - offset - usualStart_) <= 8 ? usualStart_ : node->first - offset;
            FindOrAddVolume(start, offset, header, node->second, rank::kLikely);
            if (start >= 0)
                claimed_.insert(header.sector);
        }
    }

    void TryUsualStart()
    {
        const auto note = notes_.volumeHeaders.lower_bound(usualStart_ + kHeaderSector);
        if (usualStart_ < 0 || note == notes_.volumeHeaders.end())
            return;
        const sHeader header(*note);
        const int64_t offset = header.GetCatalogOffset();
        const bool isInPlace = header.sector == usualStart_ + kHeaderSector;
        if (!isInPlace && header.sector >= usualStart_ + offset)
            return;
        const cNode node = FindNodeUpTo(usualStart_ + offset);
        const bool hasNode = node != nodes_.end() && node->first > usualStart_;
        FindOrAddVolume(usualStart_, offset, header, hasNode ? node->second : GuessCatalogOf(header),
                        isInPlace ? rank::kLikely : rank::kLoneHeader);
    }

    void TakeLoneHeader(const sHeader &header)
    {
        const int64_t offset = header.GetCatalogOffset();
        if (header.sector + offset <= sourceSectors_)
            FindOrAddVolume(header.sector - kHeaderSector, offset, header, GuessCatalogOf(header),
                            rank::kLoneHeader);
    }

    // Beside volumes with headers there may be others that have lost theirs. Each stretch between two places
    // where one may begin is looked at for itself, or several such volumes would become one.
    void TakeLeavesOutsideVolumes()
    {
        const std::vector<sVolumeRec> known = volumes_;
        std::set<int64_t> starts = ListLikelyStarts();
        for (const sVolumeRec &volume : known)
            starts.insert({volume.start, volume.GetEnd()});
        for (auto start = starts.lower_bound(0); start != starts.end() && *start < sourceSectors_; ++start) {
            const auto next = std::next(start);
            const auto isIn = [&](const sVolumeRec &volume) {
                return *start >= volume.start && *start < volume.GetEnd();
            };
            if (std::ranges::none_of(known, isIn))
                TakeLeavesBetween(*start, next == starts.end() ? sourceSectors_ : *next, starts);
        }
    }

    // Where partitions begin on this disk, and where they usually do.
    std::set<int64_t> ListLikelyStarts() const
    {
        std::set<int64_t> starts{0, usualStart_};
        for (const int64_t start : kOtherStarts)
            starts.insert(start - static_cast<int64_t>(source_.GetFirstBlock()));
        for (const uint64_t start : FindPartitionStarts(source_))
            starts.insert(static_cast<int64_t>(start));
        return starts;
    }

    void TakeLeavesBetween(int64_t first, int64_t end, const std::set<int64_t> &starts)
    {
        const uint32_t layout = FindCommonLayout(first, end);
        const std::vector<sFileEnd> ends = ChooseFileEnds(notes_.catalogLayouts.at(layout), first, end);
        // A copy of the volume may lie before it, so the nearest start is asked first.
        for (auto start = starts.upper_bound(first); start != starts.begin();) {
            if (!IsStartOfFiles(ends, *--start))
                continue;
            const auto same = std::ranges::find(volumes_, *start, &sVolumeRec::start);
            if (same != volumes_.end())
                same->size = std::max(same->size, end - *start);
            else
                AddVolumeOfLeaves(*start, layout, rank::kLeavesOnly);
            return;
        }
    }

    // For a disk where not even the files say where a volume begins. A partition is believed to begin with
    // its volume until no file of several ends there.
    void TakeAllLeaves()
    {
        constexpr size_t kFewestToRefute = 8;
        const uint32_t layout = FindCommonLayout(0, sourceSectors_);
        const std::vector<sFileEnd> ends =
            ChooseFileEnds(notes_.catalogLayouts.at(layout), 0, sourceSectors_);
        const bool isBelieved = source_.GetFirstBlock() != 0 &&
                                (ends.size() < kFewestToRefute || CountInPlace(ends, 0).files != 0);
        AddVolumeOfLeaves(0, layout, isBelieved ? rank::kLeavesOnly : rank::kUnplaced);
    }

    // It ends where the next one begins.
    void AddVolumeOfLeaves(int64_t start, uint32_t layout, int32_t ofRank)
    {
        int64_t end = sourceSectors_;
        for (sVolumeRec &other : volumes_) {
            if (other.start > start)
                end = std::min(end, other.start);
            else if (other.rank == rank::kLeavesOnly)
                other.size = std::min(other.size, start - other.start);
        }
        volumes_.push_back({start, 1, end - start, kLikelyBlockSize, layout % cNotes::kPaddedKeys,
                            kUsualCatalog.attributes, ofRank});
    }

    sBTreeHeader GuessCatalogOf(const sHeader &header) const
    {
        sBTreeHeader catalog = kUsualCatalog;
        if (!notes_.catalogLayouts.empty())
            catalog.nodeSize =
                FindCommonLayout(header.sector, header.sector + header.GetVolumeSize()) % cNotes::kPaddedKeys;
        return catalog;
    }

    // Small volumes have smaller nodes than others.
    uint32_t FindCommonLayout(int64_t first, int64_t end) const
    {
        return std::ranges::max_element(notes_.catalogLayouts, {},
                                        [&](const auto &layout) {
                                            return std::distance(layout.second.lower_bound(first),
                                                                 layout.second.lower_bound(end));
                                        })
            ->first;
    }

    // Whether two thirds of the files end where their records say. The others may be of another volume.
    bool IsStartOfFiles(const std::vector<sFileEnd> &ends, int64_t start) const
    {
        const sInPlace inPlace = CountInPlace(ends, start);
        return inPlace.sizes > 1 && 3 * inPlace.files >= 2 * ends.size();
    }

    sInPlace CountInPlace(const std::vector<sFileEnd> &ends, int64_t start) const
    {
        std::bitset<kBlockSize> sizes;
        size_t files = 0;
        for (const sFileEnd &end : ends) {
            if (EndsInSector(source_, end.size, static_cast<uint64_t>(start + end.sector))) {
                sizes.set(end.size % kBlockSize);
                ++files;
            }
        }
        return {files, sizes.count()};
    }

    // Some from all over the leaves between two sectors, since each costs a read.
    static std::vector<sFileEnd> ChooseFileEnds(const cBySector<std::vector<sCatalogRecord>> &leaves,
                                                int64_t first, int64_t end)
    {
        constexpr size_t kMostAsked = 64;
        constexpr sHfsBlocks kBlocks{0, kLikelyBlockSize, uint64_t{1} << 32};
        std::vector<sFileEnd> ends;
        for (auto leaf = leaves.lower_bound(first); leaf != leaves.end() && leaf->first < end; ++leaf) {
            for (const sCatalogRecord &record : leaf->second) {
                const uint64_t size = record.data.size;
                const int64_t last = record.kind == eCatalogKind::File && CanTellItsEnd(size)
                                         ? kBlocks.Map(record.data).MapOffset(size - 1)
                                         : kSparse;
                if (last != kSparse)
                    ends.push_back({size, last / kBlockSize});
            }
        }
        std::vector<sFileEnd> chosen;
        for (size_t i = 0; i < ends.size(); i += ends.size() / kMostAsked + 1)
            chosen.push_back(ends[i]);
        return chosen;
    }

    // Of two headers with the same rank the first holds: the alternate one is not kept up to date.
    void FindOrAddVolume(int64_t start, int64_t catalogOffset, const sHeader &header,
                         const sBTreeHeader &catalog, int32_t rank)
    {
        const sVolumeRec found{start,
                               catalogOffset,
                               header.GetVolumeSize(),
                               header.blockSize,
                               catalog.nodeSize,
                               catalog.attributes,
                               rank,
                               header.bytes};
        const auto known = std::ranges::find_if(volumes_, [&](const sVolumeRec &volume) {
            return volume.start == start && volume.catalogOffset == catalogOffset &&
                   volume.nodeSize == found.nodeSize && volume.blockSize == found.blockSize;
        });
        if (known == volumes_.end())
            volumes_.push_back(found);
        else if (rank < known->rank)
            *known = found;
        else if (rank <= rank::kLikely) // a volume that was made anew at the same place may be smaller
            known->size = std::max(known->size, found.size);
    }

    const cNotes &notes_;
    const cBySector<sBTreeHeader> &nodes_;
    const sPartRecord &source_;
    std::vector<sVolumeRec> &volumes_;
    const int64_t usualStart_;
    const int64_t sourceSectors_;
    std::set<int64_t> claimed_; // headers that a volume has taken
};

} // namespace

sHfsBlocks sVolumeRec::GetBlocks() const
{
    const uint64_t count = static_cast<uint64_t>(size) / (blockSize / kBlockSize);
    return {static_cast<int64_t>(static_cast<uint64_t>(start) * kBlockSize), blockSize,
            rank != rank::kUnplaced ? count : 0};
}

void FindVolumes(const cNotes &notes, const sPartRecord &source, std::vector<sVolumeRec> &volumes)
{
    cVolumeFinder(notes, source, volumes).Run();
}

} // namespace tessaro::hfs_scan
