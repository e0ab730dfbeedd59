/*
 * Drives a picture viewer on a test stage with simulated keys, mouse moves and button clicks, and
 * judges it mostly by the colours of four points on its sheet. The fixture holds the viewer and
 * the sheet found inside it. A test opens a document, acts on it, and then waits until the sheet
 * shows the expected colours, page or text, because the result need not be there at once. A
 * document written for these tests asks for credentials while its pages are counted, so that the
 * password forms can be driven too.
 */
#include "gui/controls/bars/app_bar_child.h"
#include "gui/controls/fields/edit_child.h"
#include "gui/controls/labels/static_element.h"
#include "support/pictures.h"
#include "viewers/picture/page_selection_grid.h"
#include "viewers/picture/password_dialog.h"
#include "viewers/picture/visual_viewer_child.h"
#include "viewers/viewer_stage.h"

namespace tessaro {
namespace {

class VisualViewer : public ViewerStage {
protected:
    void Open(const std::string &bytes)
    {
        Call([&] { viewer.OpenDocument(DetectPictureFormat(StreamOf(bytes))); });
    }
    // At the corners of a small square around the middle of the sheet.
    bool Shows(const std::string &colours)
    {
        return Eventually([&] {
            // The rectangle is asked for again at each try, so a change of layout while waiting
            // does no harm. The letters come in the order top left, top right, bottom left, bottom
            // right.
            const sRect place = Ask([&] { return sheet.GetRect(); });
            std::string found;
            for (const sPoint step : {sPoint{-9, -9}, {9, -9}, {-9, 9}, {9, 9}})
                found += ColourLetter(
                    ColourAt({(place.left + place.right) / 2 + step.x, place.bottom / 2 + step.y}));
            return found == colours;
        });
    }
    bool IsAtPage(int page)
    {
        // The page number alone does not tell that the page has arrived, so the loading text must
        // be gone too. A page that ends in an error message also counts as reached.
        return Until(
            [&] { return sheet.GetCurrentPage() == page && sheet.GetText() != u"Loading picture..."; });
    }
    // Counted from 0.
    void PressButton(int number)
    {
        const sRect bar = Ask([&] { return FindAll<cAppBarChild>(viewer).at(0)->GetRect(); });
        // The bar is taken as five equal parts, and the click goes to the middle of one. Button 3
        // lies at 7/10 of the width, which is 350 pixels into a bar of 500.
        ClickAt({bar.left + bar.Width() * (2 * number + 1) / 10, (bar.top + bar.bottom) / 2});
    }

