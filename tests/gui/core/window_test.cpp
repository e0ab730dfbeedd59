/*
 * Checks how windows open, close, hand on the focus, size themselves and show hints on a test
 * screen, and with what code an application ends. Inside Run, the tests reach windows and elements
 * through Call, while requests from outside, such as closing a window or moving the mouse, are
 * made beside it. Their effect comes later, so it is awaited with Eventually. Counters shared
 * between threads are atomic, and extra threads are joined before the last counts are compared.
 */
#include "gui/core/application.h"

#include "base/settings/wy_app_config.h"
#include "gui/core/hint_master.h"
#include "gui/draw/theme.h"
#include "gui/stage.h"
#include "support/temporary_folder.h"

#include <algorithm>
#include <csignal>
#include <fstream>
#include <unistd.h>

namespace tessaro {
namespace {

// Pixels read from the screen are 0xRRGGBB, while elements and the theme use 0xBBGGRR: a hint with
// the back colour 0x0000FF shows as 0xFF0000. Pure green, 0x00FF00, reads the same both ways and
// needs no swapping.
class Windows : public Stage {
protected:
    // On the screen, colours have red in front.
    static uint32_t ThemeColour(int n) { return WithRedAndBlueSwapped(GetUiTheme().GetColour(n)); }
};

// Tells when it goes, and closes only when it may.
class cGuarded : public cChildElement {
public:
    // The counters and the flag are held by reference, so they must outlive the window that owns
    // the element.
    cGuarded(std::atomic<int> &gone, std::atomic<int> &asked, const std::atomic<bool> &mayClose)
        : gone_(gone), asked_(asked), mayClose_(mayClose)
    {
    }
    ~cGuarded() override { ++gone_; }

private:
    bool CanCloseSelf() override
    {
        ++asked_;
        return mayClose_;
    }

