// Labels, and what scrolls.

#include "gallery/page.h"
#include "gui/controls/scroll_bar.h"
#include "gui/controls/static_element.h"
#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"

namespace tessaro::gallery {
namespace {

constexpr int kMargin = cCard::kMargin;

std::unique_ptr<cChildElement> MakeLabels()
{
    auto card = std::make_unique<cCard>(Say(u"Labels", u"Надписи"));
    const auto add = [&](std::u16string_view text, int y, int height = 20) -> cStaticElement & {
        auto label = std::make_unique<cStaticElement>(text);
        label->SetColours(GetUiTheme().GetColour(kText), GetUiTheme().GetColour(kSheetFill),
                          GetUiTheme().GetColour(kFrame));
        return card->AddChild(std::move(label), {kMargin, y, -2 * kMargin - 1, height});
    };
    const _guardchar<char16_t> path =
        u"/home/anna/Документы/2024/Квартальный отчёт для совета директоров, окончательный.xlsx";
    int y = cCard::kTop;
    add(path, y);
    add(path, y += 28).SetTextMode(cStaticElement::eMode::Clipped);
    add(Say(u"In the middle", u"По центру"), y += 28).SetAlignment(eAlign::Centre);
    add(Say(u"To the right", u"Справа"), y += 28).SetAlignment(eAlign::Right);
    add(Say(u"With a picture", u"С картинкой"), y += 28).SetPicture(GetUiTheme().GetPicture(kFolderPicture));
    add({}, y += 28).SetNumberText(1234567, false, u',');
    add(Say(u"Disabled", u"Недоступна"), y += 28).Disable();
    cStaticElement &wrapped =
        add(Say(u"A long text takes as many lines as it needs, and begins a new one where a word ends. "
                u"What does not fit into the height is not shown.",
                u"Длинный текст занимает столько строк, сколько нужно, и переносится там, где кончается "
                u"слово. Что не помещается по высоте, не показывается."),
            y += 28, 64);
    wrapped.SetTextMode(cStaticElement::eMode::Wrapped);
    return card;
}

std::unique_ptr<cChildElement> MakeScripts()
{
    auto card =
        std::make_unique<cCard>(Say(u"Names of files, from everywhere", u"Имена файлов со всего света"));
    int y = cCard::kTop;
    for (const std::u16string_view name :
         {u"Семейный альбом, лето 2019.jpg", u"家庭照片 2019年夏天.jpg", u"ألبوم العائلة صيف 2019.jpg",
          u"परिवार की तस्वीरें 2019.jpg", u"家族の写真と動画.mp4", u"가족 사진 앨범.png",
          u"Ελλάδα – φωτογραφίες.tif", u"אלבום משפחתי.docx", u"Añoranza, Übergröße, Łódź.txt",
          u"🏖️ Sommer 😀 👨‍👩‍👧 🇩🇪.jpg"}) {
        auto label = std::make_unique<cStaticElement>(name);
        label->SetPicture(GetUiTheme().GetPicture(kFilePicture));
        card->AddChild(std::move(label), {kMargin - 3, y, -2 * kMargin, 22});
        y += 24;
    }
    return card;
}

std::unique_ptr<cChildElement> MakeScrollBars()
{
    auto card = std::make_unique<cCard>(Say(u"Scroll bars", u"Полосы прокрутки"));
    int y = cCard::kTop;
    for (const uint64_t range : {uint64_t{20}, uint64_t{200}, uint64_t{5'000'000'000}}) {
        auto bar = std::make_unique<cHScroll>();
        bar->SetRange(range);
        bar->SetPosition(range / 3, false);
        bar->SetLineStep(uint32_t(range / 20));
        bar->SetPageStep(uint32_t(range / 5));
        card->AddChild(std::move(bar), {kMargin, y, 300, 14});
        y += 26;
    }
    int x = kMargin;
    for (const int length : {48, 30, 20, 12}) {
        card->AddChild(std::make_unique<cHScroll>(), {x, y, length, 14});
        x += length + 12;
    }
    x = kMargin + 330;
    for (const int length : {150, 150, 48, 20}) {
        auto bar = std::make_unique<cVScroll>();
        bar->SetPosition(uint64_t(x) % 100, false);
        card->AddChild(std::move(bar), {x, cCard::kTop, 14, length});
        x += 26;
    }
    return card;
}

} // namespace

std::unique_ptr<cChildElement> MakeTextPage()
{
    auto page = std::make_unique<cChildElement>();
    page->SetTransparent(true);
    page->AddChild(MakeLabels(), {0, 16, 520, 340});
    page->AddChild(MakeScripts(), {536, 16, -536 - 17, 340});
    page->AddChild(MakeScrollBars(), {0, 372, 520, 230});
    return page;
}

} // namespace tessaro::gallery
