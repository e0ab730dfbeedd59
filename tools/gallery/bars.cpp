// Rows of buttons, and a picture with parts to click.

#include "gallery/page.h"
#include "gui/controls/bars/app_bar_child.h"
#include "gui/controls/bars/tool_bar_child.h"
#include "gui/controls/labels/static_element.h"
#include "gui/controls/number_text.h"
#include "gui/controls/picture_element.h"
#include "gui/draw/artwork.h"
#include "gui/draw/theme.h"

namespace tessaro::gallery {
namespace {

constexpr int kMargin = cCard::kMargin;

// Tells in its corner which number it has heard last.
class cListeningCard : public cCard {
public:
    // The card owns the label, and heard_ merely refers to it, which holds as long as the card
    // lives.
    explicit cListeningCard(std::u16string_view heading)
        : cCard(heading), heard_(AddAnchoredChild(std::make_unique<cStaticElement>(), {-217, 16, 200, 16}))
    {
        heard_.SetAlignment(eAlign::Right);
    }

private:
    // Tells the kinds of action apart by their type, since all controls on the card report through
    // this one method. What it does not know goes on to cCard, whose answer then counts.
    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        const _guardchar<char16_t> pressed = Say(u"Pressed: ", u"Нажато: ");
        if (const auto *button = dynamic_cast<cToolBarChild::cTbButtonAction *>(&action))
            heard_.SetText(pressed + NumberText(button->id));
        else if (const auto *command = dynamic_cast<cAppBarChild::cAppBarAction *>(&action))
            heard_.SetText(pressed + NumberText(command->button) + u"." + NumberText(command->variant));
        else if (const auto *zone = dynamic_cast<cPictureElement::cActiveZoneAction *>(&action))
            heard_.SetText(pressed + NumberText(zone->id));
        else
            return cCard::HandleAction(origin, action);
        return true;
    }

