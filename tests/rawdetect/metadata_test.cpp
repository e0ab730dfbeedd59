// What the readers do with sound files is shown by the tests of the scan worker, which gets them back whole.

#include "io/images/vhd_io.h"
#include "io/images/vhdx_io.h"
#include "io/images/vmdk_io.h"
#include "io/streams/buf_wrapper_io.h"
#include "rawdetect/metadata/compound_file.h"
#include "rawdetect/metadata/file_length.h"
#include "rawdetect/metadata/films.h"
#include "rawdetect/metadata/jpeg.h"
#include "rawdetect/metadata/office.h"
#include "rawdetect/metadata/pe_image.h"
#include "rawdetect/metadata/text_names.h"
#include "rawdetect/metadata/tiff.h"
#include "rawdetect/metadata/zip.h"
#include "rawdetect/raw_detect.h"
#include "rawdetect/types/type_table.h"
#include "support/content_readers.h"
#include "support/samples.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

// A disk in memory that grows when it is resized. The tests let an image format write to it and
// then take its bytes as a file.
class cGrowingIO : public cBaseIO {
public:
    cGrowingIO() { isReadOnly_ = false; }
    // The copy shares the bytes through their pointer, so what is written to a clone shows in the
    // object it came from.
    std::unique_ptr<cBaseIO> Clone() const override { return std::make_unique<cGrowingIO>(*this); }
    bool IsSameSource(const cBaseIO &) const override { return true; }
    int64_t GetBlockCount() const override { return int64_t(bytes->size() / kBlockSize); }
    eIOKind GetIOKind() const override { return eIOKind::Unknown; }
    bool Resize(int64_t blocks) override
    {
        bytes->resize(size_t(blocks) * kBlockSize);
        return true;
    }
    const std::shared_ptr<std::vector<uint8_t>> bytes = std::make_shared<std::vector<uint8_t>>();

private:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *) override
    {
        // Counts on a range that lies within the blocks there are; just Resize makes room.
        std::copy_n(&(*bytes)[size_t(first) * kBlockSize], size_t{count} * kBlockSize, buffer);
        return count;
    }
    uint32_t WriteRange(int64_t first, const uint8_t *data, uint32_t count) override
    {
        std::copy_n(data, size_t{count} * kBlockSize, &(*bytes)[size_t(first) * kBlockSize]);
        return count;
    }
};

// Calls a reader on a stream over the given bytes, with any further arguments behind it, such as
// the name for ZipFindEntry. The stream is gone when this returns, so a result must not refer to
// it.
template <class Reader, class... More> auto Read(Reader reader, const std::string &file, More... more)
{
    cBufWrapperIO stream(file);
    return reader(stream, more...);
}

// Entries of tag, type, count and value.
std::string Directory(const std::vector<std::array<uint32_t, 4>> &entries, uint32_t next = 0)
{
    // A directory takes 6 bytes and 12 for each entry: an empty one has 6 and one with two entries
    // 30. The offsets in the tests build on this.
    std::string bytes = LittleEndian(entries.size(), 2);
    for (const auto &[tag, type, count, value] : entries)
        bytes +=
            LittleEndian(tag, 2) + LittleEndian(type, 2) + LittleEndian(count, 4) + LittleEndian(value, 4);
    return bytes + LittleEndian(next, 4);
}
// The header is 8 bytes long and names 8 as the place of the first directory, so what is passed in
// begins there.
std::string Tiff(const std::string &directories) { return Literal("II*\0\x08\0\0\0") + directories; }

// Always 16 bytes long, whatever size it states, so that a test can have a box lie about its
// length.
std::string Box(const std::string &name, size_t size = 16)
{
    return BigEndian(size, 4) + name + std::string(8, '.');
}

// Deflated as one stored block.
std::string Packed(const std::string &text)
{
    // The 1 marks the last block and a stored one. The length follows in two bytes and then its
    // complement, so "hello" begins with 05 00 FA FF. A text may have up to 65535 bytes.
    return "\1" + LittleEndian(text.size(), 2) + LittleEndian(~text.size(), 2) + text;
}

