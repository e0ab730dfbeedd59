/*
 * Runs cDataCopier over sources that are whole, damaged, gone or full of holes, and checks the
 * result, the bytes in the target and the progress reports. Blocks of the test disk hold their own
 * numbers, so a block that is lost or out of place shows by its content. A test sets the faults of
 * the disk first and then calls CopyBlocks, which clones the disk and writes the file that the
 * other helpers read.
 */
#include "copyout/target/copy_data.h"

#include "copyout/copy_fixture.h"
#include "fs/core/reading/tolerant_read.h"

#include <sys/stat.h>

namespace tessaro {
namespace {

struct sProgress : cProgressNotifyTarget {
    bool ReportPercent(double percent) override
    {
        reports.push_back(percent);
        // The report that reaches the limit is still recorded but answered with false, which asks
        // the copier to end.
        return reports.size() < most;
    }
    std::vector<double> reports;
    size_t most = 1000;
};

class CopyData : public cCopyTest {
protected:
    // The first blocks of the disk as a file, whose blocks hold their numbers.
    eCopyResult CopyBlocks(int64_t count, bool isTolerant, eBadSectors badSectors = eBadSectors::AsSet)
    {
        cExtentMap extents;
        // The file begins at the start of the disk without gaps, so block n of the copy must hold
        // the number n.
        extents.AppendRun(0, static_cast<uint64_t>(count) * kBlockSize);
        cDirectlyMappedObjectHandle data(disk.Clone(), extents, extents.GetEnd(), badSectors);
        std::error_code error;
        platform::cFile target = platform::cFile::Create(folder / "file", error);
        return cDataCopier(isTolerant).Copy(Root(), data, target, progress);
    }
    std::string CopiedBlock(size_t number) const
    {
        // Just at the end of the file this gives an empty string, further on substr throws.
        // Comparing with "" therefore proves that the file ends exactly there.
        return ContentOf(folder / "file").substr(number * kBlockSize, kBlockSize);
    }
    int64_t CopiedNumber(size_t number) const { return NumberOfBlock(CopiedBlock(number)); }

