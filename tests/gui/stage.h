// A window on a screen of its own, for elements that someone in front of it tries out.
//
//   stage.AddAnchoredChild(std::make_unique<cButtonChild>(), {10, 10, 80, 20});
//   Run([&] {
//       ClickAt({20, 20});
//       EXPECT_EQ(TakeActions(), "0");
//   });

#pragma once

#include "gui/core/window_maker.h"
#include "support/screen.h"

#include <functional>
#include <gtest/gtest.h>
#include <thread>

namespace tessaro {

class Stage : public testing::Test {
protected:
    static constexpr sSize kSize{400, 300};
    static constexpr sPoint kCorner{(1280 - kSize.width) / 2, (1024 - kSize.height) / 2}; // on the screen

    // The root of the window. Writes down the kinds of the actions that get this far.
    class cStageRoot : public cChildElement {
        friend class Stage;
        struct cCall : cSentChildAction {
            explicit cCall(const std::function<void()> &function) : call(function) {}
            const std::function<void()> &call;
        };

        void OnHostFocus() override { isReady = true; }
        bool KeyDown(int key, platform::sModifiers held) override
        {
            constexpr int kKeyF12 = platform::kKeyF1 + 11;
            if (key != kKeyF12)
                return cChildElement::KeyDown(key, held);
            ++settled;
            return true;
        }
        bool HandleAction(cChildElement &origin, cChildAction &action) override
        {
            if (const auto *made = dynamic_cast<cCall *>(&action))
                made->call();
            else if (!cChildElement::HandleAction(origin, action))
                actions += (actions.empty() ? "" : " ") + std::to_string(action.kind);
            return true;
        }

        std::string actions;
        std::atomic<bool> isReady = false;
        std::atomic<int> settled = 0;
    };

    explicit Stage(int dpi = cScale::kUnitsPerInch) : root_(std::make_unique<cStageRoot>()), stage(*root_)
    {
        screen.SetDpi(dpi);
        maker = cWindowMaker::Make();
    }

    // Shows the window while the person acts, on another thread. Elements may be used there with Call.
    void Run(const std::function<void()> &person)
    {
        std::thread thread([&] {
            EXPECT_TRUE(Eventually([&] { return stage.isReady.load(); }));
            person();
            Call([&] { stage.EndModal(7); });
        });
        EXPECT_EQ(maker->RunMainWindow(u"Stage", kSize, std::move(root_)), 7);
        thread.join();
    }

    // On the UI thread. Input from just before may still be on its way: see Settle.
    void Call(const std::function<void()> &call)
    {
        EXPECT_TRUE(stage.SendDirectAction(std::make_shared<cStageRoot::cCall>(call)));
    }

    // Waits until the program has dealt with all that was done in front of the screen. For as long as the
    // stage has the keys; when another window took them, wait for what it brings about.
    void Settle()
    {
        const int before = stage.settled;
        screen.Press("FK12");
        EXPECT_TRUE(Eventually([&] { return stage.settled > before; }));
    }

    // "0 6" for a pressed button and a tick, in the order in which they came since the last time.
    std::string TakeActions()
    {
        Settle();
        std::string taken;
        Call([&] { taken = std::exchange(stage.actions, {}); });
        return taken;
    }

    void MoveTo(sPoint at) { screen.MoveMouse(kCorner.x + at.x, kCorner.y + at.y); }
    void ClickAt(sPoint at, int button = 1)
    {
        MoveTo(at);
        screen.Click(button);
    }
    uint32_t ColourAt(sPoint at) { return screen.ColourAt(kCorner.x + at.x, kCorner.y + at.y); }

    cTestScreen screen;
    std::unique_ptr<cWindowMaker> maker;

private:
    std::unique_ptr<cStageRoot> root_;

protected:
    cStageRoot &stage;
};

} // namespace tessaro