TEST(Jpeg, TellsWhyThereIsNoScan)
{
    const auto resultOf = [](const std::string &file) { return Read(ReadJpegSegments, file).result; };
    EXPECT_EQ(resultOf("GIF"), eJpegWalk::NoJpeg);
    // A file cut within its segments is told apart from one whose segments make no sense, such as
    // the next, which ends before any scan.
    EXPECT_EQ(resultOf(Sample("plain.jpg").substr(0, 100)), eJpegWalk::EndsEarly);
    EXPECT_EQ(resultOf("\xFF\xD8\xFF\xD9"), eJpegWalk::Broken);
    // Extra FF bytes may stand before a marker, but not without limit: 70,000 of them count as
    // damage.
    EXPECT_EQ(resultOf("\xFF\xD8\xFF\xFF\xFF\xDA"), eJpegWalk::ScanFound);
    EXPECT_EQ(resultOf("\xFF\xD8" + std::string(70000, '\xFF') + "\xDA"), eJpegWalk::Broken);
}

TEST(Jpeg, EndsWhereItsLastScanDoes)
{
    const auto endOf = [](const std::string &coded) {
        // The scan header takes 4 bytes, so the expected ends are 4 more than the places within
        // the coded text.
        return Read(FindJpegEnd, Literal("\xFF\xDA\0\2") + coded, 0u);
    };
    // FF 00 is a data byte, FF D3 a restart within the scan, and a doubled FF is filling, so none
    // of them ends the picture. The end marker's last byte is at 12.
    EXPECT_EQ(endOf(Literal("a\xFF\0b\xFF\xD3\xFF\xFF\xD9 behind")), 13u);
    // The marker's FF is the last byte of the first 64 KiB behind the scan header and its D9 the
    // first of the next. A reader that takes such pieces has to remember the FF.
    EXPECT_EQ(endOf(std::string(65535, 'a') + "\xFF\xD9"), 65541u); // in two pieces that are read
    // The start of another picture ends this one before it, at 5. In the next line FF 17 belongs
    // to no scan, so the end lies right behind it and the end marker further on is not reached.
    EXPECT_EQ(endOf("a\xFF\xD8\xFF\xE0"), 5u);
    EXPECT_EQ(endOf("a\xFF\x17\1\1" + std::string(999, 'x') + "\xFF\xD9"), 7u);
    EXPECT_EQ(endOf("no marker"), std::nullopt);
}

TEST(Tiff, TellsTheMakerOfARawPhoto)
{
    const auto photo = [](const std::string &make, uint32_t tag) {
        // Tag 271 points to the maker's name at 100 and 34665 to a further directory at 200. Tags
        // 273 and 279 give the start and the length of the picture data, so the end is 900 + 99 =
        // 999, although the file built here is far shorter.
        const std::string first = Directory(
            {{271, 2, 20, 100}, {34665, 4, 1, 200}, {tag, 1, 1, 0}, {273, 4, 1, 900}, {279, 3, 1, 99}});
        return Read(ReadTiffInfo, Patched(Tiff(first), {{100, make}, {200, Directory({})}})).value();
    };
    EXPECT_EQ(RawKindExtension(photo("Canon", 1).kind), u"cr2");
    EXPECT_EQ(RawKindExtension(photo("Hasselblad", 1).kind), u"3fr");
    EXPECT_EQ(RawKindExtension(photo("Scanner", 1).kind), u"tiff");
    // Some tags weigh more than the maker's name: 50706 makes a dng even of a Canon photo.
    EXPECT_EQ(RawKindExtension(photo("Canon", 50706).kind), u"dng");
    EXPECT_EQ(RawKindExtension(photo("Mamiya", 34310).kind), u"mos");
    EXPECT_EQ(photo("Mamiya", 34310).end, 999u);
    EXPECT_EQ(Read(ReadTiffInfo, Patched(Sample("a.nef"), {{200, "Other"}}))->kind, eRawKind::Nef);
    // The letters replace the number 42 behind "II", and this header alone decides the kind.
    EXPECT_EQ(Read(ReadTiffInfo, Patched(Sample("first.tif"), {{2, "OR"}}))->kind, eRawKind::Orf);
}

