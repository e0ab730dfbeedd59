/*
 * Builds help files byte by byte and checks how they are loaded, laid out and shown. The small
 * functions at the top each write one piece of the format: boxes nest in containers, FileOf wraps
 * them into an English document, and sFile adds styles, links and pictures. The layout tests read
 * positions from the link areas that painting reports. The viewer tests send real keys and mouse
 * events and compare colours on the screen.
 */
#include "gui/draw/fonts.h"
#include "gui/language/language.h"
#include "gui/stage.h"
#include "support/pictures.h"
#include "viewers/docs/help_window.h"

#include <zlib.h>

namespace tessaro {
namespace {

using std::string;

// Stands for a reference that is absent. Number cuts it to 0xFFFF where a field has two bytes.
constexpr uint32_t kNone = UINT32_MAX;
// Closes the boxes of a container or document, and the list of documents.
const string kEnd = "\xFF";

// Takes the first bytes in memory, thus the low ones on a little-endian machine; there are eight
// at most.
string Number(uint64_t value, size_t bytes) { return {reinterpret_cast<const char *>(&value), bytes}; }
string Counted(const string &bytes, size_t lengthBytes = 4)
{
    return Number(bytes.size(), lengthBytes) + bytes;
}

string Packed(const string &bytes)
{
    string packed(compressBound(bytes.size()), 0);
    // Holds the room there is before the call and the packed length after it, to which the result
    // is cut.
    uLongf size = packed.size();
    compress(reinterpret_cast<Bytef *>(packed.data()), &size, cByteView(bytes).Data(), bytes.size());
    return bytes.empty() ? "" : packed.substr(0, size);
}

struct sHead {
    uint32_t background = kNone;
    bool startsLine = false;
    uint16_t left = 0, right = 0, top = 0, bottom = 0, width = 0, height = 0;
};

// 18 bytes before the content of each box: 1 for the kind, 4 and 1, then six lengths of 2.
string Head(uint8_t kind, const sHead &head)
{
    string bytes = Number(kind, 1) + Number(head.background, 4) + Number(head.startsLine, 1);
    for (const uint16_t length : {head.left, head.right, head.top, head.bottom, head.width, head.height})
        bytes += Number(length, 2);
    return bytes;
}

string Text(const string &text, uint32_t style = kNone)
{
    return Head(0, {}) + Number(kNone, 4) + Number(style, 2) + Counted(text, 2);
}
// A fixed size of 30 x 10 makes positions independent of the width of "word".
string Link(uint32_t link, const sHead &head = {.width = 30, .height = 10})
{
    return Head(3, head) + Number(kNone, 4) + Number(kNone, 2) + Number(4, 2) + Number(link, 2) + "word";
}
string Image(uint32_t picture, const sHead &head = {}) { return Head(1, head) + Number(picture, 2); }
string ImageLink(uint32_t picture, uint32_t link)
{
    return Head(4, {}) + Number(picture, 2) + Number(link, 2);
}
// The one box that holds others, up to its own end mark.
string Container(const string &boxes, uint8_t alignment = 0, const sHead &head = {}, uint32_t style = kNone)
{
    return Head(2, head) + Number(kNone, 4) + Number(style, 2) + Number(alignment, 1) + boxes + kEnd;
}
string Picture(uint32_t side, uint32_t pixel)
{
    string pixels;
    for (uint32_t i = 0; i < side * side; ++i)
        pixels += Number(pixel, 4);
    return Counted(Number(side, 4) + Number(side, 4) + Packed(pixels));
}
string Document(uint8_t language, const string &body) { return Number(language, 1) + Counted(Packed(body)); }

// Valid as it stands; a test replaces just the part that it wants to spoil.
struct sFile {
    string documents = Document(kEnglish, kEnd);
    string styles =
        Number(0x0001'0028'0010'0000, 8) + Number(0x0000'0028'0010'0007, 8); // the second has no face
    string links = Counted("first", 2) + Counted("second", 2);
    // The red square of 8 x 8 is picture 0, as the empty entry before it is not counted.
    string pictures = Counted("") + Picture(8, 0xFFFF0000);

