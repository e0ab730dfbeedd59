/*
 * Runs real windows on a test screen and compares what they report with what was done to them. The
 * test's own thread is the desktop's thread and sits in RunModal, while a second thread plays the
 * person with mouse and keyboard. Events reach a diary that turns them into words, and the person
 * waits for those words. Whatever must happen on the desktop's thread goes through a queue that
 * WakeDesktop has emptied. Each window has to be focused and painted before the person begins, and
 * the run ends with 7 unless the window ended by itself.
 */
#include "platform/desktop.h"

#include "support/screen.h"
#include "support/temporary_folder.h"

#include <atomic>
#include <csignal>
#include <gtest/gtest.h>
#include <mutex>
#include <thread>
#include <unistd.h>

namespace tessaro::platform {
namespace {

// Writes down what it is told, a word for each event.
class cDiary : public cWindowEvents {
public:
    // Gives a copy made under the lock, because the person's thread reads while the desktop's
    // thread writes.
    std::string Text() const
    {
        const std::lock_guard lock(mutex_);
        return text_;
    }
    // Looks for a part of the text, not for a whole word: "up1" is found in "up1:10,20".
    bool Has(std::string_view part) const { return Text().find(part) != std::string::npos; }
    void Clear()
    {
        const std::lock_guard lock(mutex_);
        text_.clear();
    }

    // The question is written down before the answer takes effect, so a person who has seen
    // "close?" may be ahead of the closing itself, though not of calls posted afterwards, which
    // wait until this handler has returned.
    bool CanClose() override
    {
        Write("close?");
        return mayClose;
    }
    void OnClosed() override { Write("closed"); }
    bool CanEndSession() override
    {
        Write("end?");
        return mayClose;
    }
    void OnSize(sSize size) override { Write("size:" + Numbers(size.width, size.height)); }
    // Adds no word to the diary, since the moment of painting would make exact comparisons of the
    // text unreliable. The count of pixels is that of the latest paint alone.
    void OnPaint(cSurface &surface, const cRegion &damaged) override
    {
        surface.Fill(damaged, surface.Bounds(), colour);
        ++paints;
        paintedPixels = 0;
        for (const sRect &rect : damaged.Rects())
            paintedPixels += rect.Width() * rect.Height();
        if (onPaint)
            onPaint();
    }
    void OnFocus() override { Write("focus"); }
    void OnFocusLost() override { Write("lost"); }
    // A press of button 1 at (10, 20) with Control becomes "down1:10,20+control". The word is
    // written before onClick runs, so it is there even if onClick throws or opens a modal window.
    void OnMouseButton(sPoint at, eMouseButton button, bool isDown, sModifiers held) override
    {
        Write((isDown ? "down" : "up") + std::to_string(int(button)) + ":" + Numbers(at.x, at.y) +
              Names(held));
        if (onClick && isDown)
            onClick();
    }
    void OnMouseMove(sPoint at) override { Write("move:" + Numbers(at.x, at.y)); }
    void OnMouseLeave() override { Write("leave"); }
    // Three notches down at (10, 20) become "wheel-3:10,20".
    void OnMouseWheel(sPoint at, bool isUp, int notches, sModifiers held) override
    {
        Write((isUp ? "wheel+" : "wheel-") + std::to_string(notches) + ":" + Numbers(at.x, at.y) +
              Names(held));
    }
    // A UTF-16 unit in hexadecimal, such as '0061 for "a". The quote, four digits and the closing
    // zero need 6 of the 8 bytes.
    void OnCharacter(char16_t character, sModifiers held) override
    {
        char code[8];
        snprintf(code, sizeof code, "'%04X", character);
        Write(code + Names(held));
    }
    void OnKey(int code, sModifiers held) override { Write("key" + std::to_string(code) + Names(held)); }
    void OnAltKey() override { Write("alt"); }

    // Atomic, like the colour and the counts, because the person's thread changes or reads it
    // while the window runs.
    std::atomic<bool> mayClose = true;
    std::atomic<uint32_t> colour = 0x0000FF;
    // Runs on the desktop's thread inside the handler, so it may open and run a further modal
    // window there.
    std::function<void()> onClick;
    std::function<void()> onPaint;
    std::atomic<int> paints = 0;
    std::atomic<int> paintedPixels = 0;

private:
    static std::string Numbers(int a, int b) { return std::to_string(a) + "," + std::to_string(b); }
    // The order is fixed as shift, control, alt, so expected texts must name them in that order.
    static std::string Names(sModifiers held)
    {
        return std::string(held.shift ? "+shift" : "") + (held.control ? "+control" : "") +
               (held.alt ? "+alt" : "");
    }
    void Write(const std::string &word)
    {
        const std::lock_guard lock(mutex_);
        text_ += (text_.empty() ? "" : " ") + word;
    }

