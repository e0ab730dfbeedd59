/*
 * Checks that deduplicated files of an NTFS volume read back whole, and that a file does not open
 * at all when a chunk of it cannot be found. The fixture builds its own image volume for each
 * test. PlaceIn turns an offset in a container of the store into a place in that image, tests
 * spoil bytes there, and WhichOpen tells which files still open. The tests without the fixture
 * give hand-made input to the reparse point parser and to the search for the store, and the last
 * one lists clones of one volume from several threads.
 */
#include "fs/dedup/deduplication.h"

#include "fs/dedup/dedup_obj.h"
#include "fs/ntfs/vntfs.h"
#include "support/failing_io.h"
#include "support/fs/fake_vfs.h"
#include "support/fs/image_volume.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <gtest/gtest.h>

#include <thread>

namespace tessaro {
namespace {

using namespace std::string_view_literals;

const std::u16string kStore =
    u"/System Volume Information/Dedup/ChunkStore/{6F1C2AB7-90DE-4C35-8E41-0B7D5A3C9E12}.ddp";
// WhichOpen answers in this order, so the strings of y and n in the cases below depend on it.
constexpr const char16_t *kFiles[] = {u"/first container.bin", u"/oldest form.bin", u"/chained maps.bin",
                                      u"/named maps.bin", u"/second version.bin"};

class Deduplication : public testing::Test {
protected:
    // Where a byte of a container lies in the image.
    uint64_t PlaceIn(const std::u16string &container, uint64_t offset)
    {
        // MapToDevice can also answer kSparse, so the result is a place just for bytes that lie on
        // the disk as they are.
        return static_cast<uint64_t>(image->OpenObject(image.Find(kStore + container))->MapToDevice(offset));
    }
    std::string WhichOpen()
    {
        std::string opens;
        for (const char16_t *file : kFiles)
            opens += image.Read(file) ? 'y' : 'n';
        return opens;
    }

