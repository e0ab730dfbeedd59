/*
 * Puts buttons, flashing elements and message boxes on a real window and checks them by pixels,
 * recorded colours and answers. Changes to the elements go through Call, and since painting and
 * timers follow later, results are polled until they fit or time runs out. A message box holds up
 * its caller until it is answered, so Message posts the call, hands back a future and leaves the
 * test free to press keys.
 */
#include "app/widgets/error_fader.h"
#include "app/widgets/wizard_message.h"
#include "gui/stage.h"
#include "support/app/wizard_fixture.h"

#include <future>

namespace tessaro {
namespace {

class Buttons : public Stage {
protected:
    bool Shows(sPoint at, uint32_t colour)
    {
        // A pixel of the screen and a colour of the palette have red and blue in opposite places,
        // so one of them is turned round before they are compared.
        return Eventually([&] { return WithRedAndBlueSwapped(ColourAt(at)) == colour; });
    }
};

TEST_F(Buttons, RoundOnesKeepTheirPictureWhenAnotherDoesNotExist)
{
    auto &button = stage.AddAnchoredChild(std::make_unique<cBottomCircButton>(), {10, 10, 200, 32});
    EXPECT_EQ(CircButtonPreferredWidth(button), 42);
    EXPECT_TRUE(button.SetPicture(eRoundPicture::Close, palette::kLight, palette::kAccent));
    // Refused numbers must leave the picture that was set before: the ring is looked at below and
    // still has the colours of the first call.
    EXPECT_FALSE(button.SetPicture(eRoundPicture(0), 0, 0));
    EXPECT_FALSE(button.SetPicture(eRoundPicture(15), 0, 0));
    button.SetText(u"Close");
    // Text adds its own width and 10 more to the 42 of the bare button.
    EXPECT_EQ(CircButtonPreferredWidth(button), 52 + GetWizardButtonFont()->Measure(u"Close").width);
    Run([&] {
        const sPoint inRing{10 + 5 + 16, 10 + 5};
        EXPECT_TRUE(Shows(inRing, palette::kAccent));
        Call([&] { button.SetToggle(true); });
        EXPECT_TRUE(Shows(inRing, palette::kLight));
    });
}

TEST_F(Buttons, ThoseOfTextShowTheirState)
{
    auto &main = stage.AddAnchoredChild(std::make_unique<cNVWBtButton>(u"Go"), {10, 10, 100, 43});
    auto &tab = stage.AddAnchoredChild(std::make_unique<cNVWSelButton>(u"Disks"), {10, 100, 100, 30});
    Run([&] {
        const sPoint face{15, 15};
        const sPoint frame{11, 15};
        // From the edge inwards: the accent at the corner pixel, a light frame one pixel in, and
        // the accent again on the face.
        EXPECT_TRUE(Shows(face, palette::kAccent) && Shows(frame, palette::kLight) &&
                    Shows({10, 10}, palette::kAccent));
        MoveTo(face);
        EXPECT_TRUE(Shows(face, 0xA07F59));
        Call([&] { main.Disable(); });
        EXPECT_TRUE(Shows(frame, 0xD3C4B2));

        // One pixel below the top of the tab, which lies at y = 100, and half way along its width.
        const sPoint stripe{60, 101};
        EXPECT_TRUE(Shows(stripe, palette::kBody));
        Call([&] { tab.SetToggle(true); });
        EXPECT_TRUE(Shows(stripe, palette::kSelectionMark));
    });
}

// Keeps the colours that a flash sends, in their order. The cast is unchecked, so it fits only
// where no other kind of action arrives.
class cFading : public cChildElement {
public:
    std::vector<uint32_t> colours;

private:
    bool HandleAction(cChildElement &, cChildAction &action) override
    {
        colours.push_back(static_cast<cErrFadeAction &>(action).colour);
        return true;
    }
};

TEST_F(Stage, AFlashGoesFromRedToItsColourUnlessAnotherBegins)
{
    auto &first = stage.AddChild(std::make_unique<cFading>());
    auto &second = stage.AddChild(std::make_unique<cFading>());
    Run([&] {
        // Both start within one Call, so the second begins while the first is still under way. The
        // first is then expected to end at its own colour, 0x00FF00.
        Call([&] { EXPECT_TRUE(StartErrorFade(first, 0x00FF00) && StartErrorFade(second, 0xFFFFFF)); });
        EXPECT_TRUE(Eventually([&] {
            bool isOver = false;
            Call([&] { isOver = second.colours.size() == 5; });
            return isOver;
        }));
        Call([&] {
            EXPECT_EQ(first.colours.back(), 0x00FF00u);
            // Red is the lowest byte here. The other two grow by 0x50 a step, 00, 50, A0, F0, and
            // the fifth step is the colour asked for. Then the flash is over, and there is nothing
            // left to stop.
            EXPECT_EQ(second.colours,
                      (std::vector<uint32_t>{0x0000FF, 0x5050FF, 0xA0A0FF, 0xF0F0FF, 0xFFFFFF}));
            EXPECT_FALSE(StopErrorFade(second));
        });
    });
}

class Message : public Wizard {
protected:
    Message() { refreshesAtStart = false; }

