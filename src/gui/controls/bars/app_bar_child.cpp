#include "gui/controls/bars/app_bar_child.h"

#include "gui/controls/fields/popup_list.h"
#include "gui/controls/focus_outline.h"
#include "gui/core/hint_master.h"
#include "gui/draw/fonts.h"

#include <algorithm>
#include <climits>
#include <cmath>

namespace tessaro {
namespace {

// Before scaling.
constexpr int kFace = 48;
constexpr int kMargin = 12; // all round it
constexpr int kArrowPart = 18 + 8;
constexpr int kArrowReach = 6; // into the margin before it, for the mouse

// Channel by channel: a part of the icons' colour, a tenth of the bar's, and a lift.
uint32_t Derived(uint32_t icon, uint32_t tenths, uint32_t back, uint32_t lift)
{
    const auto channel = [&](int shift) {
        return (((icon >> shift & 0xFF) * tenths + (back >> shift & 0xFF)) / 10 + lift) << shift;
    };
    return channel(0) | channel(8) | channel(16);
}

} // namespace

cAppBarChild::cAppBarChild() : iconColour_(GetUiTheme().GetColour(kText))
{
    SetWantsFocus(true);
    SetConsumesArrowKeys(true);
    SetConsumesEnterKey(true);
    SetRedrawsOnResize(true);
}

// --- The buttons

cAppBarChild::sVariant *cAppBarChild::FindVariant(int button, int variant)
{
    const auto found = buttons_.find(button);
    return found != buttons_.end() && found->second.variants.contains(variant)
               ? &found->second.variants[variant]
               : nullptr;
}

void cAppBarChild::SetButton(int button, std::u16string_view text, int pictureId)
{
    buttons_[button] = {};
    SetVariant(button, 0, text, pictureId, true);
}

void cAppBarChild::SetVariant(int button, int variant, std::u16string_view text, int pictureId,
                              bool isSelectable)
{
    if (!buttons_.contains(button) || variant < 0)
        return;
    sVariant &changed = buttons_[button].variants[variant];
    if (!text.empty())
        changed.text = text;
    changed.isSelectable = isSelectable;
    changed.isEnabled = true;
    if (pictureId >= 0)
        SetVariantPicture(button, variant, pictureId);
    SetHovered(std::nullopt); // the parts may stand elsewhere now
    Invalidate();
}

void cAppBarChild::SetButtonText(int button, std::u16string_view text)
{
    if (sVariant *variant = FindVariant(button, 0))
        variant->text = text;
    partHint_.reset();
}

void cAppBarChild::SetVariantPicture(int button, int variant, int pictureId)
{
    sVariant *changed = FindVariant(button, variant);
    if (changed && std::exchange(changed->pictureId, pictureId) != pictureId)
        Recolour(*changed);
}

void cAppBarChild::SetVariantEnabled(int button, int variant, bool isEnabled)
{
    if (sVariant *changed = FindVariant(button, variant))
        Change(changed->isEnabled, isEnabled);
}

// --- Sizes

void cAppBarChild::SetScale(double scale)
{
    if (scale == 0)
        return;
    scale_ = scale;
    Recolour();
}

void cAppBarChild::SetScaleForDpi(double factor) { SetScale(std::min(factor * kUsualButtonScale, 1.0)); }

int cAppBarChild::Scaled(double length) const { return int(std::lround(length * scale_)); }

int cAppBarChild::GetBarHeight() const { return Scaled(kFace + 2 * kMargin); }

int cAppBarChild::GetContentWidth() const { return buttons_.empty() ? 0 : LayOut(INT_MAX).back().rect.right; }

std::vector<cAppBarChild::sPart> cAppBarChild::LayOut(int width) const
{
    std::vector<sPart> parts;
    int x = 0;
    const auto add = [&](int button, bool isArrow, int length) {
        const sRect rect = sRect::At({x, Scaled(kMargin)}, {Scaled(length), Scaled(kFace)});
        x = rect.right;
        if (x <= width)
            parts.push_back({button, isArrow, rect});
    };
    for (const auto &[id, button] : buttons_) {
        add(id, false, kFace + 2 * kMargin);
        if (button.variants.size() > 1)
            add(id, true, kArrowPart);
    }
    return parts;
}

std::optional<cAppBarChild::sPart> cAppBarChild::PartAt(sPoint at) const
{
    std::optional<sPart> found;
    for (const sPart &part : LayOut(GetWidth())) {
        sRect reach = part.rect;
        reach.left -= part.isArrow ? Scaled(kArrowReach) : 0;
        if (reach.Contains(at))
            found = part;
    }
    return found;
}

// --- The looks

void cAppBarChild::SetPictureSource(const cPictureMap *pictures)
{
    pictures_ = pictures;
    Recolour();
}

void cAppBarChild::SetColours(uint32_t icon, uint32_t back)
{
    if (icon == iconColour_ && back == GetBackColour())
        return;
    hintFrame_ = hintFrame_.value_or(Derived(icon, 4, back, 88));
    iconColour_ = icon;
    SetBackColour(back);
    Recolour();
}

void cAppBarChild::SetHintColours(std::optional<uint32_t> frame, std::optional<uint32_t> back)
{
    hintFrame_ = frame;
    hintBack_ = back;
}

cAppBarChild::cLooks cAppBarChild::MakeLooks(const cPictureRef &source) const
{
    cLooks looks;
    if (!source)
        return looks;
    looks.fill(source->MakeForScreen({Scaled(source->GetWidth()), Scaled(source->GetHeight())}));
    const uint32_t icon = WithRedAndBlueSwapped(iconColour_);
    const uint32_t back = WithRedAndBlueSwapped(GetBackColour());
    for (size_t i = 0; i < looks[Normal].GetPixels().size(); ++i) {
        const uint32_t alpha = looks[Normal].GetPixels()[i] & 0xFF000000;
        const uint32_t white = looks[Normal].GetPixels()[i] >> 16 & 0xFF;
        const uint32_t normal = platform::Blended(icon, back, white);
        looks[Normal].GetPixels()[i] = alpha | normal;
        looks[Disabled].GetPixels()[i] = alpha | platform::Blended(normal, 0xE0E0E0, 128);
        looks[Hovered].GetPixels()[i] = alpha | platform::Blended(icon, back, white * 92 / 100);
        looks[Pressed].GetPixels()[i] = alpha | platform::Blended(back, icon, white);
    }
    return looks;
}

void cAppBarChild::Recolour(sVariant &variant)
{
    variant.looks = MakeLooks(pictures_ ? pictures_->Find(variant.pictureId) : nullptr);
    Invalidate();
}

void cAppBarChild::Recolour()
{
    arrow_ = MakeLooks(GetArtwork(eArt::DropArrow));
    face_ = MakeLooks(GetArtwork(eArt::Ring));
    focus_ = MakeLooks(GetArtwork(eArt::FocusRing));
    for (uint32_t &pixel : face_[Pressed].GetPixels()) // a solid disc
        pixel = (pixel & 0xFF000000) | WithRedAndBlueSwapped(iconColour_);
    for (auto &[id, button] : buttons_) {
        for (auto &[number, variant] : button.variants)
            Recolour(variant);
    }
}

cAppBarChild::eLook cAppBarChild::LookOf(const sPart &part) const
{
    const sButton &button = buttons_.at(part.button);
    if (!IsEnabledInTree() || !(part.isArrow ? button.IsEnabled() : button.Current().isEnabled))
        return Disabled;
    return part != hovered_ ? Normal : isPressed_ ? Pressed : Hovered;
}

void cAppBarChild::OnPaint(cCanvas &canvas)
{
    cChildElement::OnPaint(canvas);
    for (const sPart &part : LayOut(GetWidth())) {
        const eLook look = LookOf(part);
        const sRect &rect = part.rect;
        const bool isFramed = HasFocus() && isFocusShown_ && part == hovered_;
        if (part.isArrow) {
            const cPicture &arrow = arrow_[look];
            canvas.DrawPictureBlended({rect.left, rect.top + (rect.Height() - arrow.GetHeight()) / 2}, arrow);
            if (isFramed)
                DrawFocusOutline(canvas, rect);
            continue;
        }
        const sPoint at{rect.left + Scaled(kMargin), rect.top};
        canvas.DrawPictureBlended(at, face_[look]);
        canvas.DrawPictureBlended(at, buttons_.at(part.button).Current().looks[look]);
        if (isFramed)
            canvas.DrawPictureBlended(at, focus_[look]);
    }
}

// --- What people do

void cAppBarChild::SetHovered(const std::optional<sPart> &part)
{
    if (part == hovered_)
        return;
    Change(hovered_, part);
    partHint_.reset();
    if (!part || part->isArrow)
        return;
    const sPoint corner = GetScreenPos();
    const sPoint at{corner.x + part->rect.left + 4, corner.y + part->rect.bottom + 4};
    partHint_ =
        cHintMaster::ShowHint(*this, buttons_.at(part->button).Current().text,
                              {.at = at, .back = hintBack_.value_or(GetBackColour()), .frame = hintFrame_});
}

void cAppBarChild::OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                                 platform::sModifiers /*held*/)
{
    if (button != platform::eMouseButton::Left)
        return;
    isFocusShown_ = false;
    SetHovered(PartAt(at));
    const bool isClick = isPressed_ && !isDown && hovered_;
    Change(isPressed_, isDown && hovered_);
    if (isPressed_)
        StartMouseCapture();
    else
        ReleaseMouseCapture();
    if (isClick)
        Press(*hovered_);
}

