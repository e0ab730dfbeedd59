#include "io/flat_io.h"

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
