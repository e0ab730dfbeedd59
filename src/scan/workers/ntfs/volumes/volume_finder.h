// Tells the volumes apart to which the found structures belong, and gives each record to one of them.
//
// There may be several, of different times, one over the other. What tells:
//
//   A table's first record says where the volume lies, how large its clusters are and where all records
//   stand. Its copy in the mirror says the same.
//
//   Of two tables that claim a place, the one that was formatted later has it.
//
//   Shadow copies keep old pieces of the MFT inside their volume. Such a table has the format time of that
//   volume, but neither a boot sector nor its folders' indexes where it says that they are.
//
//   Other records come in groups. A group belongs to a volume that it lies in, when its numbers go with its
//   place in the table, or when its folders have their indexes where the volume's clusters would be; and only
//   when it was written after the volume was formatted. Else it is left of the volume that was there before.
//   Partitions that began alike have some indexes in the same clusters, so the best match counts.
//
//   Groups that fit no volume tell of one themselves: a folder's record names the cluster of its index, and
//   the index names its folder. Two such pairs give the start and the cluster size.
//
//   Where not even that is left, the volume begins with a partition, or where partitions mostly do. The
//   content of its files tells which of these places it is. An MFT whose files end where their records say,
//   from one of these places, goes to no volume that begins elsewhere.
//
//   What tells nothing at all belongs to the volume that it lies in. Where none of its files ends as it
//   should there, their data is taken to be unknown.

#pragma once

#include "base/job.h"
#include "scan/core/scan_settings.h"
#include "scan/workers/ntfs/found/found_structures.h"
#include "scan/workers/ntfs/volumes/volume.h"
#include "storage/part_record.h"

#include <cstdint>
#include <optional>
#include <set>
#include <span>
#include <vector>

namespace tessaro::ntfs_scan {

class cVolumeFinder {
public:
    // The file types may be null: they are one of several ways to place a piece without any folder.
    cVolumeFinder(cFoundStructures &found, const sPartRecord &source,
                  const cFileByTypeInfoProvider *fileTypes, std::vector<sVolumeCandidate> &volumes);

    // False when nobody wants the result any more.
    bool Find(cProgressNotifyTarget &progress);

private:
    static constexpr size_t kMostVolumes = 250; // more are only found on disks that were made to keep us busy
    static constexpr uint64_t kScoreOfInferred = 2;
    static constexpr uint32_t kUsualClusterSize = 4096;

    struct sShape {
        uint64_t start;
        uint32_t clusterSize;
        auto operator<=>(const sShape &) const = default;
    };
    // Records that follow each other on the disk and in number.
    struct sRecordGroup {
        uint32_t first;
        uint32_t end;
        uint64_t tablePosition; // where record 0 would be
        uint64_t changed;       // last
        uint32_t clusterSize;   // 0 when none of them tells
        bool isAssigned = false;
        bool isGuessed = false;            // that is by its place alone
        std::optional<sShape> proven = {}; // by the ends of its files, or of those that it repeats

        bool Allows(uint64_t start) const { return !proven || proven->start == start; }
    };
    // How well records go with a volume: whether what they tell of stands where its clusters are.
    struct sMatches {
        uint32_t folders = 0;
        uint32_t foldersFound = 0;
        uint32_t files = 0;
        uint32_t filesFound = 0;
    };
    // The shapes with which most folders of a group find their indexes, and how many do.
    struct sVote {
        std::vector<sShape> shapes;
        uint32_t folders = 0;
    };

    void FindTables();
    void TryTable(const sFoundTable &table, uint64_t cluster);
    cExtentMap MapTable(const sFoundTable &table, uint64_t start) const;
    uint32_t CountConfirming(const cExtentMap &table, uint32_t recordSize) const;
    void ClaimTables();
    void ClaimTable(uint32_t volume);
    bool DropCopiedTables();
    bool IsCopyOfUnclaimedTable(uint32_t index) const;
    bool HasBootSector(const sVolumeCandidate &volume) const;
    void AddBootSectors();

    void CollectGroups();
    bool AssignGroups(cProgressNotifyTarget &progress);
    std::optional<uint32_t> FindVolume(const sRecordGroup &group);
    static bool CanBelong(const sRecordGroup &group, const sVolumeCandidate &volume);
    bool CanHold(const sVolumeCandidate &volume, uint64_t sector) const;
    sMatches CountMatches(uint32_t first, uint32_t end, sShape shape) const;
    bool FitsElsewhere(const sRecordGroup &group, const sVolumeCandidate &volume,
                       uint32_t foldersFound) const;
    void Assign(sRecordGroup &group, uint32_t volume);
    uint32_t FormerOf(uint32_t volume, uint32_t clusterSize);
    sVote Vote(const sRecordGroup &group) const;
    bool FindByIndexes();
    void AssignByPlace();
    void RefuteGuesses();

    bool BeginsTable(const sRecordGroup &group) const;
    std::vector<std::span<sRecordGroup>> SplitAtTables();
    std::vector<std::span<sRecordGroup>> FindLargestPieces();
    std::optional<uint64_t> PartitionOf(const sRecordGroup &group);
    static uint32_t ClusterSizeOf(std::span<const sRecordGroup> groups);
    bool ProveStarts(cProgressNotifyTarget &progress);
    void ProveCopiesOf(const sRecordGroup &original, sShape shape);
    bool Repeats(const sRecordGroup &group, const sRecordGroup &other) const;
    std::set<uint64_t> ProposeStarts(const sRecordGroup &group);
    std::optional<sShape> FindShapeByEnds(std::span<const sRecordGroup> groups);
    void AddVolumeOf(std::span<sRecordGroup> groups, sShape shape);
    void FindByUsualStarts();
    bool BeginsTableOfBarePartition(const sRecordGroup &group);
    sMatches CountHeaders(uint32_t first, uint32_t end, sShape shape) const;
    sMatches CountEnds(uint32_t first, uint32_t end, sShape shape) const;
    std::optional<sShape> VoteByContent(std::span<const sRecordGroup> groups);

    void FindSizes();

    uint32_t AddVolume(sVolumeCandidate volume);
    const std::vector<uint32_t> &ByScore();

    cFoundStructures &found_;
    cFoundRecords &records_;
    const sPartRecord &source_;
    const uint64_t sourceSectors_;
    const cFileByTypeInfoProvider *const fileTypes_;
    std::vector<sVolumeCandidate> &volumes_;

    std::vector<uint32_t> byScore_;
    std::vector<sRecordGroup> groups_;
    std::optional<std::vector<uint64_t>> partitions_; // their starts, once they were needed
    std::vector<uint32_t> tableExtensions_;           // records that go on with the description of a table
    std::vector<std::pair<uint64_t, uint64_t>> firstIndexes_; // reference to the folder, sector; ascending
};

} // namespace tessaro::ntfs_scan