void cAppBarChild::HoverByKeys(int step)
{
    const std::vector<sPart> parts = LayOut(GetWidth());
    if (parts.empty())
        return;
    isFocusShown_ = true;
    keyedPart_ = std::clamp(keyedPart_ + step, 0, int(parts.size()) - 1);
    SetHovered(parts[size_t(keyedPart_)]);
}

bool cAppBarChild::OnKeyDown(int key, platform::sModifiers /*held*/)
{
    if (key == platform::kKeyLeft || key == platform::kKeyRight)
        HoverByKeys(key == platform::kKeyLeft ? -1 : 1);
    else if ((key == platform::kKeyEnter || key == platform::kKeySpace) && hovered_)
        Press(*hovered_);
    else
        return false;
    return true;
}

void cAppBarChild::OnFocusChanged(eFocusReason /*reason*/, platform::sModifiers /*held*/)
{
    if (isFocusShown_ && IsEnabledInTree())
        HoverByKeys(0);
}

// When the focus has only gone to another window, it comes back as it was.
void cAppBarChild::OnFocusLost()
{
    const cWindowHolder *window = GetWindow();
    isFocusShown_ = isFocusShown_ || (window && window->GetFocused() != this);
    SetHovered(std::nullopt);
}

void cAppBarChild::Press(sPart part)
{
    const sButton &button = buttons_.at(part.button);
    if (part.isArrow)
        ShowVariants(part.button, part.rect.left - Scaled(kFace + 2 * kMargin));
    else if (button.IsEnabled() && button.Current().isEnabled)
        PostAction(std::make_shared<cAppBarAction>(part.button, button.current));
}

void cAppBarChild::ShowVariants(int button, int left)
{
    cPopupItems items;
    for (const auto &[id, variant] : buttons_.at(button).variants) {
        const cPicture &icon = variant.looks[Normal];
        if (variant.isEnabled)
            items[id] = {.text = variant.text,
                         .picture = icon.IsEmpty() ? nullptr : std::make_shared<const cPicture>(icon)};
    }
    const sPoint corner = GetScreenPos();
    const cElementRef self(this);
    const int chosen =
        ShowPopupMenuAt(*this, items, {corner.x + left + 2, corner.y + Scaled(kFace + kMargin) + 2},
                        {.selected = buttons_.at(button).current,
                         .font = GetFont(Scaled(10.5), Scaled(27)),
                         .back = GetBackColour(),
                         .text = Derived(iconColour_, 5, GetBackColour(), 0)});
    // The owner may have changed the button meanwhile.
    const sVariant *variant = self ? FindVariant(button, chosen) : nullptr;
    if (!variant || !variant->isEnabled)
        return;
    if (variant->isSelectable)
        Change(buttons_[button].current, chosen);
    PostAction(std::make_shared<cAppBarAction>(button, chosen));
}

} // namespace tessaro
