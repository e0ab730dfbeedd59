// A stage in English, on which a test waits for what the viewers' jobs bring about.

#pragma once

#include "gui/language/language.h"
#include "gui/stage.h"

#include <algorithm>

namespace tessaro {

class ViewerStage : public Stage {
protected:
    ViewerStage()
    {
        CreateModuleLanguages();
        SwitchUiLanguage(kEnglish);
    }

    // On the UI thread, both.
    template <class Question> auto Ask(Question question)
    {
        decltype(question()) answer{};
        Call([&] { answer = question(); });
        return answer;
    }
    bool Until(const std::function<bool()> &condition)
    {
        return Eventually([&] { return Ask(condition); });
    }

    // The ones that show, in the order of the tree.
    template <class Element> static std::vector<Element *> FindAll(cChildElement &from)
    {
        std::vector<Element *> found;
        if (!from.IsVisible())
            return found;
        if (auto *element = dynamic_cast<Element *>(&from))
            found.push_back(element);
        for (const auto &child : from.GetChildren())
            std::ranges::copy(FindAll<Element>(*child), std::back_inserter(found));
        return found;
    }
    // Waits until the window that has the keys shows one.
    template <class Element> Element *Await()
    {
        std::vector<Element *> found;
        EXPECT_TRUE(Until([&] {
            const cWindowHolder *active = maker->GetActiveWindow();
            cChildElement &front = *maker->GetFrontRoot();
            return active == front.GetWindow() && !(found = FindAll<Element>(front)).empty();
        }));
        return found.at(0);
    }
    // Of all such elements that show, with '|' behind each.
    template <class Element> std::u16string TextsOf()
    {
        return Ask([&] {
            std::u16string texts;
            for (const Element *element : FindAll<Element>(*maker->GetFrontRoot()))
                texts += element->GetText() + u'|';
            return texts;
        });
    }
    void ClickOn(const cChildElement &element)
    {
        const sRect place = Ask([&] { return sRect::At(element.GetScreenPos(), element.GetSize()); });
        screen.MoveMouse((place.left + place.right) / 2, (place.top + place.bottom) / 2);
        screen.Click();
    }
};

} // namespace tessaro
