/*
 * Checks that scroll bars keep their position within the range, whether it is changed by clicks,
 * by dragging, by keys or from code. The tests with a stage place a bar of known length, so that
 * each x stands for a known part of it, and read the position once the input has been handled. The
 * last two need no stage and call the bar directly.
 */
#include "gui/controls/panels/scroll_bar.h"

#include "gui/stage.h"

namespace tessaro {
namespace {

// 235 pixels long: the track has 200 of them from the 4th on, and the thumb 100 of these.
class ScrollBars : public Stage {
protected:
    ScrollBars() { bar.SetRange(200); }

    uint64_t Position()
    {
        Settle();
        uint64_t position = 0;
        Call([&] { position = bar.GetPosition(); });
        return position;
    }

    cHScroll &bar = stage.AddAnchoredChild(std::make_unique<cHScroll>(), {0, 0, 235, 14});
};

TEST_F(ScrollBars, MoveAStepWithEachClick)
{
    bar.SetLineStep(3);
    bar.SetPageStep(50);
    // If the 0 were taken, the clicks on the track below would not move by 50.
    bar.SetPageStep(0); // changes nothing
    Run([&] {
        struct sCase {
            int x;
            uint64_t position;
        };
        // Each click starts from the position the last one left. At 190 it pages on, at 220 and
        // 234 it goes a line forward, at 205 and 218 a line back, and at 5 it pages back. The
        // click at 100 meets the thumb and the one at 1 lies before the track, so neither moves
        // anything. The last one is already at 0 and must not wrap.
        for (const auto &[x, position] : {sCase{190, 50},
                                          {190, 100},
                                          {234, 103},
                                          {220, 106},
                                          {218, 103},
                                          {205, 100},
                                          {5, 50},
                                          {100, 50},
                                          {1, 50},
                                          {5, 0},
                                          {205, 0}}) {
            ClickAt({x, 7});
            EXPECT_EQ(Position(), position) << x;
        }
        // Let go somewhere else.
        MoveTo({234, 7});
        screen.HoldButton(1, true);
        MoveTo({190, 7});
        screen.HoldButton(1, false);
        MoveTo({234, 7});
        screen.HoldButton(1, true);
        MoveTo({234, 20});
        screen.HoldButton(1, false);
        EXPECT_EQ(Position(), 0u);
    });
}

TEST_F(ScrollBars, FollowTheirThumb)
{
    Run([&] {
        MoveTo({50, 7});
        screen.HoldButton(1, true);
        // The thumb can travel 100 pixels for a range of 200, so each pixel counts 2 and these 25
        // give 50.
        MoveTo({75, 7});
        EXPECT_EQ(Position(), 50u);
        MoveTo({100, 200}); // also from far away
        EXPECT_EQ(Position(), 100u);
        MoveTo({399, 7});
        EXPECT_EQ(Position(), 200u);
        MoveTo({0, 7});
        EXPECT_EQ(Position(), 0u);
        screen.HoldButton(1, false);
        MoveTo({75, 7});
        EXPECT_EQ(Position(), 0u);
    });
}

TEST_F(ScrollBars, ReachEveryPlaceOfWhatIsEnormous)
{
    // The largest 64-bit number: scaling pixels to positions must neither overflow nor round, as
    // the end has to be met exactly.
    const uint64_t range = ~uint64_t{0};
    bar.SetRange(range);
    bar.SetPosition(range / 2);
    Run([&] {
        MoveTo({104, 7}); // the thumb has 12 pixels now
        screen.HoldButton(1, true);
        MoveTo({399, 7});
        EXPECT_EQ(Position(), range);
        MoveTo({0, 7});
        EXPECT_EQ(Position(), 0u);
    });
}

TEST_F(ScrollBars, ObeyKeys)
{
    Run([&] {
        TakeActions();
        // This is on the thumb, so it brings the focus and moves nothing.
        ClickAt({100, 7});
        // A line is 1 and a page 10 by default: 200, 199, 189, and then 0, 1, 2, 12, 11. Each of
        // the eight keys changes the position and posts a 6.
        screen.Type("END LEFT PGUP");
        EXPECT_EQ(Position(), 189u);
        screen.Type("HOME DOWN RGHT PGDN UP");
        EXPECT_EQ(Position(), 11u);
        EXPECT_EQ(TakeActions(), "1 6 6 6 6 6 6 6 6");
        // After the first HOME the position is 0 already, so the other keys post nothing.
        screen.Type("HOME HOME LEFT PGUP");
        EXPECT_EQ(TakeActions(), "6");
    });
}

TEST_F(ScrollBars, StepBothWaysHoweverShortTheyAre)
{
    bar.SetPosition(100);
    Run([&] {
        // Even at 13 pixels the bar is still divided in the middle: x 6 steps forward and x 5
        // back.
        for (const int length : {48, 20, 13}) {
            Call([&] { bar.SetRect({0, 0, length, 14}); });
            ClickAt({length / 2, 7});
            EXPECT_EQ(Position(), 101u) << length;
            ClickAt({length / 2 - 1, 7});
            EXPECT_EQ(Position(), 100u) << length;
        }
    });
}

TEST(ScrollBar, StaysInsideItsRange)
{
    cVScroll bar;
    bar.SetPosition(70);
    // Narrowing the range pulls the position of 70 down to 50.
    bar.SetRange(50);
    EXPECT_EQ(bar.GetPosition(), 50u);
    // Adding or taking the largest 32-bit step must stop at the end of the range and not wrap
    // round.
    bar.LineDown(~uint32_t{0});
    EXPECT_EQ(bar.GetPosition(), 50u);
    bar.LineUp(~uint32_t{0});
    EXPECT_EQ(bar.GetPosition(), 0u);
}

TEST(ScrollBar, MovesByLinesAndPages)
{
    cVScroll down;
    down.SetPosition(50);
    // 50 and 10 and 2, less 10 and 1, makes 51; the names for the other direction must do the
    // same.
    down.PageDown();
    down.LineDown(2);
    down.PageUp();
    down.LineUp();
    EXPECT_EQ(down.GetPosition(), 51u);
    cHScroll across;
    across.SetPosition(50);
    across.PageRight();
    across.LineRight(2);
    across.PageLeft();
    across.LineLeft();
    EXPECT_EQ(across.GetPosition(), 51u);
}

} // namespace
} // namespace tessaro
