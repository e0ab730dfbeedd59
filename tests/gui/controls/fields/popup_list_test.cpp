/*
 * Shows popup lists on a real stage and checks what they answer, where they lie and how they look.
 * A list blocks the call that shows it until it is closed, so each test has a second thread that
 * waits for the list, acts on it and is joined afterwards. The list is found by the colour of its
 * frame at a known pixel. The answer is the id of the chosen item, or -1 when there was no choice.
 */
#include "gui/controls/fields/popup_list.h"

#include "gui/controls/buttons/lang_switch.h"
#include "gui/draw/theme.h"
#include "gui/language/language.h"
#include "gui/stage.h"

namespace tessaro {
namespace {

class Popups : public Stage {
protected:
    // Shows a list while the person acts, and answers what they chose.
    int Choose(const cPopupItems &items, sPoint at, sPopupStyle style, const std::function<void()> &act)
    {
        // Green stays the same when red and blue are swapped, so the value can be compared with
        // the screen as it is. The frame covers the very point at which the list is shown.
        style.frame = 0x00FF00;
        // Starts as -2, which is neither an id nor the -1 of a list without a choice.
        std::atomic<int> chosen = -2;
        std::thread person([&] {
            EXPECT_TRUE(Eventually([&] { return screen.ColourAt(at.x, at.y) == 0x00FF00; }));
            act();
        });
        Call([&] { chosen = ShowPopupMenuAt(stage, items, at, style); });
        person.join();
        // The call can return before the screen has changed; the next list must not be mistaken
        // for this one.
        EXPECT_TRUE(Eventually([&] { return screen.ColourAt(at.x, at.y) != 0x00FF00; }));
        return chosen;
    }
};

cPopupItems Items(int count)
{
    cPopupItems items;
    // The ids are 0, 10, 20 and so on, so they can't be confused with positions.
    for (int id = 0; id < count; ++id)
        items[10 * id] = {.text = u"Item", .height = 20};
    return items;
}

TEST_F(Popups, DisappearWhenADialogOpensOverThem)
{
    const sPoint at{100, 200};
    Run([&] {
        const int chosen = Choose(Items(4), at, {}, [&] {
            auto form = std::make_unique<cChildElement>();
            // Taken before the form is moved into the dialog, as it is needed to end it.
            cChildElement &dialog = *form;
            // RunModalForm blocks as well, so it needs a third thread. The list must vanish while
            // the dialog is still open; just then is the dialog ended, and the asker can be
            // joined.
            std::thread asker([&] {
                Call([&] { stage.RunModalForm(u"Question", {100, 100}, std::move(form)); });
            });
            EXPECT_TRUE(Eventually([&] { return screen.ColourAt(at.x, at.y) != 0x00FF00; }));
            Call([&] { dialog.EndModal(0); });
            asker.join();
        });
        EXPECT_EQ(chosen, -1);
    });
}

TEST_F(Popups, KeepTheFocusWhenTheirBarIsClicked)
{
    const sPoint at{100, 200};
    Run([&] {
        // Twenty rows of 20 pixels need 400, but 150 are allowed, so there is a scroll bar, and x
        // 93 of 100 is on it. The click must neither choose nor close: the second DOWN had reached
        // 10, and RTRN still answers that.
        const int chosen = Choose(Items(20), at, {.minimumWidth = 100, .maximumHeight = 150}, [&] {
            screen.Type("DOWN DOWN");
            screen.MoveMouse(at.x + 93, at.y + 100);
            screen.Click();
            screen.Press("RTRN");
        });
        EXPECT_EQ(chosen, 10);
    });
}

TEST_F(Popups, AnswerWhatThePersonChooses)
{
    const sPoint at{100, 200};
    Run([&] {
        cPopupItems items = Items(4);
        items[10].hasSeparator = true;
        // An item without a text gets no row and is passed over by the keys, so DOWN from 10 leads
        // to 30.
        items[20].text.clear();
        const auto click = [&](int y) {
            screen.MoveMouse(at.x + 5, at.y + y);
            screen.Click();
        };
        EXPECT_EQ(Choose(items, at, {}, [&] { click(5); }), 0);
        // One pixel of frame, 20 for the first row and 3 for the separator lead to item 10.
        // Another 20 and 1 lead to item 30, where 20 would have been.
        EXPECT_EQ(Choose(items, at, {}, [&] { click(1 + 20 + 3); }), 10);
        EXPECT_EQ(Choose(items, at, {}, [&] { click(1 + 20 + 3 + 20 + 1); }), 30);
        EXPECT_EQ(Choose(items, at, {.selected = 10}, [&] { screen.Type("DOWN RTRN"); }), 30);
        EXPECT_EQ(Choose(items, at, {}, [&] { screen.Type("ESC"); }), -1);
        EXPECT_EQ(Choose(items, at, {}, [&] { click(-10); }), -1);
        EXPECT_EQ(Choose(items, at, {},
                         [&] {
                             // Thought better of it, and goes somewhere else.
                             screen.MoveMouse(at.x + 5, at.y + 5);
                             // A press on an item that is released elsewhere chooses nothing and
                             // leaves the list open; the click outside then closes it.
                             screen.HoldButton(1, true);
                             screen.MoveMouse(at.x + 5, at.y + 300);
                             screen.HoldButton(1, false);
                             screen.Click();
                         }),
                  -1);
        // An empty list returns at once, so no second thread is needed to close it.
        Call([&] { EXPECT_EQ(ShowPopupMenuAt(stage, {}, at), -1); });
        EXPECT_EQ(TakeActions().find_first_not_of("1 "), std::string::npos); // the focus, which comes back
    });
}

TEST_F(Popups, StayOnTheScreen)
{
    Run([&] {
        // Above the point, and cut to what is free there; the rest scrolls.
        std::thread person([&] {
            // A hundred rows need 2000 pixels. The list ends just above y 900 and reaches up to 0.
            EXPECT_TRUE(Eventually([&] { return screen.ColourAt(500, 899) == 0x00FF00; }));
            EXPECT_EQ(screen.ColourAt(500, 0), 0x00FF00U);
            screen.Type("UP RTRN"); // from the last one
        });
        std::atomic<int> chosen = -2;
        Call([&] {
            chosen = ShowPopupMenuAt(stage, Items(100), {500, 900}, {.selected = 990, .frame = 0x00FF00});
        });
        person.join();
        // The selected 990 is the last item, and one UP from it gives 980.
        EXPECT_EQ(chosen, 980);
    });
}

TEST_F(Popups, GiveEachStateOfAnItemItsLook)
{
    // Greys read the same with red and blue swapped. The pixel looked at is at the left end of the
    // first row, beside the text.
    const sPopupStyle style{.normal = sPopupLook::Solid(0x111111),
                            .hovered = sPopupLook::Solid(0x222222),
                            .pressed = sPopupLook::Solid(0x333333)};
    const auto shows = [&](uint32_t colour) {
        return Eventually([&] { return screen.ColourAt(102, 210) == colour; });
    };
    Run([&] {
        Choose(Items(2), {100, 200}, style, [&] {
            EXPECT_TRUE(shows(0x111111));
            screen.MoveMouse(110, 210);
            EXPECT_TRUE(shows(0x222222));
            screen.HoldButton(1, true);
            EXPECT_TRUE(shows(0x333333));
            // The release chooses the item, which closes the list and lets Choose return.
            screen.HoldButton(1, false);
        });
    });
}

TEST_F(Popups, BeginAtTheLeftEdgeWhenTheyAreWiderThanTheScreen)
{
    Run([&] {
        std::thread person([&] {
            // The list is asked for at x 500, but its left frame must be at 0.
            EXPECT_TRUE(Eventually([&] { return screen.ColourAt(0, 110) == 0x00FF00; }));
            screen.Type("DOWN RTRN");
        });
        Call([&] {
            EXPECT_EQ(
                ShowPopupMenuList(stage, Items(2), {500, 100}, {.minimumWidth = 2000, .frame = 0x00FF00}), 0);
        });
        person.join();
    });
}

TEST_F(Popups, LetPeopleChooseTheirLanguage)
{
    CreateModuleLanguages();
    // The language is shared by the whole program, so it is set here for a known start and set
    // again at the end, after the list has changed it.
    SwitchUiLanguage(kRussian);
    auto &language = stage.AddAnchoredChild(std::make_unique<cLangSwitchCtl>(), {10, 10, 40, 20});
    EXPECT_EQ(language.GetText(), u"RUS");
    language.UseShortCodes(true);
    EXPECT_EQ(language.GetText(), u"RU");
    Run([&] {
        TakeActions();
        ClickAt({20, 20});
        const uint32_t frame = WithRedAndBlueSwapped(GetUiTheme().GetColour(kFrame));
        // The control ends at y 30, so this is the left frame of the list below it.
        EXPECT_TRUE(Eventually([&] { return ColourAt({10, 32}) == frame; }));
        screen.Type("UP RTRN"); // English stands before Russian
        EXPECT_TRUE(Eventually([] { return GetUiLanguage() == kEnglish; }));
        EXPECT_EQ(TakeActions(), "1 1 6");
    });
    SwitchUiLanguage(kRussian);
}

} // namespace

} // namespace tessaro
