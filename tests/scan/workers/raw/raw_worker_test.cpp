/*
 * Checks how files are recovered from their content alone: where they begin and end, how they are
 * named and dated, and which are left out because a volume already has them. Insert puts bytes
 * behind seven foreign blocks, Scan runs the workers over the range that follows those, and
 * FilesOf reads the raw result, which has to be the last one, into a map by header sector.
 * BuildBeside and the tests with results of their own call BuildRawResults again on the worker of
 * the last scan, so a Scan has to come before them. Expected sectors count from the start of the
 * range, not of the disk.
 */
#include "base/text/utf8.h"
#include "fs/core/walk.h"
#include "fs/detection/detect_manager.h"
#include "io/streams/mem_io_target.h"
#include "scan/core/uni_scan.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/raw/raw_worker.h"
#include "scan/workers/scan_workers.h"
#include "support/failing_io.h"
#include "support/images.h"
#include "support/samples.h"
#include "support/time_zone.h"

#include <gtest/gtest.h>

#include <cstring>

namespace tessaro {
namespace {

// Serves as what was found and also as a row of the table in the first test, where content holds
// the name of a sample.
struct sFound {
    std::string path;
    std::string content;
    uint32_t time;
};
using cFound = std::map<uint64_t, sFound>; // by the sector of the header
using cContents = std::map<uint64_t, std::string>;

class cPerson : public cProgressNotifyTarget {
public:
    // Each report uses up one unit, and the refusal comes below zero: a patience of 5 allows five
    // reports and stops the sixth. The count goes on falling, which tells a test how often it was
    // asked after that.
    bool ReportPercent(double) override { return --patience >= 0; }
    int64_t patience = INT64_MAX;
};

cFound FilesOf(const std::vector<sScanResultEntry> &results)
{
    cFound found;
    // Without a raw result at the end nothing counts as found, so a build that was stopped shows
    // as an empty map.
    if (results.empty() || results.back().type != eFsType::Unknown)
        return found;
    cVFS &files = *results.back().fileSystem;
    WalkFolders(files, files.GetObjectById(files.GetRootId()).value(), [&](const sWalkStep &step) {
        if (!step.object.IsFolder()) {
            // A file that cannot be read stays in the map with empty content.
            const auto bytes =
                files.OpenObject(step.object)->ReadAll(UINT32_MAX).value_or(std::vector<uint8_t>());
            found[step.object.id] = {WideToHostText(step.folder) + "/" + WideToHostText(step.object.name),
                                     std::string(bytes.begin(), bytes.end()), step.object.modified};
        }
        return eWalk::Continue;
    });
    return found;
}

cContents ContentsOf(const cFound &found)
{
    cContents contents;
    for (const auto &[sector, file] : found)
        contents[sector] = file.content;
    return contents;
}

class RawWorker : public testing::Test {
protected:
    RawWorker() { settings.rawMode = eRawMode::Build; }

    // Behind some blocks that belong to something else.
    void Insert(const std::string &content)
    {
        // A worker that mixed up places on the disk with places in the range would be off by these
        // seven blocks, and so would the keys of the map.
        const std::string bytes = std::string(7 * 512, 'x') + Sectors(content);
        disk = std::make_unique<cMemoryIO>(std::vector<uint8_t>(bytes.begin(), bytes.end()));
        range.emplace(*disk, 7, bytes.size() / 512 - 7);
    }
    cFound Scan()
    {
        scan.emplace(GetScanWorkers());
        scan->EnableFSType(eFsType::Ntfs);
        EXPECT_TRUE(scan->Run(*range, settings, nullptr));
        return FilesOf(scan->GetResults());
    }
    cFound Scan(const std::string &content)
    {
        Insert(content);
        return Scan();
    }
    cVRFSUniScanWorker &Worker() { return *scan->FindWorker(eFsType::Unknown); }

    // Builds the results once more, beside a volume with files in these sectors.
    cFound BuildBeside(const std::vector<std::pair<int64_t, uint64_t>> &runs, uint16_t flags = 0)
    {
        std::vector<sScanResultEntry> results(1);
        results[0].type = eFsType::Ntfs;
        results[0].fileSystem = std::make_unique<cVirtualRFS>(eFsType::Ntfs, 0);
        uint64_t id = 0;
        for (const auto &[first, count] : runs) {
            cExtentMap extents;
            // The last 100 bytes of each run are left off, so a run of one sector has 412. A
            // sector that is used in part still has to count as taken.
            extents.AppendRun(first * 512, count * 512 - 100);
            results[0].fileSystem->GetStore().PutFile(++id, {0, u"live"}, extents)->flags |= flags;
        }
        Worker().BuildRawResults(results, person);
        return FilesOf(results);
    }

