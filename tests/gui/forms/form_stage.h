// A stage before which dialogs open, in English.
//
//   InDialog([&] { isYes = cCustomForm::AskConfirm(stage, u"Sure?"); }, [&] { screen.Type("TAB RTRN"); });

#pragma once

#include "gui/language/language.h"
#include "gui/stage.h"

#include <source_location>

namespace tessaro {

class FormStage : public Stage {
protected:
    FormStage()
    {
        CreateModuleLanguages();
        SwitchUiLanguage(kEnglish);
    }

    // `open` runs on the UI thread until its dialog ends, which `act` brings about once that has the keys.
    void InDialog(const std::function<void()> &open, const std::function<void()> &act)
    {
        std::thread person([&] {
            Until([&] { return Front() && Front() != &stage; });
            act();
        });
        Call(open);
        person.join();
        Until([&] { return Front() == &stage; });
    }

    // Waits for something that is asked on the UI thread.
    void Until(const std::function<bool()> &condition,
               std::source_location where = std::source_location::current())
    {
        EXPECT_TRUE(Eventually([&] {
            bool holds = false;
            Call([&] { holds = condition(); });
            return holds;
        })) << "line "
            << where.line();
    }

    // On the UI thread: the root of the window that has the keys, and the first element there that is of a
    // class, is visible and has that text if one is given.
    cChildElement *Front() const
    {
        const cWindowHolder *window = maker->GetActiveWindow();
        return window ? &window->GetRoot() : nullptr;
    }
    template <class Element = cChildElement> Element *Find(std::optional<std::u16string_view> text = {}) const
    {
        std::vector<cChildElement *> ahead{Front()};
        for (size_t i = 0; i < ahead.size() && ahead[i]; ++i) {
            auto *found = dynamic_cast<Element *>(ahead[i]);
            if (found && found->IsVisibleInTree() && (!text || found->GetText() == *text))
                return found;
            for (const auto &child : ahead[i]->GetChildren())
                ahead.push_back(child.get());
        }
        return nullptr;
    }

    // When it is there and enabled.
    void ClickOn(std::u16string_view text, int button = 1,
                 std::source_location where = std::source_location::current())
    {
        sPoint at;
        Until(
            [&] {
                const cChildElement *element = Find(text);
                if (!element || !element->IsEnabledInTree())
                    return false;
                const sPoint corner = element->GetScreenPos();
                at = {corner.x + element->GetWidth() / 2, corner.y + element->GetHeight() / 2};
                return true;
            },
            where);
        screen.MoveMouse(at.x, at.y);
        screen.Click(button);
    }

    // Key by key, as on an American keyboard.
    void Write(std::string_view text)
    {
        constexpr std::pair<std::string_view, std::string_view> kRows[] = {
            {"AE", "1234567890-"}, {"AD", "qwertyuiop"}, {"AC", "asdfghjkl"}, {"AB", "zxcvbnm,./"}};
        for (const char character : text) {
            const char plain = character == '*' ? '8' : char(std::tolower(character));
            for (const auto &[row, keys] : kRows) {
                if (const size_t at = keys.find(plain); at != keys.npos)
                    screen.Press(std::string(plain == character ? "" : "LFSH+")
                                     .append(row)
                                     .append(at < 9 ? "0" : "")
                                     .append(std::to_string(at + 1)));
            }
        }
    }
};

} // namespace tessaro
