// All that is pressed: push buttons, round ones, check boxes, links.

#include "gallery/page.h"
#include "gui/controls/buttons/button_child.h"
#include "gui/controls/buttons/circ_button.h"
#include "gui/controls/labels/check_box_child.h"
#include "gui/controls/labels/link_element.h"
#include "gui/draw/artwork.h"
#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"

#include <functional>

namespace tessaro::gallery {
namespace {

using eState = cButtonChild::eState;
using eFrame = cButtonChild::eFrame;

constexpr int kMargin = cCard::kMargin;
constexpr int kNames = 152; // width of the column with the names of the rows
constexpr int kColumn = 104;
// Two margins, the names and five columns, less the gap of 8 that the last column doesn't need,
// which makes 2 * kMargin + 664. The rows in MakeCaptions are measured to fill the same 664.
constexpr int kWide = 2 * kMargin + kNames + 5 * kColumn - 8;

// Shows one state, whatever happens to it.
template <class Button> class cSample : public Button {
public:
    // GetState() below answers with the fixed state, so neither the mouse nor Disable() changes
    // what it reports. Focus on click is switched off too, so that a press on a sample doesn't
    // take the focus from elsewhere. The call needs this-> because the base depends on the
    // template parameter.
    explicit cSample(eState state) : state_(state) { this->SetFocusOnClick(false); }

private:
    // Button must have a virtual GetState() that returns this same eState, or the template doesn't
    // compile. Both kinds of button shown here meet that.
    eState GetState() const override { return state_; }

    const eState state_;
};

// Calls it for each state, with the place of its column.
void ForEachState(cCard &card, const std::function<void(eState state, int x)> &add)
{
    // The first column begins where the names of the rows end. add gets this left edge and may
    // place as many elements below it as it likes.
    int x = kMargin + kNames;
    // The first pair is spelled out because it alone gives the list its element type. The braced
    // pairs after it are converted to that type.
    for (const auto &[state, name] : {std::pair{eState::Normal, Say(u"Normal", u"Обычная")},
                                      {eState::Focused, Say(u"Focused", u"В фокусе")},
                                      {eState::Hovered, Say(u"Mouse over it", u"Под мышью")},
                                      {eState::Pressed, Say(u"Pressed", u"Нажата")},
                                      {eState::Disabled, Say(u"Disabled", u"Недоступна")}}) {
        // The note is as wide as a button in the column, kColumn - 8 = 96, so that centring puts
        // it over the middle of the buttons.
        card.AddNote(name, {x, cCard::kTop - 4}, kColumn - 8, eAlign::Centre);
        add(state, x);
        x += kColumn;
    }
}

// Builds a table with a row for each frame style and a column for each state. The names go in
// first, row by row, then ForEachState fills the table column by column.
std::unique_ptr<cChildElement> MakeFrames()
{
    auto card = std::make_unique<cCard>(Say(u"Push buttons", u"Кнопки"));
    // The place in this array is the number of the row. The names and the buttons are both laid
    // out from it, so a new style needs one line here, and 32 more height for the card in
    // MakeButtonPage.
    const std::pair<eFrame, _guardchar<char16_t>> frames[] = {
        {eFrame::Raised, Say(u"Raised", u"Выпуклая")},
        {eFrame::Simple, Say(u"Simple", u"Простая")},
        {eFrame::Even, Say(u"Even frame", u"С ровной рамкой")},
        {eFrame::None, Say(u"No frame", u"Без рамки")},
        {eFrame::Plain, Say(u"Plain at rest", u"Плоская в покое")},
        {eFrame::Hidden, Say(u"Hidden at rest", u"Скрытая в покое")},
        {eFrame::Picture, Say(u"Picture alone", u"Только картинка")},
    };
    // Rows are 32 apart: 24 for the button and 8 of gap. Row 0 starts at kTop + 18, below the
    // names of the states, and row 6 at kTop + 210.
    const auto rowOf = [](int row) { return cCard::kTop + 18 + 32 * row; };
    for (int row = 0; row < int(std::size(frames)); ++row)
        card->AddNote(frames[row].second, {kMargin - 3, rowOf(row) + 4}, kNames);
    // Capturing by reference is fine here, since ForEachState calls the function only while it
    // runs and doesn't keep it.
    ForEachState(*card, [&](eState state, int x) {
        for (int row = 0; row < int(std::size(frames)); ++row) {
            auto button = std::make_unique<cSample<cButtonChild>>(state);
            button->SetText(Say(u"Save", u"Сохранить"));
            button->SetFrameStyle(frames[row].first);
            button->SetCaptionAlignment(eAlign::Centre);
            button->SetPicture(GetUiTheme().GetPicture(kSavePicture));
            card->AddAnchoredChild(std::move(button), {x, rowOf(row), kColumn - 8, 24});
        }
    });
    return card;
}

// Shows round buttons twice: above as samples with a fixed state, below as real ones that follow
// the mouse and the keyboard. Both rows use the same columns.
std::unique_ptr<cChildElement> MakeRoundButtons()
{
    auto card = std::make_unique<cCard>(Say(u"Round buttons", u"Круглые кнопки"));
    const uint32_t ink = GetUiTheme().GetColour(kLinkText);
    constexpr int kSide = 32;
    // Centres the circle in the 96 that a column has without its gap: (104 - 8 - 32) / 2 = 32 on
    // either side.
    constexpr int kInColumn = (kColumn - 8 - kSide) / 2;
    card->AddNote(Say(u"All states", u"Все состояния"), {kMargin - 3, cCard::kTop + 28}, kNames);
    ForEachState(*card, [&](eState state, int x) {
        auto button = std::make_unique<cSample<cWYSimpleCircButton>>(state);
        button->SetPicture(GetArtwork(eArt::Gear), ink, GetUiTheme().GetColour(kFill));
        card->AddAnchoredChild(std::move(button), {x + kInColumn, cCard::kTop + 20, kSide, kSide});
    });
    card->AddNote(Say(u"To try out", u"Попробуйте"), {kMargin - 3, cCard::kTop + 72}, kNames);
    // Starts as the row of samples does and moves on by kColumn, so the five signs stand right
    // below the five states.
    int x = kMargin + kNames + kInColumn;
    for (const auto &[sign, name] : {std::pair{eArt::ArrowLeft, Say(u"Back", u"Назад")},
                                     {eArt::Refresh, Say(u"Refresh", u"Обновить")},
                                     {eArt::Question, Say(u"Help", u"Справка")},
                                     {eArt::Floppy, Say(u"Save", u"Сохранить")},
                                     {eArt::Wand, Say(u"Guess the encoding", u"Угадать кодировку")}}) {
        // The plain class, not cSample, so that its state is its own and changes when it is used.
        auto button = std::make_unique<cWYSimpleCircButton>();
        button->SetPicture(GetArtwork(sign), ink, GetUiTheme().GetColour(kFill));
        button->SetText(name);
        button->SetHint(name);
        card->AddAnchoredChild(std::move(button), {x, cCard::kTop + 64, kSide, kSide});
        x += kColumn;
    }
    return card;
}

// Upper row: how a caption is aligned beside a picture, with one caption that is too long. Lower
// row: pictures above their captions, in frames that are hidden at rest.
std::unique_ptr<cChildElement> MakeCaptions()
{
    auto card = std::make_unique<cCard>(Say(u"Pictures and captions", u"Картинки и подписи"));
    const cWYTheme &theme = GetUiTheme();
    // Makes a button with what both rows share and returns the one now owned by the card, so that
    // the caller can go on setting it up after the pointer has been moved away.
    const auto add = [&](std::u16string_view caption, int picture, const sPlace &place) -> cButtonChild & {
        auto button = std::make_unique<cButtonChild>(caption);
        button->SetPicture(theme.GetPicture(picture));
        return card->AddAnchoredChild(std::move(button), place);
    };
    int x = kMargin;
    // Left comes twice: the last caption is meant to be too long for its 160, to show what becomes
    // of the rest.
    for (const auto &[align, caption] :
         {std::pair{eAlign::Left, Say(u"On the left", u"Слева")},
          {eAlign::Centre, Say(u"In the middle", u"По центру")},
          {eAlign::Right, Say(u"On the right", u"Справа")},
          {eAlign::Left, Say(u"More of it than there is room for", u"Больше, чем здесь есть места")}}) {
        // Four buttons of 160 with gaps of 8 take 4 * 168 - 8 = 664, just the width between the
        // margins of a card that is kWide wide.
        add(caption, kFolderPicture, {x, cCard::kTop, 160, 26}).SetCaptionAlignment(align);
        x += 168;
    }
    x = kMargin;
    // int{} makes the first member of the pairs an int, whatever type the picture constants have.
    // Six buttons of 104 with gaps of 8 take 6 * 112 - 8 = 664, so this row ends where the one
    // above it does.
    for (const auto &[picture, caption] : {std::pair{int{kHomePicture}, Say(u"Home", u"Домой")},
                                           {kPlacesPicture, Say(u"Places", u"Места")},
                                           {kNewFolderPicture, Say(u"New folder", u"Новая папка")},
                                           {kOpenPicture, Say(u"Open", u"Открыть")},
                                           {kSavePicture, Say(u"Save", u"Сохранить")},
                                           {kDefaultsPicture, Say(u"Defaults", u"По умолчанию")}}) {
        cButtonChild &button = add(caption, picture, {x, cCard::kTop + 38, 104, 40});
        button.SetFrameStyle(eFrame::Hidden);
        button.SetPictureLayout(cButtonChild::ePictureLayout::Above);
        button.SetCaptionAlignment(eAlign::Centre);
        x += 112;
    }
    return card;
}

std::unique_ptr<cChildElement> MakeChecks()
{
    auto card = std::make_unique<cCard>(Say(u"Check boxes and links", u"Флажки и ссылки"));
    int y = cCard::kTop;
    // Stacks elements downwards: y is captured by reference and moves on by the height and a gap
    // of 6 with each call, so the order of the calls is the order on the card. The template keeps
    // the real type of the element, which lets callers go on with SetChecked() or SetPicture().
    const auto add = [&]<class Element>(std::unique_ptr<Element> element, int height = 20) -> Element & {
        Element &added =
            card->AddAnchoredChild(std::move(element), {kMargin - 3, y, -2 * (kMargin - 3) - 1, height});
        y += height + 6;
        return added;
    };
    // The four pairings of checked and enabled, so that the mark can be compared in both looks.
    for (const auto &[text, isChecked, isEnabled] :
         {std::tuple{Say(u"Show deleted files", u"Показывать удалённые файлы"), true, true},
          {Say(u"Search for lost partitions", u"Искать потерянные разделы"), false, true},
          {Say(u"Checked and disabled", u"Установлен и недоступен"), true, false},
          {Say(u"Disabled", u"Недоступен"), false, false}}) {
        cCheckBoxChild &box = add(std::make_unique<cCheckBoxChild>(text));
        box.SetChecked(isChecked);
        box.Enable(isEnabled);
    }
    // Two lines of text need 40 instead of the usual 20. Wrapping is switched on after the box has
    // its place, through the reference that add returns.
    add(std::make_unique<cCheckBoxChild>(Say(
            u"Read the disk again where it could not be read at first. That takes long on a disk with many "
            u"bad sectors, and may harm it further.",
            u"Ещё раз прочитать те места диска, которые сразу прочитать не удалось. Если сбойных секторов "
            u"много, это займёт время и может повредить диск ещё больше.")),
        40)
        .SetTextMode(cStaticElement::eMode::Wrapped);
    // Widens the gap before the links from 6 to 12. By now y is kTop + 4 * 26 + 46 = kTop + 150,
    // so the first link stands at kTop + 156.
    y += 6;
    add(std::make_unique<cLinkElement>(Say(u"What are these settings for?", u"Зачем нужны эти настройки?")));
    add(std::make_unique<cLinkElement>(Say(u"/home/anna/Documents", u"/home/anna/Документы")))
        .SetPicture(GetUiTheme().GetPicture(kFolderPicture));
    add(std::make_unique<cLinkElement>(Say(u"Leads nowhere now", u"Сейчас никуда не ведёт"))).Disable();
    return card;
}

// How they stand together in a window that asks something.
std::unique_ptr<cChildElement> MakeForm()
{
    auto card = std::make_unique<cCard>(Say(u"In a form", u"В окне с вопросом"));
    const cWYTheme &theme = GetUiTheme();
    // Unlike the one in MakeChecks, this takes y from the caller, since the gaps differ. The text
    // starts at kMargin + 40, clear of the icon, which ends at kMargin + 33, and the width is cut
    // by the same 40 to keep the right margin.
    const auto add = [&]<class Element>(std::unique_ptr<Element> element, int y, int height) -> Element & {
        return card->AddAnchoredChild(std::move(element), {kMargin + 40, y, -2 * kMargin - 41, height});
    };
    auto icon = std::make_unique<cStaticElement>();
    icon->SetPicture(theme.GetPicture(kQuestionPicture));
    card->AddAnchoredChild(std::move(icon), {kMargin - 3, cCard::kTop, 36, 32});
    add(std::make_unique<cStaticElement>(Say(u"The disk holds a file system that can be read.",
                                             u"На диске есть файловая система, и её можно прочитать.")),
        cCard::kTop, 18)
        .SetFont(CreateBoldFont());
    add(std::make_unique<cStaticElement>(Say(
            u"Deleted files will be listed if the system still remembers them. A search through the whole "
            u"disk "
            u"finds more, but takes two to three hours.",
            u"Удалённые файлы попадут в список, если система о них ещё помнит. Поиск по всему диску найдёт "
            u"больше, но займёт два-три часа.")),
        cCard::kTop + 22, 52)
        .SetTextMode(cStaticElement::eMode::Wrapped);
    add(std::make_unique<cCheckBoxChild>(
            Say(u"Do the same for the other disks", u"Поступать так и с остальными дисками")),
        cCard::kTop + 82, 20);
    add(std::make_unique<cLinkElement>(Say(u"How does the search work?", u"Как устроен поиск?")),
        cCard::kTop + 108, 20);

    // The buttons line up at the right edge but are placed from left to right, so all their widths
    // must be known before the first one gets its place. Until then they wait here.
    std::vector<std::unique_ptr<cButtonChild>> buttons;
    // Negative places count from the far edge of the card, with -1 as the edge itself. This is the
    // line where the last button has to end.
    int x = -kMargin - 1;
    for (const auto &[picture, caption] :
         {std::pair{int{kOkPicture}, Say(u"Start the search", u"Начать поиск")},
          {kOpenPicture, Say(u"Open", u"Открыть")},
          {kCancelPicture, Say(u"Cancel", u"Отмена")}}) {
        buttons.push_back(std::make_unique<cButtonChild>(caption));
        buttons.back()->SetPicture(theme.GetPicture(picture));
        buttons.back()->SetCaptionAlignment(eAlign::Centre);
        // The width is asked for only when caption and picture are set. The first button adds no
        // gap: widths of 100, 80 and 90 move x left by 100 + 88 + 98 = 286, and the loop below
        // then ends exactly at the margin.
        x -= buttons.back()->GetPreferredWidth() + (buttons.size() > 1 ? 8 : 0);
    }
    for (auto &button : buttons) {
        // Read before the call below, because std::move leaves the pointer empty once the card has
        // taken the button.
        const int width = button->GetPreferredWidth();
        card->AddAnchoredChild(std::move(button), {x, -kMargin - 1 - 24, width, 24});
        x += width + 8;
    }
    return card;
}

} // namespace

// Lays out two columns of cards with gaps of 16. The left one is kWide wide, the right one takes
// the width that remains. Both end at 684: 512 + 172 on the left, 324 + 360 on the right. A change
// to one height has to be made up for in the same column.
std::unique_ptr<cChildElement> MakeButtonPage()
{
    auto page = std::make_unique<cChildElement>();
    page->AddAnchoredChild(MakeFrames(), {0, 0, kWide, 308});
    page->AddAnchoredChild(MakeRoundButtons(), {0, 324, kWide, 172});
    page->AddAnchoredChild(MakeCaptions(), {0, 512, kWide, 172});
    page->AddAnchoredChild(MakeChecks(), {kWide + 16, 0, -kWide - 17, 308});
    page->AddAnchoredChild(MakeForm(), {kWide + 16, 324, -kWide - 17, 360});
    return page;
}

} // namespace tessaro::gallery
