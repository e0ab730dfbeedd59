/*
 * Joins a bar of buttons and a list, and turns what happens in them into three calls for the
 * derived class. A press reaches OnButton with the button's id, an activated row reaches
 * OnActivated with the number its first column carries, and a new selection reaches
 * OnSelectionChanged. What matches none of these goes on to cPanelChild.
 */
#include "viewers/hex/panels/list_panel.h"

#include "viewers/hex/hex_basics.h"

namespace tessaro {

void DressHexBar(cAppBarChild &bar, double scale)
{
    // Static because the bar is handed its address, which has to stay valid after this function
    // returns. It is filled once, at the first call.
    static const cPictureMap kSigns = [] {
        cPictureMap signs;
        for (int art = int(eArt::ArrowLeft); art <= int(eArt::SegmentEnd); ++art)
            signs.Set(art, GetArtwork(eArt(art)));
        return signs;
    }();
    bar.SetPictureSource(&kSigns);
    bar.SetScaleForDpi(scale);
    bar.SetColours(kHexIconColour, kHexPaper);
}

cHexListPanel::cHexListPanel(std::string_view section, std::initializer_list<sButton> buttons)
    : section_(section), bar_(AddChild(std::make_unique<cAppBarChild>())),
      list_(AddChild(std::make_unique<cListViewChild>()))
{
    SetBackColour(kHexPaper);
    DressHexBar(bar_, 0.66);
    for (const sButton &button : buttons)
        bar_.SetButton(button.id, LangText(button.hint), int(button.art));
    list_.SetConsumesEnterKey(true);
}

void cHexListPanel::OnInit()
{
    const int height = bar_.GetBarHeight();
    bar_.SetPlace({0, 0, -1, height});
    list_.SetPlace({0, height, -1, -(height + 1)});
}

std::optional<uint64_t> cHexListPanel::GetSelectedData() const
{
    const int item = list_.GetNextSelectedItemId();
    // A missing row becomes nullopt and not 0, since 0 is a valid position.
    return item == cListViewChild::kNoItem ? std::nullopt : std::optional(list_.GetCellData(item, 0));
}

bool cHexListPanel::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin == &bar_ && action.kind == cAppBarChild::kCommand)
        OnButton(static_cast<cAppBarChild::cAppBarAction &>(action).button);
    else if (&origin == &list_ && action.kind == cListViewChild::kItemActivated)
        OnActivated(list_.GetCellData(static_cast<cListViewChild::cListViewItemAction &>(action).id, 0));
    else if (&origin == &list_ && action.kind == cListViewChild::kSelectionChanged)
        OnSelectionChanged();
    else
        return cPanelChild::HandleAction(origin, action);
    return true;
}

} // namespace tessaro
