#include "io/flat_io.h"

#include "io/events.h"
#include "io/views/subrange_io.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>

using namespace tessaro;

namespace {

cNamedFileResource NameOf(const std::string &path)
{
    return cNamedFileResource(std::u16string(path.begin(), path.end()));
}

std::string ReadText(cBaseIO &io, uint64_t offset, uint32_t length)
{
    std::string text(length, '.');
    text.resize(io.ReadBytes(reinterpret_cast<uint8_t *>(text.data()), offset, length));
    return text;
}

} // namespace

TEST(FlatIO, ReadsAnImageOfAnyLength)
{
    const cTemporaryFolder folder;
    WriteContent(folder / "disk.img", std::string(1023, 'a') + "end");
    cFlatIO image;
    ASSERT_TRUE(image.Open(NameOf(folder / "disk.img"), true));
    EXPECT_EQ(image.GetName(), u"disk.img");
    EXPECT_EQ(image.GetBlockCount(), 2);
    EXPECT_EQ(image.GetByteSize(), 1026);

    std::vector<uint8_t> buffer(4 * kBlockSize);
    image.SeekBlock(1);
    EXPECT_EQ(image.ReadBlocks(buffer.data(), 4), 1u);
    EXPECT_EQ(ReadText(image, 1020, 100), "aaaend");
    EXPECT_EQ(ReadText(image, 1026, 1), "");
    EXPECT_EQ(ReadText(image, UINT64_MAX - 1, 1), "");

    EXPECT_FALSE(image.Open(NameOf(folder / "missing"), true));
    EXPECT_FALSE(image.Open(NameOf(folder.Path()), true));
    EXPECT_EQ(image.GetBlockCount(), 0);
    EXPECT_EQ(image.Clone(), nullptr);
}

TEST(FlatIO, IsReadOnlyUntilAskedOtherwise)
{
    const cTemporaryFolder folder;
    WriteContent(folder / "disk.img", std::string(1024, 'a'));
    cFlatIO image;
    ASSERT_TRUE(image.Open(NameOf(folder / "disk.img"), true));
    const std::vector<uint8_t> data(kBlockSize, 'b');
    EXPECT_EQ(image.WriteBlocks(0, data.data(), 1), 0u);
    EXPECT_FALSE(image.Resize(1));
    const std::unique_ptr<cBaseIO> before = image.Clone();

    ASSERT_TRUE(image.SetReadOnly(false));
    EXPECT_EQ(image.WriteBlocks(1, data.data(), 1), 1u);
    EXPECT_EQ(image.WriteBlocks(2, data.data(), 1), 0u) << "the file does not grow by itself";
    EXPECT_TRUE(image.Resize(3));
    EXPECT_EQ(image.GetBlockCount(), 3);
    EXPECT_EQ(ReadText(*before, 510, 4), "aabb");
    EXPECT_TRUE(before->IsReadOnly());
    EXPECT_TRUE(before->IsSameSource(image));
}

TEST(FlatIO, MakesANewImage)
{
    const cTemporaryFolder folder;
    WriteContent(folder / "new.img", "old content");
    cFlatIO image;
    ASSERT_TRUE(image.CreateNew(NameOf(folder / "new.img"), 4));
    EXPECT_FALSE(image.IsReadOnly());
    const std::vector<uint8_t> data(kBlockSize, 'b');
    const std::unique_ptr<cBaseIO> clone = image.Clone();
    EXPECT_EQ(clone->WriteBlocks(3, data.data(), 1), 1u);
    EXPECT_EQ(ContentOf(folder / "new.img"), std::string(1536, '\0') + std::string(512, 'b'));

    EXPECT_FALSE(image.CreateNew(NameOf(folder / "no folder/new.img"), 4));
    EXPECT_FALSE(image.CreateNew(NameOf(folder / "huge.img"), INT64_MAX / 512));
    EXPECT_EQ(image.GetBlockCount(), 0);
}

TEST(FlatIO, WritesBytesBehindItsLastBlockButNotBehindItsEnd)
{
    const cTemporaryFolder folder;
    WriteContent(folder / "disk.img", std::string(515, 'a'));
    cFlatIO image;
    ASSERT_TRUE(image.Open(NameOf(folder / "disk.img"), false));
    const uint8_t data[] = {'x', 'y'};
    EXPECT_TRUE(image.WriteBytes(data, 511, 2));
    EXPECT_FALSE(image.WriteBytes(data, 514, 2));
    EXPECT_FALSE(image.WriteBytes(data, 515, 1));
    EXPECT_EQ(ReadText(image, 510, 10), "axyax");
}

