// A stage that one view fills, and that writes down what the view reports with all that comes along.

#pragma once

#include "gui/stage.h"

namespace tessaro {

// The view describes an action with `std::string Describe(const cChildAction &)`; empty to pass it over.
template <class View> class ViewStage : public Stage {
    class cOwner : public cChildElement {
    public:
        std::string reports;

    private:
        bool HandleAction(cChildElement &origin, cChildAction &action) override
        {
            const auto *view = dynamic_cast<const View *>(&origin);
            if (!view || action.kind <= kFocusRequested)
                return cChildElement::HandleAction(origin, action);
            if (const std::string text = view->Describe(action); !text.empty())
                reports += (reports.empty() ? "" : ", ") + text;
            return true;
        }
    };
    cOwner &owner_ = stage.AddAnchoredChild(std::make_unique<cOwner>(), {0, 0, -1, -1});

protected:
    struct sStep {
        std::string keys;
        std::string reports;
    };

    std::string TakeReports()
    {
        Settle();
        Call([] {}); // what was waiting then may have posted more
        Call([] {});
        return Ask([&] { return std::exchange(owner_.reports, {}); });
    }
    template <class Question> auto Ask(Question question)
    {
        Settle();
        decltype(question()) answer{};
        Call([&] { answer = question(); });
        return answer;
    }
    void Play(std::initializer_list<sStep> steps)
    {
        for (const sStep &step : steps) {
            screen.Type(step.keys);
            EXPECT_EQ(TakeReports(), step.reports) << step.keys;
        }
    }
    void ClickHolding(const std::string &key, sPoint at)
    {
        screen.Hold(key, true);
        ClickAt(at);
        screen.Hold(key, false);
    }
    void DoubleClickAt(sPoint at)
    {
        ClickAt(at);
        screen.Click();
    }
    void Drag(sPoint from, sPoint to)
    {
        MoveTo(from);
        screen.HoldButton(1, true);
        MoveTo(to);
        screen.HoldButton(1, false);
    }
    bool Shows(sPoint at, uint32_t colour)
    {
        return Eventually([&] { return ColourAt(at) == (WithRedAndBlueSwapped(colour) & 0xFFFFFF); });
    }

    View &view = owner_.AddAnchoredChild(std::make_unique<View>(), {0, 0, -1, -1});
};

} // namespace tessaro