    // The promise is shared because the posted call outlives this method. The text is held only as
    // a view, so its characters must live until the box is answered. Finding the dialog before
    // returning makes sure that the next keys meet it.
    std::future<bool> Show(std::u16string_view text, eMessageButtons buttons = eMessageButtons::YesNo)
    {
        const auto answer = std::make_shared<std::promise<bool>>();
        Post([=, this] {
            answer->set_value(
                ShowWizardMessage(GetForm(), text, eMessageTitle::Confirm, eMessageIcon::Warning, buttons));
        });
        Find<cNVWDialog>();
        return answer->get_future();
    }
};

TEST_F(Message, IsAnsweredWithYesOnlyByWhoMeansIt)
{
    Run([&] {
        for (const auto &[keys, isYes] : {std::pair("RTRN", true), {"ESC", false}, {"TAB TAB RTRN", false}}) {
            std::future<bool> answer = Show(u"Overwrite?");
            Press(keys);
            // Waits until the box has closed, so the next one cannot mix with it.
            EXPECT_EQ(answer.get(), isYes) << keys;
        }
        for (const bool isYes : {true, false}) {
            std::future<bool> answer = Show(u"Overwrite?");
            Answer(u"Overwrite?", isYes ? u"Yes" : u"No");
            EXPECT_EQ(answer.get(), isYes);
        }
        std::future<bool> answer = Show(u"Overwrite?");
        // Closing the box by its title counts as a no.
        screen.AskToClose("Confirm");
        EXPECT_FALSE(answer.get());

        Call([] {
            // Without a window the question is answered with no at once; a box would block this
            // Call, as nobody could press a key.
            cChildElement inNoWindow;
            EXPECT_FALSE(AskWizardQuestion(inNoWindow, u"Overwrite?"));
        });
    });
}

TEST_F(Message, IsAsLargeAsItsText)
{
    Run([&] {
        const auto sizeFor = [&](std::u16string_view text, eMessageButtons buttons) {
            std::future<bool> answer = Show(text, buttons);
            Screenshot("message-" + std::to_string(text.size()));
            // Measured before RTRN, which closes the box.
            const sSize size = Call([&] { return GetFront().GetSize(); });
            Press("RTRN");
            EXPECT_TRUE(answer.get());
            return size;
        };
        const std::u16string question = u"Are you sure you want to stop the analysis?";
        // The longest line decides the width, with 97 pixels for what surrounds it. Both texts
        // below have the question as their longest line, so they share the width and differ in
        // height.
        const int width = SetWizardLabelFont(true)->Measure(question).width + 97;
        EXPECT_EQ(sizeFor(question + u'\n', eMessageButtons::Ok), (sSize{width, 175}));
        EXPECT_EQ(sizeFor(question + u"\n\nThe result may be incomplete.", eMessageButtons::YesNo),
                  (sSize{width, 224}));
        EXPECT_EQ(sizeFor(u"", eMessageButtons::Ok).height, 155);
    });
}

} // namespace
} // namespace tessaro