    cImageVolume image{"ntfs-dedup"};
};

TEST_F(Deduplication, ReadsEveryFormOfReparsePointAndStreamMap)
{
    const std::vector<std::string> list = ListOfImage("ntfs-dedup");
    EXPECT_TRUE(HoldsExactly(*image, list));
    EXPECT_TRUE(HoldsExactly(*image->Clone(), list));
    EXPECT_NE(image.record.Find<cMSDeduplication>(), nullptr);
}

TEST_F(Deduplication, ReadsTheSameFromAnyPlace)
{
    const std::string whole = image.Read(u"/chained maps.bin").value();
    const auto data = image->OpenObject(image.Find(u"/chained maps.bin"))->Clone();
    std::vector<uint8_t> piece(9001);
    // The first read starts 7000 bytes past the end and must bring nothing. Each later one starts
    // 7919 bytes earlier, so pieces of 9001 bytes overlap by 1082 and chunk borders fall at
    // changing places in them. The condition also keeps the unsigned offset from wrapping below
    // zero.
    for (uint64_t at = whole.size() + 7000; at > 7919; at -= 7919) {
        const size_t came = data->ReadAt(at, piece);
        EXPECT_EQ(cByteView(piece).Sub(0, came), cByteView(whole).Sub(at, piece.size())) << at;
    }
    // Some bytes of the file have no place of their own on the disk and map to kSparse. Those at
    // 150'000 do have one, and the image holds them there unchanged.
    EXPECT_EQ(data->MapToDevice(39'999), kSparse);
    EXPECT_EQ(image.Bytes().Sub(static_cast<uint64_t>(data->MapToDevice(150'000)), 100),
              cByteView(whole).Sub(150'000, 100));
}

TEST_F(Deduplication, OpensNothingWithoutAStore)
{
    // A plain cVNTFS on the same record sees that there is a store but cannot follow a file into
    // it, so it gives no object rather than wrong data.
    cVNTFS bare;
    ASSERT_TRUE(bare.Mount(image.record));
    EXPECT_TRUE(bare.HasChunkStore());
    EXPECT_EQ(bare.OpenObject(bare.FindObjectByPath(kFiles[0], 0).value()), nullptr);
}

TEST_F(Deduplication, OpensNoFileOfWhichAChunkIsNotFound)
{
    const std::u16string streams = u"/Stream/00010000.00000000.ccc";
    const uint64_t firstMap = PlaceIn(streams, 0x5000);
    // The inner search finds the first "Ckhr" after firstMap, the outer one the next after that.
    const uint64_t chainedMap = image.Search("Ckhr", image.Search("Ckhr", firstMap + 1) + 1);
    const struct {
        uint64_t at;
        std::string_view bytes;
        const char *opens;
    } kCases[] = {
        {PlaceIn(u"/Data/0000002a.00000000.ccc", 0x3000), "x", "yynnn"},
        {PlaceIn(u"/Data/00000001.00000000.ccc", 0x3008), "\xff\xff\xff", "nnyny"}, // no moved chunk is found
        {PlaceIn(streams, 0x3008), "\xff\xff\xff", "nnnnn"},
        {PlaceIn(u"/Data/00000001.00000000.ccc", 0x5008), "x", "nynyn"}, // another key
        {firstMap + 8, "x", "nyyyy"},                                    // the map of another file
        {firstMap + 104, "x", "nyyyy"},
        {firstMap + 12, "\xc7", "nyyyy"},       // no whole entries
        {firstMap + 112 + 58, "\x01", "nyyyy"}, // stored longer than it is
        {chainedMap + 40, "x", "yynyy"},        // follows another chunk
    };
    for (const auto &one : kCases) {
        // The old bytes are put back after each case, so that every case spoils an otherwise whole
        // image. In the first one, "yynnn" means that the last three files of kFiles need the
        // chunk at 0x3000.
        const std::string before(image.Bytes().Sub(one.at, one.bytes.size()).Text());
        image.Put(one.at, one.bytes);
        EXPECT_EQ(WhichOpen(), one.opens) << &one - kCases;
        image.Put(one.at, before);
    }
}

TEST_F(Deduplication, EndsAtAChunkThatDoesNotDecodeAndAtABadSector)
{
    const std::string whole = image.Read(u"/second version.bin").value();
    const uint64_t chunk = PlaceIn(u"/Data/00000001.00000000.ccc", 0x5000 + 88);
    image.Put(chunk, "\xff\xff\xff\xff"sv);
    const auto data = image->OpenObject(image.Find(u"/second version.bin"));
    std::vector<uint8_t> rest(whole.size() - 40'000);
    // The spoiled chunk holds the first 40'000 bytes. A read that starts in it brings nothing,
    // even from 39'999 where one byte of it is wanted, while a read from 40'000 is complete.
    EXPECT_EQ(data->ReadAt(0, rest), 0u);
    EXPECT_EQ(data->ReadAt(39'999, rest), 0u);
    EXPECT_EQ(data->ReadAt(40'000, rest), rest.size());
    EXPECT_EQ(cByteView(rest).Text(), whole.substr(40'000));

    auto disk = std::make_shared<cFailingIO>(10);
    disk->Fails().badBlocks = {2};
    // The file is 100 plain bytes and then a chunk of 5000 that is stored in 1024. Those lie at
    // 512 to 1535, which is blocks 1 and 2, and block 2 is bad. So the read ends after the 100
    // plain bytes.
    cExtentMap runs;
    runs.AppendRun(0, 100);
    ASSERT_TRUE(cMSDeduplicationObj::AppendMarker(runs, 5000, 1024));
    runs.AppendRun(512, 1024);
    std::vector<uint8_t> buffer(5100);
    EXPECT_EQ(RestoreDedupObjHandle(disk, runs, 5100)->ReadAt(0, buffer), 100u);
}

TEST(DedupReparsePoint, NeedsBothRecordsInsideItsData)
{
    // Pads the signature with zeros to the room it gets and writes the size that the record claims
    // into byte 8. The two may differ: 116 in a room of 115 runs past the end of the data.
    const auto record = [](std::string signature, size_t size, size_t room) {
        signature.resize(room);
        signature[8] = static_cast<char>(size);
        return signature;
    };
    const std::string file = record("FeRp", 0, 136);
    // In version 1 the order of the records does not matter, and an RbRp between them is stepped
    // over by its size, so a size of 0 there ends the search. No locations are expected both when
    // nothing is parsed and when the list is empty.
    const struct {
        std::string data;
        uint8_t version;
        size_t locations;
    } kCases[] = {
        {record("DdRp", 64, 64) + file, 1, 1},
        {file + record("RbRp", 12, 12) + record("DdRp", 180, 180), 1, 2},
        {record("DdRp", 116, 116), 1, 0},
        {file + record("DdRp", 116, 115), 1, 0},
        {file + record("RbRp", 0, 12) + record("DdRp", 116, 116), 1, 0},
        {std::string(247, '\0'), 2, 0},
        {std::string(4344, '\0'), 2, 1},
        {std::string(4344, '\1'), 2, 65},
    };
    for (const auto &one : kCases) {
        const auto parsed = ParseDedupReparsePoint(one.data, one.version);
        EXPECT_EQ(parsed ? parsed->GetLocations().size() : 0, one.locations) << &one - kCases;
    }
}

TEST(DedupChunkStore, IsAFolderNamedAfterItsGuid)
{
    // A slash at the end makes the entry a folder. The case of the letters does not matter, but G
    // is no hexadecimal digit. The same folder does not count on a FAT volume.
    const std::pair<std::u16string, bool> kCases[] = {
        {u"{6f1c2ab7-90DE-4C35-8E41-0B7D5A3C9E12}.DDP/", true},
        {u"{6F1C2AB7-90DE-4C35-8E41-0B7D5A3C9E12}.ddp", false},
        {u"{6F1C2AB7-90DE-4C35-8E41-0B7D5A3C9E12}.ddpx/", false},
        {u"{6F1C2AB7-90DE-4C35-8E41-0B7D5A3C9E1G}.ddp/", false},
    };
    for (const auto &[name, isOne] : kCases) {
        cFakeVFS files;
        files.Add(u"System Volume Information/Dedup/ChunkStore/" + name);
        EXPECT_EQ(HasDedupChunkStore(files), isOne);
        files.type = eFsType::Fat;
        EXPECT_FALSE(HasDedupChunkStore(files));
    }
}

TEST(ThreadsOfDeduplication, ShareOneStore)
{
    cImageVolume image("ntfs-dedup");
    const std::vector<std::string> expected = ListFileSystem(*image);
    image.Mount();
    // Declared after the image and the expected list, the threads are joined before either is
    // destroyed. Each clone is made here in the main thread and then belongs to its reader.
    std::vector<std::jthread> readers;
    for (int i = 0; i < 3; ++i) {
        readers.emplace_back([&expected, volume = image->Clone()] {
            for (int round = 0; round < 3; ++round)
                EXPECT_EQ(ListFileSystem(*volume), expected);
        });
    }
}

} // namespace
} // namespace tessaro