    cVisualViewerChild &viewer =
        stage.AddAnchoredChild(std::make_unique<cVisualViewerChild>(), {0, 0, -1, -1});
    // Looked up inside the viewer, so it must stay declared after it: members are initialised in
    // the order of their declaration.
    cViewerSheetChild &sheet = *FindAll<cViewerSheetChild>(viewer).at(0);
};

TEST_F(VisualViewer, TurnsAPictureByKeysAndButtons)
{
    Run([&] {
        Open(PictureFile("a.png"));
        EXPECT_TRUE(Shows("RGBW"));
        EXPECT_TRUE(Ask([&] { return FindAll<cPageSelectionGrid>(viewer).empty(); }));
        // A quarter turn clockwise: the bottom left B moves to the top left, and the R from there
        // to the top right. Button 4 turns the same way, button 3 and the last key press the other
        // way.
        screen.Press("LCTL+AB09");
        EXPECT_TRUE(Shows("BRWG"));
        PressButton(3);
        EXPECT_TRUE(Shows("RGBW"));
        PressButton(4);
        EXPECT_TRUE(Shows("BRWG"));
        PressButton(3);
        EXPECT_TRUE(Shows("RGBW"));
        screen.Press("LCTL+AB08");
        EXPECT_TRUE(Shows("GWRB"));
    });
}

TEST_F(VisualViewer, IsSharpAtTheActualSizeOfAHugePageAndFollowsTheMouse)
{
    // Stripes of 18 rows, every other pixel black; reduced, they are all grey.
    std::string page = "P4 400 4320 ";
    // One bit makes a pixel, so a row of 400 pixels takes 50 bytes. The two patterns are each
    // other's inverse, which swaps black and white from stripe to stripe.
    for (int y = 0; y < 4320; ++y)
        page += std::string(50, y / 18 % 2 == 0 ? '\x55' : '\xAA');
    Run([&] {
        Open(page);
        EXPECT_TRUE(IsAtPage(0));
        PressButton(1);
        // The four points lie 18 pixels apart both ways. Two in a row thus hit the same colour,
        // and two in a column hit neighbouring stripes, which differ.
        EXPECT_TRUE(Shows("KKWW"));
        MoveTo({100, 100});
        screen.HoldButton(1, true);
        MoveTo({100, 108});
        screen.HoldButton(1, false);
        screen.Click(4);
        EXPECT_TRUE(Shows("WWKK"));
        // The drag covers 8 pixels, and with the click of button 4 the scroll comes to 18. That is
        // one whole stripe, so KKWW has become WWKK.
        EXPECT_EQ(Ask([&] { return sheet.GetGeometry().GetScroll(); }), (sPoint{0, 18}));
        screen.Press("UP");
        EXPECT_TRUE(Until([&] { return sheet.GetGeometry().GetScroll().y > 18; }));
        screen.Press("AC04");
        EXPECT_TRUE(Until([&] { return sheet.GetGeometry().IsFitted(); }));
        screen.Press("KPAD");
        EXPECT_TRUE(Until([&] { return !sheet.GetGeometry().IsFitted(); }));
        screen.Hold("LCTL", true);
        screen.Click(5);
        screen.Hold("LCTL", false);
        EXPECT_TRUE(Until([&] { return sheet.GetGeometry().IsFitted(); }));
    });
}

TEST_F(VisualViewer, FollowsQuickStepsBetweenPages)
{
    Run([&] {
        Open(PictureFile("three.tif"));
        EXPECT_TRUE(Shows("RGBW"));
        Await<cPageSelectionGrid>();
        // The second step has to count from the page asked for, not from the one on show;
        // otherwise both would lead to page 1.
        Call([&] { screen.Type("DOWN DOWN"); }); // no page is decoded between the two
        EXPECT_TRUE(IsAtPage(2));
        EXPECT_TRUE(Shows("KWKW"));
    });
}

TEST_F(VisualViewer, WalksThePagesAndPastABadOne)
{
    // The second page loses its width.
    std::string file = PictureFile("three.tif");
    const std::string width = Literal("\x00\x01\x03\0\x01\0\0\0\x40\0");
    // The second search starts one past the first match, so it finds the entry of the second page.
    // Offset 8 within the pattern is its byte 0x40; with that cleared, the width is 0.
    file[file.find(width, file.find(width) + 1) + 8] = 0;
    Run([&] {
        Open(file);
        EXPECT_TRUE(Shows("RGBW"));
        cPageSelectionGrid *grid = Await<cPageSelectionGrid>();
        // These two are awaited first. Asked at once, the check for the missing thumbnail would
        // pass merely because none had been made yet.
        EXPECT_TRUE(Eventually([&] { return grid->FindThumbnail(0) && grid->FindThumbnail(2); }));
        EXPECT_FALSE(grid->FindThumbnail(1));
        screen.Press("DOWN");
        EXPECT_TRUE(IsAtPage(1));
        EXPECT_TRUE(Ask([&] { return sheet.GetText(); }).starts_with(u"There is an error in this file"));
        PressButton(2);
        EXPECT_TRUE(Shows("KWKW"));
        screen.Press("DOWN");
        // Nothing is expected to change on the last page, so there is no condition to wait for;
        // settling gives a wrong step the time to show.
        Settle();
        EXPECT_EQ(Ask([&] { return grid->GetCursor(); }), 2);
        PressButton(0);
        EXPECT_TRUE(IsAtPage(1));
        Call([&] { grid->SetCursor(0, true); });
        EXPECT_TRUE(Shows("RGBW"));
    });
}

TEST_F(VisualViewer, MakesThumbnailsOfWholePagesButNeverLargerOnes)
{
    cPageSelectionGrid &grid = stage.AddAnchoredChild(std::make_unique<cPageSelectionGrid>(), {0, 0, 10, 10});
    Run([&] {
        Call([&] {
            // Reduced by 25 to fit a width of 160: 4000 x 1000 becomes 160 x 40.
            grid.TakePage(cPicture({4000, 1000}, 0xFF00FF00), 0);
            grid.TakePage(cPicture({100, 50}, 0xFF00FF00), 1);
            // Page 1 already has its thumbnail, so this second picture must not replace it.
            grid.TakePage(cPicture({10, 10}, 0xFF00FF00), 1);
            EXPECT_EQ(grid.FindThumbnail(0)->GetSize(), (sSize{160, 40}));
            EXPECT_EQ(grid.FindThumbnail(1)->GetSize(), (sSize{100, 50}));
        });
    });
}

// Has a page for the user "a" with the password "s", and asks until the person gives up.
class cProtectedDocument : public cPictBase {
public:
    explicit cProtectedDocument(eCredentials kind = eCredentials::UserAndPassword) : kind_(kind) {}

