// What the tests of the workers with a list of volumes have in common.

#pragma once

#include "scan/workers/fat/family_scan.h"

#include <set>

namespace tessaro {

class cVolumeListScanTest : public cFamilyScanTest {
protected:
    using cFamilyScanTest::cFamilyScanTest;

    // A disk with the images one behind the other, and something that is not zeros in each one's block 0.
    void Lay(std::initializer_list<const char *> images, uint64_t firstVolume = 0)
    {
        std::vector<uint8_t> bytes(firstVolume * kBlockSize);
        for (const char *name : images) {
            const std::unique_ptr<cMemoryIO> image = OpenImage(name);
            std::ranges::fill(image->Span().first(4096), uint8_t{'B'});
            bytes.insert(bytes.end(), image->Span().begin(), image->Span().end());
        }
        disk = std::make_unique<cMemoryIO>(std::move(bytes));
    }
    static cIsDeleted IsDeletedIn(cVirtualRFS &found)
    {
        return [&found](const cFSObject &object) {
            return (found.GetObjectFlags(object) & vrfs_flag::kDeleted) != 0;
        };
    }
    static std::set<uint64_t> FindOverwritten(cVirtualRFS &found)
    {
        std::set<uint64_t> ids;
        for (const cVRFSObjPtr *object : found.GetStore().GetObjects()) {
            if ((object->flags & vrfs_flag::kOverwritten) != 0)
                ids.insert(object->GetId());
        }
        return ids;
    }

    // The state that is saved before the results are built gives the same results, as often as they are
    // built, and no part of it loads.
    template <class Worker> void ExpectStateToSurvive(eMounted mounted)
    {
        Worker worker, loaded;
        Feed(worker, mounted);
        cMemIOTarget state, again;
        ASSERT_TRUE(worker.SaveState(state));
        ASSERT_TRUE(loaded.Attach(*range, settings) && state.Seek(0) && loaded.LoadState(state));
        ASSERT_TRUE(loaded.SaveState(again));
        EXPECT_TRUE(state.CopyToBuffer() == again.CopyToBuffer());

        const cLines expected = BuildAndList(worker);
        EXPECT_GT(expected.size(), 600u);
        EXPECT_EQ(BuildAndList(loaded, eImported::Keep), expected);
        EXPECT_EQ(BuildAndList(loaded), expected);
        for (uint64_t size = state.GetSize() - 1; size > 0; size = size * 2 / 3)
            EXPECT_FALSE(state.SetSize(size) && state.Seek(0) && loaded.LoadState(state)) << size;
    }
};

} // namespace tessaro
