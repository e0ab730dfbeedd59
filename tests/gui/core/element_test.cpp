/*
 * Covers what an element does by itself and within its tree: its place, its painting, the mouse,
 * the keys and the focus. The input tests build trees of cNoted, which write every event into one
 * shared diary; its text shows who was told and in which order. Input is sent from outside, and
 * TakeDiary waits for it, then empties the diary on the thread that writes it. Painting is checked
 * by counting the pixels asked for and by reading colours from the screen, where red and blue are
 * swapped.
 */
#include "gui/core/child_element.h"

#include "gui/stage.h"

namespace tessaro {
namespace {

using platform::eMouseButton;
using platform::sModifiers;

constexpr uint32_t kRed = 0x0000FF; // as elements have it
constexpr uint32_t kGreen = 0x00FF00;
constexpr uint32_t kBlue = 0xFF0000;

// Writes down what it is told, a word for each event, behind its name.
class cNoted : public cChildElement {
public:
    cNoted(std::string name, std::string &diary) : name_(std::move(name)), diary_(diary)
    {
        SetWantsFocus(true);
    }

    using cChildElement::SetArrowGroup;
    using cChildElement::SetConsumesArrowKeys;
    using cChildElement::SetWantsFocus;
    bool takesWheel = false;
    int unknownKey = 0;

private:
    // The elements of a test share the diary, so the order of the words is the order of events
    // across the whole tree.
    void Note(const std::string &word) { diary_ += (diary_.empty() ? "" : " ") + name_ + word; }
    static std::string Numbers(sPoint at) { return std::to_string(at.x) + "," + std::to_string(at.y); }

    void OnMouseButton(sPoint at, eMouseButton button, bool isDown, sModifiers) override
    {
        Note((isDown ? "-down" : "-up") + std::to_string(int(button)) + ":" + Numbers(at));
    }
    void OnMouseMove(sPoint at) override { Note("-move:" + Numbers(at)); }
    void OnMouseEnter() override { Note("-enter"); }
    void OnMouseLeave() override { Note("-leave"); }
    bool OnMouseWheel(sPoint, bool isUp, int, sModifiers) override
    {
        Note(isUp ? "-wheel+" : "-wheel-");
        return takesWheel;
    }
    void OnDoubleClick(sPoint) override { Note("-double"); }
    // The cast keeps one byte, enough for the ASCII characters typed here.
    void OnChar(char16_t character, sModifiers) override { Note(std::string("-'") + char(character)); }
    bool OnKeyDown(int key, sModifiers) override
    {
        Note("-key" + std::to_string(key));
        // False hands the key on to the parent. With unknownKey at 0 the keys typed here count as
        // used.
        return key != unknownKey;
    }
    void OnFocusChanged(eFocusReason reason, sModifiers) override
    {
        Note(reason == eFocusReason::Mouse ? "-clicked" : "-focus");
    }
    void OnFocusLost() override { Note("-lost"); }
    void OnFocusEntered() override { Note(">"); }
    void OnFocusLeft() override { Note("<"); }
    void OnEnabledChanged() override { Note(IsEnabledInTree() ? "-enabled" : "-disabled"); }

    const std::string name_;
    std::string &diary_;
};

class Elements : public Stage {
protected:
    cNoted &Add(cChildElement &parent, const std::string &name, const sPlace &place, ePin pin = ePin::None)
    {
        return parent.AddAnchoredChild(std::make_unique<cNoted>(name, diary), place, pin);
    }
    // What elements were told since the last time.
    std::string TakeDiary()
    {
        // Input that is still on its way has to arrive first, or its words would turn up in the
        // next diary.
        Settle();
        std::string taken;
        Call([&] { taken = std::exchange(diary, {}); });
        return taken;
    }