    int GetPageCount() override
    {
        cSecurityProviderRequestTarget &person = *GetSecurityProvider();
        EXPECT_TRUE(person.ReportError({}));
        EXPECT_FALSE(person.ReportError({.code = 6}));
        EXPECT_FALSE(person.ReportError({.detail = 1, .code = sSecurityStatus::NoKey}));
        // Ends with a page count of 0 once the request returns false, which is how giving up
        // reaches the viewer as an error.
        for (sSecurityDetails details; person.RequestCredentials(kind_, details);) {
            // Joining both parts fits the forms with one field and with two: "s" alone, or "a" and
            // "s" as "as".
            if (details.first + details.second == (kind_ == eCredentials::Password ? "s" : "as"))
                return 1;
            person.ReportError({.code = sSecurityStatus::NoKey});
        }
        return 0;
    }
    sPixels Decode(int, const cChooseCut &choose, eUse) override
    {
        choose({{30, 30}});
        return {{30, 30}, std::vector<uint32_t>(900, 0xFF00FF00)};
    }

private:
    const eCredentials kind_;
};

TEST_F(VisualViewer, LetsADecoderAskForAPassword)
{
    const auto typeInto = [&](size_t row, const std::string &keys) {
        cPasswordForm *form = Await<cPasswordForm>();
        // Keys go to the field that has the focus, and Return in the first field moves it on to
        // the second, so typing has to wait for it.
        EXPECT_TRUE(Until([&] { return FindAll<cEditChild>(*form).at(row)->HasFocus(); }));
        screen.Type(keys);
    };
    Run([&] {
        Call([&] { viewer.OpenDocument(std::make_shared<cProtectedDocument>()); });
        typeInto(0, "AC01 RTRN");
        typeInto(1, "AC01 RTRN");
        EXPECT_TRUE(Eventually([&] {
            return TextsOf<cChildElement>().find(u"No matching key found!") != std::u16string::npos;
        }));
        // The message must be up before Return is pressed, or the key would go elsewhere and the
        // message would stay.
        Await<cCustomForm>();
        screen.Press("RTRN");
        typeInto(0, "AC01 RTRN");
        typeInto(1, "AC02 RTRN");
        EXPECT_TRUE(Shows("GGGG"));

        for (const auto kind : {eCredentials::Password, eCredentials::IdAndPassword}) {
            Call([&] { viewer.OpenDocument(std::make_shared<cProtectedDocument>(kind)); });
            if (kind == eCredentials::IdAndPassword)
                typeInto(0, "AC01 RTRN");
            typeInto(kind == eCredentials::IdAndPassword ? 1 : 0, "AC02 RTRN");
            EXPECT_TRUE(Shows("GGGG"));
        }

        Call([&] { viewer.OpenDocument(std::make_shared<cProtectedDocument>()); });
        typeInto(0, "ESC");
        EXPECT_TRUE(Until([&] { return sheet.GetText().starts_with(u"There is an error"); }));
    });
}

} // namespace
} // namespace tessaro
