/*
 * Checks on small hand-made volumes which sectors a scan plan leaves to be read. A bitmap of used
 * units becomes a plan, a helper walks it from sector 0, and the collected pairs of first sector
 * and count are compared with a wanted list. Exact runs, runs cut at a limit and stretches that
 * bridge short gaps are looked at separately.
 */
#include "scan/core/scan_plan.h"

#include <gtest/gtest.h>

#include <vector>

namespace tessaro {
namespace {

using cRuns = std::vector<std::pair<uint64_t, uint64_t>>;

cRuns RunsOf(const cScanPlan &plan)
{
    cRuns runs;
    // A count of 0 marks the end. Each search starts at End() of the run before, so a plan that
    // returned the same run again would keep this loop going forever.
    for (sSectorRun run = plan.NextRun(0); run.count > 0; run = plan.NextRun(run.End()))
        runs.emplace_back(run.first, run.count);
    return runs;
}

cRuns StretchesOf(const cScanPlan &plan)
{
    cRuns runs;
    for (sSectorRun run = plan.NextStretch(0); run.count > 0; run = plan.NextStretch(run.End()))
        runs.emplace_back(run.first, run.count);
    return runs;
}

sFreeSpaceHolder Volume(uint64_t firstSector, uint64_t sectorsPerUnit, std::vector<bool> used)
{
    sFreeSpaceHolder volume;
    volume.firstSector = firstSector;
    volume.sectorsPerUnit = sectorsPerUnit;
    volume.used.Create(used.size(), false);
    for (size_t i = 0; i < used.size(); ++i)
        volume.used.SetBit(i, used[i]);
    return volume;
}

TEST(ScanPlan, LeavesOutWhatAnIntactVolumeUses)
{
    // With units of 8 sectors, the free units 1 and 2 make {8, 16}. Sectors before the volume's
    // first one are not handed out, but those behind its last unit are: in a volume from sector 4
    // with units {1, 0}, the free unit starts at 12 and joins the rest of the range to {12, 88}.
    const struct {
        const char *what;
        cScanPlan plan;
        cRuns wanted;
    } cases[] = {
        {"no volume", cScanPlan(100), {{0, 100}}},
        {"the gaps",
         cScanPlan(80, Volume(0, 8, {1, 0, 0, 1, 1, 0, 1, 1, 0, 1})),
         {{8, 16}, {40, 8}, {64, 8}}},
        {"what lies behind it", cScanPlan(100, Volume(4, 8, {1, 1})), {{20, 80}}},
        {"free to its end and beyond", cScanPlan(100, Volume(4, 8, {1, 0})), {{12, 88}}},
        {"a last unit that reaches out of the range", cScanPlan(20, Volume(0, 8, {1, 1, 0, 0})), {{16, 4}}},
        {"no room at all", cScanPlan(16, Volume(0, 8, {1, 1})), {}},
        {"one that begins behind the range", cScanPlan(16, Volume(16, 8, {0, 0})), {}},
        {"units without a size", cScanPlan(16, Volume(0, 0, {1, 1})), {{0, 16}}},
        {"units beyond all measure", cScanPlan(16, Volume(1, UINT64_MAX, {0, 1})), {{1, 15}}},
    };
    for (const auto &test : cases)
        EXPECT_EQ(RunsOf(test.plan), test.wanted) << test.what;
}

TEST(ScanPlan, CutsARunAtTheLimit)
{
    const cScanPlan plan(80, Volume(0, 8, {1, 0, 0, 1}));
    // The limit is the sector to stop before, not a length: the run from 8 to 23, cut at 12, keeps
    // 4 sectors, and cut at 8 it keeps none.
    EXPECT_EQ(plan.NextRun(3, 12).first, 8U);
    EXPECT_EQ(plan.NextRun(3, 12).count, 4U);
    EXPECT_EQ(plan.NextRun(10).first, 10U);
    EXPECT_EQ(plan.NextRun(3, 8).count, 0U);
}

TEST(ScanPlan, ReadsOverShortGapsAndLeapsLongOnes)
{
    sFreeSpaceHolder volume;
    volume.used.Create(1'000'000, true);
    // The 2048 used sectors between 100 and 2149 are read along, while the 2850 between 2149 and
    // 5000 start a second stretch.
    for (const uint64_t sector : {0, 100, 2149, 5000, 5002})
        volume.used.SetBit(sector, false);
    EXPECT_EQ(StretchesOf(cScanPlan(1'000'000, std::move(volume))), (cRuns{{0, 2150}, {5000, 3}}));
}

} // namespace
} // namespace tessaro
