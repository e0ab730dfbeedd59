// A stage for controls that open popups.

#pragma once

#include "gui/core/window_holder.h"
#include "gui/stage.h"

#include <mutex>

namespace tessaro {

class PopupStage : public Stage {
protected:
    // Lets `open` bring up a popup, does something there that ends it, and waits until the stage has the keys
    // again.
    void InPopup(const std::function<void()> &open, const std::function<void()> &act)
    {
        open();
        EXPECT_TRUE(Eventually([&] { return !IsStageActive(); }));
        act();
        EXPECT_TRUE(Eventually([&] { return IsStageActive(); }));
    }
    void InPopup(const std::string &opening, const std::string &keys)
    {
        InPopup([&] { screen.Type(opening); }, [&] { screen.Type(keys); });
    }

    // As TakeActions, without those that tell where the focus goes.
    std::string TakeActionsBut(std::string_view ignored = "1")
    {
        std::string kinds;
        for (const char kind : TakeActions()) {
            if (kind != ' ' && ignored.find(kind) == std::string_view::npos)
                kinds += kind;
        }
        return kinds;
    }

private:
    bool IsStageActive()
    {
        bool isActive = false;
        Call([&] { isActive = stage.GetWindow()->IsActive(); });
        return isActive;
    }
};

// Stands around a control and hands its actions of one class to the test.
template <class Action> class cListener : public cChildElement {
public:
    explicit cListener(std::function<std::string(const Action &)> describe) : describe_(std::move(describe))
    {
    }

    // All since the last time, with blanks between.
    std::string Take()
    {
        const std::lock_guard lock(mutex_);
        return std::exchange(heard_, {});
    }

private:
    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        const auto *wanted = dynamic_cast<Action *>(&action);
        if (!wanted)
            return cChildElement::HandleAction(origin, action);
        const std::lock_guard lock(mutex_);
        heard_ += (heard_.empty() ? "" : " ") + describe_(*wanted);
        return true;
    }

    const std::function<std::string(const Action &)> describe_;
    std::mutex mutex_;
    std::string heard_;
};

// A stage with one control on it, at its upper left corner.
template <class Control, class Action> class ControlStage : public PopupStage {
protected:
    ControlStage(sSize size, std::function<std::string(const Action &)> describe)
        : listener_(stage.AddAnchoredChild(std::make_unique<cListener<Action>>(std::move(describe)),
                                           {0, 0, -1, -1})),
          control(listener_.AddAnchoredChild(std::make_unique<Control>(), {0, 0, size.width, size.height}))
    {
    }

    // What the control has posted since the last time.
    std::string Heard()
    {
        TakeActions();
        return listener_.Take();
    }

private:
    cListener<Action> &listener_;

protected:
    Control &control;
};

} // namespace tessaro