    mutable std::mutex mutex_;
    std::string text_;
};

// The diary's default 0x0000FF has red in the lowest byte, while the screen's values have it in
// the highest. Green, 0x00FF00, is the same in both.
constexpr uint32_t kRed = 0xFF0000; // on the screen; the diary paints in it

class Desktop : public testing::Test, public cDesktopEvents {
protected:
    static void SetUpTestSuite() { signal(SIGHUP, SIG_DFL); } // for runs below nohup, which ignores it
    Desktop() : desktop(cDesktop::Open(*this)) {}

    // Several wake-ups may arrive as one, so the whole queue is taken at a time. The calls run
    // after the lock is released; otherwise one that posts again, or runs for long, would block
    // the threads that want to post.
    void OnWoken() override
    {
        ++wakeUps;
        std::vector<std::function<void()>> calls;
        {
            const std::lock_guard lock(mutex);
            calls.swap(waiting);
        }
        for (const auto &call : calls)
            call();
    }
    // A plain int is enough: it is read after the loop has ended.
    void OnException() noexcept override { ++exceptions; }

    // Has a call made on the desktop's thread, from another one.
    void Call(const std::function<void()> &call)
    {
        // Set after the call has returned, so whatever the call wrote is visible to the waiting
        // thread. On the desktop's own thread this would wait for a loop that cannot turn.
        std::atomic<bool> isDone = false;
        Post([&] {
            call();
            isDone = true;
        });
        EXPECT_TRUE(Eventually([&] { return isDone.load(); }));
    }
    void Post(std::function<void()> call)
    {
        // The call is queued before the wake-up and under the same lock, so OnWoken cannot come
        // first and find nothing. Post itself does not wait for the call to run.
        const std::lock_guard lock(mutex);
        waiting.push_back(std::move(call));
        EXPECT_TRUE(WakeDesktop());
    }

    // Runs a window while someone does something in front of the screen, and ends it with 7 if it has not
    // ended.
    int Run(cWindow &window, cDiary &diary, const std::function<void()> &person)
    {
        // Started before the loop, because RunModal keeps this thread busy. The person waits for
        // the focus and the first paint, as keys and colours mean nothing earlier, and then starts
        // with an empty diary.
        std::thread thread([&] {
            EXPECT_TRUE(Eventually([&] { return diary.Has("focus") && diary.paints > 0; }));
            diary.Clear();
            person();
            if (WakeDesktop()) // it is still connected
                Post([&] { window.EndModal(7); });
        });
        // Any other result than 7 means that the window ended before the person's closing call.
        // The thread is joined before returning, since it refers to the arguments.
        const int result = window.RunModal();
        thread.join();
        return result;
    }

