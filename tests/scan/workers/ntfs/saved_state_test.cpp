/*
 * Checks that what an NTFS scan worker has learned can be written to a stream, read by a fresh
 * worker and turned into the same results. See feeds the worker from the disk, Save and Load pass
 * its state through memory, and Build turns what it holds into results that Collect makes
 * comparable. The tests share one worker and one range, so See has to come first: Load attaches
 * its new worker to the range that See set up. Building with HandOver ends a worker's ability to
 * save, so the state is saved before that.
 */
#include "fs/ntfs/mft_record.h"
#include "io/streams/mem_io_target.h"
#include "ntfs_scan.h"
#include "scan/core/scan_reader.h"
#include "scan/store/scan_state.h"
#include "scan/workers/ntfs/ntfs_worker.h"

#include <map>
#include <random>

namespace tessaro {
namespace {

using cBytes = std::vector<uint8_t>;
using cResults = std::vector<cLines>;

class NtfsScanState : public cNtfsScanTest {
protected:
    // A worker that has seen the disk, with or without the volume mounted.
    void See(eMounted mounted)
    {
        range.emplace(*disk, 0, static_cast<uint64_t>(disk->GetBlockCount()));
        ASSERT_TRUE(worker.emplace().Attach(*range, {}));
        sFreeSpaceHolder space;
        if (mounted == eMounted::Yes) {
            const auto volume = cVFSDetectManager().Detect(*range);
            space = worker->MapIntactVolume(*volume, person).value();
        }
        cScanReader reader(*range, cScanPlan(range->GetBlockCount(), std::move(space)));
        while (const auto window = reader.ReadWindow()) {
            for (const cScanChunk &chunk : window->chunks)
                worker->ScanSectors(chunk);
        }
    }
    cBytes Save()
    {
        cMemIOTarget state;
        EXPECT_TRUE(worker->SaveState(state));
        const _typebuf<uint8_t> bytes = state.CopyToBuffer();
        return {bytes.begin(), bytes.end()};
    }
    bool Load(cByteView bytes)
    {
        cMemIOTarget state;
        state.Write(bytes);
        state.Seek(0);
        // A new worker takes the place of the one that scanned, so what it knows afterwards comes
        // from the bytes. It is attached before it loads, and a failure of either step counts as a
        // refusal.
        return worker.emplace().Attach(*range, {}) && worker->LoadState(state);
    }

    // The objects of each result, behind what is said of it.
    cResults Collect()
    {
        cResults results;
        for (const sScanResultEntry &found : worker->CollectResults()) {
            const auto isDeleted = [&found](const cFSObject &object) {
                return (found.fileSystem->GetObjectFlags(object) & vrfs_flag::kDeleted) != 0;
            };
            results.push_back(ListFileSystem(*found.fileSystem, isDeleted));
            results.back().push_back(testing::PrintToString(
                std::tuple(std::u16string(found.name), found.rating, found.firstSector)));
        }
        return results;
    }
    cResults Build(eImported imported = eImported::HandOver)
    {
        worker->BuildResults(nullptr, person, imported);
        return Collect();
    }

    void OpenFormattedAgain()
    {
        Open("ntfs");
        WriteOver(0, "ntfs-again");
    }

    // Where the number of records stands, which the notes repeat behind it.
    static size_t FindNotes(cByteView state)
    {
        // A place matches where a number from 2 to 1000 stands twice in a row, the first time with
        // its top bit set: 100 records look like 0x8000000000000064 and then 0x64. Without such a
        // place the size of the state comes back, which the callers rule out before they use it.
        size_t at = 0;
        while (at < state.Size() && (state.U64(at + 8) < 2 || state.U64(at + 8) > 1000 ||
                                     state.U64(at) != (state.U64(at + 8) | uint64_t{1} << 63)))
            ++at;
        return at;
    }

    std::optional<cVRFSUniScanWorkerNTFS> worker;
};

TEST_F(NtfsScanState, GivesTheSameResultsWithoutReadingTheDiskAgain)
{
    for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
        OpenFormattedAgain();
        See(mounted);
        const cBytes state = Save();
        const cResults atOnce = Build();
        ASSERT_EQ(atOnce.size(), 2U);

        // The results are built while the disk is wiped, so they can draw on the loaded state
        // alone. The bytes come back before Collect lists what the file systems hold.
        const cBytes sound = disk->Bytes();
        Wipe(0, sound.size());
        ASSERT_TRUE(Load(state));
        worker->BuildResults(nullptr, person, eImported::HandOver);
        std::ranges::copy(sound, At(0));
        EXPECT_EQ(Collect(), atOnce);
    }
}

TEST_F(NtfsScanState, WithoutNotesTellsWhatToReadAgain)
{
    for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
        OpenFormattedAgain();
        See(mounted);
        cBytes state = Save();
        const cResults atOnce = Build();
        ASSERT_LT(FindNotes(state), state.size());
        // Eight bytes keep the number of records and drop what follows. The last of them is its
        // highest byte, so setting it to zero clears the top bit and leaves a number up to 1000 as
        // it is.
        state.resize(FindNotes(state) + 8);
        state.back() = 0;
        ASSERT_TRUE(Load(state));
        EXPECT_EQ(Build(), atOnce);
    }
}