    string Bytes() const
    {
        // The pictures are not packed as a whole, for each packs its own pixels.
        return "VYMHDOCF" + documents + kEnd + Counted(Packed(styles)) + Counted(Packed(links)) +
               Counted(pictures);
    }
};

string FileOf(const string &boxes) { return sFile{.documents = Document(kEnglish, boxes + kEnd)}.Bytes(); }

TEST(HelpFile, IsRefusedForAnyDefect)
{
    cSiDocLoader loader;
    // Has every kind of box, and links and pictures that are absent, which is no defect.
    const string whole =
        FileOf(Container(Text("a") + Link(1) + Link(kNone) + Image(0) + Image(kNone) + ImageLink(0, 1)));
    ASSERT_TRUE(loader.Load(whole));
    EXPECT_TRUE(loader.FindDocument(kEnglish) && !loader.FindDocument(kTurkish));
    // Cut at any length, the file must be refused, since it ends exactly with its last part.
    for (size_t size = 0; size < whole.size(); ++size)
        EXPECT_FALSE(loader.Load(whole.substr(0, size))) << size;

    string deep = Text("a");
    for (int i = 0; i < 100; ++i)
        deep = Container(deep);
    // Each spoils one thing in a file that would load. In "cut text", Text("abc") has 29 bytes, 26
    // of them before the letters, so 27 leave one letter where three are announced.
    const std::pair<const char *, string> defects[] = {
        {"magic", "X" + whole.substr(1)},
        {"no document", sFile{.documents = ""}.Bytes()},
        {"one twice", sFile{.documents = Document(1, kEnd) + Document(1, kEnd)}.Bytes()},
        {"not packed", sFile{.documents = Number(0, 1) + Counted("plain")}.Bytes()},
        {"no end", sFile{.documents = Document(0, Text("a"))}.Bytes()},
        {"cut text", sFile{.documents = Document(0, Text("abc").substr(0, 27) + kEnd)}.Bytes()},
        {"cut style", sFile{.styles = "1234567"}.Bytes()},
        {"cut link", sFile{.links = Number(9, 2) + "abc"}.Bytes()},
        {"no picture", sFile{.pictures = Counted("rubbish")}.Bytes()},
        {"kind", FileOf(Head(5, {}))},
        {"picture's number", FileOf(Image(1))}, // the empty entry takes none
        {"link's number", FileOf(Link(2))},
        {"picture without link", FileOf(ImageLink(0, kNone))},
        {"depth", FileOf(deep)},
    };
    for (const auto &[name, file] : defects)
        EXPECT_FALSE(loader.Load(file)) << name;
}

// Tells where boxes stand by making them links.
class Layout : public testing::Test, cSiDocActiveTarget {
protected:
    // Answers the link areas in the order in which painting reports them.
    std::vector<sRect> Paint(const string &boxes, int width)
    {
        EXPECT_TRUE(loader_.Load(FileOf(boxes)));
        // Drops what an earlier call left, which would shift the indices.
        ClearAreas();
        loader_.FindDocument(kEnglish)->Paint(*canvas, Context(width));
        return areas_;
    }
    sSize Measure(const string &boxes)
    {
        EXPECT_TRUE(loader_.Load(FileOf(boxes)));
        return loader_.FindDocument(kEnglish)->Measure(Context(200)).value();
    }

    // Measured, since it depends on the font of the machine.
    const int blank = CreateNormalFont()->Measure(u" ").width;
    const std::unique_ptr<cWOffscreenCanvas> canvas = CreateOffscreenCanvas({200, 100});

private:
    sSiDocContext Context(int width)
    {
        return {.font = CreateNormalFont(), .background = 0xFFFFFF, .right = width, .links = this};
    }
    void ClearAreas() override { areas_.clear(); }
    void AddArea(cSiDocLinkText, const sRect &area) override { areas_.push_back(area); }

