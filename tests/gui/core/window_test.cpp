#include "gui/core/application.h"

#include "base/settings/wy_app_config.h"
#include "gui/draw/theme.h"
#include "gui/stage.h"

#include <algorithm>

namespace tessaro {
namespace {

class Windows : public Stage {
protected:
    // On the screen, colours have red in front.
    static uint32_t ThemeColour(int n) { return WithRedAndBlueSwapped(GetUiTheme().GetColour(n)); }
};

// Tells when it goes, and closes only when it may.
class cGuarded : public cChildElement {
public:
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

        // One that runs answers 0.
        std::atomic<int> result = 7;
        std::thread person([&] {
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

TEST(Application, SaysInOneLineThatThereIsNoDisplay)
{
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

TEST(Application, EndsWithTheCodeOfWhatEndsIt)
{
    struct cStopped : cWYApplication {
        std::optional<int> Init() override { return GetApplication() == this ? 3 : 4; }
    };
    struct cRun : cWYApplication {
        int Run() override { return GetWindowMaker().GetDesktop().ScreenSize().width; }
    };
    const auto run = [](std::unique_ptr<cWYApplication> application) {
        return RunApplication(std::move(application), std::make_unique<cWYAppFullConfig>(), u"/nowhere");
    };
    EXPECT_EQ(run(std::make_unique<cStopped>()), 3);
    const cTestScreen screen;
    EXPECT_EQ(run(std::make_unique<cRun>()), 1280);
    EXPECT_EQ(GetApplication(), nullptr);
}

} // namespace
} // namespace tessaro