    std::string diary;
};

TEST(Element, StandsWhereItsPlaceInTheParentIs)
{
    struct sCase {
        sPlace place;
        sRect small; // in 500 x 300
        sRect large; // in 600 x 400
    };
    // A negative number n stands for the size of the parent + 1 + n. A width of -21 in 500 is 480,
    // and from x 10 that reaches to 490; a left edge of -101 is 400. So -1 as a height fills the
    // parent. A width of -900 would fall below zero and becomes 0.
    const sCase cases[] = {
        {{10, 20, 30, 40}, {10, 20, 40, 60}, {10, 20, 40, 60}},
        {{10, 0, -21, -1}, {10, 0, 490, 300}, {10, 0, 590, 400}},
        {{-101, -51, 90, 40}, {400, 250, 490, 290}, {500, 350, 590, 390}},
        {{0, 0, -900, 10}, {0, 0, 0, 10}, {0, 0, 0, 10}},
    };
    for (const sCase &each : cases) {
        cChildElement parent;
        parent.SetRect({0, 0, 500, 300});
        cChildElement &child = parent.AddAnchoredChild(std::make_unique<cChildElement>(), each.place);
        EXPECT_EQ(child.GetRect(), each.small);
        parent.SetRect({0, 0, 600, 400});
        EXPECT_EQ(child.GetRect(), each.large);
    }
}

TEST(Element, KeepsToItsLimitsAndTheMinimumBeforeAll)
{
    cChildElement element;
    // A limit of 0 is no limit, so the height stays at 200. The later minimum of 150 wins over the
    // maximum of 100 and takes effect without another SetRect.
    element.SetMaxSize({100, 0});
    element.SetRect({0, 0, 200, 200});
    EXPECT_EQ(element.GetSize(), (sSize{100, 200}));
    element.SetMinSize({150, 0});
    EXPECT_EQ(element.GetSize(), (sSize{150, 200}));
}

// --- Painting

// Counts the pixels that it is asked to paint.
class cCounted : public cChildElement {
public:
    explicit cCounted(uint32_t colour) { SetBackColour(colour); }

