// All that is pressed: push buttons, round ones, check boxes, links.

#include "gallery/page.h"
#include "gui/controls/button_child.h"
#include "gui/controls/check_box_child.h"
#include "gui/controls/circ_button.h"
#include "gui/controls/link_element.h"
#include "gui/draw/artwork.h"
#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"

namespace tessaro::gallery {
namespace {

// Shows one state, whatever happens to it.
template <class Button> class cSample : public Button {
public:
    using eState = cButtonChild::eState;

    cSample(eState state) : state_(state)
    {
        this->SetWantsFocus(false);
        this->SetFocusOnClick(false);
    }

private:
    eState GetState() const override { return state_; }

    const eState state_;
};

constexpr cButtonChild::eState kStates[] = {cButtonChild::eState::Normal, cButtonChild::eState::Focused,
                                            cButtonChild::eState::Hovered, cButtonChild::eState::Pressed,
                                            cButtonChild::eState::Disabled};

constexpr int kNames = 150; // width of the column with the names of the rows
constexpr int kColumn = 104;

void AddStateNames(cCard &card, int y)
{
    int x = cCard::kMargin + kNames;
    for (const auto &name :
         {Say(u"Normal", u"Обычная"), Say(u"With the focus", u"В фокусе"),
          Say(u"Mouse over it", u"Под мышью"), Say(u"Pressed", u"Нажата"), Say(u"Disabled", u"Недоступна")}) {
        card.AddNote(name, {x, y}, kColumn - 8, eAlign::Centre);
        x += kColumn;
    }
}

std::unique_ptr<cChildElement> MakeFrames()
{
    using eFrame = cButtonChild::eFrame;
    auto card = std::make_unique<cCard>(Say(u"Push buttons", u"Кнопки"));
    AddStateNames(*card, cCard::kTop);
    int y = cCard::kTop + 22;
    for (const auto &[frame, name] : {std::pair{eFrame::Raised, Say(u"Raised", u"Выпуклая")},
                                      {eFrame::Simple, Say(u"Simple", u"Простая")},
                                      {eFrame::Even, Say(u"Even frame", u"Ровная рамка")},
                                      {eFrame::None, Say(u"Without a frame", u"Без рамки")},
                                      {eFrame::Plain, Say(u"Plain at rest", u"Плоская в покое")},
                                      {eFrame::Hidden, Say(u"Hidden at rest", u"Скрытая в покое")},
                                      {eFrame::Picture, Say(u"Picture alone", u"Только картинка")}}) {
        card->AddNote(name, {cCard::kMargin - 3, y + 4}, kNames);
        int x = cCard::kMargin + kNames;
        for (const cButtonChild::eState state : kStates) {
            auto button = std::make_unique<cSample<cButtonChild>>(state);
            button->SetText(Say(u"Save", u"Сохранить"));
            button->SetFrameStyle(frame);
            button->SetCaptionAlignment(eAlign::Centre);
            button->SetPicture(GetUiTheme().GetPicture(kSavePicture));
            card->AddChild(std::move(button), {x, y, kColumn - 8, 24});
            x += kColumn;
        }
        y += 32;
    }
    return card;
}

std::unique_ptr<cChildElement> MakeRoundButtons()
{
    auto card = std::make_unique<cCard>(Say(u"Round buttons", u"Круглые кнопки"));
    AddStateNames(*card, cCard::kTop);
    const uint32_t ink = GetUiTheme().GetColour(kLinkText);
    int x = cCard::kMargin + kNames;
    for (const cButtonChild::eState state : kStates) {
        auto button = std::make_unique<cSample<cWYSimpleCircButton>>(state);
        button->SetPicture(GetArtwork(eArt::Gear), ink, 0xFFFFFF);
        card->AddChild(std::move(button), {x + 32, cCard::kTop + 24, 32, 32});
        x += kColumn;
    }
    x = cCard::kMargin + kNames;
    for (const eArt sign : {eArt::ArrowLeft, eArt::Refresh, eArt::Question, eArt::Floppy, eArt::Wand}) {
        auto button = std::make_unique<cWYSimpleCircButton>();
        button->SetPicture(GetArtwork(sign), ink, 0xFFFFFF);
        card->AddChild(std::move(button), {x + 32, cCard::kTop + 68, 32, 32});
        x += kColumn;
    }
    return card;
}

std::unique_ptr<cChildElement> MakeLiveButtons()
{
    auto card = std::make_unique<cCard>(Say(u"To try out", u"Попробуйте"));
    const cWYTheme &theme = GetUiTheme();
    int y = cCard::kTop;
    for (const auto &[name, picture] : {std::pair{Say(u"Accept", u"Принять"), kOkPicture},
                                        {Say(u"Cancel", u"Отмена"), kCancelPicture},
                                        {Say(u"New folder", u"Новая папка"), kNewFolderPicture}}) {
        auto button = std::make_unique<cButtonChild>(name);
        button->SetPicture(theme.GetPicture(picture));
        button->SetCaptionAlignment(eAlign::Centre);
        card->AddChild(std::move(button), {cCard::kMargin, y, -2 * cCard::kMargin, 28});
        y += 36;
    }
    return card;
}

std::unique_ptr<cChildElement> MakeChecks()
{
    auto card = std::make_unique<cCard>(Say(u"Check boxes and links", u"Флажки и ссылки"));
    int y = cCard::kTop;
    for (const auto &[name, isChecked, isEnabled] :
         {std::tuple{Say(u"Show deleted files", u"Показывать удалённые файлы"), true, true},
          {Say(u"Search for lost partitions", u"Искать потерянные разделы"), false, true},
          {Say(u"Checked and disabled", u"Установлен и недоступен"), true, false},
          {Say(u"Disabled", u"Недоступен"), false, false}}) {
        auto box = std::make_unique<cCheckBoxChild>(name);
        box->SetChecked(isChecked);
        box->Enable(isEnabled);
        card->AddChild(std::move(box), {cCard::kMargin - 3, y, -2 * cCard::kMargin, 20});
        y += 26;
    }
    y += 6;
    for (const auto &[name, isEnabled] :
         {std::pair{Say(u"What are these settings for?", u"Зачем нужны эти настройки?"), true},
          {Say(u"A link that leads nowhere now", u"Ссылка, которая сейчас никуда не ведёт"), false}}) {
        auto link = std::make_unique<cLinkElement>(name);
        link->Enable(isEnabled);
        card->AddChild(std::move(link), {cCard::kMargin - 3, y, -2 * cCard::kMargin, 20});
        y += 26;
    }
    return card;
}

} // namespace

std::unique_ptr<cChildElement> MakeButtonPage()
{
    auto page = std::make_unique<cChildElement>();
    page->SetTransparent(true);
    constexpr int kWide = 2 * cCard::kMargin + kNames + 5 * kColumn - 8;
    page->AddChild(MakeFrames(), {0, 16, kWide, 310});
    page->AddChild(MakeRoundButtons(), {0, 342, kWide, 170});
    page->AddChild(MakeLiveButtons(), {kWide + 16, 16, -kWide - 16 - 17, 180});
    page->AddChild(MakeChecks(), {kWide + 16, 212, -kWide - 16 - 17, 300});
    return page;
}

} // namespace tessaro::gallery
