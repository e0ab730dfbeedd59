/*
 * Tests which deleted files get marked as overwritten, judged by who had each block last. Add and
 * AddVersion give the same blocks to the store and to the owners; Flag then lets the owners mark
 * the store and returns the ids that carry the mark. Blocks of living files are kept in `live_`,
 * on which `owners_` is built.
 */
#include "scan/store/last_owners.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

constexpr uint64_t kBytes = 4096; // of a block

cExtentMap Blocks(uint64_t first, uint64_t count = 1)
{
    cExtentMap runs;
    runs.AppendRun(static_cast<int64_t>(first * kBytes), count * kBytes);
    return runs;
}

class LastOwners : public testing::Test {
protected:
    void Add(uint64_t file, uint64_t lastChange, const cExtentMap &blocks)
    {
        AddVersion(file, file, lastChange, blocks);
    }
    // Versions with one owner count as one file and do not overwrite each other.
    void AddVersion(uint64_t file, uint64_t owner, uint64_t lastChange, const cExtentMap &blocks)
    {
        store_.PutFile(file, {}, blocks);
        owners_.Add({.file = file, .owner = owner, .lastChange = lastChange}, blocks);
    }

    std::vector<uint64_t> Flag()
    {
        owners_.Flag(store_);
        std::vector<uint64_t> flagged;
        for (const cVRFSObjPtr *file : store_.GetObjects()) {
            if ((file->flags & vrfs_flag::kOverwritten) != 0)
                flagged.push_back(file->GetId());
        }
        return flagged;
    }

    cVFSRSharedMemoryStorageV4 store_;
    cOccupiedSpace live_{8000, 0, kBytes};
    cLastOwners owners_{live_};
};

using cFiles = std::vector<uint64_t>;

TEST_F(LastOwners, HaveTheirBlocksAndThoseBeforeThemLostThem)
{
    Add(11, 300, Blocks(20, 5));
    Add(12, 100, Blocks(10, 11)); // its last block
    Add(13, 200, Blocks(24, 2));
    Add(14, 50, Blocks(9));
    Add(15, 40, Blocks(15)); // under a file that is overwritten itself
    EXPECT_EQ(Flag(), (cFiles{12, 13, 15}));
}

TEST_F(LastOwners, AreTheLivingWhateverTheTimesSay)
{
    live_.Mark(Blocks(20, 5));
    // Even the latest time does not help against a living file in block 24. File 12 loses block 25
    // to this one, although this one is overwritten itself.
    Add(11, UINT64_MAX, Blocks(24, 2));
    Add(12, 1, Blocks(25));
    Add(13, UINT64_MAX, Blocks(30));
    EXPECT_EQ(Flag(), (cFiles{11, 12}));
}

TEST_F(LastOwners, AreUnknownWhereTwoCameAtTheSameTime)
{
    // This file and the next both claim block 24 at time 100, so neither can be said to have it.
    Add(11, 100, Blocks(20, 5));
    Add(12, 100, Blocks(24, 5));
    Add(13, 100, Blocks(29));
    EXPECT_EQ(Flag(), (cFiles{11, 12}));
}

// The second version was cut down before it was deleted. No other file can have lain there in between.
TEST_F(LastOwners, ShareBlocksWithTheirVersions)
{
    AddVersion(11, 1, 100, Blocks(20, 5));
    AddVersion(12, 1, 300, Blocks(20, 2));
    // Later than version 11 with its 100, but the owner still changed at 300, so this file is the
    // one that lost block 24.
    Add(13, 200, Blocks(24));
    EXPECT_EQ(Flag(), (cFiles{13}));
}

TEST_F(LastOwners, ThatExistShareBlocksWithTheirDeletedVersions)
{
    owners_.AddLive(1, Blocks(20, 5));
    owners_.AddLive(2, Blocks(30));
    // Blocks 20 and 21 are those of its own living file, so it stays unmarked. The next version
    // meets the living file 2 in block 30.
    AddVersion(11, 1, 100, Blocks(18, 4));
    AddVersion(12, 1, 100, Blocks(29, 2)); // a part that lies elsewhere by now
    Add(13, 200, Blocks(24));
    EXPECT_EQ(Flag(), (cFiles{12, 13}));
    EXPECT_TRUE(live_.HasAnyOf(Blocks(20)));
}

TEST_F(LastOwners, NeedNotBeFiles)
{
    // Has no file to be marked, yet its time counts: 100 beats file 11 with 50 and yields to file
    // 12 with 200.
    owners_.Add({.lastChange = 100}, Blocks(20));
    owners_.Add({.lastChange = 300}, Blocks(30));
    Add(11, 50, Blocks(20));
    Add(12, 200, Blocks(20));
    Add(13, 200, Blocks(30));
    EXPECT_EQ(Flag(), (cFiles{11, 13}));
}

} // namespace
} // namespace tessaro