TEST(Tiff, GoesOnInAMakerNoteThatHoldsADirectory)
{
    // The maker's own header has 12 bytes and the directory with two entries 30, which gives the
    // 42 that tag 37500 states. The end is found just by going on behind that header.
    const std::string note = Literal("Nikon\0\1.....") + Directory({{273, 4, 1, 900}, {279, 4, 1, 99}});
    EXPECT_EQ(Read(ReadTiffInfo, Patched(Tiff(Directory({{37500, 7, 42, 100}})), {{100, note}}))->end, 999u);
}

TEST(Tiff, IsNotLedAstray)
{
    // The directory names itself both as its child and as its successor. The walk must stop, and
    // the end is that of the directory, 8 + 6 + 12 = 26.
    EXPECT_EQ(Read(ReadTiffInfo, Tiff(Directory({{330, 4, 1, 8}}, 8)))->end, 26u);
    // A count of 4 billion must not be believed: the name is cut to 256 characters. For the places
    // of picture data, as in the next check, such a count makes the whole file fail.
    EXPECT_EQ(Read(ReadTiffInfo, Tiff(Directory({{271, 2, UINT32_MAX, 26}}) + std::string(999, 'a')))
                  ->names.make.size(),
              256u);
    EXPECT_FALSE(Read(ReadTiffInfo, Tiff(Directory({{273, 4, UINT32_MAX, 26}}))));
    EXPECT_FALSE(Read(ReadTiffInfo, Tiff(Directory({{34665, 4, 1, 9000}}))));
    std::string chain;
    // Directory i leads to the next one at 8 + 6 * i. None comes twice, so a check for loops does
    // not help, and the last one leads to the very end of the file, at 120,008.
    for (uint32_t i = 1; i <= 20'000; ++i)
        chain += Directory({}, 8 + 6 * i);
    EXPECT_FALSE(Read(ReadTiffInfo, Tiff(chain)));
}

TEST(IsoBoxes, AFilmIsWholeWithItsIndexAndItsData)
{
    const std::string film = Box("ftyp") + Box("mdat") + Box("moov");
    // A size of 1 means that the true size follows the name in 8 bytes.
    const std::string large = BigEndian(1, 4) + "mdat";
    // The size ends before a box that starts another film or has an unknown name. A film is whole
    // with data and either "moov" or "meta". Data of size 0, or with a size beyond the file,
    // reaches to the end of the file and is not whole. The last size would wrap around: 16 + (2^64
    // - 16) is 0 in 64 bits.
    const std::vector<std::tuple<std::string, uint64_t, bool>> cases = {
        {film + film, 48, true},
        {film + Box("free") + Box("uuid"), 64, true},
        {Box("ftyp") + Box("meta") + Box("mdat") + Box("junk"), 48, true},
        {Box("ftyp") + Box("meta") + Box("mdat") + Box("free") + Box("moov") + film, 80, true},
        {Box("moov") + large + BigEndian(16, 8) + Box("junk"), 32, true},
        {Box("ftyp") + Box("moov") + Box("junk"), 32, false},
        {Box("moov") + Box("mdat", 0) + "rest", 36, false},
        {Box("moov") + Box("mdat", 9000), 32, false},
        {Box("moov") + large + BigEndian(UINT64_MAX - 15, 8), 32, false},
    };
    for (const auto &[file, size, isWhole] : cases) {
        const sIsoBoxes boxes = Read(WalkIsoBoxes, file);
        EXPECT_EQ(std::pair(boxes.size, boxes.isWhole), std::pair(size, isWhole));
    }
}

TEST(Pdf, EndsBehindTheLastPlaceOfItsTable)
{
    const auto sizeOf = [](const std::string &file) { return Read(PdfSize, file); };
    const auto end = [](size_t table) { return "startxref\n" + std::to_string(table) + "\n%%EOF\r\n"; };
    // The first end names place 0, where no table is, so it does not count, which the last check
    // shows. The second names 9, the object right behind the first line.
    const std::string first = "%PDF-1.4\n1 0 obj\n<<>>\nendobj\n" + end(0), whole = first + "xref\n" + end(9);
    const auto changed = [&](const std::string &remark) {
        const std::string before = whole + remark;
        // The 1 skips the line break, so the place is that of the object "2 0 obj".
        return before + "\n2 0 obj\n<<>>\nendobj\nxref\n" + end(before.size() + 1);
    };
    // Looks like the header of another document, yet the change behind it belongs to the same file
    // and must be included.
    const std::string remarks = "%PDF-1.5\r%\xE2\xE3\r\n% by a program";
    for (const std::string &file : {whole, changed(""), changed(remarks)}) {
        EXPECT_EQ(sizeOf(file), file.size());
        // Another end marker after 256 KiB of other bytes must not stretch the document.
        EXPECT_EQ(sizeOf(file + std::string(1 << 18, 'x') + end(9)), file.size());
    }
    EXPECT_EQ(sizeOf(first), std::nullopt);
}

TEST(RarLength, FollowsTheBlocksOfBothForms)
{
    // After the signature of 7 bytes come blocks of 13, 12 and 7. The second has the flag 0x8000
    // and states 3 more bytes, the "abc" behind it. The last block starts 7 before the end, which
    // is the second number expected below.
    const std::string old = Literal("Rar!\x1A\7\0") + Literal("..\x73\0\0\x0D\0......") +
                            Literal("..\x74\0\x80\x0C\0\3\0\0\0.abc") + Literal("..\x7B\0\x40\7\0");
    // Here a block states its size behind a checksum of 4 bytes. The data size of 3 is written as
    // 83 00, with seven bits in each byte and the top bit saying that another follows.
    const std::string recent = Literal("Rar!\x1A\7\1\0") + Literal("....\3\1\0\0") +
                               Literal("....\4\2\2\x83\0abc") + Literal("....\3\5\0\0");
    EXPECT_EQ(Read(RarLength, old + "behind"), (sFileLength{old.size(), old.size() - 7}));
    EXPECT_EQ(Read(RarLength, recent + "behind"), (sFileLength{recent.size(), recent.size() - 8}));
    // The cut at 38 falls inside the last block, which spans 35 to 42, so the end is missing. In
    // the next check the bytes behind the first block form no block, and no length is given.
    EXPECT_EQ(Read(RarLength, old.substr(0, 38)).size, sFileLength::kEndIsMissing);
    EXPECT_EQ(Read(RarLength, old.substr(0, 20) + "encrypted").size, 0u);
}

TEST(PngLength, EndsWhereTheLastChunkDoes)
{
    const auto chunk = [](const std::string &name, uint64_t length) {
        // Writes no more than 99 bytes of content whatever length is stated, so that UINT32_MAX
        // can be claimed cheaply.
        return BigEndian(length, 4) + name + std::string(std::min<uint64_t>(length, 99), '.') + "sums";
    };
    const std::string begin = "\x89PNG\r\n\x1A\n" + chunk("IHDR", 13) + chunk("IDAT", 50),
                      end = chunk("IEND", 0);
    // The IDAT chunk takes 4 + 4 + 50 + 4 = 62 bytes, so this is where it starts.
    const size_t last = begin.size() - 62;
    EXPECT_EQ(Read(PngLength, begin + end + "behind"), (sFileLength{begin.size() + 12, begin.size()}));
    // A file that stops between chunks lacks its end. One that goes on with something that is no
    // chunk is broken instead: it is measured up to there and the last flag is set.
    EXPECT_EQ(Read(PngLength, begin), (sFileLength{sFileLength::kEndIsMissing, last}));
    EXPECT_EQ(Read(PngLength, begin + std::string(99, '\0')), (sFileLength{begin.size(), last, true}));
    // The stated length is too large for any chunk, so this counts as damage and not as a missing
    // end, although the file is shorter than it too.
    EXPECT_EQ(Read(PngLength, begin + chunk("IDAT", UINT32_MAX) + end),
              (sFileLength{begin.size(), last, true}));
}

TEST(GifLength, EndsBehindTheLastPart)
{
    // The flags 0x80 announce two colours, the 6 bytes of "colour", and 0x81 in the picture
    // announces four, the 12 of "four colours". The semicolon within the picture's data is not the
    // one that ends a file.
    const std::string head = Literal("GIF89a\1\0\1\0\x80\0\0") + "colour",
                      remark = Literal("!\xFE\3abc\2de\0"),
                      picture = Literal(",\0\0\0\0\1\0\1\0\x81") + "four colours" + Literal("\2\2ab\1;\0");
    const size_t size = (head + remark + picture).size(), last = (head + remark).size();
    EXPECT_EQ(Read(GifLength, head + remark + picture + ";behind"), (sFileLength{size + 1, size}));
    // Zeros behind a picture are taken as an end without the closing semicolon. Other bytes there,
    // or zeros before any picture, set the flag for damage.
    EXPECT_EQ(Read(GifLength, head + remark + picture + Literal("\0\0")), (sFileLength{size, last}));
    EXPECT_EQ(Read(GifLength, head + remark + picture + "x"), (sFileLength{size, last, true}));
    EXPECT_EQ(Read(GifLength, head + remark + Literal("\0\0")), (sFileLength{last, head.size(), true}));
    // The cut falls inside the picture's first piece of data, so the end is missing and the last
    // sound part is the remark.
    EXPECT_EQ(Read(GifLength, head + remark + picture.substr(0, 24)),
              (sFileLength{sFileLength::kEndIsMissing, last}));
}

TEST(SqliteLength, LooksAtTheLastPage)
{
    const auto database = [](const std::string &lastPage) {
        // The header states pages of 4096 bytes and three of them, so the last page starts at
        // 8192, and the byte at 12287 fills the file up to its full 12288.
        return Patched("SQLite format 3",
                       {{16, Literal("\x10\0")}, {28, BigEndian(3, 4)}, {8192, lastPage}, {12287, "."}});
    };
    const struct {
        std::string page;
        // Whether the page can belong to the database. If so, its start is given as the last place
        // seen, and otherwise 0; the length stays 12288 either way.
        bool isSeen;
    } cases[] = {
        {Literal("\x0D\0\0\0\2\x0F\0\0"), true}, // two rows, from 3840 on
        {Literal("\0\0\0\2text"), true},         // goes on in page 2
        {Literal("\0\0\0\0text"), true},         // the last piece of a long row
        {std::string(8, '\0'), false},
        {Literal("\x0D\0\0\x0F\0\x0F\0\0"), false}, // more rows than there is room
        {"\xFF\xD8\xFF\xE0"
         "JFIF",
         false},
    };
    // The page with too many rows claims 3840 of them, whose places alone would take 7680 bytes.
    // The start of a JPEG, read as the number of the next page, lies far beyond the three pages.
    for (const auto &[page, isSeen] : cases)
        EXPECT_EQ(Read(SqliteLength, database(page)), (sFileLength{12288, isSeen ? 8192u : 0u}));
}

// What they are is shown by the tests of the readers.
TEST(VirtualDiskLength, IsThatOfTheirReaders)
{
    // The image writes to a clone, and the bytes are read from the original, which shares them.
    // One written block makes sure that there is data to be measured.
    const auto make = [](auto image) {
        const auto bytes = std::make_unique<cGrowingIO>();
        EXPECT_GT(image.CreateNew(cNestedIOResource(bytes->Clone()), 10'000, true), 0);
        EXPECT_EQ(image.WriteBlocks(7, std::vector<uint8_t>(512, 'a').data(), 1), 1u);
        return std::string(bytes->bytes->begin(), bytes->bytes->end());
    };
    const std::string vhd = make(cMSVpcIO()), vhdx = make(cVHDXIO()), vmdk = make(cVMWareIO());
    // The footer that ends the image takes 512 bytes and is the last part. Without it, a few lines
    // on, the end is missing.
    EXPECT_EQ(Read(VhdLength, vhd + std::string(5000, 'x')), (sFileLength{vhd.size(), vhd.size() - 512}));
    EXPECT_EQ(Read(VhdxLength, vhdx + std::string(5000, 'x')), (sFileLength{vhdx.size(), 2 << 20}));
    EXPECT_EQ(Read(VmdkLength, vmdk + std::string(5000, 'x')).size, vmdk.size());
    EXPECT_EQ(Read(VhdLength, vhd.substr(0, vhd.size() - 512)).size, sFileLength::kEndIsMissing);
    EXPECT_EQ(Read(VhdxLength, vhdx.substr(0, 1 << 20)).size, sFileLength::kEndIsMissing);
    EXPECT_EQ(Read(VmdkLength, vmdk.substr(0, 512)).size, 0u);
}

TEST(PeImage, IsMeasuredOnlyWhenItsSectionsAreUsual)
{
    const std::string &program = Sample("a.exe");
    const size_t text = program.find(".text");
    // Byte 60 holds the place of the PE header. The optional header starts 24 behind it and, in
    // the 64-bit form, has the entry for certificates at 144.
    const size_t certificates = cByteView(program).U32(60) + 24 + 144;
    // Certificates of 8 bytes at 5000 give an end of 5008, even though the sample has none there.
    EXPECT_EQ(Read(PeImageSize, Patched(program, {{certificates, LittleEndian(5000, 4) + "\x08"}})), 5008u);
    EXPECT_FALSE(Read(PeImageSize, Patched(program, {{text, "UPX0"}})));
    // Byte 36 of a section's header begins its flags, so an odd flag is enough to refuse the size,
    // as is the odd name above.
    EXPECT_FALSE(Read(PeImageSize, Patched(program, {{text + 36, "\1"}})));
}

TEST(PeImage, HasItsInternalNameWhenTheOtherIsMissing)
{
    const std::string &library = Sample("a.dll");
    const size_t key = library.find(Wide(u"OriginalFilename"));
    // The entry's length stands 6 bytes before its key. With 0 there the entry cannot be used, and
    // the search must neither stay in place nor give up before the internal name.
    EXPECT_EQ(Read(ReadPeVersionName, Patched(library, {{key - 6, LittleEndian(0, 2)}})).name, u"inner");
}

TEST(Zip, IsNotMeasuredWithoutItsEnd)
{
    for (const char *name : {"comment.zip", "streamed.zip", "large.zip"}) {
        EXPECT_EQ(Read(ZipArchiveSize, Sample(name) + "behind"), Sample(name).size()) << name;
        EXPECT_FALSE(Read(ZipArchiveSize, Sample(name).substr(0, Sample(name).size() - 30) + "behind"))
            << name;
    }
}

TEST(Zip, MayHaveSizesBehindAnEntryThatStatesThemToo)
{
    std::string archive = Sample("comment.zip");
    // These 16 bytes push the directory back, while the end of the archive still states its old
    // place. The size must come out right all the same.
    archive.insert(archive.find("PK\1\2"), "PK\7\x08" + std::string(12, '.'));
    EXPECT_EQ(Read(ZipArchiveSize, archive + "behind"), archive.size());
}

TEST(Zip, FindsAnEntryAlsoWithoutItsDirectory)
{
    const std::string &archive = Sample("many.zip");
    // The same entry must be found with and without bytes behind the archive. A name has to match
    // as a whole: "59" is just the beginning of "599".
    EXPECT_EQ(Read(ZipFindEntry, archive, "599")->start,
              Read(ZipFindEntry, archive + "behind", "599")->start);
    EXPECT_FALSE(Read(ZipFindEntry, archive, "59"));
    EXPECT_FALSE(Read(ZipFindEntry, archive + "behind", "59"));
    EXPECT_EQ(Read(ZipFindEntry, Sample("comment.zip"), "f")->size, 8893u);
    EXPECT_FALSE(Read(ZipFindEntry, Sample("streamed.zip"), "f"));
}

TEST(CompoundFile, FollowsItsDirectoryThroughTheTable)
{
    // Sector 0 is the directory's first, and 1 holds the table. Sector 2 leads to the table's sectors from
    // 109 on, and then to itself.
    constexpr uint32_t kFar = 109 * 128, kFarther = kFar + 127 * 128;
    // The mark 0xFFFE at 28 is written in either byte order and tells the reader which one holds.
    for (const auto number : {LittleEndian, BigEndian}) {
        const auto file = [&](uint32_t first, uint32_t second) {
            // Sector n starts at (n + 1) * 512, behind the header. Sector 0 names "256_1", sector
            // 3 names "Workbook", and the first number in sector 1 says which sector follows in
            // the directory. With first = kFar, sector 2 gives table sector 1, and its first
            // number, 3, leads to the workbook. The last patch makes the file long enough to hold
            // the directory's first sector.
            return Sectors(Patched("", {{28, number(0xFFFE, 2) + number(9, 2)},
                                        {48, number(first, 4)},
                                        {68, number(2, 4)},
                                        {76, number(1, 4)},
                                        {512, Wide(u"256_1")},
                                        {1024, number(second, 4)},
                                        {1536, number(1, 4)},
                                        {1536 + 508, number(2, 4)},
                                        {2048, Wide(u"Workbook")},
                                        {2048 + 64, number(18, 2)},
                                        {(first + 1) * 512 + 511, Literal("\0")}}));
        };
        EXPECT_EQ(Read(ClassifyCompoundFile, file(0, 3)), eOleKind::Excel);
        EXPECT_EQ(Read(ClassifyCompoundFile, file(kFar, 3)), eOleKind::Excel);
        EXPECT_EQ(Read(ClassifyCompoundFile, file(kFarther, 3)), eOleKind::Excel);
        // The directory's only sector leads to itself. The walk must end, and just the name
        // "256_1" is left to judge by.
        EXPECT_EQ(Read(ClassifyCompoundFile, file(0, 0)), eOleKind::Thumbnails);
    }
}

// Each sector of a made-up disk may begin with such a header.
TEST(CompoundFile, ALongTableCostsFewReads)
{
    struct cCountingIO : cBufWrapperIO {
        using cBufWrapperIO::cBufWrapperIO;
        // Counts calls and not bytes, since the cost in question is that of many small reads.
        size_t Read(std::span<uint8_t> buffer) override
        {
            ++reads;
            return cBufWrapperIO::Read(buffer);
        }
        int reads = 0;
    };
    // Each sector names sector 0 as one of the table, 127 times, and leads to the next one or to sector 0.
    for (const uint32_t next : {0, 1}) {
        std::string file =
            Sectors(Patched("", {{28, Literal("\xFE\xFF\x09\0")}, {44, LittleEndian(100'000, 4)}}));
        // The 800 sectors name 101,600 table sectors, more than the 100,000 claimed. One read for
        // each would be fifty times the limit below, so repeated sectors must not be read anew.
        for (uint32_t sector = 0; sector < 800; ++sector)
            file += std::string(508, '\0') + LittleEndian(next * (sector + 1), 4);
        cCountingIO stream(file);
        CompoundFileLength(stream);
        EXPECT_LT(stream.reads, 2000);
    }
}

TEST(Office, NamesComeFromTheFirstTextOrTheTitle)
{
    // "<w:tbl>" begins like the tag for text but must not be taken for it, and the spaces around
    // the text go.
    EXPECT_EQ(ReadDocxFirstText(Packed("<w:tbl><w:t xml:space=\"preserve\"> To: </w:t>")), u"To");
    // The first text decides even when it is blank; the later one is not used instead.
    EXPECT_EQ(ReadDocxFirstText(Packed("<w:t> </w:t><w:t>later</w:t>")), u"");
    // The é takes the bytes 200 and 201. A text that is cut inside it must lose the whole letter
    // and not keep half of it.
    EXPECT_EQ(ReadDocxFirstText(Packed("<w:t>" + std::string(199, 'a') + "\xC3\xA9</w:t>")),
              std::u16string(199, u'a'));
    EXPECT_EQ(ReadOdfMeta(std::string("<?xml?><dc:title>Plan</dc:title>")), (sContentName{u"Plan", 0}));
    // One day and one minute make 86,400 + 60 seconds, so a time without seconds is enough. The
    // month 13 in the next line gives 0.
    EXPECT_EQ(ReadOdfMeta(Packed("<meta:creation-date>1970-01-02T00:01<")).time, 86460u);
    EXPECT_EQ(ReadOoxmlModifiedTime(Packed("<dcterms:modified a=\"b\">2020-13-01T00:00:00Z")), 0u);
}

TEST(TextNames, AreDecodedAsTheFileSays)
{
    const auto card = [](const std::string &lines) {
        return Read(ReadVCardName, "BEGIN:VCARD\r\n" + lines).name;
    };
    // An N with empty parts gives no name, and FNX is not FN although it begins with it.
    EXPECT_EQ(card("NOTE:x\r\nN:;;;;\r\nFNX:y\r\nFN:Shop\r\n"), u"Shop");
    EXPECT_EQ(card("N:;Ann;;\r\n"), u"Ann");
    // =DF is Я in windows-1251, while =Z0 is no hexadecimal number and becomes a question mark.
    // The family name comes first, then a space and the given name.
    EXPECT_EQ(card("N;CHARSET=windows-1251;ENCODING=QUOTED-PRINTABLE:=DF=Z0;a\r\n"), u"Я? a");
    // The character set is stated behind the subject, so the subject cannot be decoded until the
    // later lines are read.
    EXPECT_EQ(Read(ReadMailName, "X: \nSubject: \xDF\nType: charset=\"windows-1251\"").name, u"Я");
    EXPECT_EQ(Read(ReadMailName, "X: \nSubject:    \r\nDate: never"), sContentName());
    // The tag's attribute is matched in any case, the title may have attributes, and it may end
    // with the file and not with a closing tag.
    EXPECT_EQ(Read(ReadHtmlName, "<meta CHARSET=\"windows-1251\"><title a>\xDF").name, u"Я");
    EXPECT_EQ(Read(ReadFictionBookName, "encoding=\"windows-1251\"<book-title>\xDF<").name, u"Я");
}

// Says that it is a terabyte long, as a found file at the end of a disk may be.
class cEndlessStream : public cBufWrapperIO {
public:
    using cBufWrapperIO::cBufWrapperIO;
    uint64_t GetSize() const override { return uint64_t{1} << 40; }
    size_t Read(std::span<uint8_t> buffer) override
    {
        // No reader may ask for more than 16 MiB at once, so none can size a buffer by the
        // terabyte claimed. The base class then returns what the short content has.
        EXPECT_LE(buffer.size(), 16u << 20);
        return cBufWrapperIO::Read(buffer);
    }
};

TEST(Metadata, DamageIsSurvived)
{
    // The fixed seed gives the same numbers in each run, so a failure can be repeated.
    std::mt19937_64 random(1);
    // One detector serves all the files, so whatever it keeps from a damaged one is there when the
    // next comes.
    cIRawDetect detector;
    for (const auto &[name, sample] : Samples()) {
        for (int round = DamageRounds(30); round > 0; --round) {
            const std::string file = Damaged(sample, random);
            const std::vector<uint8_t> exactly(file.begin(), file.end()); // the sanitizer guards its end
            cBufWrapperIO stream(exactly);
            ReadInEveryWay(stream);
            // The same bytes are read again with a false length, as a reader that trusts the size
            // fails in other places than one that meets the true end.
            cEndlessStream endless(exactly);
            ReadInEveryWay(endless);
            ReadRedClip(exactly);
            // The detector is handed whole sectors, so a file damaged down to less than 512 bytes
            // is left out.
            if (exactly.size() >= 512)
                detector.ReportAtSector(exactly, 0);
        }
    }
}

} // namespace
} // namespace tessaro
