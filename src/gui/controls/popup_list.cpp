#include "gui/controls/popup_list.h"

#include "gui/controls/button_child.h"
#include "gui/controls/scrollable_element.h"
#include "gui/draw/fonts.h"
#include "gui/draw/theme.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr int kSeparator = 3; // high, with the line in its middle

class cPopupSplitter : public cChildElement {
public:
    explicit cPopupSplitter(uint32_t line) : line_(line) {}

private:
    void OnPaint(cCanvas &canvas) override
    {
        constexpr int kMargin = 5;
        cChildElement::OnPaint(canvas);
        canvas.Fill({kMargin, 1, GetWidth() - kMargin, 2}, line_);
    }

    const uint32_t line_;
};

// The buttons, one below the other.
class cPopupMaster : public cScrollableElement {
public:
    cPopupMaster(const cPopupItems &items, const sPopupStyle &style);

    bool IsEmpty() const { return buttons_.empty(); }
    // With its frame, and without a scroll bar.
    sSize GetPreferredSize() const { return {width_ + 2, GetContentHeight()}; }

private:
    std::unique_ptr<cButtonChild> MakeButton(const sPopupItem &item, const sPopupStyle &style) const;

    void OnHostFocus() override { StartMouseCapture(true); }
    void OnHostKillFocus() override { EndModal(-1); }
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    bool KeyDown(int key, platform::sModifiers held) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

    std::map<const cChildElement *, int> buttons_;
    int width_ = 0; // of the widest
};

cPopupMaster::cPopupMaster(const cPopupItems &items, const sPopupStyle &style)
{
    const cWYTheme &theme = GetUiTheme();
    const uint32_t back = style.back.value_or(theme.GetColour(kFill));
    const uint32_t text = style.text.value_or(theme.GetColour(kText));
    SetBackColour(back);
    SetFrameColour(style.frame.value_or(theme.GetColour(kFrame)));

    int y = 1; // below the frame
    for (const auto &[id, item] : items) {
        if (item.text.empty() && !item.picture)
            continue;
        if (item.hasSeparator) {
            auto splitter = std::make_unique<cPopupSplitter>(platform::Blended(back, text, 100));
            splitter->SetBackColour(back);
            AddAnchoredChild(std::move(splitter), {1, y, -3, kSeparator});
            y += kSeparator;
        }
        std::unique_ptr<cButtonChild> button = MakeButton(item, style);
        const int picture = item.picture ? item.picture->GetHeight() : 0;
        const int letters = (style.font ? style.font : CreateNormalFont())->Height();
        const int height = item.height > 0 ? item.height : std::max(letters, picture) + 7;
        width_ = std::max(width_, button->GetPreferredWidth());
        cButtonChild &added = AddAnchoredChild(std::move(button), {1, y, -3, height});
        y += height;
        buttons_[&added] = id;
        if (id == style.selected)
            added.RequestFocus();
    }
    SetContentHeight(y + 1);
    if (!IsEmpty())
        SetLineSteps(0, y / int(buttons_.size()));
}

std::unique_ptr<cButtonChild> cPopupMaster::MakeButton(const sPopupItem &item, const sPopupStyle &style) const
{
    using eState = cButtonChild::eState;
    auto button = std::make_unique<cButtonChild>(item.text);
    button->SetFrameStyle(cButtonChild::eFrame::Hidden);
    button->SetBackColour(GetBackColour());
    button->SetFont(style.font);
    button->SetPicture(item.picture);
    button->SetHint(item.hint);
    if (style.text)
        button->SetTextColours(*style.text);
    if (style.highlight) {
        const auto face = std::make_shared<const cPicture>(
            sSize{1, 1}, 0xFF000000 | WithRedAndBlueSwapped(*style.highlight));
        for (const eState state : {eState::Focused, eState::Hovered, eState::Pressed}) {
            button->SetStateColourPair(state, *style.highlight, *style.highlight);
            button->SetStatePictureRef(state, face);
        }
    }
    return button;
}

// The popup has all of the mouse, so a press anywhere else comes here too.
void cPopupMaster::OnMouseButton(sPoint at, platform::eMouseButton /*button*/, bool isDown,
                                 platform::sModifiers /*held*/)
{
    if (isDown && !sRect::At({}, GetSize()).Contains(at))
        EndModal(-1);
}

bool cPopupMaster::KeyDown(int key, platform::sModifiers held)
{
    if (key != platform::kKeyEscape)
        return cScrollableElement::KeyDown(key, held);
    EndModal(-1);
    return true;
}

bool cPopupMaster::HandleAction(cChildElement &origin, cChildAction &action)
{
    const auto chosen = buttons_.find(&origin);
    if (chosen == buttons_.end() || action.kind != kPressed)
        return cScrollableElement::HandleAction(origin, action);
    EndModal(chosen->second);
    return true;
}

} // namespace

int ShowPopupMenuAt(cChildElement &owner, const cPopupItems &items, sPoint at, const sPopupStyle &style)
{
    auto list = std::make_unique<cPopupMaster>(items, style);
    if (list->IsEmpty())
        return -1;
    const sRect room = owner.GetWorkArea();
    const int below = room.bottom - at.y;
    const int above = at.y - room.top;

    const sSize whole = list->GetPreferredSize();
    const int height = style.maximumHeight > 0 ? std::min(whole.height, style.maximumHeight) : whole.height;
    const bool isAbove = height > below && above > below;
    sSize size{whole.width, std::min(height, isAbove ? above : below)};
    if (size.height < whole.height)
        size.width += GetUiTheme().GetMetric(kScrollBarThickness);
    size.width = std::max(size.width, style.minimumWidth);
    const int x = std::max(std::min(at.x, room.right - size.width), room.left);
    return owner.RunModalFormAt(sRect::At({x, isAbove ? at.y - size.height : at.y}, size), std::move(list));
}

} // namespace tessaro