    // Declared before the desktop, so the screen is up when the desktop connects and outlasts it
    // when the fixture is destroyed.
    cTestScreen screen;
    std::unique_ptr<cDesktop> desktop;
    std::mutex mutex;
    std::vector<std::function<void()>> waiting;
    std::atomic<int> wakeUps = 0;
    int exceptions = 0;
};

// Covers 300 to 700 across and 200 to 500 down, so the screen's (310, 220) is the window's (10,
// 20). The coordinates in the tests follow from this.
const sWindowRequest kMain{.title = u"Окно", .position = sPoint{300, 200}, .size = {400, 300}};

TEST_F(Desktop, TypesWhatTheLayoutSays)
{
    cDiary diary;
    const auto window = desktop->CreateWindow(kMain, diary);
    // Keys are named by their place on the keyboard, as XKB does, so AC01 is the same key under
    // any layout. The expected text has the character, if there is one, before the key.
    struct sCase {
        const char *layout;
        const char *keys;
        const char *typed;
    };
    const sCase cases[] = {
        {"us", "AC01", "'0061 key65"},
        {"us", "LFSH+AC01", "'0041+shift key65+shift"},
        {"us", "LCTL+AC01", "key65+control"},
        {"us", "LALT+AC04", "'0066+alt key70+alt"},
        {"us", "SPCE", "'0020 key32"},
        {"us", "LFSH+TAB", "key9+shift"},
        {"us", "RTRN", "key13"},
        {"us", "FK10", "key121"},
        {"us", "AC10", "'003B key186"},
        {"us", "KP7", "key36"},
        {"us", "KPAD", "'002B key107"},
        {"us", "LALT", "alt"},
        {"us", "LFSH+LALT", ""}, // changes the layout for many people
        {"de", "RALT+AD01", "'0040 key81"},
        {"de", "RALT+AE11", "'005C key189"},
        {"de", "LCTL+AD06", "key90+control"}, // Z, where others have Y
        {"de", "AE12 AD03", "'00E9"},         // a dead accent and its letter
        {"fr", "AE01", "'0026 key49"},
        {"ru", "AB03", "'0441 key67"},
        {"ru", "LCTL+AB03", "key67+control"},
        {"ru", "LCTL+AD11", "key219+control"},
    };
    Run(*window, diary, [&] {
        std::string layout = "us";
        for (const sCase &each : cases) {
            // The layout is changed only where it differs from the previous case, so cases with
            // the same layout belong together.
            if (layout != each.layout)
                screen.SetLayout(layout = each.layout);
            diary.Clear();
            screen.Type(each.keys);
            // Escape marks the end: once its key27 is there, all that came before has been
            // handled. That makes it possible to check that a combination such as LFSH+LALT
            // reports nothing.
            screen.Press("ESC");
            EXPECT_TRUE(Eventually([&] { return diary.Has("key27"); }));
            EXPECT_EQ(diary.Text(), each.typed + std::string(*each.typed ? " " : "") + "key27") << each.keys;
        }
    });
}

TEST_F(Desktop, TellsWhatTheMouseDoes)
{
    cDiary diary;
    const auto window = desktop->CreateWindow(kMain, diary);
    Run(*window, diary, [&] {
        screen.MoveMouse(310, 220);
        screen.Click();
        screen.Hold("LCTL", true);
        screen.Click(3);
        screen.Click(4);
        screen.Hold("LCTL", false);
        // This button leaves no trace in the expected text, whereas the screen's button 3 is
        // reported as 2 and 4 and 5 as the wheel.
        screen.Click(2);
        // Made on the desktop's thread, so the loop cannot read any of them until all four are
        // there. The three of button 5 join to wheel-3; the one the other way stays apart.
        Call([&] { // notches that wait behind something else come as one
            for (const int button : {5, 5, 5, 4})
                screen.Click(button);
        });
        screen.MoveMouse(100, 100);
        EXPECT_TRUE(Eventually([&] { return diary.Has("leave"); }));
        EXPECT_EQ(diary.Text(), "move:10,20 down1:10,20 up1:10,20 down2:10,20+control up2:10,20+control "
                                "wheel+1:10,20+control wheel-3:10,20 wheel+1:10,20 leave");

        diary.Clear();
        // While captured, the mouse is reported outside the window too, relative to its corner:
        // 290 - 300 = -10 and 190 - 200 = -10.
        Call([&] { EXPECT_TRUE(window->CaptureMouse(true)); });
        screen.MoveMouse(290, 190);
        screen.Click();
        EXPECT_TRUE(Eventually([&] { return diary.Has("up1"); }));
        EXPECT_EQ(diary.Text(), "move:-10,-10 down1:-10,-10 up1:-10,-10");

        diary.Clear();
        Call([&] { EXPECT_TRUE(window->CaptureMouse(false)); });
        screen.MoveMouse(100, 100);
        screen.MoveMouse(301, 201);
        // Outside and no longer captured, the position (100, 100) is not to be told; the first
        // move expected is the one back inside, 301 - 300 = 1.
        EXPECT_TRUE(Eventually([&] { return diary.Has("move"); }));
        EXPECT_TRUE(diary.Has("move:1,1"));
    });
}

TEST_F(Desktop, SendsOnlyWhatWasDamagedToTheScreen)
{
    cDiary diary;
    const auto window = desktop->CreateWindow(kMain, diary);
    cDiary other;
    other.colour = 0xFF0000;
    std::unique_ptr<cWindow> cover;
    Run(*window, diary, [&] {
        EXPECT_TRUE(Eventually([&] { return screen.ColourAt(300, 200) == kRed; }));
        // The right and lower edges are exclusive: 699 is the last column of the window, and 700
        // already shows the black of the empty screen.
        EXPECT_EQ(screen.ColourAt(699, 499), kRed);
        EXPECT_EQ(screen.ColourAt(700, 499), 0U);
        EXPECT_EQ(diary.paintedPixels, 400 * 300);

        diary.colour = 0x00FF00;
        // Both rectangles are given within one call, so they are painted together. The second is
        // clipped to the window, from 390 to 400 and from 290 to 300, so 100 + 100 = 200 pixels
        // are painted.
        Call([&] {
            window->Invalidate({10, 10, 20, 20});
            window->Invalidate({390, 290, 900, 900});
        });
        EXPECT_TRUE(Eventually([&] { return screen.ColourAt(310, 210) == 0x00FF00; }));
        // One column outside the damaged rectangle the old red remains, although the diary now
        // paints in green.
        EXPECT_EQ(screen.ColourAt(309, 210), kRed);
        EXPECT_EQ(diary.paintedPixels, 200);

        // A window that comes and goes costs no painting.
        const int before = diary.paints;
        Call([&] {
            // The hint paints in its own colour, which the screen shows as 0x0000FF. It takes no
            // mouse events: the move to (305, 205) goes to the window below it, and the hint's
            // diary stays empty.
            cover = desktop->CreateWindow(
                {.kind = eWindowKind::Hint, .position = sPoint{300, 200}, .size = {50, 50}}, other);
        });
        EXPECT_TRUE(Eventually([&] { return screen.ColourAt(300, 200) == 0x0000FF; }));
        screen.MoveMouse(305, 205);
        EXPECT_TRUE(Eventually([&] { return diary.Has("move:5,5"); }));
        Call([&] { cover.reset(); });
        EXPECT_TRUE(Eventually([&] { return screen.ColourAt(300, 200) == kRed; }));
        // What the hint had covered came back without a call of OnPaint.
        EXPECT_EQ(diary.paints, before);
        EXPECT_EQ(other.Text(), "");

        // What was painted stays when the size changes, and the size is told at once.
        Call([&] {
            // The new size is reported from within Move, before it returns, so the diary can be
            // asked in the next line.
            window->Move({310, 200, 810, 500});
            EXPECT_TRUE(diary.Has("size:500,300"));
            EXPECT_EQ(window->ClientArea(), (sRect{310, 200, 810, 500}));
        });
        EXPECT_TRUE(Eventually([&] { return screen.ColourAt(809, 499) == 0x00FF00; }));
        // The window moved 10 to the right and took its picture along: its old last column is now
        // 310 + 399 = 709 and still red. Just the 100 new columns were painted.
        EXPECT_EQ(screen.ColourAt(709, 200), kRed);
        EXPECT_EQ(diary.paintedPixels, 100 * 300);
    });
}

TEST_F(Desktop, ShutsTheOwnerOfAModalWindowAlone)
{
    cDiary mainDiary, sideDiary, dialogDiary;
    const auto side = desktop->CreateWindow(
        {.kind = eWindowKind::TopLevel, .position = sPoint{800, 200}, .size = {100, 100}}, sideDiary);
    const auto window = desktop->CreateWindow(kMain, mainDiary);
    std::string during;
    std::atomic<bool> isOver = false;
    // The dialog runs inside the owner's click handler, so two loops and two persons are nested.
    // The outer person waits for isOver before going on.
    mainDiary.onClick = [&] {
        const auto dialog = desktop->CreateWindow({.owner = window.get(), .size = {100, 100}}, dialogDiary);
        // Without a position it is centred on its owner: the middle is (500, 350), less half of
        // 100 in both directions.
        EXPECT_EQ(dialog->ClientArea(), (sRect{450, 300, 550, 400}));
        EXPECT_EQ(Run(*dialog, dialogDiary,
                      [&] {
                          mainDiary.Clear();
                          // The mouse is still at (301, 201) on the owner, which must not hear of
                          // this click. The key that follows goes to the dialog, while the side
                          // window, which is not the owner, keeps reacting.
                          screen.Click(); // on the owner
                          screen.Press("AC01");
                          screen.MoveMouse(810, 210);
                          screen.Click();
                          EXPECT_TRUE(Eventually([&] { return sideDiary.Has("up1"); }));
                          EXPECT_TRUE(dialogDiary.Has("key65"));
                          during = mainDiary.Text();
                          screen.MoveMouse(460, 310);
                          screen.Click();
                          EXPECT_TRUE(Eventually([&] { return dialogDiary.Has("up1"); }));
                      }),
                  7);
        EXPECT_TRUE(window->HasFocus());
        isOver = true;
    };
    Run(*window, mainDiary, [&] {
        screen.MoveMouse(301, 201);
        screen.Click();
        EXPECT_TRUE(Eventually([&] { return isOver.load(); }));
        // The pointer's departure is all that the owner was told: no click and no key.
        EXPECT_EQ(during, "leave");
        // Pressed again at each attempt, until the owner takes keys once more.
        EXPECT_TRUE(Eventually([&] {
            screen.Press("AC01");
            return mainDiary.Has("key65");
        }));
    });
}

TEST_F(Desktop, GivesTheKeysToAPopupAndClosesItWithTheFocus)
{
    cDiary diary, list;
    const auto window = desktop->CreateWindow(kMain, diary);
    diary.onClick = [&] {
        const auto popup = desktop->CreateWindow({.kind = eWindowKind::Popup,
                                                  .owner = window.get(),
                                                  .position = sPoint{310, 210},
                                                  .size = {50, 50}},
                                                 list);
        // Done from the paint handler, when the popup is on the screen. From then on a click
        // elsewhere comes to it too.
        list.onPaint = [&] { EXPECT_TRUE(popup->CaptureMouse(true)); };
        Run(*popup, list, [&] {
            screen.SetLayout("de");
            screen.Type("AE12 AD03");
            screen.MoveMouse(100, 100);
            screen.Click();
            // The click at (100, 100) is told relative to the popup at (310, 210): -210 and -110.
            EXPECT_TRUE(Eventually([&] { return list.Has("down1:-210,-110"); }));
            EXPECT_TRUE(list.Has("'00E9"));
            list.Clear();
            screen.FocusNothing();
            EXPECT_TRUE(Eventually([&] { return list.Has("lost"); }));
        });
    };
    Run(*window, diary, [&] {
        screen.MoveMouse(301, 201);
        screen.Click();
        EXPECT_TRUE(Eventually([&] { return list.Has("lost"); }));
        // What was typed while the popup was open did not reach its owner.
        EXPECT_FALSE(diary.Has("key"));
    });
}

TEST_F(Desktop, HasTheFocusThatAManagerGaveItBeforeItAsked)
{
    cDiary diary;
    const auto window = desktop->CreateWindow({.title = u"main", .size = {400, 300}}, diary);
    EXPECT_EQ(window->ClientArea().Size(), (sSize{400, 300})); // the server has shown it by then
    // Given before the window's loop has started. Run waits for the word "focus", so the test
    // fails if that earlier event is lost.
    screen.Focus("main");
    Run(*window, diary, [&] {
        screen.Press("AC01");
        EXPECT_TRUE(Eventually([&] { return diary.Has("key65"); }));
    });
}

TEST_F(Desktop, LeavesTheFocusToAProgramThatHasJustTakenIt)
{
    cDiary diary;
    const auto window = desktop->CreateWindow(kMain, diary);
    Run(*window, diary, [&] {
        // Both steps are in one call, so the loop has no turn between them. Focus reports success,
        // yet the other program keeps the focus and the window is told of its loss.
        Call([&] {
            screen.FocusNothing();
            EXPECT_TRUE(window->Focus());
        });
        EXPECT_TRUE(Eventually([&] { return diary.Has("lost"); }));
    });
}

TEST_F(Desktop, IsOpaqueOnScreensWithMoreOrFewerColours)
{
    for (const char *sizeAndDepth : {"640x480x16", "640x480x30"}) {
        // The fixture's desktop is tied to the first screen, so it is let go before one is opened
        // on a screen of another depth.
        desktop.reset();
        const cTestScreen other(sizeAndDepth);
        desktop = cDesktop::Open(*this);
        ASSERT_NE(desktop, nullptr) << sizeAndDepth;
        cDiary diary;
        const auto window = desktop->CreateWindow({.title = u"main", .size = {400, 300}}, diary);
        Run(*window, diary, [&] {
            // The last pixel of the window is compared with its alpha, which has to be full in
            // both depths.
            EXPECT_TRUE(Eventually([&] { return other.PixelOf("main", 399, 299) == (0xFF000000 | kRed); }));
        });
    }
    desktop.reset();
}

TEST_F(Desktop, IsWokenByOtherThreads)
{
    cDiary diary;
    const auto window = desktop->CreateWindow(kMain, diary);
    // Three wake-ups that wait for the loop reach OnWoken as a single one, which the count of 1
    // below shows.
    for (int i = 0; i < 3; ++i) // before anything runs
        EXPECT_TRUE(WakeDesktop());
    Run(*window, diary, [&] {
        EXPECT_EQ(wakeUps, 1);
        // A flood holds up neither people nor the painting.
        std::atomic<bool> isOver = false;
        // Four threads wake the desktop without a pause. A posted call, a paint and a key must
        // still get their turn.
        std::vector<std::thread> threads;
        for (int i = 0; i < 4; ++i) {
            threads.emplace_back([&] {
                while (!isOver)
                    WakeDesktop();
            });
        }
        const int before = diary.paints;
        Call([&] { window->Invalidate(); });
        screen.Press("AC01");
        EXPECT_TRUE(Eventually([&] { return diary.paints > before && diary.Has("key65"); }));
        // Ends the four loops; without it the joins would wait for ever.
        isOver = true;
        for (std::thread &thread : threads)
            thread.join();
    });
}

TEST_F(Desktop, SleepsWhileNothingHappens)
{
    cDiary diary;
    const auto window = desktop->CreateWindow(kMain, diary);
    // The thread's number is taken while the lambda is being made, which is on the desktop's
    // thread. Inside the body gettid() would name the person's thread.
    Run(*window, diary, [&, thread = gettid()] { EXPECT_TRUE(FallsAsleep(thread)); });
}

TEST_F(Desktop, ClosesWhatAgrees)
{
    cDiary diary, side;
    auto log =
        desktop->CreateWindow({.kind = eWindowKind::TopLevel, .title = u"log", .size = {90, 90}}, side);
    const auto window = desktop->CreateWindow({.title = u"main", .size = {400, 300}}, diary);
    // The main window refuses and so runs on until it is ended with 7. The other one, whose diary
    // agrees by default, closes although it is not the window being run.
    diary.mayClose = false;
    EXPECT_EQ(Run(*window, diary,
                  [&] {
                      screen.AskToClose("log");
                      EXPECT_TRUE(Eventually([&] { return side.Has("closed"); }));
                      screen.AskToClose("main");
                      EXPECT_TRUE(Eventually([&] { return diary.Has("close?"); }));
                  }),
              7);
    diary.mayClose = true;
    const auto again = desktop->CreateWindow({.title = u"again", .size = {400, 300}}, diary);
    // A window that agrees to close ends its loop with 0, and the later EndModal(7) does not
    // change that.
    EXPECT_EQ(Run(*again, diary,
                  [&] {
                      screen.AskToClose("again");
                      EXPECT_TRUE(Eventually([&] { return diary.Has("close?"); }));
                  }),
              0);
}

TEST_F(Desktop, EndsWithTheSession)
{
    cDiary diary, inner;
    const auto window = desktop->CreateWindow(kMain, diary);
    // Starts at a value that the end of a session does not give, so a loop that never returned
    // would be noticed.
    int innerResult = 7;
    diary.onClick = [&] {
        innerResult = desktop->CreateWindow({.owner = window.get(), .size = {90, 90}}, inner)->RunModal();
    };
    diary.mayClose = false;
    EXPECT_EQ(Run(*window, diary,
                  [&] {
                      screen.MoveMouse(301, 201);
                      screen.Click();
                      EXPECT_TRUE(Eventually([&] { return inner.Has("focus"); }));
                      // Both windows are asked, and the one refusal keeps both loops running.
                      kill(getpid(), SIGTERM);
                      EXPECT_TRUE(Eventually([&] { return diary.Has("end?"); }));
                      EXPECT_TRUE(inner.Has("end?"));
                      diary.mayClose = true;
                      // Cleared so that the next "end?" can stem only from the second signal,
                      // which is now agreed to and ends both loops with 0.
                      diary.Clear();
                      kill(getpid(), SIGHUP);
                      EXPECT_TRUE(Eventually([&] { return diary.Has("end?"); }));
                  }),
              0);
    EXPECT_EQ(innerResult, 0);
    // After the session has ended, a new loop returns at once instead of waiting for events.
    EXPECT_EQ(window->RunModal(), -1);
}

TEST_F(Desktop, SurvivesTheLossOfTheScreen)
{
    cDiary diary, inner;
    auto window = desktop->CreateWindow(kMain, diary);
    int innerResult = 7;
    diary.onClick = [&] {
        const auto dialog = desktop->CreateWindow({.owner = window.get(), .size = {90, 90}}, inner);
        innerResult = dialog->RunModal();
        // The connection is gone by now. These calls must come back without harm: no window, and
        // no success for the clipboard.
        window->Move({0, 0, 10, 10});
        EXPECT_EQ(desktop->CreateWindow(kMain, inner), nullptr);
        EXPECT_FALSE(desktop->CopyText(u"text"));
    };
    // Not done with Run, whose person waits for a paint, clears the diary and ends the window
    // through the queue; here the loops have to end by themselves, with -1.
    std::thread thread([&] {
        EXPECT_TRUE(Eventually([&] { return diary.Has("focus"); }));
        screen.MoveMouse(301, 201);
        screen.Click();
        EXPECT_TRUE(Eventually([&] { return inner.paints > 0; }));
        screen.Crash();
    });
    EXPECT_EQ(window->RunModal(), -1);
    thread.join();
    EXPECT_EQ(innerResult, -1);
    EXPECT_FALSE(WakeDesktop());
    window.reset();
    desktop.reset();
    setenv("DISPLAY", ":none", 1); // another test may have taken the number by now
    EXPECT_EQ(cDesktop::Open(*this), nullptr);
}

TEST_F(Desktop, GoesOnAfterAHandlerThrewOrDestroyedItsWindow)
{
    cDiary diary, side;
    auto other = desktop->CreateWindow(
        {.kind = eWindowKind::TopLevel, .position = sPoint{800, 200}, .size = {90, 90}}, side);
    const auto window = desktop->CreateWindow(kMain, diary);
    // Thrown at a press of any button, so the left click and the later right click each count once
    // in the total of 2.
    diary.onClick = [] { throw std::runtime_error("of a handler"); };
    // Destroys the window while its own event is being handled; the loop must not touch it
    // afterwards.
    side.onClick = [&] { other.reset(); };
    Run(*window, diary, [&] {
        screen.MoveMouse(301, 201);
        screen.Click();
        screen.MoveMouse(801, 201);
        screen.Click();
        screen.MoveMouse(302, 202);
        screen.Click(3);
        // A release that still arrives after both handlers shows that the loop goes on.
        EXPECT_TRUE(Eventually([&] { return diary.Has("up2"); }));
    });
    EXPECT_EQ(other, nullptr);
    EXPECT_EQ(exceptions, 2);
}

TEST_F(Desktop, SharesTheClipboardWithOthers)
{
    cDiary diary;
    const auto window = desktop->CreateWindow(kMain, diary);
    // The letter takes two bytes in UTF-8, so this is 1.4 million bytes, far more than a core X
    // request can hold.
    const std::u16string large(700'000, u'Ж');
    Run(*window, diary, [&] {
        // The clipboard is asked on the desktop's thread, and the result is carried back to the
        // person.
        const auto paste = [&] {
            std::optional<std::u16string> text;
            Call([&] { text = desktop->PasteText(); });
            return text;
        };
        Call([&] {
            EXPECT_EQ(desktop->PasteText(), std::nullopt);
            EXPECT_EQ(desktop->PasteBytes(), std::nullopt);
            EXPECT_FALSE(desktop->CanPaste(false));
            EXPECT_TRUE(desktop->CopyText(u"Файл 😀"));
        });
        // Run from the person's thread and outside Call, since the desktop's loop has to be free
        // to answer xclip. The time limit keeps a missing answer from blocking the test.
        EXPECT_EQ(OutputOf("timeout 5 xclip -selection clipboard -o -t UTF8_STRING"), "Файл 😀");
        // Latin-1 has none of these characters. The four letters give one question mark each, the
        // emoji two, as it consists of two UTF-16 units.
        EXPECT_EQ(OutputOf("timeout 5 xclip -selection clipboard -o -t STRING"), "???? ??"); // in Latin-1
        EXPECT_EQ(OutputOf("timeout 5 xclip -selection clipboard -o -t TARGETS"),
                  "TARGETS\nUTF8_STRING\nSTRING\n");
        EXPECT_EQ(paste(), u"Файл 😀");

        Call([&] { EXPECT_TRUE(desktop->CopyText(large)); });
        // Compares checksums, so a failure does not print the whole text. The format consumes its
        // argument without printing it and thus writes the letter once for each number.
        EXPECT_EQ(OutputOf("timeout 5 xclip -selection clipboard -o -t UTF8_STRING | md5sum"),
                  OutputOf("printf 'Ж%.0s' $(seq 700000) | md5sum"));

        // The zero in the middle shows that the length is kept and that nothing treats the bytes
        // as text.
        const std::vector<uint8_t> raw{'a', 0, 'b'};
        Call([&] {
            EXPECT_TRUE(desktop->CopyBytes(raw));
            EXPECT_EQ(desktop->PasteText(), std::nullopt);
            EXPECT_EQ(desktop->PasteBytes(), raw);
            // True asks for text and false for bytes. Copying one kind has taken the other off the
            // clipboard.
            EXPECT_TRUE(desktop->CanPaste(false) && !desktop->CanPaste(true));
        });
        EXPECT_EQ(OutputOf("timeout 5 xclip -selection clipboard -o -t 'WY Raw bytes'"),
                  std::string("a\0b", 3));

        // Now the other way. xclip answers from the background, some time after it has returned.
        const auto copyElsewhere = [](const char *text, const char *form) {
            OutputOf(std::string("printf ") + text + " | xclip -selection clipboard -i -t '" + form +
                     "' >/dev/null");
        };
        copyElsewhere("'a\\nя\\0x'", "UTF8_STRING");
        // The text ends at the zero, so the x behind it is dropped.
        EXPECT_TRUE(Eventually([&] { return paste() == u"a\nя"; }));
        Call([&] {
            // Foreign text read as bytes comes as UTF-16 with the low byte first and a closing
            // zero: the last letter is U+044F, hence 0x4F, 4.
            EXPECT_EQ(desktop->PasteBytes(), (std::vector<uint8_t>{'a', 0, '\n', 0, 0x4F, 4, 0, 0}));
            EXPECT_TRUE(desktop->CanPaste(true));
        });
        copyElsewhere("'a\\0b'", "WY Raw bytes");
        EXPECT_TRUE(Eventually([&] {
            std::optional<std::vector<uint8_t>> bytes;
            Call([&] { bytes = desktop->PasteBytes(); });
            return bytes == raw;
        }));
        copyElsewhere("'Ж%.0s' $(seq 700000)", "UTF8_STRING");
        EXPECT_TRUE(Eventually([&] { return paste() == large; }));
    });
}

TEST_F(Desktop, WorksWithAWindowManager)
{
    // It does not give the focus to windows that come while it starts.
    const cTemporaryFolder folder;
    const std::string ready = folder.Path() + "/ready";
    screen.Start("openbox --startup 'touch " + ready + "'");
    // The manager creates this file once it is up. A window made earlier might not get the focus
    // that Run waits for.
    ASSERT_TRUE(Eventually([&] { return access(ready.c_str(), F_OK) == 0; }));
    cDiary diary;
    const auto window = desktop->CreateWindow(
        {.title = u"main", .position = sPoint{300, 200}, .size = {400, 300}, .isResizable = true}, diary);
    window->SetMinimumSize({200, 100});
    const std::vector<uint32_t> icon{0xFF000001, 0xFF000002};
    desktop->SetIcon(std::vector<sPicture>{{icon, {1, 2}}, {icon, {2, 2}}}); // the second is not whole
    Run(*window, diary, [&] {
        // Width 1 and height 2 come first, then the pixels. The rows appear in reverse, because
        // pictures are stored from the bottom up and the property from the top down. The 2x2 icon
        // would need four pixels and has two, so it is left out.
        EXPECT_EQ(OutputOf("xprop -name main -notype -f _NET_WM_ICON 32x _NET_WM_ICON"),
                  "_NET_WM_ICON = 0x1, 0x2, 0xff000002, 0xff000001\n");
        Call([&] {
            EXPECT_EQ(window->ClientArea(), (sRect{300, 200, 700, 500}));
            window->Move({320, 240, 330, 250});
            // The wanted 10x10 is raised to the minimum at once.
            EXPECT_EQ(window->ClientArea().Size(), (sSize{200, 100}));
        });
        sRect area;
        // Asked again until the manager has answered; the result must be the same: 320 + 200 = 520
        // and 240 + 100 = 340.
        EXPECT_TRUE(Eventually([&] {
            Call([&] { area = window->ClientArea(); });
            return area == sRect{320, 240, 520, 340};
        }));
        Call([&] { EXPECT_TRUE(window->Maximise()); });
        // Just the width is compared, as the height depends on what the manager keeps for its
        // frame.
        EXPECT_TRUE(Eventually([&] { return diary.Has("size:1280,"); }));
        Call([&] {
            EXPECT_FALSE(window->IsMinimised());
            EXPECT_TRUE(window->Minimise());
        });
        bool isMinimised = false;
        // The manager minimises some time after Minimise has returned, so the state is polled.
        EXPECT_TRUE(Eventually([&] {
            Call([&] { isMinimised = window->IsMinimised(); });
            return isMinimised;
        }));
        // Raising a minimised window also has to bring it back.
        Call([&] { window->Raise(); });
        EXPECT_TRUE(Eventually([&] {
            Call([&] { isMinimised = window->IsMinimised(); });
            return !isMinimised;
        }));
    });
}

} // namespace
} // namespace tessaro::platform