    using cChildElement::SetRedrawsOnResize;
    int pixels = 0;

private:
    void OnPaint(cCanvas &canvas) override
    {
        cChildElement::OnPaint(canvas);
        for (int y = 0; y < GetHeight(); ++y) {
            // Pixels outside the part to be repainted are not visible to the canvas, so the sum is
            // the repainted area and not the size of the element.
            for (int x = 0; x < GetWidth(); ++x)
                pixels += canvas.IsRectVisible({x, y, x + 1, y + 1});
        }
    }
};

// Moves its children by 20, 10 and has a border.
class cScrolled : public cChildElement {
public:
    cScrolled()
    {
        SetBackColour(kGreen);
        SetBorderWidth(5);
    }

private:
    sPoint GetScrollOffset() const override { return {-20, -10}; }
};

TEST_F(Elements, PaintsOnlyWhatHasChanged)
{
    cCounted &left = stage.AddAnchoredChild(std::make_unique<cCounted>(kRed), {0, 0, 50, 50});
    cCounted &right = stage.AddAnchoredChild(std::make_unique<cCounted>(kGreen), {50, 0, 50, 50});
    cCounted &last = stage.AddAnchoredChild(std::make_unique<cCounted>(kBlue), {0, 200, 1, 1});
    Run([&] {
        // Everything is painted in one go: when the last pixel is, so is all that was changed before.
        const auto painted = [&](const std::function<void()> &change) {
            // Earlier paints have to be over before the counters go back to 0. Reset, change and
            // the marker share one Call, so no paint can come between them.
            Settle();
            Call([&] {
                left.pixels = right.pixels = last.pixels = 0;
                change();
                last.Invalidate();
            });
            std::pair<int, int> pixels;
            EXPECT_TRUE(Eventually([&] {
                bool isPainted = false;
                Call([&] {
                    isPainted = last.pixels > 0;
                    pixels = {left.pixels, right.pixels};
                });
                return isPainted;
            }));
            return pixels;
        };
        EXPECT_TRUE(Eventually([&] { return ColourAt({99, 49}) == kGreen; }));
        using cPixels = std::pair<int, int>;
        MoveTo({10, 10});
        EXPECT_EQ(painted([] {}), cPixels(0, 0));
        // The rectangle is cut at the edge of the element, which leaves 10 by 10 pixels, and the
        // neighbour is not painted.
        EXPECT_EQ(painted([&] { left.Invalidate({40, 40, 60, 60}); }), cPixels(100, 0));
        EXPECT_EQ(painted([&] { left.SetBackColour(kRed); }), cPixels(0, 0));
        // Growing paints just the new strip of 10 by 50, while the move after it paints all 60 by
        // 50.
        EXPECT_EQ(painted([&] { right.SetRect({50, 0, 110, 50}); }), cPixels(0, 500));
        EXPECT_EQ(painted([&] { right.SetRect({50, 10, 110, 60}); }), cPixels(0, 3000));
        right.SetRedrawsOnResize(true);
        // A smaller size uncovers nothing in the element itself, so the 50 by 50 pixels come from
        // the switch alone.
        EXPECT_EQ(painted([&] { right.SetRect({50, 10, 100, 60}); }), cPixels(0, 2500));
        EXPECT_EQ(painted([&] { right.Hide(); }), cPixels(0, 0));
        EXPECT_EQ(painted([&] { right.Invalidate(); }), cPixels(0, 0));
        EXPECT_EQ(painted([&] { right.Show(); }), cPixels(0, 2500));
    });
}

TEST_F(Elements, ShowsChildrenInsideTheBorderOfWhatScrollsThem)
{
    auto &parent = stage.AddAnchoredChild(std::make_unique<cScrolled>(), {100, 100, 100, 100});
    parent.AddAnchoredChild(std::make_unique<cCounted>(kRed), {0, 0, 40, 40});
    parent.AddAnchoredChild(std::make_unique<cCounted>(kBlue), {0, 60, 40, 40}, ePin::Both);
    auto &clear = parent.AddAnchoredChild(std::make_unique<cChildElement>(), {60, 40, 30, 30});
    clear.SetTransparent(true);
    clear.SetBackColour(kRed);
    Run([&] {
        // Waits for the far corner of the pinned child. It stays at 0, 60 in the parent, neither
        // moved by the offset nor cut by the border.
        EXPECT_TRUE(Eventually([&] { return ColourAt({139, 199}) == 0x0000FF; }));
        // The first one reaches from -20, -10 to 20, 30.
        EXPECT_EQ(ColourAt({119, 129}), 0xFF0000U);
        // The first pixel inside the border of 5. One step further out the border hides the child
        // and stays green.
        EXPECT_EQ(ColourAt({105, 105}), 0xFF0000U);
        EXPECT_EQ(ColourAt({104, 104}), kGreen);
        EXPECT_EQ(ColourAt({120, 129}), kGreen);
        EXPECT_EQ(ColourAt({100, 160}), 0x0000FFU);
        // The transparent child lies here after the offset, and its red back colour is not
        // painted.
        EXPECT_EQ(ColourAt({150, 140}), kGreen);
    });
}

// --- The mouse

TEST_F(Elements, BringsTheMouseToWhatIsBelowIt)
{
    cNoted &a = Add(stage, "a", {10, 10, 50, 50});
    Add(a, "b", {20, 20, 10, 10});
    Run([&] {
        TakeDiary();
        MoveTo({15, 15});
        EXPECT_EQ(TakeDiary(), "a-enter a-move:5,5");
        MoveTo({31, 32});
        EXPECT_EQ(TakeDiary(), "a-leave b-enter b-move:1,2");
        screen.HoldButton(1, true);
        // The button is told before the focus moves. The focus then enters from the outside in, a
        // before b, and the element that was clicked hears of it last.
        EXPECT_EQ(TakeDiary(), "b-down1:1,2 a> b> b-clicked");
        screen.HoldButton(1, false);
        EXPECT_EQ(TakeDiary(), "b-up1:1,2");
        EXPECT_EQ(TakeActions(), "1 1"); // of the root, and of b
        screen.Click(3);
        EXPECT_EQ(TakeActions(), "2");
        MoveTo({-10, -10});
        EXPECT_EQ(TakeDiary(), "b-down2:1,2 b-up2:1,2 b-leave");
    });
}

TEST_F(Elements, RecognisesDoubleClicks)
{
    Add(stage, "a", {10, 10, 50, 50});
    Add(stage, "b", {60, 10, 50, 50});
    Run([&] {
        const auto doubles = [&](const std::vector<sPoint> &clicks) {
            for (const sPoint at : clicks)
                ClickAt(at);
            const std::string told = TakeDiary();
            int count = 0;
            for (size_t at = told.find("double"); at != told.npos; at = told.find("double", at + 1))
                ++count;
            return count;
        };
        // Two pixels apart still make a double click, three do not, and of three clicks the third
        // pairs with the second. The last pair is one pixel apart but falls on two elements. The
        // groups lie far enough from each other that none pairs with the one before.
        EXPECT_EQ(doubles({{20, 20}, {22, 18}}), 1);
        EXPECT_EQ(doubles({{30, 20}, {30, 20}, {30, 20}}), 2);
        EXPECT_EQ(doubles({{40, 20}, {43, 20}}), 0);
        EXPECT_EQ(doubles({{59, 20}, {60, 20}}), 0);
    });
}

TEST_F(Elements, LetsOneElementHaveAllOfTheMouse)
{
    cNoted &a = Add(stage, "a", {10, 10, 50, 50});
    Add(a, "b", {0, 0, 10, 10});
    Run([&] {
        MoveTo({11, 11});
        TakeDiary();
        Call([&] { a.StartMouseCapture(); });
        MoveTo({-20, -10});
        // Positions count from the corner of the element that captures, so outside of it they can
        // be negative.
        EXPECT_EQ(TakeDiary(), "b-leave a-enter a-move:-30,-20");
        ClickAt({11, 11}, 3);
        EXPECT_EQ(TakeDiary(), "a-move:1,1 a-down2:1,1 a-up2:1,1");
        // With true the child below the mouse gets its events again, although the capture is held
        // by the parent.
        Call([&] { a.StartMouseCapture(true); });
        ClickAt({11, 12}, 3);
        EXPECT_EQ(TakeDiary(), "a-leave b-enter b-move:1,2 b-down2:1,2 b-up2:1,2");

        // What cannot be used any more lets go, as if the button had been released somewhere else.
        Call([&] {
            a.StartMouseCapture();
            a.Disable();
        });
        MoveTo({200, 200});
        EXPECT_EQ(TakeDiary(), "a-up1:-1,-1 a-disabled b-disabled b-leave");
    });
}

TEST_F(Elements, OffersTheWheelToTheParentsToo)
{
    cNoted &a = Add(stage, "a", {10, 10, 50, 50});
    cNoted &b = Add(a, "b", {0, 0, 30, 30});
    cNoted &c = Add(b, "c", {0, 0, 10, 10});
    Run([&] {
        MoveTo({12, 12});
        TakeDiary();
        // An element that does not take the wheel passes it to its parent, so with no taker all
        // three hear of it. Once b takes it, a is left out; a disabled c is skipped, but b is
        // still asked.
        screen.Click(4);
        EXPECT_EQ(TakeDiary(), "c-wheel+ b-wheel+ a-wheel+");
        Call([&] { b.takesWheel = true; });
        screen.Click(5);
        EXPECT_EQ(TakeDiary(), "c-wheel- b-wheel-");
        Call([&] { c.Disable(); });
        screen.Click(5);
        EXPECT_EQ(TakeDiary(), "c-disabled b-wheel-");
    });
}

TEST_F(Elements, KeepsInputFromWhatIsDisabledOrHidden)
{
    cNoted &a = Add(stage, "a", {10, 10, 50, 50});
    cNoted &b = Add(stage, "b", {60, 10, 50, 50});
    Run([&] {
        ClickAt({70, 20});
        TakeActions();
        Call([&] {
            a.Disable();
            b.Hide();
        });
        // Drops what Disable and Hide themselves have told, so that the input alone is left. A
        // disabled element still hears the mouse come, move and go, but gets no button and no key.
        TakeDiary();
        ClickAt({20, 20});
        screen.Click(3);
        ClickAt({70, 20}, 3);
        screen.Press("AC01");
        EXPECT_EQ(TakeDiary(), "a-enter a-move:10,10 a-leave");
        EXPECT_EQ(TakeActions(), "1 2"); // for the root, where b was
    });
}

TEST_F(Elements, NeverAsksAHiddenOrDisabledParentAboutInput)
{
    struct cStep : cChildElement {
        bool KeyDown(int key, platform::sModifiers held) override
        {
            ++inputs;
            // Counts and passes on, so that the inner element keeps getting its input through this
            // one.
            return cChildElement::KeyDown(key, held);
        }
        void MouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                         platform::sModifiers held) override
        {
            ++inputs;
            cChildElement::MouseButton(at, button, isDown, held);
        }
        // The count is above zero after the increment, so the answer is true and the key is taken.
        bool OnAltKey() override { return ++inputs; }
        std::atomic<int> inputs = 0;
    };
    cStep &step = stage.AddAnchoredChild(std::make_unique<cStep>(), {0, 0, 100, 100});
    cNoted &inner = Add(step, "inner", {10, 10, 50, 50});
    Run([&] {
        const auto inputs = [&] {
            screen.Type("RTRN LALT");
            ClickAt({20, 20});
            Settle();
            // The exchange sets the counter back, so each call tells of its own input. The first
            // result, 4, proves that the counting works before the zeros are relied on.
            return step.inputs.exchange(0);
        };
        Call([&] { inner.RequestFocus(); });
        Settle();
        EXPECT_EQ(inputs(), 4);
        Call([&] { step.Disable(); });
        EXPECT_EQ(inputs(), 0);
        Call([&] {
            step.Enable();
            step.Hide();
            // Hiding takes the focus from the inner element within the same call and gives it to
            // the stage.
            EXPECT_TRUE(stage.HasFocus());
        });
        EXPECT_EQ(inputs(), 0);
    });
}

TEST_F(Elements, PostsDoubleClicksWhenAskedTo)
{
    stage.SetWantsDoubleClicks(true);
    Run([&] {
        TakeActions();
        ClickAt({20, 20});
        screen.Click();
        EXPECT_EQ(TakeActions(), "3");
    });
}

// --- Keys and the focus

TEST_F(Elements, LeadsTabAndTheArrowsEachToTheirOwn)
{
    cNoted &first = Add(stage, "first", {0, 0, 10, 10});
    cNoted &byArrow = Add(stage, "arrow", {10, 0, 10, 10});
    cNoted &byTab = Add(stage, "tab", {20, 0, 10, 10});
    // SetFocusable(false) takes an element out of the way of Tab but not of the arrows, and
    // SetTabStop(false) does the opposite. So Tab jumps over the second element, and a second RGHT
    // does not go on to the third.
    byArrow.SetFocusable(false);
    byTab.SetTabStop(false);
    Run([&] {
        for (const auto &[keys, reached] : {std::pair{"TAB", &byTab}, {"RGHT RGHT", &byArrow}}) {
            Call([&] { first.RequestFocus(); });
            Settle();
            screen.Type(keys);
            Settle();
            Call([&] { EXPECT_TRUE(reached->HasFocus()) << keys; });
        }
    });
}

TEST_F(Elements, BringsKeysToTheElementWithTheFocus)
{
    cNoted &a = Add(stage, "a", {10, 10, 50, 50});
    cNoted &b = Add(a, "b", {0, 0, 10, 10});
    Run([&] {
        Call([&] { b.RequestFocus(); });
        EXPECT_EQ(TakeDiary(), "a> b> b-focus");
        screen.Type("AC01 RTRN LCTL+AC01");
        // The character comes before its key. With Ctrl held, or for Return, there is a key but no
        // character.
        EXPECT_EQ(TakeDiary(), "b-'a b-key65 b-key13 b-key65");
        Call([&] { b.unknownKey = platform::kKeyEnter; });
        screen.Type("SPCE RTRN");
        // The refused Return climbs to a, while the space ends at b.
        EXPECT_EQ(TakeDiary(), "b-'  b-key32 b-key13 a-key13");
        TakeActions();
        screen.Type("LFSH+FK10");
        EXPECT_EQ(TakeDiary(), "b-key121");
        // Shift and F10 post the same kind as a click of button 3 does elsewhere in these tests.
        EXPECT_EQ(TakeActions(), "2");

        // A click on what does not take the focus gives it to the parent; on what is disabled, to nobody.
        Call([&] { b.SetFocusOnClick(false); });
        ClickAt({12, 12});
        EXPECT_EQ(TakeDiary(), "b-enter b-move:2,2 b-down1:2,2 b-lost b< a-clicked b-up1:2,2");
        Call([&] { b.Disable(); });
        screen.Click();
        EXPECT_EQ(TakeDiary(), "b-disabled");

        // Without the element the keys go to its parent.
        Call([&] {
            b.Enable();
            // The element has to be enabled again before it can ask for the focus.
            b.SetFocusOnClick(true);
            b.RequestFocus();
        });
        TakeDiary();
        Call([&] { a.RemoveChild(b); });
        screen.Type("AC01");
        // The removed element hears that the mouse has left, but nothing about the focus, and a
        // takes the keys without a word of its own.
        EXPECT_EQ(TakeDiary(), "b-leave a-'a a-key65");
    });
}

// Which element has the focus after each key.
TEST_F(Elements, LeadsTheFocusAroundWithTabAndArrows)
{
    cNoted &a = Add(stage, "a", {0, 0, 10, 10});
    cNoted &box = Add(stage, "box", {20, 0, 90, 90});
    cNoted &b = Add(box, "b", {0, 0, 10, 10});
    cNoted &c = Add(box, "c", {20, 0, 10, 10});
    cNoted &off = Add(box, "off", {40, 0, 10, 10});
    cNoted &d = Add(box, "d", {60, 0, 10, 10});
    cNoted &e = Add(stage, "e", {200, 0, 10, 10});
    box.SetWantsFocus(false);
    off.Disable();
    Run([&] {
        const auto focused = [&] {
            Settle();
            std::string name = "-";
            Call([&] {
                for (const auto &[element, its] : std::initializer_list<std::pair<cNoted *, const char *>>{
                         {&a, "a"}, {&box, "box"}, {&b, "b"}, {&c, "c"}, {&d, "d"}, {&e, "e"}}) {
                    if (element->HasFocus())
                        name = its;
                }
            });
            return name;
        };
        const auto path = [&](const std::string &keys) {
            std::string names;
            std::istringstream each(keys);
            for (std::string key; each >> key;) {
                screen.Press(key);
                names += focused();
            }
            return names;
        };
        // Tab goes in the order of the tree, passes the box and the disabled element, and returns
        // to a after e.
        EXPECT_EQ(path("TAB TAB TAB TAB TAB TAB"), "abcdea");
        EXPECT_EQ(path("LFSH+TAB LFSH+TAB LFSH+TAB LFSH+TAB LFSH+TAB"), "edcba");
        Call([&] { box.SetWantsFocus(true); });
        // Once the box wants the focus, it comes before its children on the way in and after them
        // on the way back.
        EXPECT_EQ(path("TAB TAB LFSH+TAB LFSH+TAB"), "boxbboxa");
        Call([&] { box.SetWantsFocus(false); });

        Call([&] { b.RequestFocus(); });
        // Arrows keep to the children of one parent and stop at both ends: a RGHT at d does not
        // reach e. Up and down do the same as left and right.
        EXPECT_EQ(path("RGHT DOWN RGHT LEFT UP LEFT"), "cddcbb");
        Call([&] { box.SetArrowGroup(true); });
        // In an arrow group the ends are joined, so LEFT at b leads to d. With Ctrl the arrow does
        // not move the focus.
        EXPECT_EQ(path("LEFT RGHT LCTL+RGHT"), "dbb");
        Call([&] { b.SetConsumesArrowKeys(true); });
        TakeDiary();
        // An element that consumes arrows gets the key itself and keeps the focus.
        EXPECT_EQ(path("RGHT"), "b");
        EXPECT_EQ(TakeDiary(), "b-key39");
    });
}

// Ends as soon as it has the keys.
class cShortForm : public cChildElement {
    // The number comes back as the result of RunModalForm.
    void OnHostFocus() override { EndModal(5); }
};

TEST_F(Elements, GivesTheFocusBackWithTheWindow)
{
    cNoted &a = Add(stage, "a", {0, 0, 10, 10});
    Run([&] {
        Call([&] { a.RequestFocus(); });
        TakeDiary();
        Call([&] {
            // The call keeps the thread of the elements until the form ends, so the form must be
            // served from within it. The diary is read in the same Call, which shows that the
            // focus is back before RunModalForm returns.
            EXPECT_EQ(a.RunModalForm(u"Form", {100, 50}, std::make_unique<cShortForm>()), 5);
            EXPECT_EQ(diary, "a-lost a< a> a-focus");
        });
    });
}

} // namespace
} // namespace tessaro
