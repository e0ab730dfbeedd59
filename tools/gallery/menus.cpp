// What opens beside an element: lists to choose from, and hints.

#include "gallery/page.h"
#include "gui/controls/buttons/button_child.h"
#include "gui/controls/fields/popup_list.h"
#include "gui/controls/labels/static_element.h"
#include "gui/draw/theme.h"

namespace tessaro::gallery {
namespace {

constexpr int kMargin = cCard::kMargin;

cPopupItems MakeMenu()
{
    const cWYTheme &theme = GetUiTheme();
    cPopupItems items;
    items[1] = {.text = Say(u"Open", u"Открыть"), .picture = theme.GetPicture(kOpenPicture)};
    items[2] = {.text = Say(u"Save as...", u"Сохранить как..."), .picture = theme.GetPicture(kSavePicture)};
    items[3] = {.text = Say(u"New folder", u"Новая папка"),
                .picture = theme.GetPicture(kNewFolderPicture),
                .hasSeparator = true};
    return items;
}

cPopupItems MakeLongList()
{
    cPopupItems items;
    for (int partition = 1; partition <= 100; ++partition)
        items[partition].text = Say(u"Partition ", u"Раздел ") + char16_t(u'0' + partition / 10 % 10) +
                                char16_t(u'0' + partition % 10);
    return items;
}

class cMenuCard : public cCard {
public:
    cMenuCard() : cCard(Say(u"Menus", u"Меню"))
    {
        const sPopupStyle coloured{
            .back = 0x8A6131, .text = 0xFFFFFF, .hovered = sPopupLook::Solid(0xA67B48)};
        int x = kMargin;
        for (const sMenu &menu : {sMenu{Say(u"Menu", u"Меню"), MakeMenu(), {}},
                                  {Say(u"Long list", u"Длинный список"), MakeLongList(), {}},
                                  {Say(u"A short window on it", u"Он же в коротком окне"),
                                   MakeLongList(),
                                   {.minimumWidth = 180, .maximumHeight = 200}},
                                  {Say(u"In other colours", u"Другие цвета"), MakeMenu(), coloured}}) {
            auto button = std::make_unique<cButtonChild>(menu.name);
            button->SetCaptionAlignment(eAlign::Centre);
            menus_.emplace_back(&AddAnchoredChild(std::move(button), {x, kTop, 180, 28}), menu);
            x += 196;
        }
    }

private:
    struct sMenu {
        _guardchar<char16_t> name;
        cPopupItems items;
        sPopupStyle style; // the item that was chosen last is selected
    };

    bool HandleAction(cChildElement &origin, cChildAction &action) override
    {
        for (auto &[button, menu] : menus_) {
            if (button != &origin || action.kind != kPressed)
                continue;
            const sPoint corner = origin.GetScreenPos();
            const cElementRef self(this);
            const int chosen =
                ShowPopupMenuAt(*this, menu.items, {corner.x, corner.y + origin.GetHeight() + 1}, menu.style);
            if (self && chosen >= 0)
                menu.style.selected = chosen;
            return true;
        }
        return cCard::HandleAction(origin, action);
    }

    std::vector<std::pair<cButtonChild *, sMenu>> menus_;
};

std::unique_ptr<cChildElement> MakeHints()
{
    auto card = std::make_unique<cCard>(Say(u"Hints", u"Подсказки"));
    const auto add = [&](const _guardchar<char16_t> &text, const _guardchar<char16_t> &hint, eHintPlace where,
                         int x) {
        auto label = std::make_unique<cStaticElement>(text);
        label->SetAlignment(eAlign::Centre);
        label->SetHint(hint, where);
        card->AddAnchoredChild(std::move(label), {x, cCard::kTop, 180, 28});
    };
    add(Say(u"Below", u"Снизу"), Say(u"The file system", u"Файловая система"), eHintPlace::Below, kMargin);
    add(Say(u"Above", u"Сверху"), Say(u"The file system", u"Файловая система"), eHintPlace::Above,
        kMargin + 196);
    add(Say(u"In several lines", u"В несколько строк"),
        Say(u"The file system is damaged.\nMost of its files can be read.",
            u"Файловая система повреждена.\nБольшинство файлов можно прочитать."),
        eHintPlace::Below, kMargin + 2 * 196);
    return card;
}

} // namespace

std::unique_ptr<cChildElement> MakeMenuPage()
{
    auto page = std::make_unique<cChildElement>();
    page->AddAnchoredChild(std::make_unique<cMenuCard>(), {0, 0, -1, 96});
    page->AddAnchoredChild(MakeHints(), {0, 112, -1, 96});
    return page;
}

} // namespace tessaro::gallery