    // Two sectors that begin no file. They are not zero, as zeros could be taken for free space.
    const std::string junk = std::string(1024, '\1');
    const std::string photo = Sample("plain.jpg");
    sScanSettings settings;
    cPerson person;
    std::unique_ptr<cBaseIO> disk;
    std::optional<sPartRecord> range;
    std::optional<cUniRScan> scan;
};

TEST_F(RawWorker, FilesComeBackToTheByteUnderTheNamesThatTheyGive)
{
    const cInTimeZone zone(kKolkata); // the clocks of cameras show local time
    // Five and a half hours. 1577934245 is 03:04:05 on 2 January 2020 in UTC, so a camera that
    // showed this time in Kolkata took the picture 19800 seconds earlier. Of the times below, the
    // one of the mail stands without this shift.
    constexpr uint32_t kAhead = 19800;
    const std::vector<sFound> cases = {
        {"JPEG Images/00000000.jpg", "plain.jpg", kNoTime},
        {"Photos/Canon/X1/IMG_20200102_030405 (00000000).jpg", "canon.jpg", 1577934245 - kAhead},
        {"Photos/Canon/X1/00000000.jpg", "progressive.jpg", kNoTime},
        {"Photos/Canon/X1/IMG_20200102_030405 (00000000).raf", "a.raf", 1577934245 - kAhead},
        {"Tagged Image Format (tiff)/00000000.tiff", "first.tif", kNoTime},
        {"Tagged Image Format (tiff)/00000000.tiff", "last.tif", kNoTime},
        {"BMP Images/00000000.bmp", "a.bmp", kNoTime},
        {"WAV Audio/00000000.wav", "a.wav", kNoTime},
        {"Windows Media Video/00000000.wmv", "a.wmv", kNoTime},
        {"Movie Files (mov)/00000000.mov", "a.mov", kNoTime},
        {"Movie Files (mp4)/00000000.mp4", "fragments.mp4", kNoTime},
        {"MPEG Video Transport Streams (MTS)/00000000.mts", "a.mts", kNoTime},
        {"Matroska Video Files (MKV)/00000000.mkv", "a.mkv", kNoTime},
        {"CAB archives/00000000.cab", "a.cab", kNoTime},
        {"7-zip archives/00000000.7z", "a.7z", kNoTime},
        {"ZIP archives/00000000.zip", "large.zip", kNoTime},
        {"ZIP archives/00000000.zip", "streamed.zip", kNoTime},
        {"PDF Documents/00000000.pdf", "a.pdf", kNoTime},
        {"Excel Documents/00000000.xls", "a.xls", kNoTime},
        {"SQLite databases/00000000.db", "a.sqlite", kNoTime},
        {"Word Documents (docx)/Dear Ann (00000000).docx", "a.docx", 1614834360 - kAhead},
        {"Open Document Text/Minutes (00000000).odt", "a.odt", 1614834367 - kAhead},
        {"Windows Executables/00000000.exe", "a.exe", 1600000000 - kAhead},
        {"Windows Executables/Tool.One (00000000).dll", "a.dll", 1600000000 - kAhead},
        {"Email Messages (EML)/Café 1_2 (00000000).eml", "a.eml", 1425378030},
        {"HTML Files/Tom & Ann (00000000).html", "a.html", kNoTime},
        {"vCard Files/Doe Jane (00000000).vcf", "a.vcf", 1551675967 - kAhead},
        {"Contact Files/Zoë (00000000).contact", "a.contact", 1517630706 - kAhead},
        {"Electronic Books (fb2)/Tales (00000000).fb2", "a.fb2", 981201600 - kAhead},
        {"XML Files (Unicode)/00000000.xml", "wide.xml", kNoTime},
    };
    for (const auto &[path, sample, time] : cases) {
        // The header lies in sector 0, hence the eight zeros in the names. The junk behind the
        // sample must not get into the content.
        cFound found = Scan(Sectors(Sample(sample)) + junk);
        EXPECT_EQ(found.size(), 1u) << sample;
        EXPECT_EQ(found[0].path, path);
        EXPECT_TRUE(found[0].content == Sample(sample)) << sample;
        EXPECT_EQ(found[0].time, time) << sample;
    }
}

TEST_F(RawWorker, TheContentTellsMoreThanTheHeader)
{
    EXPECT_EQ(Scan(Sample("a.xlsx"))[0].path, "Excel Documents (xlsx)/00000000.xlsx");
    EXPECT_EQ(Scan(Sample("a.r3d"))[0].path, "REDCODE Video files/A001_C002 (00000000).r3d");
    EXPECT_EQ(Scan(Patched(Sample("a.nef"), {{200, Literal("SONY\0")}, {240, "other"}}))[0].path,
              "Photos/SONY/D90/IMG_20190807_060504 (00000000).arw");
    EXPECT_EQ(Scan(Patched(Sample("a.nef"), {{225, "13"}}))[0].path, "Photos/Nikon/D90/00000000.nef");

    // The directory of this one, which has lost its table, lies too far behind its header for the scan to
    // see.
    const std::string &document = Sample("a.doc");
    // Sector n of such a document lies at (n + 1) * 512, because the header takes the first 512
    // bytes. So the directory is copied to 9001 * 512 while the header names sector 9000, and the
    // number of table sectors at 44 becomes 0.
    const std::string far =
        Patched(document, {{44, LittleEndian(0, 4) + LittleEndian(9000, 4)},
                           {9001 * 512, document.substr((cByteView(document).U32(48) + 1) * 512, 512)}});
    EXPECT_EQ(Scan(far)[0].path, "Word Documents/00000000.doc");
    // Without names from the content, the kind is what the header alone gives.
    settings.namesFromContent = false;
    EXPECT_EQ(Scan(far)[0].path, "OLE Documents/00000000.ole");
}

TEST_F(RawWorker, AFileOfUnknownSizeRunsToTheNextHeader)
{
    const std::string speech = Sectors(Sample("streamed.wav")) + junk, song = Sectors(Sample("a.ogg")) + junk;
    // The speech keeps its junk, since nothing but the song ends it. Two sectors of junk and six
    // of speech put the song at 8, and with its own eight they make up the 16 sectors below.
    EXPECT_EQ(ContentsOf(Scan(junk + speech + song)), (cContents{{2, speech}, {8, song}}));
    const sScanResultEntry &result = scan->GetResults().at(0);
    EXPECT_EQ(std::pair(result.sectorCount, result.rating), std::pair(uint64_t{16}, 3u));
}

TEST_F(RawWorker, AFileOfUnknownSizeEndsBeforeTheZerosOfFreeSpace)
{
    const std::string free(20 * 512, '\0'), hole(9 * 512, '\0');
    const std::string speech = Sectors(Sample("streamed.wav")) + hole + junk, song = Sectors(Sample("a.ogg"));
    // The two boxes take 8 and free.size() - 8 bytes, so the film is 20 sectors long and ends
    // exactly where its zeros do. They belong to it and have to stay.
    const std::string film =
        BigEndian(8, 4) + "mdat" + BigEndian(free.size() - 8, 4) + "moov" + free.substr(16);
    const size_t second = speech.size() / 512 + 20, third = second + film.size() / 512;
    const cContents files = {{0, speech}, {second, film}, {third, song}};
    // The 9 empty sectors inside the speech are followed by more of its data and stay, while the
    // 20 behind it are cut off.
    EXPECT_TRUE(ContentsOf(Scan(speech + free + film + song + free)) == files);

    cMemIOTarget saved;
    // The worker is attached again before it loads, and the stream goes back to where saving
    // began. Joined by &&, a step that fails keeps the later ones from running.
    ASSERT_TRUE(Worker().SaveState(saved) && Worker().Attach(*range, settings) && saved.Seek(0));
    ASSERT_TRUE(Worker().LoadState(saved));
    EXPECT_TRUE(ContentsOf(BuildBeside({})) == files);

    // A database whose last pages were cleared does not open without them.
    const std::string database = Sectors("SQLite format 3") + junk + free;
    EXPECT_EQ(ContentsOf(Scan(database + song))[0], database);

    // It goes around a live file, whose sectors count as none of its own.
    Scan(song + free + photo);
    EXPECT_TRUE(ContentsOf(BuildBeside({{1, 1}}))[0] == song.substr(0, 512) + song.substr(1024));
}

TEST_F(RawWorker, APictureEndsWhereItSays)
{
    for (const char *name : {"a.png", "a.gif"}) {
        const std::string &picture = Sample(name);
        // Here the rest of the last sector is filled up, and in the next line junk follows at once
        // in the same sector. Neither may be added to the picture.
        EXPECT_TRUE(ContentsOf(Scan(Sectors(picture) + junk + photo))[0] == picture);
        EXPECT_TRUE(ContentsOf(Scan(picture + junk))[0] == picture);
    }
}

TEST_F(RawWorker, AHeaderInsideAFileDoesNotEndItWhereItsStructureGoesOn)
{
    // Searching from 1 passes over a header at the very start, so this is the sector of the
    // picture inside.
    const auto inner = [](const std::string &outer) { return outer.find("\xFF\xD8\xFF", 1) / 512; };
    // The length of the segment counts from offset 4, and 4 + 508 + photo.size() is the end of the
    // photo that starts at 512. What follows lacks the two bytes that begin a picture, so it
    // continues the outer one.
    const std::string withThumbnail =
        Sectors(Literal("\xFF\xD8\xFF\xE0") + BigEndian(508 + photo.size(), 2) + "JFIF") + photo +
        photo.substr(2);
    // The first box covers its own sector and the photo, which puts the next box right behind the
    // photo.
    const std::string film =
        Sectors(BigEndian(512 + photo.size(), 4) + "mdat") + photo + BigEndian(8, 4) + "moov";
    const std::string program = Patched(Sample("a.exe"), {{1536, photo}});
    const std::string fuji =
        Patched(Sample("a.raf"), {{104, BigEndian(700 + 2058, 4)}, {3048 + 24, photo.substr(0, 1081)}});
    for (const std::string &outer : {withThumbnail, film, program, Sample("a.nef"), Sample("many.zip")})
        EXPECT_TRUE(ContentsOf(Scan(outer)) == (cContents{{0, outer}, {inner(outer), photo}}))
            << outer.size();
    EXPECT_TRUE(Scan(fuji)[0].content == fuji);

    // The camera may have saved a photo of its own beside the raw one.
    const std::string preview =
        LittleEndian(0x2E, 2) + LittleEndian(7, 2) + LittleEndian(photo.size(), 4) + LittleEndian(512, 4);
    // The directory at 24 has one entry, whose offset 512 leads to the photo in sector 1. That
    // photo belongs to the raw file and is listed by itself as well, while the second one begins a
    // new file behind both.
    const std::string panasonic =
        Sectors(Patched("IIU", {{4, LittleEndian(24, 4)}, {24, LittleEndian(1, 2) + preview}})) +
        Sectors(photo) + junk;
    EXPECT_TRUE(ContentsOf(Scan(panasonic + photo)) ==
                (cContents{{0, panasonic}, {1, photo}, {panasonic.size() / 512, photo}}));

    // RIFF counts from offset 8, so 504 + photo.size() ends together with the photo. Being a frame
    // of the film, the photo gets no entry of its own.
    const std::string frames =
        Patched("RIFF" + LittleEndian(504 + photo.size(), 4) + "AVI LIST", {{504, "00dc"}, {512, photo}});
    EXPECT_TRUE(ContentsOf(Scan(frames)) == (cContents{{0, frames}}));
    // The descriptor at 496 has 16 bytes and ends where the header of the inner archive begins, so
    // that header goes on with the outer one.
    const std::string streamed =
        Patched(Sample("streamed.zip").substr(0, 496), {{496, "PK\7\x08"}, {512, Sample("streamed.zip")}});
    EXPECT_TRUE(ContentsOf(Scan(streamed)) == (cContents{{0, streamed}}));

    std::string hancom = Sample("a.doc");
    const size_t name = hancom.find(Wide(u"WordDocument"));
    hancom = Patched(hancom, {{name, Wide(u"\5HwpSumm")}, {name + 64, "\x2E"}, {1024, Sample("a.gif")}});
    EXPECT_TRUE(Scan(hancom)[0].content == hancom);
}

// In each of these a picture or a list begins a sector, and other data follows.
TEST_F(RawWorker, AFileGoesOnWhereItsFormatSaysSo)
{
    const std::string picture = Sectors(photo);
    const auto number = [](uint64_t value) { return BigEndian(value, 4); };

    const std::string phone =
        Patched("\xFF\xD8\xFF\xE1" + BigEndian(1020, 2) + "Exif", {{512, "bplist00"}, {1023, "."}}) +
        photo.substr(2);
    // The seven bytes of the keyword and its line end fill the sector up to 512, so the picture
    // starts the next one as the data of the stream.
    const std::string scanned =
        Patched("%PDF-1.4\n1 0 obj\n", {{505, "stream\n"}, {512, picture}}) + "endobj\nstartxref\n9\n%%EOF\n";
    // The first list ends at 8 + 1000 = 1008, where the second one stands. That ends at 1008 + 8 +
    // 3000 = 4016, so the dot at 4015 is the last byte of the film.
    const std::string film =
        Patched("RIFF" + LittleEndian(1000, 4) + "AVI LIST",
                {{1008, "RIFF" + LittleEndian(3000, 4) + "AVIX"}, {1536, picture}, {4015, "."}});
    // The resources start at 34 and reach to 512 + picture.size(). Ten bytes for the layers and
    // two for the compression follow, then 90 * 100 = 9000 bytes of pixels, the last of which is
    // written at 12 + 8999.
    const std::string drawing =
        Patched(Literal("8BPS\0\1\0\0"), {{12, Literal("\0\1") + number(90) + number(100)},
                                          {22, Literal("\0\x08")},
                                          {30, number(478 + picture.size())},
                                          {512, picture + number(6) + "layers"},
                                          {512 + picture.size() + 12 + 8999, Literal("\0")}});
    for (const std::string &file : {phone, scanned, film, drawing})
        EXPECT_TRUE(Scan(Sectors(file) + junk)[0].content == file) << file.substr(0, 8);

    // The size of the tag has seven bits in each byte: 0x17 * 128 + 0x76 = 3062. With the 10 bytes
    // of its header it ends at 3072, where the first frame stands. Nothing tells where the song
    // ends, so the junk stays with it.
    const std::string song =
        Patched(Literal("ID3\4\0\0\0\0\x17\x76"), {{512, picture}, {3072, "\xFF\xFB\x90\x64"}});
    EXPECT_TRUE(Scan(Sectors(song) + junk)[0].content == Sectors(song) + junk);
}

TEST_F(RawWorker, AFileThatMayHaveLostItsEndIsMarked)
{
    const auto isMarked = [this](const std::string &content) {
        Scan(content);
        const cVirtualRFS &files = *scan->GetResults().at(0).fileSystem;
        // Object 0 is the file whose header lies in sector 0, so the content has to begin with the
        // file in question.
        return (files.GetStore().FindObject(0)->flags & vrfs_flag::kOverwritten) != 0;
    };
    const std::string &picture = Sample("a.bmp");
    EXPECT_FALSE(isMarked(Sectors(picture) + photo));
    EXPECT_TRUE(isMarked(picture.substr(0, 512) + Sectors(photo) + junk));
    EXPECT_TRUE(isMarked(Sectors("%PDF-1.4\n1 0 obj\n") + junk));

    const std::string &drawing = Sample("a.png");
    EXPECT_FALSE(isMarked(Sectors(drawing) + junk));
    EXPECT_TRUE(isMarked(drawing.substr(0, 512) + junk + junk + junk))
        << "others lie where its next part should";
}

TEST_F(RawWorker, AVirtualDiskKeepsItsDescriptorAndWhatItHolds)
{
    // The descriptor, the directory, its second table, and two grains, of which one is a photo.
    const std::string image =
        Patched(Sectors(Literal("KDMV\1\0\0\0")), {{12, LittleEndian(8192, 8) + LittleEndian(8, 8)},
                                                   {28, LittleEndian(1, 8)},
                                                   {44, LittleEndian(512, 4)},
                                                   {56, LittleEndian(2, 8)},
                                                   {512, "# Disk DescriptorFile\nversion=1\n"},
                                                   {1028, LittleEndian(3, 4)},
                                                   {1536, LittleEndian(15, 4) + LittleEndian(7, 4)},
                                                   {7 * 512, photo},
                                                   {23 * 512 - 1, "."}});
    // A grain has 8 sectors, so the one at 15 ends with sector 22 and the image is 23 sectors
    // long. The photo fills the start of the grain at 7 and is listed by itself too.
    EXPECT_TRUE(ContentsOf(Scan(image + junk)) == (cContents{{0, image}, {7, photo}}));
    const std::string cut = image.substr(0, 15 * 512),
                      compressed = Patched(image, {{56, std::string(8, '\xFF')}});
    // The first ends before the grain at 15, and in the second the place of the directory is
    // overwritten. Both are kept up to sector 7, where the photo begins.
    for (const std::string &other : {cut, compressed})
        EXPECT_TRUE(ContentsOf(Scan(other)) == (cContents{{0, other.substr(0, 7 * 512)}, {7, photo}}));

    // A disk in several parts has its descriptor in a file of its own.
    const std::string part = Sectors(Literal("KDMV\1\0\0\0")) + junk, descriptor = "# Disk DescriptorFile\n";
    EXPECT_TRUE(ContentsOf(Scan(part + descriptor)) ==
                (cContents{{0, part}, {part.size() / 512, descriptor}}));
}

TEST_F(RawWorker, PagesThatWereAppendedToATiffStayWithIt)
{
    // A header, a directory of one strip, the strip, and zeros up to the length.
    const auto page = [](size_t at, size_t length, size_t next) {
        const auto entry = [](uint16_t tag, size_t value) {
            return LittleEndian(tag, 2) + LittleEndian(4, 2) + LittleEndian(1, 4) + LittleEndian(value, 4);
        };
        // Header, two entries and the link to the next directory take 38 bytes, so the strip
        // starts at at + 38. With length - 42 bytes of it and 4 zeros the page is exactly length
        // long. Offsets count from the start of the first page, so next is the start of the
        // following page plus 8.
        return Literal("II*\0\x08\0\0\0\2\0") + entry(273, at + 38) + entry(279, length - 42) +
               LittleEndian(next, 4) + std::string(length - 42, 'p') + std::string(4, '\0');
    };
    // With 512 the second and third page begin a sector and look like files of their own; with 496
    // they do not.
    for (const size_t length : {size_t{496}, size_t{512}}) {
        const std::string pages =
            page(0, length, length + 8) + page(length, length, 2 * length + 8) + page(2 * length, 64, 0);
        EXPECT_TRUE(ContentsOf(Scan(pages + junk)) == (cContents{{0, pages}})) << length;
    }
}

TEST_F(RawWorker, ASongIsFoundByItsFirstFrameAndKeepsItsTag)
{
    // In a mono frame 17 bytes stand between the 4 of the header and this mark, which puts it at
    // 21.
    const std::string song = Sectors(Patched("\xFF\xFB\x40\xC0", {{21, "Info"}}));
    // 3 * 128 + 0x76 + 10 = 512, so the tag fills one sector. The frame in the next sector belongs
    // to it and must not begin a second file.
    const std::string tagged = Sectors(Literal("ID3\4\0\0\0\0\x03\x76")) + song;
    EXPECT_TRUE(ContentsOf(Scan(song + tagged + song)) == (cContents{{0, song}, {1, tagged}, {3, song}}));
}

TEST_F(RawWorker, ATextKeepsItsLastSector)
{
    // The first part is exactly 512 bytes long, so the closing tag lies alone in the next sector.
    const std::string full = "<?xml " + std::string(506, 'a'), text = full + "</a>\n";
    for (const std::string &behind : {std::string(), "\xB8x" + junk})
        EXPECT_EQ(ContentsOf(Scan(text + behind)), (cContents{{0, text}}));
    EXPECT_EQ(ContentsOf(Scan(full + junk)), (cContents{{0, full}}));
    EXPECT_EQ(Scan(full + "%PDF-1.4\n")[0].content, full);
    Scan(text + junk);
    // The sector with the closing tag belongs to a live file here, so the first one is all that is
    // left.
    EXPECT_EQ(ContentsOf(BuildBeside({{1, 1}})), (cContents{{0, full}}));

    // Pictures stand in pages and mails as a single word. The memory behind it may be erased.
    std::string picture;
    while (picture.size() < 4096)
        picture += "iVBORw0KGgo";
    const std::string page = "<html><body><img src=\"data:image/png;base64," + picture + "\"></html>\n";
    // The division drops what does not fill a sector, so the page breaks off at the end of one and
    // the erased memory begins the next.
    const std::string filled = page.substr(0, page.size() / 512 * 512), erased(5 * 512, '\xFF');
    EXPECT_EQ(ContentsOf(Scan(page)), (cContents{{0, page}}));
    EXPECT_EQ(ContentsOf(Scan(filled + erased)), (cContents{{0, filled}}));
}

TEST_F(RawWorker, TheSourceIsNoImageOfItself)
{
    const std::string table = Patched("\x33\xC0\x8E\xD0", {{510, "\x55\xAA"}});
    // In sector 0 such a table belongs to the scanned range itself. The same bytes behind one
    // table and two sectors of junk are a file, at sector 3.
    EXPECT_EQ(ContentsOf(Scan(table + junk + table)), (cContents{{3, table}}));
}

TEST_F(RawWorker, AFileThatWasOverwrittenEndsWhereTheNewOneBegins)
{
    for (const char *name : {"a.avi", "a.mp4", "comment.zip", "a.bmp"}) {
        const std::string rest = Sample(name).substr(0, 512);
        EXPECT_TRUE(ContentsOf(Scan(rest + Sectors(photo) + std::string(9000, '\1'))) ==
                    (cContents{{0, rest}, {1, photo}}))
            << name;
    }
}

TEST_F(RawWorker, ClipsThatFollowEachOtherStayApart)
{
    const std::string &clip = Sample("a.mts");
    // A clip is 15 sectors long. The last piece has three and does not become a file.
    EXPECT_TRUE(ContentsOf(Scan(clip + clip + clip.substr(0, 1536))) == (cContents{{0, clip}, {15, clip}}));
    EXPECT_TRUE(ContentsOf(BuildBeside({})) == (cContents{{0, clip}, {15, clip}}));
}

TEST_F(RawWorker, NothingIsMadeOfAHeaderAloneOrOfWhatLiesBehindTheDisk)
{
    EXPECT_TRUE(Scan(photo.substr(0, 100)).empty());
    EXPECT_TRUE(scan->GetResults().empty());
    // Cut down to two sectors, these are still listed, with as much of them as the disk has.
    EXPECT_EQ(Scan(Sample("a.exe").substr(0, 1024))[0].content.size(), 1024u);
    EXPECT_EQ(Scan(Sample("a.raf").substr(0, 1024))[0].content.size(), 1024u);
}

TEST_F(RawWorker, LeavesOutWhatBelongsToLiveFilesAndGoesOnBehindThem)
{
    const std::string picture = Sectors(Sample("a.bmp")), live = Sectors(photo);
    Scan(picture.substr(0, 1024) + junk + junk + picture.substr(1024) + live + live + live);
    // The runs touch, enclose and overlap each other.
    const std::vector<std::pair<int64_t, uint64_t>> runs = {{2, 1}, {3, 3}, {4, 1}, {9, 4}, {10, 5}};
    // Together the runs cover sectors 2 to 5 and 9 to 14. That takes the junk out of the middle of
    // the picture and leaves just the last of the three photos, at 15.
    EXPECT_TRUE(ContentsOf(BuildBeside(runs)) == (cContents{{0, Sample("a.bmp")}, {15, photo}}));
    // A deleted or overwritten file hides nothing here, so the picture and all three photos
    // appear.
    for (const uint16_t flag : {vrfs_flag::kDeleted, vrfs_flag::kOverwritten})
        EXPECT_EQ(BuildBeside(runs, flag).size(), 4u);
}

// Under the rest of it, and under what begins otherwise, may lie files that were written and deleted since.
TEST_F(RawWorker, LeavesOutOfAFormerVolumeWhatStillBeginsAsItsFilesAreNamed)
{
    const std::string picture = Sample("a.bmp");
    Scan(Sectors(photo) + Sectors(picture));
    const uint64_t second = Sectors(photo).size() / 512;
    const auto buildUnder = [&](std::u16string_view name, uint64_t size) {
        std::vector<sScanResultEntry> results(1);
        results[0].type = eFsType::Ntfs;
        results[0].isFormer = true;
        results[0].blockSize = 4096;
        results[0].fileSystem = std::make_unique<cVirtualRFS>(eFsType::Ntfs, 0);
        results[0].fileSystem->Mount(*range);
        cExtentMap extents;
        extents.AppendRun(0, size);
        results[0].fileSystem->GetStore().PutFile(1, {0, name}, extents);
        Worker().BuildRawResults(results, person);
        return ContentsOf(FilesOf(results));
    };
    const uint64_t all = Sectors(photo).size() + picture.size();
    EXPECT_TRUE(buildUnder(u"film.mov", all) == (cContents{{0, photo}, {second, picture}}));
    // The file covers both pictures, but its name speaks for what stands at its beginning. The
    // second one therefore stays in the list.
    EXPECT_TRUE(buildUnder(u"photo.jpeg", all) == (cContents{{second, picture}}));
    // As phones name them in a backup.
    const std::u16string_view backup = u"3d0d7e5fb2ce288813306e4d4636395e";
    EXPECT_TRUE(buildUnder(backup, photo.size()) == (cContents{{second, picture}}));
    // Nothing tells where a song ends, but that it is in its last cluster.
    const std::string song = "ID3\4" + std::string(6, '\0') + std::string(8182, '\1');
    Scan(song);
    // The song has 4 + 6 + 8182 = 8192 bytes, two clusters of 4096. A size of 4097 reaches into
    // the second cluster, where the song ends, and a size of 4096 does not.
    EXPECT_TRUE(buildUnder(backup, 4097).empty());
    EXPECT_TRUE(buildUnder(backup, 4096) == (cContents{{0, song}}));
    // On the image of a disc lies a photo, and another one was saved over a part of it.
    const std::unique_ptr<cMemoryIO> image = OpenImage("iso-plain");
    std::string disc(image->Span().begin(), image->Span().end());
    // In a directory record of the disc the name starts at 33, the first block stands at 2 and the
    // size at 10. The size becomes that of the photo, so the disc lists the photo but not the
    // picture that is put behind it.
    const size_t record = disc.find("REPORT.TXT;1") - 33;
    const size_t place = 2048 * cByteView(disc).U32(record + 2), later = place + Sectors(photo).size();
    const auto size = static_cast<uint32_t>(photo.size());
    std::memcpy(&disc[record + 10], &size, sizeof(size));
    // Both replacements put in as many bytes as they take out, so the places further on remain
    // valid.
    disc.replace(place, photo.size(), photo).replace(later, picture.size(), picture);
    Scan(disc);
    EXPECT_TRUE(buildUnder(u"disc.iso", disc.size()) == (cContents{{later / 512, picture}}));
}

// What is listed by name may have been put together wrongly.
TEST_F(RawWorker, LeavesOutADeletedFileOnlyWhereTheSameSectorsAreListed)
{
    const std::string picture = Sample("a.bmp");
    Scan(Sectors(picture) + junk);
    const auto buildBeside = [&](uint64_t secondPlace) {
        std::vector<sScanResultEntry> results(1);
        results[0].type = eFsType::Fat;
        results[0].blockSize = 1024;
        results[0].fileSystem = std::make_unique<cVirtualRFS>(eFsType::Fat, 0);
        cExtentMap extents;
        extents.AppendRun(0, 1024);
        extents.AppendRun(static_cast<int64_t>(secondPlace), picture.size() - 1024);
        results[0].fileSystem->GetStore().PutFile(1, {0, u"a.bmp"}, extents)->flags |= vrfs_flag::kDeleted;
        Worker().BuildRawResults(results, person);
        return ContentsOf(FilesOf(results));
    };
    // The second run at 1024 follows the first without a gap, which gives the very sectors of the
    // picture that was found. At 2048 name and size are the same, but the sectors differ, and the
    // picture is listed.
    EXPECT_TRUE(buildBeside(1024).empty());
    EXPECT_TRUE(buildBeside(2048) == (cContents{{0, picture}}));
}

TEST_F(RawWorker, GoesAroundTheFoldersOfAFormerVolumeUnlessAFileBeginsInTheirClusters)
{
    const std::string picture = Sectors(Sample("a.bmp"));
    const std::string whole = picture.substr(0, 1024) + junk + picture.substr(1024);
    Scan(whole + junk.substr(0, 512) + photo);
    std::vector<sScanResultEntry> results(1);
    results[0].type = eFsType::Fat;
    results[0].isFormer = true;
    results[0].blockSize = 1024;
    results[0].fileSystem = std::make_unique<cVirtualRFS>(eFsType::Fat, 0);
    results[0].folders.AppendRun(1024, junk.size());
    // This cluster has one sector of junk and then the start of the photo, so it is no longer
    // taken for a folder. The run before it lies inside the picture, begins no file and is left
    // out of the content.
    results[0].folders.AppendRun(static_cast<int64_t>(whole.size()), 1024);
    Worker().BuildRawResults(results, person);
    EXPECT_TRUE(ContentsOf(FilesOf(results)) ==
                (cContents{{0, Sample("a.bmp")}, {whole.size() / 512 + 1, photo}}));
}

TEST_F(RawWorker, OffersNoLiveFileOfAVolumeASecondTime)
{
    std::unique_ptr<cMemoryIO> image = OpenImage("ntfs");
    range.emplace(*image, 0, static_cast<uint64_t>(image->GetBlockCount()));
    std::unique_ptr<cVFS> volume = cVFSDetectManager().Detect(*range);
    // The free space is taken before anything is painted, so it is that of the volume as it was.
    const cScanPlan free(range->GetBlockCount(), volume->CreateFreeSpaceInfo(nullptr, {}).value());

    // Every file becomes a picture, and so does what lies right behind the first one that has room there.
    std::optional<uint64_t> lost;
    const auto paint = [&](uint64_t sector) {
        std::ranges::copy(Literal("GIF89a"), &image->Bytes()[sector * 512]);
    };
    WalkFolders(*volume, volume->GetObjectById(volume->GetRootId()).value(), [&](const sWalkStep &step) {
        // Painting over the volume's own files would damage what the scan needs to read it.
        if (step.object.name.starts_with(u'$'))
            return eWalk::Skip;
        const auto file = step.object.IsFolder() ? nullptr : volume->OpenObject(step.object);
        for (const sExtent &run : file ? file->GetExtents() : std::span<const sExtent>()) {
            const uint64_t first = static_cast<uint64_t>(run.volumeOffset) / 512,
                           end = first + run.length / 512;
            if (!run.IsSparse())
                paint(first);
            // A free run that starts at end means that the sector right behind this file is free.
            // The first such sector gets the one picture that belongs to no file, and its number
            // is kept.
            if (!run.IsSparse() && !lost && free.NextRun(end).first == end)
                paint(*(lost = end));
        }
        return eWalk::Continue;
    });

    for (const bool isMounted : {false, true}) {
        // The volume is moved into the range, which works just once, so the mounted round has to
        // be the last.
        if (isMounted)
            range->SetExtension(std::move(volume));
        const cFound found = Scan();
        EXPECT_EQ(found.size(), 1u);
        EXPECT_TRUE(found.contains(lost.value()));
    }
    // Both refer to the image, which is a local of this test and is gone before the fixture is.
    scan.reset();
    range.reset();
}

TEST_F(RawWorker, CustomKindsGetFoldersAsTheyAreNested)
{
    struct cStar : cScanSignatureCondition {
        bool Match(cByteView data, size_t) const override { return data.StartsWith("*"); }
        int GetKind() const override { return 1; }
    };
    cScanSignatures signatures;
    cScanSignature &parent = signatures.InsertItem(nullptr, std::make_unique<cScanSignature>());
    parent.SetNames(u"Sky", u"");
    cScanSignature &child = signatures.InsertItem(&parent, std::make_unique<cScanSignature>());
    child.SetNames(u"Stars", u"");
    child.conditions = {std::make_shared<cStar>()};
    settings.customSignatures = &signatures;
    // Sector 26 is 1A in hexadecimal. The parent has no condition and appears just as a folder,
    // and without an extension the name ends after the number.
    EXPECT_EQ(Scan(Patched("", {{26 * 512, "*"}}))[26].path, "$Custom/Sky/Stars/0000001A");
}

TEST_F(RawWorker, TellsOthersOfTheHeadersWithoutListingThem)
{
    settings.rawMode = eRawMode::Detect;
    EXPECT_TRUE(Scan(junk + photo).empty());
    const cFileByTypeInfoProvider &types = *Worker().GetFileTypes();
    // The last extension of a name decides, in capitals or not, and the line below shows that a
    // bare extension will do.
    EXPECT_TRUE(types.IsTypeAt(2, types.TypeIdByFileName(u"a.b.JPG")));
    EXPECT_FALSE(types.IsTypeAt(1, types.TypeIdByFileName(u"jpg")));
    EXPECT_EQ(types.GetExtensionById(types.GetTypeAt(2)), u"jpg");
    // The range counts as claimed as soon as it includes the header: three sectors from 0 reach
    // sector 2, two do not.
    EXPECT_TRUE(Worker().IsRangeClaimed(0, 3));
    EXPECT_FALSE(Worker().IsRangeClaimed(0, 2));

    ASSERT_TRUE(KeepRawHeaders(*scan, *range));
    EXPECT_EQ(range->Find<cRawFileHeaderMapStorageExtension>()->GetStorage()->GetHeaderType(2).type, 64u);
}

TEST_F(RawWorker, ALaterSessionFindsTheSameFiles)
{
    settings.recordsScannedRuns = true;
    const cContents before =
        ContentsOf(Scan(Sectors(Sample("a.bmp")) + Sectors(Sample("a.eml")) + Sample("wide.xml")));
    cMemIOTarget saved;
    ASSERT_TRUE(Worker().SaveState(saved));
    const uint64_t size = saved.GetSize();
    // This comes to 141 bytes.
    EXPECT_EQ(size, 8 + 3 * 12 + 4 * (8 + 16) + 1u);

    ASSERT_TRUE(Worker().Attach(*range, settings) && saved.Seek(0));
    ASSERT_TRUE(Worker().LoadState(saved));
    EXPECT_EQ(ContentsOf(BuildBeside({})), before);
    // The stream shrinks byte by byte from 140 to 0, so each state tried is a beginning of the
    // saved one, and none may pass as whole.
    for (uint64_t length = size; length-- > 0;)
        EXPECT_FALSE(saved.SetSize(length) && saved.Seek(0) && Worker().LoadState(saved)) << length;
}

TEST_F(RawWorker, ABadSectorIsNotTakenForTheEndOfAFile)
{
    Insert(Sample("a.mts"));
    auto failing = std::make_unique<cFailingIO>(std::move(disk));
    // Bad blocks count from the start of the disk, so this is sector 12 of the 15 that the clip
    // has.
    failing->Fails().badBlocks = {7 + 12};
    range.emplace(*failing, 7, 15);
    disk = std::move(failing);
    ASSERT_EQ(Scan().size(), 1u);
    EXPECT_EQ(scan->GetResults()[0].fileSystem->GetObjectById(0)->size, Sample("a.mts").size());
}

// Each of these archives goes on through all that follow, but is none of their blocks.
TEST_F(RawWorker, HeadersThatLeadThroughTheWholeDiskCostLittleTimeAndNoPhoto)
{
    // The block has a header of 11 bytes and announces 0x1F5 = 501 more, 512 together. Following
    // it therefore leads from each archive to the same place in the next sector, on through all
    // headers behind it.
    const std::string head("Rar!\x1A\7\0", 7), block("\0\0\x74\0\x80\x0B\0\xF5\1\0\0", 11);
    constexpr int kHeaders = 1024;
    std::string content;
    for (int i = 0; i < kHeaders; ++i)
        content += (head + block).append(512 - head.size() - block.size(), '\1');
    std::string picture = photo.substr(0, photo.size() - 2);
    for (int scans = 0; scans < 20; ++scans)
        picture += std::string("\xFF\xDA\0\2", 4) + std::string(300, 'x');
    picture += "\xFF\xD9";
    Insert(content + picture);
    auto counting = std::make_unique<cFailingIO>(std::move(disk));
    // The reference stays valid through the move below, as the object remains where it is and just
    // changes its owner.
    const cFailingIO::sRequests &requests = counting->Requests();
    range.emplace(*counting, 7, kHeaders + Sectors(picture).size() / 512);
    disk = std::move(counting);
    scan.emplace(GetScanWorkers());
    scan->Run(*range, settings, nullptr);
    // Following each archive to the last header by itself would take about 1024 * 1024 / 2 steps.
    // The limit allows fewer than ten requests for each header.
    EXPECT_LT(requests.all, 10 * kHeaders);
    EXPECT_TRUE(FilesOf(scan->GetResults())[kHeaders].content == picture);
}

TEST_F(RawWorker, StopsInTheMiddleOfAFile)
{
    // Without its last two bytes the photo has no end, and the worker has 4 MiB of zeros to go
    // through.
    Scan(photo.substr(0, photo.size() - 2) + std::string(4 << 20, '\0'));
    person.patience = 5;
    EXPECT_TRUE(BuildBeside({}).empty());
    // Five reports pass and the sixth is refused at -1. A value above -5 means that at most four
    // were refused before the worker stopped.
    EXPECT_GT(person.patience, -5);
}

TEST_F(RawWorker, DamageIsSurvived)
{
    // The seed is fixed and one generator runs through the rounds, so they differ from each other
    // but repeat in the same way on each run.
    std::mt19937_64 random(1);
    for (int round = DamageRounds(20); round > 0; --round) {
        std::string content;
        for (const auto &[name, sample] : Samples())
            content += Sectors(Damaged(sample, random));
        // A file has to be one unbroken piece of the input from its header on. The comparison also
        // fails for a file that is longer than what is left behind its header.
        for (const auto &[sector, file] : Scan(content))
            ASSERT_TRUE(!file.content.empty() &&
                        content.compare(sector * 512, file.content.size(), file.content) == 0)
                << file.path;
    }
}

} // namespace
} // namespace tessaro
