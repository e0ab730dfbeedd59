#include "fs/core/walk.h"
#include "ntfs_scan.h"

#include <map>

namespace tessaro {
namespace {

class NtfsVolumes : public cNtfsScanTest {
protected:
    enum eFate { kWhole, kFormattedAgain, kWithoutBootSectors, kWithoutBeginning };

    std::vector<uint8_t> PartitionThatIs(eFate fate)
    {
        Open("ntfs");
        if (fate == kFormattedAgain)
            WriteOver(0, "ntfs-again");
        if (fate >= kWithoutBootSectors)
            WipeBootSectors();
        if (fate == kWithoutBeginning) {
            Wipe(0, kTable + kFirstFile * kRecord);
            Wipe(kMirror, 4 * kRecord);
        }
        return disk->Bytes();
    }

    // How many objects the volumes have that begin at each sector.
    std::map<uint64_t, size_t> CountByStart()
    {
        std::map<uint64_t, size_t> counts;
        for (const sScanResultEntry &found : Scan()) {
            cVirtualRFS &volume = *found.fileSystem;
            WalkFolders(volume, *volume.GetObjectById(volume.GetRootId()), [&](const sWalkStep &step) {
                counts[found.firstSector] += step.object.IsFolder() ? 0 : 1;
                return eWalk::Continue;
            });
        }
        return counts;
    }
};

// Every folder of one has its index in the same cluster as a folder of the other.
TEST_F(NtfsVolumes, ThatAreAlikeKeepTheirOwnFiles)
{
    constexpr eFate kFates[] = {kWhole, kFormattedAgain, kWithoutBootSectors, kWithoutBeginning};
    std::map<eFate, size_t> alone;
    for (const eFate fate : kFates) {
        PartitionThatIs(fate);
        alone[fate] = CountByStart().at(0);
    }
    for (const auto &[first, second] : {std::pair(kWhole, kFormattedAgain),
                                        {kFormattedAgain, kWhole},
                                        {kFormattedAgain, kFormattedAgain},
                                        {kWithoutBootSectors, kWithoutBootSectors},
                                        {kWhole, kWithoutBeginning},
                                        {kWithoutBeginning, kWhole},
                                        {kWithoutBeginning, kWithoutBeginning}}) {
        const std::vector<uint8_t> behind = PartitionThatIs(second);
        const uint64_t start = PartitionThatIs(first).size() / kBlockSize;
        disk->Bytes().insert(disk->Bytes().end(), behind.begin(), behind.end());
        EXPECT_EQ(CountByStart(), (std::map<uint64_t, size_t>{{0, alone[first]}, {start, alone[second]}}))
            << first << ", " << second;
    }
}

TEST_F(NtfsVolumes, AreNotMadeOfTheTablesInShadowCopies)
{
    for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
        for (const eFate fate : {kWhole, kWithoutBootSectors}) {
            PartitionThatIs(fate);
            std::copy_n(Record(0), 100 * kRecord, At(24000 * kBlockSize));
            const auto &found = Scan(fate == kWhole ? mounted : eMounted::No);
            ASSERT_EQ(found.size(), 1U);
            EXPECT_EQ(found[0].firstSector, 0U);
            EXPECT_EQ(ListFound(found[0]), ListWritten("ntfs"));
        }
    }
}

} // namespace
} // namespace tessaro
