/*
 * Tests the saved form of a store: which bytes are written, that reading gives the same store
 * back, and that damaged input is refused with the right state. Save and Load pass a store through
 * a buffer of bytes, and Written does so for whatever a test writes directly. FillWithEverything
 * makes the store that is saved and loaded whole and later damaged at random, while FormerState
 * writes the older form by hand. Tests that change or skip bytes at fixed places depend on the
 * exact size of each field.
 */
#include "scan/store/scan_state.h"

#include "io/streams/buf_wrapper_io.h"
#include "io/streams/mem_io_target.h"
#include "scan/store/vrfs_storage.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

namespace tessaro {
namespace {

constexpr uint64_t kRoot = 5;
constexpr uint32_t kTime = 1'600'000'000;

using cBytes = std::vector<uint8_t>;

// Runs `write` on a writer over memory and returns what came out. Finish has to succeed before the
// buffer is copied, or the bytes might not be complete.
template <class Write> cBytes Written(const Write &write)
{
    cMemIOTarget stream;
    cScanStateWriter out(stream);
    write(out);
    EXPECT_TRUE(out.Finish());
    const auto buffer = stream.CopyToBuffer();
    return {buffer.begin(), buffer.end()};
}

cBytes Save(const cVFSRSharedMemoryStorageV4 &store)
{
    return Written([&](cScanStateWriter &out) { EXPECT_EQ(VRFSSaveState(store, out), eScanState::Done); });
}

eScanState Load(cVFSRSharedMemoryStorageV4 &store, const cBytes &bytes)
{
    cBufWrapperIO stream(bytes);
    cScanStateReader in(stream);
    return VRFSLoadState(store, in);
}

// The runs follow each other in the file in the order given; only their places on the disk are
// free.
cExtentMap Runs(std::initializer_list<std::pair<int64_t, uint64_t>> placesAndLengths)
{
    cExtentMap runs;
    for (const auto &[place, length] : placesAndLengths)
        runs.AppendRun(place, length);
    return runs;
}

// One object of every kind that workers make.
void FillWithEverything(cVFSRSharedMemoryStorageV4 &store)
{
    const sVRFSTimes all{kTime, kNoTime, kTime + 2};
    const cExtentMap one = Runs({{4096, 100}});
    // The middle run is a hole: it has a length but no place on the disk.
    const cExtentMap several = Runs({{8192, 512}, {kSparse, 1 << 20}, {0, 10}});
    const sVRFSTransform compressed{eVRFSTransform::NtfsCompressed, 65536};
    store.ResetWithRoot(kRoot);
    uint64_t id = 100;
    // No times, a single one, and a set in which one is missing, since each may be stored in its
    // own way. Every round uses eight ids: the first has the folder 100 and the files 101 to 107.
    for (const sVRFSTimes &times : {sVRFSTimes(), sVRFSTimes(kTime), all}) {
        const uint64_t folder = id++;
        store.PutFolder(folder, {kRoot, u"folder ü", times});
        store.PutFile(id++, {folder, u"run", times}, one);
        // These two bytes are not valid UTF-8, so a name has to survive as bytes and not only as
        // text.
        store.PutFile(id++, {folder, "\x80\x81", times}, several);
        store.PutFile(id++, {folder, u"packed run", times}, one, compressed);
        // The runs add up to 512 + 1'048'576 + 10 = 1'049'098 bytes, so a size of 900'000 comes
        // back only if it is stored by itself.
        store.SetSize(*store.PutFile(id++, {folder, u"packed runs", times}, several, compressed), 900'000);
        store.PutDataFile(id++, {folder, u"data", times}, std::string_view("content"));
        store.PutDataFile(id++, {folder, u"empty", times}, {});
        store.PutSymbolicLink(id++, {folder, u"link", times}, "target", eFsTarget::File);
        store.AddDirEntry(folder + 1, kRoot, u"further name", eDirEntry::Primary);
    }
    store.PutExtAttrData(101, "zone", std::string_view("text"));
    store.PutExtAttrRuns(101, "a", several);
    // A name of 255 bytes is the longest whose length fits into one byte. The value is another
    // object, 103, and not bytes of its own.
    store.PutExtAttrObject(102, std::string(255, 'n'), 103);
    store.LinkObjectsIntoTree(nullptr);
}

TEST(ScanState, GivesBackEverythingThatAStoreHolds)
{
    cVFSRSharedMemoryStorageV4 store;
    FillWithEverything(store);
    const cBytes saved = Save(store);

    cVFSRSharedMemoryStorageV4 loaded;
    // Filled beforehand, because loading has to replace what the store held and not add to it.
    loaded.ResetWithRoot(77);
    loaded.PutFolder(78, {77, u"to be forgotten"});
    ASSERT_EQ(Load(loaded, saved), eScanState::Done);
    EXPECT_EQ(loaded.GetRootId(), kRoot);
    // Saving the loaded store again has to give the same bytes, which also covers what is not
    // compared one by one below.
    EXPECT_EQ(Save(loaded), saved);

    const std::vector<const cVRFSObjPtr *> before = store.GetObjects();
    const std::vector<const cVRFSObjPtr *> after = loaded.GetObjects();
    ASSERT_EQ(after.size(), before.size());
    for (size_t i = 0; i < before.size(); ++i) {
        EXPECT_EQ(after[i]->GetKindNumber(), before[i]->GetKindNumber());
        EXPECT_EQ(after[i]->GetSize(), before[i]->GetSize());
        EXPECT_EQ(after[i]->GetRunList(), before[i]->GetRunList());
        EXPECT_TRUE(std::ranges::equal(after[i]->GetChildren(), before[i]->GetChildren()));
    }
    EXPECT_EQ(loaded.FindExtAttr(101, "zone")->value.Text(), "text");
}

TEST(ScanState, KeepsLongNamesWhole)
{
    // Each letter takes 3 bytes in UTF-8, so the names are 601 bytes long and differ only in the
    // last. If they were cut to what one byte of length can tell, both would be the same.
    const std::u16string name(200, u'\u65E5');
    cVFSRSharedMemoryStorageV4 store, loaded;
    store.ResetWithRoot(kRoot);
    store.PutDataFile(100, {kRoot, name + u"1"}, {});
    store.PutDataFile(101, {kRoot, name + u"2"}, {});
    store.LinkObjectsIntoTree(nullptr);
    ASSERT_EQ(Load(loaded, Save(store)), eScanState::Done);
    EXPECT_EQ(loaded.FindObject(101)->GetName(), store.FindObject(101)->GetName());
    EXPECT_EQ(loaded.FindObject(101)->GetName().size(), 601u);
}

// The form is a contract with older and newer versions of the program.
TEST(ScanState, KeepsItsFormat)
{
    // The text has 254 + 2 = 256 bytes, one more than its byte of length can tell. The last letter
    // is dropped whole and not split, which leaves 1 + 254 = 255.
    EXPECT_EQ(
        Written([](cScanStateWriter &out) { out.ShortText(std::string(254, 'x') + "\xC3\xA9"); }).size(),
        255u);

    cVFSRSharedMemoryStorageV4 store;
    store.ResetWithRoot(kRoot);
    // Without its root the store has no objects, so only the header of 22 bytes and the eight
    // bytes 0xFF at the end are left.
    store.EraseObject(kRoot);
    const cBytes expected{'V', 'R', 'F', 'S', 'V', '2', '0', '4',  5,    0,    0,    0,    0,    0,    0,
                          0,   0,   0,   0,   0,   0,   0,   0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
    EXPECT_EQ(Save(store), expected);

    store.PutFile(0x0102, {kRoot, u"f", kTime}, Runs({{0x1000, 0x2000}}));
    const cBytes saved = Save(store);
    // Skips the header of 22 bytes, the kind and the 3 bytes of the tag, and leaves off the end
    // mark. The rest begins with the id 0x0102, low byte first; the time 1'600'000'000 shows as 00
    // 10 5E 5F.
    const cBytes tail(saved.begin() + 26, saved.end() - 8);
    EXPECT_EQ(tail, (cBytes{2, 1, 0, 0,   0, 0, 0,    0,    5,    0,    0,    0,    0,   0,
                            0, 0, 1, 'f', 0, 0, 0,    0,    0x00, 0x10, 0x5E, 0x5F, 0,   0x20,
                            0, 0, 0, 0,   0, 0, 0x00, 0x11, 0x00, 0x20, 0x00, 0x10, 0xFF}));
}

TEST(ScanState, RefusesWhatIsDamaged)
{
    cVFSRSharedMemoryStorageV4 store;
    store.ResetWithRoot(kRoot);
    store.PutDataFile(9, {kRoot, u"d", kTime}, std::string_view("data"));
    cExtentMap holeFirst;
    // The only run begins at 4096 in the file, so the bytes before it are a hole.
    holeFirst.InsertRun(4096, 8192, 512);
    store.PutFile(10, {kRoot, u"h", kTime}, holeFirst);
    for (const uint64_t id : {9, 10})
        store.PutExtAttrData(id, "a", std::string_view("x"));
    const cBytes good = Save(store);
    // Eight bytes of signature, eight of the root's id and six more come before it.
    const size_t first = 22; // the record of the root
    // The terms are the fields in their order: kind, tag, id, parent, the length of an empty name,
    // and 13 bytes more. That makes 34, so the second record begins at 56.
    const size_t second = first + 1 + 3 + 8 + 8 + 1 + 4 + 1 + 8;
    // Here the name takes 2 bytes, its length and the d, and a time of 4 bytes is stored. The
    // length of the data therefore stands at 56 + 30 = 86.
    const size_t dataLength = second + 1 + 3 + 8 + 8 + 2 + 4 + 4;
    const size_t third = dataLength + 4 + 4;
    // Counted from the back: 8 bytes of end mark, then the 20 bytes of the last attribute, which
    // begin with the id of its object.
    const size_t lastAttributes = good.size() - 8 - (8 + 5 + 1 + 4 + 1 + 1);
    // Each case changes one byte, and the state tells which check has to catch it. Raising the tag
    // by one puts the record out of step, and writing 5 over the low byte of id 9 gives the root's
    // id a second time.
    const struct {
        size_t at;
        uint8_t value;
        eScanState state;
    } cases[] = {
        {0, 'X', eScanState::Damaged},
        {first, 23, eScanState::Impossible},
        {second + 1, static_cast<uint8_t>(good[second + 1] + 1), eScanState::OutOfStep},
        {second + 4, kRoot, eScanState::IdTwice},
        {dataLength + 3, 0xFF, eScanState::StreamFailed}, // 4 GiB that are not there
        {third, 5, eScanState::Damaged},                  // a file of one run that begins with a hole
        {lastAttributes, 9, eScanState::Damaged},         // those of one object in two places
    };
    for (const auto &[at, value, state] : cases) {
        cBytes bad = good;
        bad[at] = value;
        EXPECT_EQ(Load(store, bad), state) << at;
    }
    // Even a state that lacks only part of its end mark is refused, so the end of the stream is
    // not taken for the end of the state.
    for (size_t length = 0; length < good.size(); ++length) {
        const cBytes cut(good.begin(), good.begin() + static_cast<ptrdiff_t>(length));
        EXPECT_EQ(Load(store, cut), eScanState::StreamFailed) << length;
    }
}

// The former format, where folders hold their children. `depth` folders lie in each other; the last one holds
// a file and a further name of it.
cBytes FormerState(uint64_t depth)
{
    // Both formats draw the same tags: here from folders without names and children, 34 bytes each.
    cVFSRSharedMemoryStorageV4 folders;
    folders.ResetWithRoot(0);
    // With the root these are depth + 2 records, one tag for each record written below: the
    // folders, the further name and the file.
    for (uint64_t id = 1; id < depth + 2; ++id)
        folders.PutFolder(id, {});
    const cBytes tags = Save(folders);

    return Written([&](cScanStateWriter &out) {
        uint64_t count = 0;
        const auto add = [&](uint64_t kind, uint64_t id, std::string_view name) {
            out.Number(kind, 1);
            // Takes the tag out of the record with the same number: behind the header of 22 bytes,
            // the records of 34 before it and its byte of kind.
            out.Bytes(cByteView(tags).Sub(22 + 34 * count++ + 1, 3));
            out.Number(id, 8);
            out.ShortText(name);
            out.Number(0, 4);
        };
        // No id of a root follows here. The first folder, 100, has to become the root.
        out.Bytes(std::string_view("VRFSV203"));
        for (uint64_t id = 100; id < 100 + depth; ++id) {
            add(1, id, "folder");
            // A 1 says that a child follows, and a 0 that the folder ends. The loop at the end
            // writes one 0 for each folder that is still open.
            out.Number(1, 1);
        }
        add(22, 10, "further");
        // The further name 10 points to the file 11, which comes only after it, so a reader cannot
        // look up the target at once.
        out.Number(11, 8);
        out.Number(1, 1);
        add(3, 11, "file");
        out.Number(7, 8);
        out.Bytes(cBytes{0, 0, 7, 9, 0xFF});
        for (uint64_t i = 0; i < depth; ++i)
            out.Number(0, 1);
        out.Number(kNoObject, 8);
    });
}

TEST(ScanState, ReadsTheFormerFormatHoweverDeepItsFoldersLie)
{
    // Deep enough that a reader which called itself for each folder could run out of stack.
    constexpr uint64_t kDepth = 30'000;
    cVFSRSharedMemoryStorageV4 store;
    ASSERT_EQ(Load(store, FormerState(kDepth)), eScanState::Done);
    EXPECT_EQ(store.GetRootId(), 100u);
    EXPECT_EQ(store.FindObject(101)->parent, 100u);
    // The last folder has the id 99 + 30'000 = 30'099 and holds both the further name and the
    // file.
    EXPECT_TRUE(
        std::ranges::equal(store.FindObject(99 + kDepth)->GetChildren(), std::vector<uint64_t>{10, 11}));
    EXPECT_EQ(store.FindObject(10)->GetHardLinkTarget(), 11u);
    EXPECT_EQ(store.FindObject(11)->GetRunList(), Runs({{9, 7}}));
}

TEST(ScanState, SurvivesRandomDamage)
{
    cVFSRSharedMemoryStorageV4 store;
    FillWithEverything(store);
    const cBytes good = Save(store);
    // A fixed seed gives the same damage in each run, so a failure can be repeated.
    std::mt19937 random(1);
    for (int round = 0; round < 1000; ++round) {
        cBytes bad = good;
        // Changes only the last digit of the signature, so that the rounds take turns between the
        // two formats. The damage begins behind it at byte 8, or most of it would not get past the
        // first check.
        bad[7] = round % 2 == 0 ? '4' : '3';
        for (int i = 0; i < 3; ++i)
            bad[8 + random() % (bad.size() - 8)] = static_cast<uint8_t>(random());
        // The state does not matter here. Whether loading succeeded or stopped midway, the store
        // has to be fit for linking, summing and saving.
        Load(store, bad);
        store.LinkObjectsIntoTree(nullptr);
        store.SumFolderSizes();
        Save(store);
    }
}

TEST(ScanState, RecordsStopAtAKeyThatCameBefore)
{
    const std::vector<std::pair<uint64_t, uint32_t>> entries{{1, 10}, {2, 20}, {1, 30}, {3, 40}};
    const cBytes saved = Written([&](cScanStateWriter &out) {
        out.Records(entries,
                    [&](const auto &entry) { out.Number(entry.first, 8), out.Number(entry.second, 4); });
    });
    // Eight bytes come before the four records of 8 + 4 bytes, 56 in all.
    EXPECT_EQ(saved.size(), 8u + 4 * 12);

    std::map<uint64_t, uint64_t> map;
    cBufWrapperIO stream(saved);
    cScanStateReader in(stream);
    // The callback returns false for the third record, as the key 1 is taken. Reading ends there,
    // so 10 is not replaced by 30 and the key 3 does not get into the map.
    EXPECT_FALSE(
        in.Records(12, [&](cByteView record) { return map.emplace(record.U64(0), record.U32(8)).second; }));
    EXPECT_EQ(map, (std::map<uint64_t, uint64_t>{{1, 10}, {2, 20}}));
}

} // namespace
} // namespace tessaro
