/*
 * Shows a path as a row of links and posts the level of the name chosen, be it pressed in the bar
 * or picked from the menu. SetPath makes the links and measures each one once, and LayOut hides
 * them from the root's end until the rest fits. The position in entries_ is the level in both
 * cases.
 */
#include "app/steps/explorer/navi_bar.h"

#include "app/steps/explorer/explorer_look.h"
#include "gui/controls/fields/popup_list.h"
#include "gui/look/wizard_look.h"

#include <algorithm>

namespace tessaro {

cNVWNaviBar::cNVWNaviBar() : overflow_(AddAnchoredChild(std::make_unique<cLinkElement>(), {5, 0, 24, -1}))
{
    SetBackColour(palette::kBody);
    overflow_.SetColours(palette::kName, palette::kBody, palette::kBody);
    overflow_.SetPicture(GetArtwork(eArt::PathOverflow));
    overflow_.Hide();
}

void cNVWNaviBar::SetPath(const std::vector<std::u16string_view> &names)
{
    for (const sEntry &entry : std::exchange(entries_, {}))
        RemoveChild(*entry.link);
    for (const std::u16string_view name : names) {
        cLinkElement &link = AddChild(std::make_unique<cLinkElement>(name));
        link.SetColours(palette::kName, palette::kBody, palette::kBody);
        link.SetFont(GetWizardSubtitleFont());
        link.SetPicture(GetArtwork(eArt::PathSeparator));
        // Measured with the separator picture in place, so the width also suffices for a link that
        // later shows none.
        entries_.push_back({&link, link.GetPreferredSize().width + 3});
    }
    LayOut();
}

void cNVWNaviBar::LayOut()
{
    int remaining = 0;
    for (const sEntry &entry : entries_)
        remaining += entry.width;
    // With widths of 100, 80 and 60 in a bar of 200, the sum of 240 brings up the overflow link.
    // If that takes 29, 171 remain: the first link is hidden at 240, the others show at 140 and
    // 60.
    overflow_.Show(!entries_.empty() && remaining >= GetWidth());
    const int left = overflow_.IsVisible() ? overflow_.GetWidth() + 5 : 0;
    int x = left;
    for (const auto &[link, width] : entries_) {
        // Here remaining covers this link and all after it. It only shrinks, so the hidden links
        // are those nearest the root.
        link->Show(remaining <= GetWidth() - left);
        remaining -= width;
        if (!link->IsVisible())
            continue;
        link->SetPicture(x == left ? nullptr : GetArtwork(eArt::PathSeparator));
        link->SetPadding(x == left ? 6 : 2);
        link->SetRect(sRect::At({x, 0}, {width, GetHeight()}));
        x += width;
    }
}

void cNVWNaviBar::ShowOverflowMenu()
{
    cPopupItems items;
    // Stops at the first visible link. The item keys are levels, so the chosen key can be posted
    // as it is.
    for (size_t level = 0; level < entries_.size() && !entries_[level].link->IsVisible(); ++level)
        items[static_cast<int>(level)].text = entries_[level].link->GetText();
    const sPoint corner = overflow_.GetScreenPos();
    const int chosen = ShowPopupMenuAt(*this, items, {corner.x, corner.y + overflow_.GetHeight() + 2},
                                       {.font = GetWizardSubtitleFont(),
                                        .back = palette::kBody,
                                        .text = 0x4D3D3B,
                                        .frame = palette::kAccent});
    if (chosen >= 0)
        PostAction(std::make_shared<cButtonPressAction>(size_t(chosen)));
}

bool cNVWNaviBar::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (action.kind != kPressed)
        return cChildElement::HandleAction(origin, action);
    if (&origin == &overflow_)
        ShowOverflowMenu();
    else if (const auto entry = std::ranges::find(entries_, &origin, &sEntry::link); entry != entries_.end())
        PostAction(std::make_shared<cButtonPressAction>(size_t(entry - entries_.begin())));
    return true;
}

} // namespace tessaro
