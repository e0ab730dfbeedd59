#include "gallery/page.h"

#include "gui/controls/labels/static_element.h"
#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"
#include "gui/language/language.h"

namespace tessaro::gallery {

_guardchar<char16_t> Say(std::u16string_view english, std::u16string_view russian)
{
    return _guardchar<char16_t>(GetUiLanguage() == kRussian ? russian : english);
}

cCard::cCard(std::u16string_view heading)
{
    auto label = std::make_unique<cStaticElement>(heading);
    label->SetFont(GetFont(7, 16, {.isBold = true}));
    label->SetTextColourValue(GetUiTheme().GetColour(kMessageHeading));
    AddAnchoredChild(std::move(label), {kMargin - 3, 14, -2 * kMargin, 20});
}

void cCard::AddNote(std::u16string_view text, sPoint at, int width, eAlign align)
{
    auto note = std::make_unique<cStaticElement>(text);
    note->SetTextColourValue(GetUiTheme().GetColour(kDisabledText));
    note->SetAlignment(align);
    AddAnchoredChild(std::move(note), {at.x, at.y, width, 16});
}

void cCard::OnPaint(cCanvas &canvas)
{
    const cWYTheme &theme = GetUiTheme();
    canvas.DrawRect({0, 0, GetWidth(), GetHeight()}, theme.GetColour(kFill), theme.GetColour(kFrame));
}

std::span<const sPage> Pages()
{
    static constexpr sPage kPages[] = {
        {u"Buttons", u"Кнопки", MakeButtonPage},
        {u"Texts and scrolling", u"Тексты и прокрутка", MakeTextPage},
        {u"Fields", u"Поля", MakeFieldPage},
        {u"Bars", u"Панели", MakeBarPage},
        {u"Menus and hints", u"Меню и подсказки", MakeMenuPage},
        {u"Lists", u"Списки", MakeListPage},
        {u"Grids", u"Сетки", MakeGridPage},
        {u"Dialogs", u"Диалоги", MakeFormPage},
        {u"Hex", u"Байты", MakeHexPage},
    };
    return kPages;
}

} // namespace tessaro::gallery
