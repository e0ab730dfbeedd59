// Through the decoder process, as the program does it.

#include "base/latest_task_job.h"
#include "pictures/common/protocol.h"
#include "pictures/confined_picture.h"
#include "support/pictures.h"
#include "support/screen.h"
#include "support/temporary_folder.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>

#include <signal.h>
#include <unistd.h>

namespace tessaro {
namespace {

std::unique_ptr<cPictBase> Open(const std::string &bytes) { return DetectPictureFormat(StreamOf(bytes)); }

sPixels Decode(const std::string &bytes, int page = 0)
{
    const std::unique_ptr<cPictBase> document = Open(bytes);
    return document ? document->DecodePage(page, kWhitePixel) : sPixels{};
}

// Rows are stored from the bottom up while y counts from the top, so in a 64x48 picture the point
// (0, 0) is found at index 47 * 64 = 3008. The call of at() throws for an index past the end, but
// an x beyond the width would silently land in a neighbouring row.
uint32_t PixelAt(const sPixels &picture, int x, int y)
{
    return picture.pixels.at(size_t((picture.size.height - 1 - y) * picture.size.width + x));
}

// "64x48 RGBW": the size, and the middles of the quarters.
std::string Describe(const sPixels &picture)
{
    // An empty picture has no pixel to ask for, and this word is how the tests recognise a decode
    // that gave nothing.
    if (picture.pixels.empty())
        return "nothing";
    const auto [width, height] = picture.size;
    std::string text = std::to_string(width) + "x" + std::to_string(height) + " ";
    // Quarters go left to right, then top to bottom. For 64x48 the points are (16,12), (48,12),
    // (16,36) and (48,36). A picture of height 1 still works: 1 / 4 and 3 / 4 both round down to
    // row 0, so its letters repeat.
    for (const int quarter : {0, 1, 2, 3})
        text += ColourLetter(
            PixelAt(picture, (1 + quarter % 2 * 2) * width / 4, (1 + quarter / 2 * 2) * height / 4));
    return text;
}

// A letter for the left quarter of every eighth row.
std::string DescribeRows(const sPixels &picture)
{
    std::string text;
    // For a height of 48 this visits rows 3, 11, 19, 27, 35 and 43, hence six letters: three from
    // the upper half, three from the lower. The fixed column 16 needs a picture wider than that.
    for (int y = 3; y < picture.size.height; y += 8)
        text += ColourLetter(PixelAt(picture, 16, y));
    return text;
}

TEST(Pictures, EveryFormatShowsTheScene)
{
    // Exact names are looked up first, then the prefixes, and whatever is left must show the plain
    // scene. A new picture file therefore needs an entry here only if it looks different.
    const std::map<std::string, std::string> others = {{"alpha.png", "64x48 W?WW"},
                                                       {"icon.ico", "32x32 RGBW"},
                                                       {"icon.png.ico", "256x256 RGBW"},
                                                       {"icon.icns", "32x32 RGBW"},
                                                       {"icon.large.icns", "256x256 RGBW"}};
    for (const auto &[name, bytes] : PictureFiles()) {
        const std::string expected = others.contains(name)      ? others.at(name)
                                     : name.starts_with("grey") ? "64x48 K?KW"
                                     : name.starts_with("bits") ? "64x48 KWKW"
                                                                : "64x48 RGBW";
        EXPECT_EQ(Describe(Decode(bytes)), expected) << name;
    }
}

TEST(Pictures, FormatsWithoutLossAgreeInEveryPixel)
{
    const sPixels scene = Decode(PictureFile("a.ppm"));
    for (const char *name : {"a.png", "interlaced.png", "a.bmp", "a.dib", "a.tif", "tiles.tif", "turned.tif",
                             "a.pcx", "a.tga", "a.dcm", "runs.dcm", "implicit.dcm"})
        EXPECT_TRUE(Decode(PictureFile(name)).pixels == scene.pixels) << name;
    // These are held against the GIF and not against the scene, because their colours are reduced;
    // they have to agree among themselves.
    const sPixels reduced = Decode(PictureFile("a.gif"));
    for (const char *name : {"runs.bmp", "palette.pcx", "palette.tga", "a.xpm"})
        EXPECT_TRUE(Decode(PictureFile(name)).pixels == reduced.pixels) << name;
}

TEST(Pictures, OtherFilesAreNone)
{
    std::string taken;
    for (const auto &[name, bytes] : Samples())
        taken += Open(bytes) ? name + " " : "";
    // The list is complete in both directions: a sample that is newly recognised fails the test
    // just like one that is no longer recognised. The space after the last name belongs to the
    // text.
    EXPECT_EQ(taken,
              "a.bmp a.gif a.icns a.nef a.png a.raf canon.jpg first.tif last.tif plain.jpg progressive.jpg ");
    // Near misses: the texts begin with the letters that also begin a BMP, a plain PBM and an ICNS
    // file, so the first letters alone must not decide.
    for (const char *text : {"", "BMW drivers", "P1 is the first", "icns are icons"})
        EXPECT_FALSE(Open(text)) << text;
}

TEST(Pictures, CountsAndDecodesPages)
{
    // The look is that of the last page. Pages count from 0, so count - 1 is the last one and
    // count itself must give nothing.
    const std::tuple<const char *, int, const char *> lastPages[] = {{"three.tif", 3, "64x48 KWKW"},
                                                                     {"frames.gif", 3, "64x48 KKBW"},
                                                                     {"bits.jb2", 2, "64x48 KWKW"},
                                                                     {"a.dng", 1, "64x48 RGBW"},
                                                                     {"a.dcm", 1, "64x48 RGBW"}};
    for (const auto &[name, count, look] : lastPages) {
        EXPECT_EQ(Open(PictureFile(name))->GetPageCount(), count) << name;
        EXPECT_EQ(Describe(Decode(PictureFile(name), count - 1)), look) << name;
        EXPECT_EQ(Describe(Decode(PictureFile(name), count)), "nothing") << name;
    }
}

TEST(Pictures, CutsAndReducesTheUprightPage)
{
    for (const auto &[name, bytes] : PictureFiles()) {
        if (!name.starts_with("turned") && name != "a.jp2" && name != "a.bmp" && name != "a.tga" &&
            name != "tiles.tif")
            continue;
        const std::unique_ptr<cPictBase> document = Open(bytes);
        // The callback returns the wanted cut whatever it is told about the page, so the decoder
        // alone has to notice one that does not fit.
        const auto cut = [&](sPageCut wanted) {
            return Describe(document->Decode(0, [&](auto) { return wanted; }));
        };
        EXPECT_EQ(document->ReadPageInfo(0)->size, (sPageSize{64, 48})) << name;
        // The width limits the scale: 48 * 15 / 64 = 11.25, which becomes 11 rows.
        EXPECT_EQ(Describe(document->DecodeScaled(0, {15, 100})), "15x11 RGBW") << name;
        // Columns 36 to 63 lie wholly in the right half and rows 0 to 43 reach into the lower one,
        // so green is above white on both sides.
        EXPECT_EQ(cut({36, 0, {28, 44}, {28, 44}}), "28x44 GGWW") << name;
        // Rows 28 to 47 are all in the lower half, and 56x20 shrinks by 4 to 14x5. The sampled
        // columns 3 and 10 come from about 8 + 12 = 20 and 8 + 40 = 48, one blue and one white.
        EXPECT_EQ(cut({8, 28, {56, 20}, {14, 5}}), "14x5 BWBW") << name;
        // 8 + 57 = 65 is one column past the width of 64, and the cut is refused as a whole, not
        // trimmed.
        EXPECT_EQ(cut({8, 28, {57, 20}, {14, 5}}), "nothing") << name;
    }
}

TEST(Pictures, AveragesAndFlattens)
{
    // Two pixels out of three cover one and a half each, so the middle one is shared: (0 + 90 / 2)
    // / 1.5 = 30 = 0x1E, and (90 / 2 + 255) / 1.5 = 200 = 0xC8.
    const sPixels thirds = Open(Literal("P5 3 1 255 \x00\x5A\xFF"))->DecodeScaled(0, {2, 1});
    EXPECT_EQ(thirds.pixels, (std::vector<uint32_t>{0xFF1E1E1E, 0xFFC8C8C8}));
    // In proportion the height would be 240 / 100000 of a row; it has to stay at 1 and not vanish.
    EXPECT_EQ(Describe(Open("P5 100000 1 255 " + std::string(100000, '\0'))->DecodeScaled(0, {240, 190})),
              "240x1 KKKK");

    const sPixels onBlack = Open(PictureFile("alpha.png"))->DecodePage(0, 0xFF000000);
    // The corner is fully transparent, so it shows the background that was passed in. Without a
    // background, as in the last check of this test, its alpha stays 0.
    EXPECT_EQ(PixelAt(onBlack, 0, 0), 0xFF000000);
    EXPECT_NEAR(PixelAt(onBlack, 63, 47) & 0xFF, 122, 4);
    EXPECT_EQ(PixelAt(DecodePictureFile(PictureFile("alpha.png")), 0, 0) >> 24, 0u);
}

TEST(Pictures, ACameraFileIsDevelopedAndItsPreviewServesWhereThatIsNotNeededOrFails)
{
    const std::string &dng = PictureFile("a.dng");
    EXPECT_FALSE(Open(dng)->ReadPageInfo(0)->isStandardFormat);
    // The built-in preview is black and the developed picture is not, so the letters tell which of
    // the two was used. For the small box the preview is enough.
    EXPECT_EQ(Describe(Open(dng)->DecodeScaled(0, kPreviewBox)), "32x24 KKKK");
    // Of the pixels 64 * 48 = 3072 bytes are kept, and they yield the upper half. The lost half
    // stays grey and is not filled from the black preview.
    EXPECT_EQ(Describe(Decode(dng.substr(0, 2048 + 64 * 48))), "64x48 RG--");
    // There is nothing here to develop, so a JPEG found inside the file serves instead, and the
    // result has the look of a.jpg.
    EXPECT_EQ(Describe(Decode("FOVb" + std::string(99, '\0') + Sample("plain.jpg") + PictureFile("a.jpg"))),
              "64x48 RGBW");
}

TEST(Pictures, NothingIsMadeUpForTheLostPartOfACameraFile)
{
    const std::string &tiled = PictureFile("tiles.dng");
    // A JPEG stream starts with FF D8, so the last such place is where the last tile begins.
    // Cutting halfway from there to the end damages that tile alone.
    const size_t rightTile = tiled.rfind("\xFF\xD8\xFF\xC4");
    EXPECT_EQ(Describe(Decode(tiled.substr(0, (rightTile + tiled.size()) / 2))), "64x48 RGB-");
}

TEST(Pictures, ACameraFileHasTheSizeThatItStatesEvenWithoutItsPixels)
{
    // A sensor of 136 x 134 with 12 bits for each pixel, of which the camera keeps 132 x 130.
    const std::string head =
        Patched(std::string(136, '\0'), {{0, Literal("\0MRM\0\0\0\x80\0PRD\0\0\0\x18")},
                                         {24, Literal("\0\x86\0\x88\0\x82\0\x84\x0C\x0C\x59")},
                                         {40, Literal("\0TTW\0\0\0\x58MM\0*\0\0\0\x08\0\x02")},
                                         {58, Literal("\x01\x0F\0\x02\0\0\0\x08\0\0\0\x30")},
                                         {70, Literal("\x01\x10\0\x02\0\0\0\x0A\0\0\0\x38")},
                                         {96, Literal("Minolta\0DiMAGE A2")}});
    // The empty page info stands in if nothing was read, so that the comparison fails instead of
    // reading an empty optional.
    EXPECT_EQ(Open(head)->ReadPageInfo(0).value_or(sPageInfo{}).size, (sPageSize{132, 130}));
    EXPECT_EQ(Describe(Decode(head)), "nothing");
    // Twelve bits are one and a half bytes, so the whole sensor takes 136 * 134 * 3 / 2 = 27336
    // bytes. With all bits set, the kept part must be white.
    EXPECT_EQ(Describe(Decode(head + std::string(136 * 134 * 3 / 2, '\xFF'))), "132x130 WWWW");
}

TEST(Pictures, WhatIsCutOffIsGrey)
{
    // 55% of a file of 48 plain rows is about 26 rows. Stored from the top, rows 3, 11 and 19
    // survive and 27 does not; stored from the bottom, as in a.bmp, it is the blue half that
    // survives. The interlaced PNG and the JPEG 2000 hold a coarse whole early on, so they lose no
    // row entirely.
    const std::pair<const char *, const char *> halves[] = {
        {"a.png", "RRR---"},          {"a.gif", "RRR---"}, {"a.bmp", "---BBB"}, {"runs.bmp", "---BBB"},
        {"a.ppm", "RRR---"},          {"a.tga", "---BBB"}, {"a.dcm", "RRR---"}, {"a.pcx", "RRR---"},
        {"interlaced.png", "RRRBBB"}, {"a.jp2", "RRRBBB"}};
    for (const auto &[name, rows] : halves) {
        const std::string &bytes = PictureFile(name);
        EXPECT_EQ(DescribeRows(Decode(bytes.substr(0, bytes.size() * 11 / 20))), rows) << name;
    }
    const std::string &jpeg = PictureFile("a.jpg");
    // The cut is halfway between the first start of scan (FF DA) and the end, so the headers stay
    // whole. How many rows fit into half the compressed data is not fixed, which is why just the
    // beginning and the end are checked.
    const std::string rows = DescribeRows(Decode(jpeg.substr(0, (jpeg.find("\xFF\xDA") + jpeg.size()) / 2)));
    EXPECT_TRUE(rows.starts_with("RR") && rows.ends_with("--")) << rows;
}

TEST(Pictures, TheLostTilesOfAJpeg2000AreGrey)
{
    const std::string &whole = PictureFile("tiles.jp2");
    // FF 90 00 0A starts a tile part in JPEG 2000: the marker and its length of 10. The cut below
    // is 9 bytes before it, so the third tile loses its end too and must be shown all the same,
    // whatever follows.
    const size_t lastTile = whole.rfind(Literal("\xFF\x90\0\x0A"));
    for (const std::string &tail : {std::string(), std::string(999, '\0'), std::string(999, '\xFE')}) {
        const std::unique_ptr<cPictBase> document = Open(whole.substr(0, lastTile - 9) + tail);
        EXPECT_EQ(Describe(document->DecodePage(0, kWhitePixel)), "64x48 RGB-");
        EXPECT_EQ(Describe(document->DecodeScaled(0, {16, 16})), "16x12 RGB-");
    }
}

TEST(Pictures, AJpeg2000WithSeveralPartsForEachTileShowsWhereverItIsCut)
{
    const std::string &whole = PictureFile("parts.jp2");
    // After the length comes the index of the tile, where 2 is the third. The second match is
    // therefore the second part of that tile, whose first part is still in the file.
    const size_t secondPartOfThirdTile =
        whole.find(Literal("\xFF\x90\0\x0A\0\x02"), whole.find(Literal("\xFF\x90\0\x0A\0\x02")) + 1);
    // Marker and segment take 12 bytes: 0 ends the file before them, 7 inside them, 15 and 60
    // behind them.
    for (const size_t kept : {0, 7, 15, 60})
        EXPECT_EQ(Describe(Decode(whole.substr(0, secondPartOfThirdTile + kept))), "64x48 RGB-") << kept;
    EXPECT_EQ(Describe(Decode(whole.substr(0, secondPartOfThirdTile) + std::string(999, '\0'))),
              "64x48 RGB-");
}

TEST(Pictures, ABadSectorCostsOneStripAndForeignDataTheLastScans)
{
    // The damage touches a single strip, the one with row 11; the rows before and after it must
    // decode as usual.
    EXPECT_EQ(DescribeRows(Decode(Patched(PictureFile("a.tif"), {{500, std::string(100, '\xFE')}}))),
              "R-RBBB");
    const std::string &jpeg = PictureFile("progressive.jpg");
    // Everything before the last scan is kept, which already gives the whole picture in less
    // detail. The other JPEG that follows must be neither drawn over it nor shown in its place.
    EXPECT_EQ(Describe(Decode(jpeg.substr(0, jpeg.rfind("\xFF\xDA")) + PictureFile("a.jpg"))), "64x48 RGBW");
}

// --- The process

// Lets the test act in the middle of a decode.
class cWatchedStream : public cMemIOTarget {
public:
    // Runs on the thread that decodes, before the fifth read is answered. The count is not reset,
    // so a later decode from the same stream goes undisturbed.
    size_t Read(std::span<uint8_t> buffer) override
    {
        if (++reads == 5)
            atFifthRead();
        return cMemIOTarget::Read(buffer);
    }