    cSiDocLoader loader_;
    std::vector<sRect> areas_;
};

TEST_F(Layout, AlignsLinesAndStretchesOnlyFullOnes)
{
    // Three links of 30 and two blanks fit into 120, but a fourth does not, so five links make
    // lines of three and two. Were a blank 4 wide, the full line would be 98 and start at 22 when
    // set to the right.
    const int three = 90 + 2 * blank;
    const int two = 60 + blank;
    const std::array<int, 4> expected[] = {
        // the first and last of the full line, and the two of the last line
        {0, three - 30, 0, two - 30},
        {120 - three, 90, 120 - two, 90},
        {(120 - three) / 2, (120 - three) / 2 + three - 30, (120 - two) / 2, (120 - two) / 2 + two - 30},
        {0, 90, 0, two - 30},
    };
    for (uint8_t alignment = 0; alignment < 4; ++alignment) {
        const auto areas = Paint(Container(Link(0) + Link(0) + Link(0) + Link(0) + Link(0), alignment), 120);
        ASSERT_EQ(areas.size(), 5u);
        EXPECT_EQ((std::array{areas[0].left, areas[2].left, areas[3].left, areas[4].left}),
                  expected[alignment]);
        EXPECT_EQ(areas[3].top, 10);
    }
    // The file loads with an unknown alignment, but no link is painted.
    EXPECT_TRUE(Paint(Container(Link(0), 4), 120).empty());
}

TEST_F(Layout, KeepsMarginsAndCutsWhatIsWiderThanALine)
{
    const string framed = Link(0, {.left = 5, .right = 7, .top = 2, .bottom = 20, .width = 30, .height = 10});
    const string wide = Link(0, {.bottom = 50, .width = 500, .height = 10});
    const string below = Link(0, {.startsLine = true, .width = 30, .height = 10});
    // The first box takes 5 + 30 + 7 = 42 across and 2 + 10 + 20 = 32 down, so the picture starts
    // at 42 and the next line at 32. The wide box is cut from 500 to 100, and its lower margin of
    // 50 moves nothing: the next starts at 42. The last box starts a line although there is room
    // beside the one before.
    EXPECT_EQ(Paint(framed + ImageLink(0, 0) + wide + below + below, 100),
              (std::vector<sRect>{
                  {5, 2, 35, 12}, {42, 0, 50, 8}, {0, 32, 100, 42}, {0, 42, 30, 52}, {0, 52, 30, 62}}));
}

TEST_F(Layout, TakesTheFontOfTheContainerForAStyleThatGivesNone)
{
    const sSize large = Measure(Text("word", 0));
    EXPECT_EQ(large.height, 48);
    // No style, one without a face, and a number beyond the two styles.
    for (const uint32_t style : {kNone, 1u, 9u})
        EXPECT_EQ(Measure(Container(Text("word", style), 0, {}, 0)), large) << style;
    EXPECT_LT(Measure(Text("word")).width, large.width);
}

class cWatchedViewer : public cSiDocViewer {
public:
    std::u16string opened;

private:
    // Appends, so that a link opened twice by one click would show.
    void OpenLink(std::u16string_view link) override { opened += link; }
};

class Viewer : public Stage {
protected:
    void Show(const string &boxes)
    {
        ASSERT_TRUE(loader.Load(FileOf(boxes)));
        EXPECT_TRUE(viewer.SetDocument(loader.FindDocument(kEnglish)));
        // The same document again is no change.
        EXPECT_FALSE(viewer.SetDocument(loader.FindDocument(kEnglish)));
    }
    bool Shows(sPoint at, uint32_t colour)
    {
        // Painting follows later, so the colour is waited for.
        return Eventually([&] { return ColourAt(at) == colour; });
    }
    std::u16string TakeOpened()
    {
        Settle();
        std::u16string opened;
        // Leaves it empty, so each check sees what was opened since the last one.
        Call([&] { opened = std::exchange(viewer.opened, {}); });
        return opened;
    }
    void Drag(std::initializer_list<sPoint> way)
    {
        for (const sPoint &at : way) {
            MoveTo(at);
            // The button goes down at the first point and up at the last.
            if (&at == way.begin())
                screen.HoldButton(1, true);
        }
        screen.HoldButton(1, false);
    }