    sProgress progress;
    // 16 characters and 496 zeros fill one block of 512 bytes.
    const std::string marker = "*BadData IsHere*" + std::string(496, '\0');
};

TEST_F(CopyData, MarksEveryBadSectorAndLosesNoOther)
{
    // The first block, two in a row and the last one, so that both ends and neighbours are
    // covered.
    disk.Fails().badBlocks = {0, 7, 8, 99};
    SetBadSectorReadPolicy(eBadSectors::Mark); // who copies wants to know all the same
    EXPECT_EQ(CopyBlocks(100, true), eCopyResult::DoneWithReadErrors);
    // The policy is no part of the fixture and would outlast the test, so it is set back as soon
    // as the copy is done.
    SetBadSectorReadPolicy(eBadSectors::Short);
    for (size_t block = 0; block < 100; ++block) {
        if (disk.IsBad(static_cast<int64_t>(block)))
            EXPECT_EQ(CopiedBlock(block), marker) << block;
        else
            EXPECT_EQ(CopiedNumber(block), static_cast<int64_t>(block));
    }
    EXPECT_EQ(CopiedBlock(100), "");
}

TEST_F(CopyData, ReportsFillerForDataThatDidNotDecode)
{
    struct cFilled : cStoredObjectHandle {
        using cStoredObjectHandle::cStoredObjectHandle;
        // Every byte can be read here, yet the handle says that some are filler. The copy must be
        // complete and still be reported as flawed.
        bool HasGivenFiller() const override { return true; }
    } data(std::vector<uint8_t>{'a', 'b'});
    std::error_code error;
    platform::cFile target = platform::cFile::Create(folder / "file", error);
    EXPECT_EQ(cDataCopier(true).Copy(Root(), data, target, progress), eCopyResult::DoneWithReadErrors);
    EXPECT_EQ(ContentOf(folder / "file"), "ab");
}

TEST_F(CopyData, EndsAtABadSectorWhenItIsNotTolerant)
{
    disk.Fails().badBlocks = {7};
    EXPECT_EQ(CopyBlocks(100, false), eCopyResult::SourceNotRead);
    EXPECT_EQ(CopiedNumber(6), 6);
    // Blocks 0 to 6 stay in the target and nothing follows them, not even a marker.
    EXPECT_EQ(CopiedBlock(7), "");
}

TEST_F(CopyData, TakesNoMissingDiskForABadOne)
{
    disk.Fails().isGoneFrom = 50;
    // Even a tolerant copy has to fail here instead of filling the rest of the file with markers.
    EXPECT_EQ(CopyBlocks(100, true), eCopyResult::SourceNotRead);
}

TEST_F(CopyData, CanBeEndedInABadArea)
{
    for (int64_t block = 0; block < 100; ++block)
        disk.Fails().badBlocks.insert(block);
    // The third report ends the copy. Fewer than 20 requests for 100 bad blocks show that the
    // copier also reports, and listens, between bad blocks.
    progress.most = 3;
    EXPECT_EQ(CopyBlocks(100, true), eCopyResult::Aborted);
    EXPECT_LT(disk.Requests().all, 20);
}

TEST_F(CopyData, MovesLongDataInPieces)
{
    constexpr int64_t kBlocksPerPiece = cDataCopier::kPiece / kBlockSize;
    EXPECT_EQ(CopyBlocks(kBlocksPerPiece, true), eCopyResult::Done);
    EXPECT_EQ(progress.reports.size(), 0u);
    EXPECT_EQ(CopyBlocks(2 * kBlocksPerPiece + 1, true), eCopyResult::Done);
    // One piece alone reports nothing, so all three reports come from the second copy: two full
    // pieces and a third of a single block.
    EXPECT_EQ(progress.reports.size(), 3u);
    EXPECT_EQ(progress.reports.back(), 100);
    // The first block after two full pieces shows that the last piece was put in its place.
    EXPECT_EQ(CopiedNumber(2 * kBlocksPerPiece), 2 * kBlocksPerPiece);
}

TEST_F(CopyData, LeavesTheHolesOfAFileLargerThanTheTarget)
{
    constexpr uint64_t kSize = uint64_t{1} << 40;
    cExtentMap extents;
    // The first run takes blocks 8 to 15 of the disk, the second blocks 16 to 23. All else in this
    // file of 1 TB is a hole.
    extents.AppendRunAt(kSize / 4, 8 * kBlockSize, 4096);
    extents.InsertRun(kSize / 2, 16 * kBlockSize, 4096);
    cDirectlyMappedObjectHandle data(disk.Clone(), extents, kSize);
    std::error_code error;
    platform::cFile target = platform::cFile::Create(folder / "file", error);
    ASSERT_EQ(cDataCopier(false).Copy(Root(), data, target, progress), eCopyResult::Done);

    struct stat status;
    ASSERT_EQ(fstat(target.Descriptor(), &status), 0);
    EXPECT_EQ(static_cast<uint64_t>(status.st_size), kSize);
    // The system counts in units of 512 bytes, so the target may take up some 5 MB at most,
    // whatever its size says.
    EXPECT_LT(status.st_blocks, 10'000);
    const auto copy = platform::cFile::Open(folder / "file", platform::cFile::eAccess::Read, error);
    std::vector<uint8_t> block(kBlockSize);
    // The second place lies 7 blocks into its run, 3584 / 512, and 16 + 7 gives 23, the last block
    // of that run.
    for (const auto &[offset, number] : {std::pair{kSize / 4, 8}, {kSize / 2 + 3584, 23}}) {
        copy.ReadAt(block, offset);
        EXPECT_EQ(NumberOfBlock(block), number);
    }
}

} // namespace
} // namespace tessaro
