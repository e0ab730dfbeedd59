// Labels, scroll bars, and what comes from the keyboard.

#include "gallery/page.h"
#include "gui/controls/panels/panel_child.h"
#include "gui/controls/panels/scrollable_element.h"
#include "gui/controls/selectable_element.h"
#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"

#include "base/text/format.h"

namespace tessaro::gallery {
namespace {

constexpr int kMargin = cCard::kMargin;

std::unique_ptr<cChildElement> MakeLabels()
{
    auto card = std::make_unique<cCard>(Say(u"Labels", u"Надписи"));
    const cWYTheme &theme = GetUiTheme();
    int y = cCard::kTop;
    const auto add = [&](std::u16string_view text, int height = 20) -> cStaticElement & {
        auto label = std::make_unique<cStaticElement>(text);
        label->SetColours(theme.GetColour(kText), theme.GetColour(kSheetFill), theme.GetColour(kFrame));
        cStaticElement &added =
            card->AddAnchoredChild(std::move(label), {kMargin, y, -2 * kMargin - 1, height});
        y += height + 6;
        return added;
    };
    const _guardchar<char16_t> path =
        Say(u"/home/anna/Documents/2024/Report of the third quarter for the board of directors, checked by "
            u"everybody, final version 3.xlsx",
            u"/home/anna/Документы/2024/Отчёт за третий квартал для совета директоров, проверен всеми, "
            u"окончательный вариант 3.xlsx");
    add(path);
    add(path).SetTextMode(cStaticElement::eMode::Clipped);
    add(Say(u"In the middle", u"По центру")).SetAlignment(eAlign::Centre);
    add(Say(u"On the right", u"Справа")).SetAlignment(eAlign::Right);
    add(Say(u"With a picture", u"С картинкой")).SetPicture(theme.GetPicture(kFolderPicture));
    add({}).SetNumberText(1'234'567'890, false, u'\u00A0');
    add(Say(u"Disabled", u"Недоступна")).Disable();
    add(Say(u"A long text takes as many lines as it needs. It begins a new one where a word ends, and what "
            u"is wider than a line is broken wherever the line ends.",
            u"Длинный текст занимает столько строк, сколько ему нужно. Новая строка начинается там, где "
            u"кончается слово, а то, что шире строки, обрывается в её конце."),
        52)
        .SetTextMode(cStaticElement::eMode::Wrapped);
    return card;
}

// To select one of.
class cNames : public cScrollableElement {
public:
    cNames()
    {
        SetFrameColour(GetUiTheme().GetColour(kFrame));
        int y = 1;
        for (const std::u16string_view name :
             {u"Семейный альбом, лето 2019.jpg", u"家庭照片 2019年夏天.jpg", u"ألبوم العائلة صيف 2019.jpg",
              u"परिवार की तस्वीरें 2019.jpg", u"家族の写真と動画.mp4", u"가족 사진 앨범.png",
              u"Ελλάδα – φωτογραφίες.tif", u"אלבום משפחתי.docx", u"Añoranza, Übergröße, Łódź.txt",
              u"🏖️ Sommer 😀 👨‍👩‍👧 🇩🇪.jpg", u"รูปถ่ายครอบครัว.jpg",
              u"குடும்ப புகைப்படங்கள்.jpg", u"ოჯახის ფოტოები.jpg", u"Ընտանեկան լուսանկարներ.jpg",
              u"Ảnh gia đình.jpg", u"∑ f(x) ≤ π².pdf"}) {
            auto item = std::make_unique<cSelectableElement>(name);
            item->SetPicture(GetUiTheme().GetPicture(kFilePicture));
            item->SetTabStop(true);
            item->SetFocusable(y == 1);
            AddAnchoredChild(std::move(item), {1, y, -3, 24});
            y += 24;
        }
        SetContentHeight(y + 1);
        SetLineSteps(24, 24);
    }
};

std::unique_ptr<cChildElement> MakeNames()
{
    auto card = std::make_unique<cCard>(Say(u"Names from everywhere", u"Имена со всего света"));
    card->AddAnchoredChild(std::make_unique<cNames>(),
                           {kMargin, cCard::kTop, -2 * kMargin - 1, -cCard::kTop - kMargin - 1});
    return card;
}

// Writes their positions beside them.
class cScrollCard : public cCard {
public:
    cScrollCard() : cCard(Say(u"Scroll bars", u"Полосы прокрутки"))
    {
        int y = kTop;
        for (const uint64_t range : {uint64_t{20}, uint64_t{500}, uint64_t{8'000'000'000}}) {
            cScrollBar &bar = Add(std::make_unique<cHScroll>(), {kMargin, y, 340, 0}, range);
            auto number = std::make_unique<cStaticElement>();
            number->SetAlignment(eAlign::Right);
            numbers_.emplace_back(&bar,
                                  &AddAnchoredChild(std::move(number), {kMargin + 348, y - 2, 110, 18}));
            ShowPosition(bar);
            y += 28;
        }
        AddNote(Say(u"Short ones:", u"Короткие:"), {kMargin - 3, y - 1}, 80);
        int x = kMargin + 80;
        for (const int length : {80, 48, 30, 20, 12}) {
            Add(std::make_unique<cHScroll>(), {x, y, length, 0}, 100);
            x += length + 16;
        }
        x = -kMargin - 1 - 14;
        for (const uint64_t range : {20, 100, 500}) {
            Add(std::make_unique<cVScroll>(), {x, kTop, 0, -kTop - kMargin - 1}, range);
            x -= 30;
        }
    }

private:
    cScrollBar &Add(std::unique_ptr<cScrollBar> bar, const sPlace &place, uint64_t range)
    {
        bar->SetRange(range);
        bar->SetPosition(range / 4, false);
        bar->SetLineStep(uint32_t(range / 20));
        bar->SetPageStep(uint32_t(range / 5));
        return AddAnchoredChild(std::move(bar), place);
    }
    void ShowPosition(const cChildElement &bar)
    {
        for (const auto &[each, number] : numbers_) {
            if (each == &bar)
                number->SetNumberText(int64_t(each->GetPosition()), false, u'\u00A0');
        }
    }
    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        if (action.kind != kScrolled)
            return cCard::HandleAction(origin, action);
        ShowPosition(origin);
        return true;
    }

    std::vector<std::pair<cScrollBar *, cStaticElement *>> numbers_;
};

// Writes down what it is told of the keyboard, and exchanges it with the clipboard.
class cKeyboard : public cStaticElement {
public:
    explicit cKeyboard(cStaticElement &keys) : keys_(keys)
    {
        SetWantsFocus(true);
        SetFocusOnClick(true);
        SetConsumesArrowKeys(true);
        SetCursorShape(platform::eCursor::Text);
        SetFrameColour(GetUiTheme().GetColour(kEditFrame));
    }

private:
    void OnChar(char16_t character, platform::sModifiers /*held*/) override
    {
        if (character >= u' ')
            SetText(GetText() + character);
    }
    bool OnKeyDown(int key, platform::sModifiers held) override
    {
        keys_.SetText(FormatWideText(u"%s%s%s%d", held.control ? u"Ctrl + " : u"", held.alt ? u"Alt + " : u"",
                                     held.shift ? u"Shift + " : u"", key));
        if (held.control && key == 'C')
            CopyTextToClipboard(GetText());
        else if (held.control && key == 'V')
            SetText(PasteClipboardText().value_or(GetText()));
        else if (key == platform::kKeyDelete || key == platform::kKeyBackspace)
            SetText({});
        return true;
    }
    void OnFocusChanged(eFocusReason, platform::sModifiers) override
    {
        SetFrameColour(GetUiTheme().GetColour(kEditFrame + 2));
    }
    void OnFocusLost() override { SetFrameColour(GetUiTheme().GetColour(kEditFrame)); }

    cStaticElement &keys_;
};

std::unique_ptr<cChildElement> MakeKeyboard()
{
    auto card = std::make_unique<cCard>(Say(u"Keyboard", u"Клавиатура"));
    card->AddNote(Say(u"Click here and type. Ctrl+C and Ctrl+V exchange the text with other programs.",
                      u"Щёлкните и печатайте. Ctrl+C и Ctrl+V обмениваются текстом с другими программами."),
                  {kMargin - 3, cCard::kTop}, -2 * (kMargin - 3) - 1);
    card->AddNote(Say(u"The last key:", u"Последняя клавиша:"), {kMargin - 3, cCard::kTop + 54}, 120);
    cStaticElement &keys = card->AddAnchoredChild(std::make_unique<cStaticElement>(),
                                                  {kMargin + 117, cCard::kTop + 54, 200, 16});
    card->AddAnchoredChild(std::make_unique<cKeyboard>(keys),
                           {kMargin, cCard::kTop + 22, -2 * kMargin - 1, 22});
    return card;
}

std::unique_ptr<cChildElement> MakeFonts()
{
    auto card = std::make_unique<cCard>(Say(u"Fonts", u"Шрифты"));
    int x = kMargin - 3;
    for (const auto &[font, name] : {std::pair{CreateNormalFont(), Say(u"Common", u"Обычный")},
                                     {CreateBoldFont(), Say(u"Bold", u"Жирный")},
                                     {CreateLinkFont(), Say(u"Link", u"Ссылка")},
                                     {GetFont(6, 16), Say(u"Text", u"Текст")},
                                     {GetFont(8, 19, {.isBold = true}), Say(u"Heading", u"Заголовок")},
                                     {GetFont(11, 28), Say(u"Title", u"Название")}}) {
        auto label = std::make_unique<cStaticElement>(name);
        label->SetFont(font);
        const int width = label->GetPreferredSize().width;
        card->AddAnchoredChild(std::move(label), {x, cCard::kTop, width, 36});
        x += width + 48;
    }
    auto panel = std::make_unique<cPanelChild>(Say(u"A panel with a text", u"Панель с текстом"));
    panel->SetBorderColour(GetUiTheme().GetColour(kFrame));
    card->AddAnchoredChild(std::move(panel), {-kMargin - 1 - 300, kMargin, 300, -2 * kMargin - 1});
    return card;
}

} // namespace

std::unique_ptr<cChildElement> MakeTextPage()
{
    auto page = std::make_unique<cChildElement>();
    constexpr int kWide = 616;
    page->AddAnchoredChild(MakeLabels(), {0, 0, kWide, 328});
    page->AddAnchoredChild(MakeNames(), {kWide + 16, 0, -kWide - 17, 328});
    page->AddAnchoredChild(std::make_unique<cScrollCard>(), {0, 344, kWide, 220});
    page->AddAnchoredChild(MakeKeyboard(), {kWide + 16, 344, -kWide - 17, 220});
    page->AddAnchoredChild(MakeFonts(), {0, 580, -1, 104});
    return page;
}

} // namespace tessaro::gallery