    cStaticElement &heard_;
};

// Places a note and a tool bar below it in a grid of two columns. The card owns the bar; the
// reference is for setting it up further.
cToolBarChild &AddToolBar(cCard &card, int number, std::u16string_view note, int width)
{
    // Even numbers go to the left column, odd ones to the right: number 3 stands 480 to the right
    // and one row of 56 down.
    const sPoint at{kMargin + number % 2 * 480, cCard::kTop + number / 2 * 56};
    card.AddNote(note, {at.x - 3, at.y}, 400);
    auto &bar = card.AddAnchoredChild(std::make_unique<cToolBarChild>(), {at.x, at.y + 18, width, 24});
    bar.SetStatePictureList(cButtonChild::eState::Normal, &GetUiTheme().GetPictures());
    return bar;
}

// The bars share these numbers, so the card tells which button was pressed but not on which bar.
// Button 4 is switched off to show that state, after it has been set.
void AddCommands(cToolBarChild &bar)
{
    bar.SetButton(1, Say(u"Home", u"Домой"), kHomePicture);
    bar.SetButton(2, Say(u"Places", u"Места"), kPlacesPicture);
    bar.SetButton(3, Say(u"New folder", u"Новая папка"), kNewFolderPicture);
    bar.SetButton(4, Say(u"Open", u"Открыть"), kOpenPicture);
    bar.SetButton(5, Say(u"Save", u"Сохранить"), kSavePicture);
    bar.EnableButton(4, false);
}

std::unique_ptr<cChildElement> MakeToolBars()
{
    auto card = std::make_unique<cListeningCard>(Say(u"Tool bars", u"Панели инструментов"));
    AddCommands(AddToolBar(*card, 0, Say(u"Flat", u"Плоская"), 460));

    cToolBarChild &framed = AddToolBar(*card, 1, Say(u"Framed", u"С рамками"), 460);
    framed.SetButtonFrameStyle(cButtonChild::eFrame::Simple);
    AddCommands(framed);

    // The same five buttons as above in a width of 200 instead of 460, which forces some of them
    // into the menu.
    cToolBarChild &cut =
        AddToolBar(*card, 2, Say(u"Too short: the end is in a menu", u"Конец убран в меню"), 200);
    cut.SetOverflowMode(cToolBarChild::eOverflow::End);
    AddCommands(cut);

    cToolBarChild &path =
        AddToolBar(*card, 3, Say(u"The middle is in a menu", u"Середина убрана в меню"), 200);
    path.SetOverflowMode(cToolBarChild::eOverflow::Middle);
    path.SetLeadingCount(1);
    // Button 0 has a picture and no text. The folders follow from 1, as the number is raised
    // before use, so a click on Backup is told as 3.
    path.SetButton(0, {}, kFolderPicture);
    int id = 0;
    for (const std::u16string_view folder : {u"media", u"anna", u"Backup", u"Pictures", u"2015", u"Spring"})
        path.SetButton(++id, folder, kPathArrow);
    return card;
}

// Builds a bar of round buttons at the given scale, centred in a strip 56 high.
void AddAppBar(cCard &card, int x, double scale, uint32_t colour)
{
    // Static because the bars receive its address and go on living after this function returns.
    // Both bars share it, and the second call sets the same entries again.
    static cPictureMap signs;
    // Files the artwork under its own enum value and returns that number, so that a picture is
    // registered in the very call that uses it.
    const auto sign = [](eArt art) {
        signs.Set(int(art), GetArtwork(art));
        return int(art);
    };
    auto &bar = card.AddChild(std::make_unique<cAppBarChild>());
    bar.SetScale(scale);
    bar.SetColours(colour, card.GetBackColour());
    bar.SetPictureSource(&signs);
    bar.SetButton(1, Say(u"Go to", u"Перейти"), sign(eArt::GoTo));
    bar.SetButton(2, Say(u"Find", u"Найти"), sign(eArt::Find));
    bar.SetButton(3, Say(u"Copy", u"Копировать"), sign(eArt::Copy));
    // Variants belong to a button that exists already, here to button 3, and have numbers of their
    // own.
    bar.SetVariant(3, 1, Say(u"Copy as text", u"Копировать как текст"), sign(eArt::CopyText), true);
    bar.SetVariant(3, 2, Say(u"Copy the position", u"Копировать позицию"), sign(eArt::CopyPosition), false);
    bar.SetButton(4, Say(u"Save", u"Сохранить"), sign(eArt::Floppy));
    bar.EnableButton(4, false);
    bar.SetButton(5, Say(u"Settings", u"Настройки"), sign(eArt::Gear));
    // Comes last, for the width and height are asked of the bar and depend on its buttons and
    // scale. A bar 40 high would start 8 below the top of the strip.
    bar.SetPlace({x, cCard::kTop + (56 - bar.GetBarHeight()) / 2, bar.GetContentWidth(), bar.GetBarHeight()});
}

std::unique_ptr<cChildElement> MakeAppBars()
{
    auto card = std::make_unique<cListeningCard>(Say(u"Bars of round buttons", u"Панели круглых кнопок"));
    AddAppBar(*card, 4, 1, 0x917022);
    // The 2.0 matters: 2 / 3 in whole numbers would give a scale of 0.
    AddAppBar(*card, kMargin + 472, 2.0 / 3, GetUiTheme().GetColour(kText));
    return card;
}

std::unique_ptr<cChildElement> MakePicture()
{
    auto card = std::make_unique<cListeningCard>(Say(u"A picture with zones", u"Картинка с зонами"));
    const cPictureRef icon = GetArtwork(eArt::Icon128);
    auto &picture =
        card->AddAnchoredChild(std::make_unique<cPictureElement>(icon), {kMargin, cCard::kTop, 128, 128});
    // Zones are given by their left, top, right and bottom edges, unlike the place of the picture
    // above, which ends in width and height. The two halves meet at 64 and together cover the
    // picture.
    picture.SetTransparent(true);
    picture.SetActiveZone(1, {0, 0, 128, 64});
    // The hint is set apart from the click, so number and edges are repeated and have to be
    // changed together.
    picture.SetHintZone(1, {0, 0, 128, 64}, Say(u"The upper half", u"Верхняя половина"), eHintPlace::Above);
    picture.SetActiveZone(2, {0, 64, 128, 128});
    picture.SetHintZone(2, {0, 64, 128, 128}, Say(u"The lower half", u"Нижняя половина"));
    return card;
}

} // namespace

// Stacks the three cards with gaps of 16: the first ends at 168 and the second starts at 184, ends
// at 312 and is followed at 328. A card that grows needs those below it moved by hand.
std::unique_ptr<cChildElement> MakeBarPage()
{
    auto page = std::make_unique<cChildElement>();
    page->AddAnchoredChild(MakeToolBars(), {0, 0, -1, 168});
    page->AddAnchoredChild(MakeAppBars(), {0, 184, -1, 128});
    page->AddAnchoredChild(MakePicture(), {0, 328, -1, 200});
    return page;
}

} // namespace tessaro::gallery