    int reads = 0;
    // Does nothing by default, since calling an empty std::function would throw.
    std::function<void()> atFifthRead = [] {};
};

std::shared_ptr<cWatchedStream> LargeBlackPicture()
{
    // Large enough that rows are still to come at the fifth read; the tests below rely on being in
    // the middle then.
    auto stream = std::make_shared<cWatchedStream>();
    stream->Write("P5 1000 1000 255 " + std::string(1'000'000, '\0'));
    return stream;
}

// The one that this thread has started; empty for none.
std::string FindDecoder()
{
    // The kernel lists the children of the calling thread, so this must run on the thread that
    // decodes. If there are none, the extraction fails and the text stays empty.
    std::string id;
    std::ifstream("/proc/thread-self/children") >> id;
    return id;
}

TEST(DecoderProcess, HasNoRightsAndItsDeathCostsOnlyTheRestOfThePicture)
{
    const std::shared_ptr<cWatchedStream> stream = LargeBlackPicture();
    // Called from within the read, where the decoder is sure to be running as a child of this
    // thread. The status must show a user other than root and seccomp in mode 2, the filter mode.
    stream->atFifthRead = [] {
        const std::string id = FindDecoder();
        ASSERT_FALSE(id.empty());
        const std::string status = OutputOf("cat /proc/" + id + "/status");
        EXPECT_EQ(status.find("Uid:\t0"), status.npos);
        EXPECT_NE(status.find("Seccomp:\t2"), status.npos);
        kill(std::stoi(id), SIGKILL);
    };
    const std::unique_ptr<cPictBase> document = DetectPictureFormat(stream);
    // The rows that arrived before the kill are kept and the rest is grey. The second decode,
    // which nothing interrupts, is whole again.
    EXPECT_EQ(Describe(document->DecodePage(0, kWhitePixel)), "1000x1000 KK--");
    EXPECT_EQ(Describe(document->DecodePage(0, kWhitePixel)), "1000x1000 KKKK");
    EXPECT_FALSE(document->IsOutOfOrder());
    EXPECT_EQ(FindDecoder(), "");

    const int reads = stream->reads;
    document->DecodeScaled(0, {10, 10});
    EXPECT_EQ(stream->reads, reads) << "the disk is asked only once";
}

TEST(DecoderProcess, OneThatHangsEndsWithTheJob)
{
    const std::shared_ptr<cWatchedStream> stream = LargeBlackPicture();
    // Written on the job's thread and read on this one. It is set after the signal, so once it is
    // not 0 the decoder has been told to stop.
    std::atomic<int> hanging = 0;
    stream->atFifthRead = [&] {
        const int id = std::stoi(FindDecoder());
        kill(id, SIGSTOP);
        hanging = id;
    };
    cLatestTaskJob job;
    job.Request([&] { DetectPictureFormat(stream)->DecodePage(0, kWhitePixel); });
    ASSERT_TRUE(Eventually([&] { return hanging != 0; }));
    job.Finish(std::chrono::minutes(10));
    // Signal 0 merely asks whether the process exists. A dead child that nobody has waited for
    // would still count, so this also shows that it was collected.
    EXPECT_NE(kill(hanging, 0), 0);
}

TEST(DecoderProcess, AMissingOneIsNoFaultOfTheFile)
{
    // The picture itself is good, so the missing program is the sole reason for having no pages,
    // and IsOutOfOrder is how a caller can tell this from a bad file.
    cConfinedPicture document(ePictureFormat::Png, StreamOf(PictureFile("a.png")), "/nowhere");
    EXPECT_EQ(document.GetPageCount(), 0);
    EXPECT_TRUE(document.IsOutOfOrder());
}

TEST(DecoderProcess, ItsAnswersAreNotTrusted)
{
    using enum sDecoderMessage::eKind;
    const auto bytes = [](auto record) { return std::string(cByteView(BytesOfRecord(record)).Text()); };
    const auto page = [&](sPageSize size) { return bytes(sDecoderMessage{Page}) + bytes(sStoredPage{size}); };
    // Eight bytes are two pixels of four bytes, a full row of the 2x2 page.
    const auto row = [&](uint32_t y) { return bytes(sDecoderMessage{Row, y}) + std::string(8, '\xFF'); };
    // Row 2 does not exist in a page of height 2. It ends the decode, so the valid row 1 behind it
    // is not taken and the lower half stays grey. The other answers fail before any row: a
    // negative width, a page of ten thousand million pixels, and an excessive Read.
    const std::pair<std::string, const char *> answers[] = {
        {page({2, 2}) + row(0) + row(2) + row(1), "2x2 WW--"},
        {page({-2, 2}) + row(0), "nothing"},
        {page({100000, 100000}) + row(0), "nothing"},
        {bytes(sDecoderMessage{Read, 0xFFFFFFFF}) + page({2, 2}) + row(0), "nothing"}};
    const cTemporaryFolder folder;
    const std::string program = folder.Path() + "/decoder";
    // Standard input is written to as well, so it has to be a two-way channel. The second cat
    // swallows what the program sends and keeps the process alive until the channel closes.
    std::ofstream(program) << "#!/bin/sh\n/bin/cat \"$0.says\" >&0; exec /bin/cat >/dev/null\n";
    std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    for (const auto &[answer, look] : answers) {
        // The temporary stream closes at the end of the statement, so the answer is on the disk
        // before the decoder starts.
        std::ofstream(program + ".says") << bytes(sDecoderMessage{Ready}) << answer;
        cConfinedPicture document(ePictureFormat::Png, StreamOf("x"), program);
        EXPECT_EQ(Describe(document.DecodePage(0, kWhitePixel)), look);
    }
}

} // namespace
} // namespace tessaro