TEST_F(NtfsScanState, ListsTheEntriesOfIndexesAndTheFlagsOfRecords)
{
    Open("ntfs");
    const uint32_t report = NumberOf(u"/Documents/report.docx");
    cNtfsMftRecord record;
    ASSERT_TRUE(record.Load({Record(report), kRecord}));
    const uint32_t flags = record.FindFileName()->GetBytes().U32(56);
    ASSERT_NE(flags, 0U);
    Delete(report);
    See(eMounted::No);
    cMemIOTarget state;
    ASSERT_TRUE(worker->SaveState(state));
    state.Seek(0);

    cScanStateReader in(state);
    EXPECT_EQ(in.Number(5), 0U); // no volumes
    // The stream is read strictly in order, so each call moves on even where its value is dropped:
    // for a block 16 bytes and a count, for an entry its key, its flags, one more byte and its
    // name.
    std::map<uint64_t, std::pair<uint64_t, std::string>> entries;
    for (uint64_t blocks = in.Number(4); blocks > 0; --blocks) {
        in.Bytes(16);
        for (uint64_t left = in.Number(4); left > 0; --left) {
            auto &entry = entries[in.Number(8)];
            entry.first = in.Number(4);
            in.Number(1);
            entry.second = in.ShortText();
        }
    }
    EXPECT_EQ(entries[report], std::pair(uint64_t{flags}, std::string("report.docx")));

    const auto readList = [&in](size_t width, size_t keyAt, size_t valueAt) {
        std::map<uint32_t, uint32_t> values;
        // The comma stores the value first and then returns true, whatever the value is.
        in.Records(width, [&](cByteView item) { return values[item.U32(keyAt)] = item.U32(valueAt), true; });
        return values;
    };
    EXPECT_EQ(readList(12, 0, 8).at(kTable / kBlockSize), kRecord);
    EXPECT_EQ(readList(48, 32, 36).at(report), flags | 0x8000'0000);
    EXPECT_FALSE(readList(16, 0, 8).empty());
    EXPECT_EQ(readList(32, 0, 28), (std::map<uint32_t, uint32_t>{{0, 4096}})); // no loader follows the copy
}

TEST_F(NtfsScanState, ResultsCanBeBuiltAgainWhileTheImportedVolumeIsKept)
{
    for (const eMounted mounted : {eMounted::No, eMounted::Yes}) {
        OpenFormattedAgain();
        See(mounted);
        const cResults first = Build(eImported::Keep);
        ASSERT_EQ(first.size(), 2U);
        worker->BuildResults(nullptr, person, eImported::Keep);
        // Two builds with Keep leave the worker able to save. The next Build hands the volume
        // over, after which SaveState has to fail, while the bytes saved here still load.
        const cBytes state = Save();
        EXPECT_EQ(Build(), first);
        cMemIOTarget late;
        EXPECT_FALSE(worker->SaveState(late));
        ASSERT_TRUE(Load(state));
        EXPECT_EQ(Build(), first);
    }
}

TEST_F(NtfsScanState, TellsWhichSectorsHoldItsStructures)
{
    constexpr uint64_t kFirstRecord = kTable / kBlockSize;
    constexpr uint64_t kRootIndex = 3112;
    Open("ntfs");
    See(eMounted::No);
    EXPECT_TRUE(worker->IsRangeClaimed(0, 1));
    // This range ends just before the table. The next one is a sector longer and so takes in the
    // table's first sector.
    EXPECT_FALSE(worker->IsRangeClaimed(1, kFirstRecord - 1));
    EXPECT_TRUE(worker->IsRangeClaimed(1, kFirstRecord));
    EXPECT_TRUE(worker->IsRangeClaimed(kRootIndex, 1));
    EXPECT_FALSE(worker->IsRangeClaimed(kRootIndex + 1, 7));
}

TEST_F(NtfsScanState, RefusesWhatIsNotWhole)
{
    OpenFormattedAgain();
    See(eMounted::Yes);
    const cBytes state = Save();
    for (size_t length = 0; length < state.size(); length += 997)
        EXPECT_FALSE(Load(cByteView(state).Sub(0, length))) << length;
}

TEST_F(NtfsScanState, SurvivesDamagedNotes)
{
    Open("ntfs-4k");
    See(eMounted::No);
    const cBytes state = Save();
    const size_t notes = FindNotes(state);
    ASSERT_LT(notes, state.size());
    // The fixed seed makes a failing round repeatable. Up to six bytes change in a round, none of
    // them before the notes. Load may accept or refuse the result, and BuildResults has to cope
    // with the worker either way.
    std::mt19937 random(1);
    for (int round = 0; round < 200; ++round) {
        cBytes damaged = state;
        for (int i = 0; i < 6; ++i)
            damaged[notes + random() % (state.size() - notes)] = static_cast<uint8_t>(random());
        Load(damaged);
        worker->BuildResults(nullptr, person, eImported::HandOver);
    }
}

} // namespace
} // namespace tessaro
