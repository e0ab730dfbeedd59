#include "io/images/file_splitter.h"
#include "io/images/image_files.h"

#include <csignal>
#include <sys/resource.h>

namespace tessaro {
namespace {

using enum eImageFormat;
using ImageWriter = ImageFiles;
using FileSplitter = ImageFiles;

TEST_F(ImageWriter, WritesWhatQemuAccepts)
{
    constexpr uint64_t kSectors = 200'001;
    constexpr uint64_t kPlaces[] = {0, 65'530, kSectors - 12};
    for (const uint64_t first : kPlaces)
        Patch(first * kBlockSize, Numbered(1, 12), "raw");
    for (const auto &[format, name] :
         {std::pair<eImageFormat, std::string>{Vhd, "vpc"}, {Vhdx, "vhdx"}, {Vmdk, "vmdk"}}) {
        SCOPED_TRACE(name);
        const auto writer = CreateImageWriter(Wide(name), kSectors, format);
        for (const uint64_t first : kPlaces)
            ASSERT_TRUE(writer->Seek(first * kBlockSize) && writer->WriteExact(Numbered(1, 12)));
        EXPECT_TRUE(writer->Close());
        EXPECT_TRUE(Qemu("compare -f raw -F " + name + " raw " + name));
        EXPECT_TRUE(format == Vhd || Qemu("check -f " + name + " " + name));
    }
}

TEST_F(ImageWriter, StoresOnlyWholeSectorsThatAreNotEmpty)
{
    std::string data;
    for (size_t i = 0; i < kBlockSize; ++i)
        data += "abc"[i % 3];
    data += data.substr(0, 510) + "\x55\xAA" + std::string(kBlockSize + 488, '\0');

    const auto writer = CreateImageWriter(Wide("image"), 5, Sparse, u"'abc'");
    EXPECT_EQ(writer->Write(data), 3 * kBlockSize);
    EXPECT_EQ(writer->Write(data.substr(0, 512) + data.substr(0, 512) + data.substr(0, 512)), 2 * kBlockSize)
        << "nothing counts behind the end";
    EXPECT_FALSE(writer->Seek(6 * kBlockSize));
    EXPECT_TRUE(writer->SeekFromEnd(kBlockSize + 100) && writer->WriteExact(Numbered(1)));
    EXPECT_TRUE(writer->SetSize(5 * kBlockSize));
    EXPECT_TRUE(writer->Close());
    EXPECT_EQ(writer->Write(data), 0U);

    cVYMSparse3IO image;
    ASSERT_TRUE(image.Open(File(), true));
    std::vector<uint8_t> states(5);
    image.GetSectorStates(0, states);
    EXPECT_EQ(states, (std::vector<uint8_t>{0, 1, 1, 0, 1}));
}

TEST_F(ImageWriter, LeavesNoFileAndSpoilsNoneWhenItFails)
{
    WriteContent(folder / "there", "content");
    EXPECT_FALSE(CreateImageWriter(Wide("there"), 1, Sparse));
    EXPECT_EQ(ContentOf(folder / "there"), "content");

    EXPECT_FALSE(CreateImageWriter(Wide("image"), 0, Sparse));
    EXPECT_FALSE(CreateImageWriter(Wide("image"), 1, Sparse, u"no pattern"));
    EXPECT_FALSE(CreateImageWriter(Wide("image"), 0xFF00001, Vhd));
    EXPECT_FALSE(CreateImageWriter(Wide("image"), uint64_t{1} << 32, Vmdk));
    EXPECT_FALSE(CreateImageWriter(Wide("image"), UINT64_MAX, Vhdx));
    EXPECT_FALSE(std::filesystem::exists(folder / "image"));
}

TEST_F(ImageWriter, TellsWhenTheDiskIsFull)
{
    for (const eImageFormat format : {Sparse, Vmdk, Vhd, Vhdx}) {
        const auto writer = CreateImageWriter(Wide("image"), 200'000, format);
        ASSERT_TRUE(writer && writer->IsOpen());
        ASSERT_TRUE(writer->WriteExact(Numbered(1)));
        rlimit limit;
        getrlimit(RLIMIT_FSIZE, &limit);
        const rlim_t before = std::exchange(limit.rlim_cur, SizeOf("image"));
        std::signal(SIGXFSZ, SIG_IGN);
        setrlimit(RLIMIT_FSIZE, &limit);
        EXPECT_TRUE(writer->Seek(150'000 * kBlockSize));
        EXPECT_EQ(writer->Write(Numbered(1, 10)), 0U);
        EXPECT_FALSE(writer->Close());
        limit.rlim_cur = before;
        setrlimit(RLIMIT_FSIZE, &limit);
        std::filesystem::remove(folder / "image");
    }
}

TEST_F(ImageWriter, KeepsTheNameOfTheFileFromBreakingTheDescriptor)
{
    ASSERT_TRUE(CreateImageWriter(Wide("a\"b\n%s"), 1, Vmdk));
    EXPECT_NE(ContentOf(folder / "a\"b\n%s").find("\nRW 1 SPARSE \"a_b_%s\"\n"), std::string::npos);
}

TEST_F(FileSplitter, NumbersItsFragments)
{
    EXPECT_EQ(GetFragmentPath(u"/a#/disk%s.bin", 1), u"/a#/disk%s.bin01");
    EXPECT_EQ(GetFragmentPath(u"/part#.bin", 1234), u"/part1234.bin");
    EXPECT_EQ(GetFragmentPath(u"/part#", 7), u"/part007");
    EXPECT_EQ(GetFragmentPath(u"/part#42.bin", 7), u"/part00072.bin");
    EXPECT_FALSE(CreateFileSplitter(Wide("a#b#.bin"), 4));
    EXPECT_FALSE(CreateFileSplitter(Wide("a"), 0));
}

TEST_F(FileSplitter, ReplacesOldFragmentsAndReturnsToItsOwn)
{
    WriteContent(folder / "f02", "old and longer");
    const auto splitter = CreateFileSplitter(Wide("f"), 4);
    EXPECT_TRUE(splitter->WriteExact(std::string("ab")) && splitter->WriteExact(std::string("cdefghij")));
    EXPECT_TRUE(splitter->Seek(3) && splitter->WriteExact(std::string("XY")));
    EXPECT_TRUE(splitter->Seek(99) && splitter->WriteExact(std::string("k")));
    EXPECT_EQ(splitter->GetSize(), 11U);
    EXPECT_EQ(ContentOf(folder / "f00") + ContentOf(folder / "f01") + '|' + ContentOf(folder / "f02"),
              "abcXYfgh|ijk");

    std::filesystem::create_directory(folder / "f03");
    EXPECT_EQ(splitter->Write(std::string("lmn")), 1U);
    EXPECT_FALSE(splitter->Close());
    EXPECT_FALSE(splitter->IsOpen());
}

} // namespace
} // namespace tessaro