    std::atomic<int> &gone_;
    std::atomic<int> &asked_;
    const std::atomic<bool> &mayClose_;
};

TEST_F(Windows, CloseWithTheirElementsWhenAllOfThemAgree)
{
    std::atomic<int> gone = 0;
    std::atomic<int> asked = 0;
    std::atomic<bool> mayClose = false;
    Run([&] {
        Call([&] {
            auto root = std::make_unique<cChildElement>();
            root->AddChild(std::make_unique<cGuarded>(gone, asked, mayClose));
            EXPECT_NE(maker->CreateHolder(u"Side", {200, 100}, std::move(root)), nullptr);
        });
        screen.AskToClose("Side");
        EXPECT_TRUE(Eventually([&] { return asked == 1; }));
        EXPECT_EQ(gone, 0);
        mayClose = true;
        screen.AskToClose("Side");
        EXPECT_TRUE(Eventually([&] { return gone == 1; }));
        Call([&] { EXPECT_TRUE(stage.GetWindow()->IsActive()) << "no window manager gives it the keys"; });

        // One that runs answers 0.
        std::atomic<int> result = 7;
        // RunModalForm does not return before the form is closed, so another thread has to ask for
        // that.
        std::thread person([&] {
            // The form may not be there yet when the first request is sent, so the request is
            // repeated until the form has been asked. That is the third question, after the two
            // for Side.
            EXPECT_TRUE(Eventually([&] {
                screen.AskToClose("Form");
                return asked == 3;
            }));
        });
        Call([&] {
            result =
                stage.RunModalForm(u"Form", {200, 100}, std::make_unique<cGuarded>(gone, asked, mayClose));
        });
        person.join();
        EXPECT_EQ(result, 0);
        EXPECT_EQ(gone, 2);
    });
}

TEST_F(Windows, EndWithTheSessionWhenAllElementsAgree)
{
    struct cHesitant : cChildElement {
        explicit cHesitant(std::atomic<int> &count) : asked(count) {}
        // Refuses once and then agrees: 1 > 1 is false, 2 > 1 is true.
        bool CanEndSessionSelf() override { return ++asked > 1; }
        std::atomic<int> &asked;
    };
    std::atomic<int> asked = 0;
    auto root = std::make_unique<cChildElement>();
    root->AddChild(std::make_unique<cHesitant>(asked));
    std::thread person([&] {
        kill(getpid(), SIGTERM);
        // The second signal waits until the first has been answered, because two pending signals
        // of the same kind can merge into one, and then asked would stay at 1.
        EXPECT_TRUE(Eventually([&] { return asked == 1; }));
        kill(getpid(), SIGTERM);
    });
    EXPECT_EQ(maker->RunMainWindow(u"Main", {100, 100}, std::move(root)), 0);
    person.join();
    EXPECT_EQ(asked, 2);
}

TEST_F(Windows, AreServedWithoutAMainOneUntilTheLastIsClosed)
{
    std::atomic<int> gone = 0;
    std::atomic<int> asked = 0;
    const std::atomic<bool> mayClose = true;
    for (const std::u16string_view title : {u"First", u"Second", u"Third"})
        maker->CreateHolder(title, {200, 100}, std::make_unique<cGuarded>(gone, asked, mayClose));
    std::thread person([&] {
        int closed = 0;
        // The order differs from that of creation, and each window must be gone before the next is
        // asked, so the loop has to go on with two windows and then with one, whichever they are.
        for (const char *title : {"Second", "First", "Third"}) {
            screen.AskToClose(title);
            ++closed;
            EXPECT_TRUE(Eventually([&] { return gone == closed; })) << title;
        }
    });
    EXPECT_EQ(maker->RunMessageLoop(), 0);
    person.join();

    maker->CreateHolder(u"Fourth", {200, 100}, std::make_unique<cGuarded>(gone, asked, mayClose));
    // No loop runs here and nothing waits, so the element has to be gone when the call returns.
    maker->DestroyAllHolders();
    EXPECT_EQ(gone, 4);
}

TEST_F(Windows, TakeTheFocusOverFromOneThatGoesWithThem)
{
    struct cOwner : cChildElement {
        // Destroys a second window from within the destruction of the first. The pointer is used
        // unchecked, so it must be set before the owner goes.
        ~cOwner() override { side->GetMaker().DestroyHolder(*side); }
        cWindowHolder *side = nullptr;
    };
    Run([&] {
        cWindowHolder *window = nullptr;
        cOwner *owner = nullptr;
        Call([&] {
            auto root = std::make_unique<cChildElement>();
            cChildElement &focused = root->AddChild(std::make_unique<cChildElement>());
            owner = &root->AddChild(std::make_unique<cOwner>());
            window = maker->CreateHolder(u"Owner", {200, 100}, std::move(root));
            focused.RequestFocus();
            owner->side = maker->CreateHolder(u"Side", {200, 100}, std::make_unique<cChildElement>());
        });
        screen.Focus("Side");
        EXPECT_TRUE(Eventually([&] {
            bool isActive = false;
            Call([&] { isActive = owner->side->IsActive(); });
            return isActive;
        }));
        // Destroying Owner destroys its elements and with them Side, which has the focus, while
        // the window that could take it over is itself going. Nothing is compared afterwards: the
        // test passes when this runs through.
        Call([&] { maker->DestroyHolder(*window); });
    });
}

TEST_F(Windows, ExplainWhatTheMouseIsOver)
{
    auto &element = stage.AddAnchoredChild(std::make_unique<cChildElement>(), {10, 10, 50, 20});
    element.SetHint(u"One line\nand another");
    auto &low = stage.AddAnchoredChild(std::make_unique<cChildElement>(), {100, 60, 50, 20});
    low.SetHint(u"Above", eHintPlace::Above);
    Run([&] {
        const uint32_t frame = ThemeColour(kHintFrame);
        // Its lower edge, below the lines.
        const auto hasEdge = [&](sPoint at) { return ColourAt(at) == frame; };
        MoveTo({20, 20});
        EXPECT_TRUE(Eventually([&] { return hasEdge({14, 32 + 2 * 13 + 3}); }));
        Call([&] { element.SetHint(u"One line"); });
        EXPECT_TRUE(Eventually([&] { return hasEdge({14, 32 + 13 + 3}); }));
        EXPECT_FALSE(hasEdge({14, 32 + 2 * 13 + 3}));

        MoveTo({110, 70});
        EXPECT_TRUE(Eventually([&] { return hasEdge({104, 57}); }));
        EXPECT_FALSE(hasEdge({14, 32 + 13 + 3}));
        MoveTo({300, 200});
        EXPECT_TRUE(Eventually([&] { return !hasEdge({104, 57}); }));
    });
}

TEST_F(Windows, ShowAHintOfItsOwnAtAPoint)
{
    Run([&] {
        std::unique_ptr<cWindowHolder> hint;
        Call([&] { hint = cHintMaster::ShowHint(stage, u"Zone", {.at = sPoint{50, 60}, .back = 0x0000FF}); });
        EXPECT_TRUE(Eventually([&] { return screen.ColourAt(51, 61) == 0xFF0000; }));
        Call([&] { hint.reset(); });
        EXPECT_TRUE(Eventually([&] { return screen.ColourAt(51, 61) != 0xFF0000; }));
    });
}

TEST_F(Windows, GrowToTheirMinimumAsFarAsTheScreenGoes)
{
    struct cTall : cChildElement {
        void OnInit() override { SetMinSize({800, 1200}); }
    };
    auto root = std::make_unique<cTall>();
    // A strip 76 high at the root's lower edge shows where that edge really is: rows 948 to 1023
    // when the root is 1024 high, but off the screen if it were 1200.
    root->AddAnchoredChild(std::make_unique<cChildElement>(), {0, -77, -1, 76}).SetBackColour(0x00FF00);
    Run([&] {
        Call([&] {
            EXPECT_EQ(maker->GetWorkAreaSize(), (sSize{1280, 1024}));
            const cWindowHolder *window = maker->CreateHolder(u"Tall", {600, 504}, std::move(root));
            // The width grows from 600 to the minimum of 800. The height grows from 504 towards
            // 1200 but stops at the 1024 rows of the work area.
            EXPECT_EQ(window->GetRoot().GetSize(), (sSize{800, 1024}));
        });
        EXPECT_TRUE(Eventually([&] { return screen.ColourAt(640, 1023) == 0x00FF00; }));
        EXPECT_EQ(screen.ColourAt(640, 1024 - 76), 0x00FF00U);
    });
}

TEST_F(Windows, LeaveRoomForTheirTitle)
{
    const cTemporaryFolder folder;
    const std::string ready = folder.Path() + "/ready";
    screen.Start("openbox --startup 'touch " + ready + "'");
    // openbox runs the startup command once it is up, so the file tells when there is a window
    // manager that can add titles.
    ASSERT_TRUE(Eventually([&] { return std::ifstream(ready).good(); }));
    Run([&] {
        cWindowHolder *window = nullptr;
        Call([&] {
            auto root = std::make_unique<cChildElement>();
            root->SetMinSize({2000, 2000});
            root->SetBackColour(0x00FF00);
            window = maker->CreateHolder(u"Large", {1280, 1024}, std::move(root));
        });
        EXPECT_TRUE(Eventually([&] { return screen.ColourAt(640, 900) == 0x00FF00; }));
        Call([&] {
            const sRect client = window->GetHost().ClientArea();
            // An intersection equal to the client area means that it lies wholly inside the
            // largest one allowed.
            EXPECT_EQ(client.Intersected(window->GetHost().LargestClientArea()), client);
            EXPECT_GT(client.top, 10);
            EXPECT_LT(window->GetRoot().GetMaxClientSize().height, 1014);
        });
    });
}

TEST(Application, SaysInOneLineThatThereIsNoDisplay)
{
    // Copied, because setenv may invalidate what getenv returned.
    const std::string before = getenv("DISPLAY") ? getenv("DISPLAY") : "";
    setenv("DISPLAY", ":none", 1);
    testing::internal::CaptureStderr();
    const int code =
        RunApplication(std::make_unique<cWYApplication>(), std::make_unique<cWYAppFullConfig>(), u"/nowhere");
    const std::string told = testing::internal::GetCapturedStderr();
    setenv("DISPLAY", before.c_str(), 1);
    EXPECT_EQ(code, 1);
    EXPECT_EQ(std::ranges::count(told, '\n'), 1) << told;
    EXPECT_EQ(GetApplication(), nullptr);
}

TEST(Application, SaysThatTheDisplayHasTooFewColours)
{
    const cTestScreen screen("640x480x16 -extension Composite"); // without that there is no other visual
    testing::internal::CaptureStderr();
    EXPECT_EQ(cWindowMaker::Make(), nullptr);
    EXPECT_NE(testing::internal::GetCapturedStderr().find("24 bits"), std::string::npos);
}

// In a new process, because fonts are looked for once.
TEST(Application, SaysThatThereIsNoFont)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto run = [] {
        const cTemporaryFolder folder;
        const std::string configuration = folder.Path() + "/fonts.conf";
        // Names no font folder, so no font is found, and keeps the cache in the temporary folder.
        // The stream is a temporary too, so the file is closed and complete before fontconfig
        // reads it.
        std::ofstream(configuration) << "<fontconfig><cachedir>" << folder.Path()
                                     << "</cachedir></fontconfig>";
        setenv("FONTCONFIG_FILE", configuration.c_str(), 1);
        return RunApplication(std::make_unique<cWYApplication>(), std::make_unique<cWYAppFullConfig>(),
                              u"/nowhere");
    };
    // The lambda returns first, so its folder is removed; _exit then ends the process with the
    // code, without running static destructors. FONTCONFIG_FILE is changed in that process alone.
    EXPECT_EXIT(_exit(run()), testing::ExitedWithCode(1), "no font");
}

TEST(Application, EndsWithTheCodeOfWhatEndsIt)
{
    struct cStopped : cWYApplication {
        // A value returned from Init ends the application with that code; 3 also says that
        // GetApplication already answers with this object.
        std::optional<int> Init(std::span<const _guardchar<char16_t>> arguments) override
        {
            EXPECT_EQ(arguments.size(), 2U);
            EXPECT_EQ(GetStartPath(), u"/opt/bin/tessaro");
            EXPECT_EQ(GetStartFolder(), u"/opt/bin");
            return GetApplication() == this ? 3 : 4;
        }
    };
    struct cRun : cWYApplication {
        int Run() override { return GetWindowMaker().GetDesktop().ScreenSize().width; }
    };
    const auto run = [](std::unique_ptr<cWYApplication> application) {
        const _guardchar<char16_t> arguments[] = {u"\"/opt\\bin/tessaro\"", u"disk.img"};
        return RunApplication(std::move(application), std::make_unique<cWYAppFullConfig>(), u"/nowhere",
                              arguments);
    };
    EXPECT_EQ(run(std::make_unique<cStopped>()), 3);
    const cTestScreen screen;
    // Here Init is not overridden, so Run is reached, and its answer, the width of the test
    // screen, becomes the code.
    EXPECT_EQ(run(std::make_unique<cRun>()), 1280);
    EXPECT_EQ(GetApplication(), nullptr);
}

} // namespace
} // namespace tessaro
