#include "io/streams/mem_io_target.h"
#include "ntfs_scan.h"
#include "scan/core/scan_reader.h"
#include "scan/workers/ntfs/ntfs_worker.h"

namespace tessaro {
namespace {

class NtfsScanState : public cNtfsScanTest {
protected:
    // What a scan has seen, with or without the volume mounted.
    void Save(eMounted mounted, cFileIOTarget &state)
    {
        range.emplace(*disk, 0, static_cast<uint64_t>(disk->GetBlockCount()));
        cVRFSUniScanWorkerNTFS worker;
        ASSERT_TRUE(worker.Attach(*range, {}));
        sFreeSpaceHolder space;
        if (mounted == eMounted::Yes) {
            const auto volume = cVFSDetectManager().Detect(*range);
            space = worker.MapIntactVolume(*volume, person).value();
        }
        cScanReader reader(*range, cScanPlan(range->GetBlockCount(), std::move(space)));
        while (const auto window = reader.ReadWindow()) {
            for (const cScanChunk &chunk : window->chunks)
                worker.ScanSectors(chunk);
        }
        EXPECT_TRUE(worker.SaveState(state));
    }
};

TEST_F(NtfsScanState, GoesOnWhereTheScanEnded)
{
    for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
        Open("ntfs");
        cMemIOTarget state;
        Save(mounted, state);
        state.Seek(0);
        cVRFSUniScanWorkerNTFS later;
        ASSERT_TRUE(later.Attach(*range, {}));
        ASSERT_TRUE(later.LoadState(state));
        later.BuildResults(nullptr, person, eImported::HandOver);
        const auto found = later.CollectResults();
        ASSERT_EQ(found.size(), 1U);
        EXPECT_EQ(ListFound(found[0]), ListWritten("ntfs"));
        EXPECT_EQ(found[0].rating, mounted == eMounted::Yes ? 0U : 1U);
        EXPECT_EQ(found[0].name, u"VOL1");
    }
}

TEST_F(NtfsScanState, RefusesWhatIsNotWhole)
{
    Open("ntfs");
    cMemIOTarget state;
    Save(eMounted::No, state);
    const _typebuf<uint8_t> bytes = state.CopyToBuffer();
    for (size_t length = 0; length < bytes.size(); length += 997) {
        cMemIOTarget part;
        part.Write(cByteView(bytes).Sub(0, length));
        part.Seek(0);
        cVRFSUniScanWorkerNTFS later;
        ASSERT_TRUE(later.Attach(*range, {}));
        EXPECT_FALSE(later.LoadState(part)) << length;
    }
}

} // namespace
} // namespace tessaro
