/*
 * Builds the strip below the hex view and passes on what people do there. ShowStatus reads
 * everything from the view and keeps no copy, so it has to be called again whenever the view has
 * changed. In the other direction, a click on an item posts its eHexRequest and a choice in the
 * box posts a cCodePageAction; the strip itself does not change the view. Code pages are handled
 * by their index in the table, not by their number.
 */
#include "viewers/hex/panels/status_strip.h"

#include "base/text/code_pages.h"
#include "base/text/format.h"
#include "gui/draw/theme.h"
#include "viewers/hex/hex_basics.h"

namespace tessaro {
namespace {

constexpr uint32_t kItemText = 0x9B8971;
constexpr uint32_t kItemFrame = 0xE6DED8;
constexpr uint32_t kLine = 0xC0C0C0;
constexpr int kItemHeight = 19;
constexpr int kNotAvailable = 74;

} // namespace

std::map<int, std::u16string_view> GetOfferedCodePages()
{
    std::map<int, std::u16string_view> offered;
    // The key comes from FindCodePageIndex, as it does in ShowStatus, so the page of the view
    // selects the matching item. Code pages with several bytes to a character are left out.
    for (const sCodePageName &entry : CodePageTable()) {
        if (IsSingleByteCodePage(entry.codePage))
            offered[FindCodePageIndex(entry.codePage)] = entry.name;
    }
    return offered;
}

_guardchar<char16_t> FormatPosition(const cHexViewChild &view, int64_t position)
{
    return FormatWideText(view.HasHexAddresses() ? u"0x%08llX" : u"%lld", position);
}

class cPanStatusChild::cStatusBarItem : public cStaticElement {
public:
    // Without a request the item is mere decoration: it has no hand cursor, and a click posts
    // nothing.
    explicit cStatusBarItem(std::optional<eHexRequest> request) : request_(request)
    {
        SetColours(kItemText, kHexPaper, kItemFrame);
        // A click leaves the keyboard focus where it was.
        SetFocusOnClick(false);
        if (request)
            SetCursorShape(platform::eCursor::Hand);
    }

private:
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown, platform::sModifiers) override
    {
        if (click_.Follow(*this, at, button, isDown) && request_)
            PostActionKind(*request_);
    }

    const std::optional<eHexRequest> request_;
    cClick click_;
};

cPanStatusChild::cPanStatusChild(int height) : lineY_(std::clamp((height - 18) / 4 - 1, 0, 5))
{
    SetBackColour(kHexPaper);
    // Centres the items below the line, one pixel lower. A height of 30 gives lineY_ = 12 / 4 - 1
    // = 2 and y = 2 + 9 / 2 + 1 = 7. Low strips have the line at 0, and from a height of 42 on it
    // stays at 5.
    const int y = lineY_ + (height - lineY_ - kItemHeight) / 2 + 1;
    const auto add = [&](std::optional<eHexRequest> request, int x, int width) {
        return &AddAnchoredChild(std::make_unique<cStatusBarItem>(request), {x, y, width, kItemHeight});
    };
    position_ = add(kGoToWanted, 4, 110);
    range_ = add(kRangeWanted, 119, 200);
    length_ = add(kRangeWanted, 322, 110);
    // An empty frame to the right of the combo box, which ends at 437 + 208 = 645. No pointer is
    // kept, as its text does not change.
    add(std::nullopt, 650, -656);

    codePage_ = &AddAnchoredChild(std::make_unique<cComboBoxChild>(), {437, y, 208, kItemHeight});
    codePage_->SetEditable(false);
    codePage_->SetMaximumListHeight(300);
    codePage_->GetEdit().SetAllColours(kHexPaper, kItemText, kItemFrame);
    codePage_->GetEdit().SetStateFrameColour(cEditChild::eState::Focused,
                                             GetUiTheme().GetColour(kSelectedFrame));
    for (const auto &[index, name] : GetOfferedCodePages())
        codePage_->AddItem(index, name);
}

void cPanStatusChild::ShowStatus(const cHexViewChild &view)
{
    const _guardchar<char16_t> none(HexText(kNotAvailable));
    const auto [start, length] = view.GetSelection();
    const bool hasData = view.GetDataSize() > 0;
    position_->SetText(hasData ? FormatPosition(view, view.GetCursor()) : u"0");
    range_->SetText(length > 0 ? FormatPosition(view, start) + u'-' + FormatPosition(view, start + length)
                               : none);
    // With data but no selection the length is shown as 0, while the range is shown as not
    // available.
    length_->SetText(hasData ? FormatPosition(view, length) : none);
    codePage_->SelectItem(FindCodePageIndex(view.GetCodePage()));
}

void cPanStatusChild::OnPaint(cCanvas &canvas)
{
    cPanelChild::OnPaint(canvas);
    // Drawn after the base has painted, or the background would cover it.
    canvas.DrawLine({0, lineY_}, {GetWidth(), lineY_}, kLine);
}

bool cPanStatusChild::HandleAction(cChildElement &origin, cChildAction &action)
{
    // The id is the table index that was given to AddItem, which is just what the action carries.
    if (&origin == codePage_ && action.kind == cComboBoxChild::kChanged)
        return PostAction(std::make_shared<cCodePageAction>(codePage_->GetSelectedId()));
    return cPanelChild::HandleAction(origin, action);
}

} // namespace tessaro