TEST(FlatIO, IsOpenedThroughAWindowOntoIt)
{
    const cTemporaryFolder folder;
    WriteContent(folder / "one", std::string(1024, '1'));
    WriteContent(folder / "two", std::string(512, '.') + std::string(512, '2'));
    cFlatIO image;
    ASSERT_TRUE(image.Open(NameOf(folder / "one"), true));
    cSubrangeIO window(image.Clone(), 1);
    ASSERT_TRUE(window.Open(NameOf(folder / "two"), true));
    EXPECT_EQ(window.GetName(), u"1-2 on two");
    EXPECT_EQ(ReadText(window, 0, 2), "22");
}

namespace {

class cHeardEvents : public cEventSink {
public:
    cHeardEvents() { InstallEventSink(this); }
    ~cHeardEvents() override { InstallEventSink(nullptr); }
    void AddEvent(const sEvent &event) override
    {
        if (const auto *missing = dynamic_cast<const sNotRescued *>(&event))
            places += std::to_string(missing->first) + "+" + std::to_string(missing->count) + " ";
        refusals += event.code == sRescueMapRefused::kCode ? 1 : 0;
    }
    std::string places;
    int refusals = 0;
};

// The beginning as ddrescue writes it.
std::string Map(const std::string &places)
{
    return "# Mapfile. Created by GNU ddrescue version 1.27\n# Command line: ddrescue /dev/sdb disk.img "
           "disk.map\n# current_pos  current_status  current_pass\n0x00000400     ?               1\n#      "
           "pos        size  status\n" +
           places;
}

} // namespace

TEST(FlatIO, CannotReadWhatWasNotRescued)
{
    const cTemporaryFolder folder;
    WriteContent(folder / "disk.img", std::string(10 * 512, 'a') + "tail");
    WriteContent(folder / "disk.map",
                 Map("0x0 0x400 +\n0x400 0x200 -\n0x600 0x10 *\n0x610 0x7F0 +\n"
                     "0xE00 0x200 /\r\n# by hand\n0x1000 0x404 +\n0x1404 0x1000 ?\n# end\n"));
    cHeardEvents events;
    cFlatIO image;
    ASSERT_TRUE(image.Open(NameOf(folder / "disk.img"), true));
    const std::unique_ptr<cBaseIO> clone = image.Clone();
    std::string came;
    std::vector<uint8_t> buffer(10 * kBlockSize);
    for (uint32_t block = 0; block < 10; ++block)
        came += std::to_string(clone->ReadBlocksAt(block, buffer.data(), 10));
    EXPECT_EQ(came, "2100321021");
    EXPECT_EQ(events.places, "2+2 7+1 ");
    EXPECT_EQ(ReadText(image, 1000, 100), std::string(24, 'a'));
    EXPECT_EQ(ReadText(image, 5118, 100), "aatail");

    ASSERT_TRUE(image.SetReadOnly(false));
    EXPECT_EQ(image.ReadBlocksAt(0, buffer.data(), 10), 10u) << "who writes the image reads what he wrote";
}

TEST(FlatIO, LeavesTheMapOfAnotherImageAlone)
{
    const struct {
        const char *what;
        std::string map;
        int refusals;
    } cases[] = {
        {"a smaller disk", Map("0x0 0x400 -\n"), 1},
        {"more was read than the image holds", Map("0x0 0x200 -\n0x200 0x800 +\n"), 1},
        {"a gap", Map("0x0 0x200 -\n0x400 0x400 -\n"), 1},
        {"lengths that overflow", Map("0x0 0x200 -\n0x200 0xFFFFFFFFFFFFFFFF -\n"), 1},
        {"no places", Map("what is this?\n"), 1},
        {"a map of something else", "Memory map\n0x0 0x800 -\n", 0},
        {"an empty file", "", 0},
    };
    const cTemporaryFolder folder;
    WriteContent(folder / "disk.img", std::string(2048, 'a'));
    for (const auto &[what, map, refusals] : cases) {
        WriteContent(folder / "disk.map", map);
        const cHeardEvents events;
        cFlatIO image;
        ASSERT_TRUE(image.Open(NameOf(folder / "disk.img"), true));
        EXPECT_EQ(ReadText(image, 0, 2048).size(), 2048u) << what;
        EXPECT_EQ(events.refusals, refusals) << what;
    }
}