    cSiDocLoader loader;
    cWatchedViewer &viewer = stage.AddAnchoredChild(std::make_unique<cWatchedViewer>(), {0, 0, 200, 100});
};

TEST_F(Viewer, OpensTheLinkOnWhichTheMouseWentDownAndUp)
{
    // The links stand side by side: the first up to x 30, the picture on the next 8 pixels, then
    // one without a target.
    Show(Link(0) + ImageLink(0, 1) + Link(kNone));
    Run([&] {
        ASSERT_TRUE(Shows({34, 4}, 0xFF0000));
        // The last pixel that still belongs to the first link.
        ClickAt({29, 9});
        EXPECT_EQ(TakeOpened(), u"first");
        // Down on one link and up on another opens neither.
        Drag({{10, 5}, {34, 4}});
        ClickAt({50, 5});
        EXPECT_EQ(TakeOpened(), u"");
        // Leaves the link on the way but comes back to it before the button goes up.
        Drag({{34, 4}, {150, 80}, {31, 2}});
        EXPECT_EQ(TakeOpened(), u"second");
    });
}

TEST_F(Viewer, ScrollsByKeysAndFollowsItsWidth)
{
    // A background has blue in its high byte, so 0xFF0000 shows as 0x0000FF. Two blocks of 90 fit
    // side by side into 200, and with the picture below them the content is 492 + 8 = 500 high.
    const string block = Container("", 0, {.background = 0xFF0000, .width = 90, .height = 492});
    Show(block + block + Container(ImageLink(0, 1), 0, {.startsLine = true}));
    Run([&] {
        ASSERT_TRUE(Shows({100, 50}, 0x0000FF));
        ClickAt({100, 50});
        // Each pair goes on from where the last one ended. An arrow moves 15 and a page 100: 30 +
        // 100 - 15 = 115. The end is at 500 - 100 = 400, and neither end can be passed.
        for (const auto &[keys, y] : {std::pair("DOWN RGHT", 30),
                                      {"PGDN UP", 115},
                                      {"HOME LEFT", 0},
                                      {"END PGUP", 300},
                                      {"END END", 400}}) {
            screen.Type(keys);
            Settle();
            Call([&] { EXPECT_EQ(viewer.GetScrollY(), y) << keys; });
        }
        // Scrolled by 400, the picture at 492 stands at 92 to 100 in the view.
        EXPECT_TRUE(Shows({4, 96}, 0xFF0000));
        ClickAt({4, 96});
        EXPECT_EQ(TakeOpened(), u"second");

        // Two blocks need 180, so at 150 they stand one below the other: 2 * 492 + 8 = 992.
        Call([&] { viewer.SetPlace({0, 0, 150, 100}); });
        EXPECT_TRUE(Shows({100, 50}, 0xFFFFFF));
        Call([&] { EXPECT_EQ(viewer.GetContentHeight(), 992); });
    });
}

TEST(HelpPicture, MayBeAPictureFile)
{
    // A whole PNG file takes the place of the sizes and packed pixels that Picture writes.
    const cPicture picture = ReadHelpPicture(PictureFile("a.png"));
    ASSERT_EQ(picture.GetSize(), (sSize{64, 48}));
    EXPECT_EQ(ColourLetter(picture.GetPixels()[0]), 'B');
}

TEST_F(Viewer, InTheHelpWindowIsEmptyAfterALoadThatFailed)
{
    CreateModuleLanguages();
    SwitchUiLanguage(kEnglish);
    // The help window takes the same place on the stage.
    viewer.Hide();
    auto &help = stage.AddAnchoredChild(std::make_unique<cCtxHexpWindow>(), {0, 0, 200, 100});
    Run([&] {
        // The second is a valid file, but has no document in English, the language chosen above.
        for (const string &other :
             {string("rubbish"), sFile{.documents = Document(kRussian, Image(0) + kEnd)}.Bytes()}) {
            // A good document comes first each time, so that there is something for the failure to
            // clear.
            Call([&] { EXPECT_TRUE(help.SetDocument(FileOf(Image(0)))); });
            EXPECT_TRUE(Shows({4, 4}, 0xFF0000) && Shows({0, 4}, 0xEBEBEB));
            Call([&] { EXPECT_FALSE(help.SetDocument(other)); });
            EXPECT_TRUE(Shows({4, 4}, 0xFFFFFF));
        }
    });
}

} // namespace
} // namespace tessaro
