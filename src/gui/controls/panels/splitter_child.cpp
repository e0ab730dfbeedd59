/*
 * Places panes side by side with a bar behind each, and lets people move the bars with the mouse
 * or the keys. Setters and moves only store a size in panes_, in pixels or as a share; Relayout
 * turns these into rectangles. In absolute mode the panes decide how wide the splitter is, in
 * proportional mode they divide the width it has. Dragging and arrow keys both end in MoveBar. F8
 * walks through the bars of this splitter and of those inside it, and then gives the focus back to
 * where it was.
 */
#include "gui/controls/panels/splitter_child.h"

#include "gui/core/window_holder.h"
#include "gui/draw/theme.h"

#include <algorithm>
#include <cmath>

namespace tessaro {
namespace {

// Both the default and the lower limit of SetBarWidth.
constexpr int kThinnestBar = 3;
constexpr int kKeyF8 = platform::kKeyF1 + 7;
constexpr int kKeyStep = 10;

int MinWidthOf(const cChildElement &element) { return std::max(element.GetMinSize().width, 0); }

double ShareOf(int pixels, int width)
{
    // Taking at least 100 as the whole avoids a division by zero, and the limit keeps a share
    // below 1: 50 of 200 gives 0.25, 300 of 200 gives 0.995.
    const int whole = std::max(width, 100);
    return double(std::min(pixels, whole - 1)) / whole;
}

} // namespace

cSplitterChild::cSplitterChild() : barWidth_(kThinnestBar), lineColour_(GetUiTheme().GetColour(kSplitterLine))
{
    SetBackColour(GetUiTheme().GetColour(kSplitterFill));
    SetCursorShape(platform::eCursor::WestEast);
    SetRedrawsOnResize(true);
}

// --- The panes

bool cSplitterChild::AdoptPane(int id, std::unique_ptr<cChildElement> element, int size)
{
    if (id < 0 || !element)
        return false;
    // A pane with the same id is replaced. It leaves panes_ before its element is removed, so that
    // no layout in between can meet a pointer to it.
    if (const auto old = panes_.extract(id))
        RemoveChild(*old.mapped().element);
    cChildElement &added = AddChild(std::move(element));
    panes_[id].element = &added;
    // Negative sizes are raised to 0 because SetPaneSize would refuse them and skip the layout.
    SetPaneSize(id, std::max(size, 0));
    PostActionKind(kPanesChanged);
    return true;
}

bool cSplitterChild::SetPaneSize(int id, int size)
{
    const auto found = panes_.find(id);
    if (found == panes_.end() || size < 0)
        return false;
    found->second.pixels = size;
    // The share would win over the new pixels. Without it the next proportional layout works out a
    // new one.
    found->second.share.reset();
    Relayout();
    return true;
}

int cSplitterChild::GetPaneSize(int id) const
{
    const auto found = panes_.find(id);
    if (found == panes_.end())
        return 0;
    const sPane &pane = found->second;
    // A share is taken of the whole width, bars included, so this can differ from the width the
    // element was given.
    return pane.share ? int(std::lround(*pane.share * GetWidth())) : pane.pixels;
}

int cSplitterChild::GetPanesWidth() const
{
    int width = 0;
    for (const auto &[id, pane] : panes_) {
        // Counts a bar behind the last pane too.
        if (pane.element->IsVisible())
            width += pane.element->GetWidth() + barWidth_;
    }
    return width;
}

std::vector<cSplitterChild::sPane *> cSplitterChild::GetVisiblePanes()
{
    std::vector<sPane *> visible;
    for (auto &[id, pane] : panes_) {
        if (pane.element->IsVisible())
            visible.push_back(&pane);
    }
    return visible;
}

// --- Settings

void cSplitterChild::SetProportional(bool isProportional)
{
    // GetPaneSize still sees the old share while the new value is built, so the present size is
    // kept as pixels. Shares are then worked out anew from these if the new mode needs them.
    for (auto &[id, pane] : panes_)
        pane = {.element = pane.element, .pixels = GetPaneSize(id), .share = {}};
    isProportional_ = isProportional;
    Relayout();
}

void cSplitterChild::SetFiller(int minimumWidth, std::unique_ptr<cChildElement> filler)
{
    // filler_ is cleared before the removal so that it does not point to a removed element. A null
    // filler just takes the old one away.
    if (cChildElement *old = std::exchange(filler_, nullptr))
        RemoveChild(*old);
    filler_ = filler ? &AddChild(std::move(filler)) : nullptr;
    minTotalWidth_ = minimumWidth;
    Relayout();
}

void cSplitterChild::SetMinTotalWidth(int width)
{
    if (std::exchange(minTotalWidth_, width) != width)
        Relayout();
}

void cSplitterChild::SetBarWidth(int width)
{
    // A bar also has to be wide enough to be gripped, as only its own width reacts to the mouse.
    barWidth_ = std::max(width, kThinnestBar);
    Relayout();
}

void cSplitterChild::SetColours(uint32_t line, uint32_t bar)
{
    Change(lineColour_, line);
    SetBackColour(bar);
}

void cSplitterChild::SetLineMargins(int top, int bottom)
{
    Change(lineTop_, top);
    Change(lineBottom_, bottom);
}

void cSplitterChild::SetLocked(bool isLocked)
{
    // The mouse and the search for movable bars both ask for this; sizes can still be set by the
    // program.
    isLocked_ = isLocked;
    SetCursorShape(isLocked ? platform::eCursor::Arrow : platform::eCursor::WestEast);
}

// --- Layout. Where the splitter changes its own size it gets here again, and then changes nothing.

void cSplitterChild::Relayout()
{
    // At width 0 the shares would be taken of 100 and then kept: a pane of 50 pixels would get
    // half of whatever width comes later.
    if (isProportional_ && GetWidth() == 0)
        return;
    sSize minimum;
    for (const sPane *pane : GetVisiblePanes()) {
        // Panes stand side by side, so their widths add up, while the tallest decides the height.
        minimum.width += MinWidthOf(*pane->element);
        minimum.height = std::max(minimum.height, pane->element->GetMinSize().height);
    }
    if (minimum != sSize{} && minimum != GetMinSize())
        SetMinSize(minimum);

    if (isProportional_)
        LayOutProportional();
    else
        LayOutAbsolute();
    Invalidate();
}

void cSplitterChild::LayOutAbsolute()
{
    int x = 0;
    for (const sPane *pane : GetVisiblePanes()) {
        pane->element->SetRect(sRect::At({x, 0}, {pane->pixels, GetHeight()}));
        // Goes on from the width the element really has, which may not be the one asked for.
        x += pane->element->GetWidth() + barWidth_;
    }
    // Panes of 100 and 80 with bars of 3 end at 186. With a minimum total of 250 the splitter
    // becomes 250 wide and the filler gets the units from 186 on.
    const int width = std::max({x, minTotalWidth_, GetMinSize().width});
    if (filler_)
        filler_->SetRect({x, 0, width, GetHeight()});

    const sRect before = GetRect();
    if (width != before.Width())
        SetRect({before.left, before.top, before.left + width, before.bottom});
    // Asks for the width again, so the action goes out only if the splitter really changed.
    if (GetWidth() != before.Width())
        PostAction(std::make_shared<cResizeRequestAction>(GetWidth()));
}

// Each pane takes its share of what those before it have left, but leaves the later ones their minimum.
void cSplitterChild::LayOutProportional()
{
    const std::vector<sPane *> panes = GetVisiblePanes();
    double shares = 0;
    int reserved = 0;
    for (sPane *pane : panes) {
        // A pane gets its share at the first layout that shows it and keeps it, so later resizes
        // scale it.
        if (!pane->share)
            pane->share = ShareOf(pane->pixels, GetWidth());
        shares += *pane->share;
        reserved += MinWidthOf(*pane->element);
    }
    // There are bars only between the panes here, one fewer than panes.
    int room = GetWidth() - barWidth_ * (int(panes.size()) - 1);
    int x = 0;
    for (const sPane *pane : panes) {
        // Now holds the minimum of the later panes alone.
        reserved -= MinWidthOf(*pane->element);
        // Shares need not add up to 1, since each is measured against those still left. With 300
        // units and shares of 0.25, 0.25 and 0.5 the widths are 75, then a third of 225, then the
        // remaining 150. The last pane gets 1, which takes up rounding errors and avoids 0 / 0.
        const double part = shares > *pane->share ? *pane->share / shares : 1;
        const int width = std::min(int(std::lround(part * room)), room - reserved);
        pane->element->SetRect(sRect::At({x, 0}, {width, GetHeight()}));
        x += pane->element->GetWidth() + barWidth_;
        room -= pane->element->GetWidth();
        shares -= *pane->share;
    }
}

void cSplitterChild::OnPaint(cCanvas &canvas)
{
    cChildElement::OnPaint(canvas);
    for (const sPane *pane : GetVisiblePanes()) {
        // The middle of the bar: for a width of 3, one unit behind the pane's edge.
        const int x = pane->element->GetRect().right + barWidth_ / 2;
        canvas.DrawLine({x, lineTop_}, {x, GetHeight() - lineBottom_}, lineColour_);
    }
    // Drawn after the lines, because it covers the whole bar.
    if (keyedBar_) {
        const int x = panes_.at(*keyedBar_).element->GetRect().right;
        canvas.Fill({x, 0, x + barWidth_, GetHeight()}, GetUiTheme().GetColour(kSelectedFill));
    }
}

// --- Dragging

void cSplitterChild::OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                                   platform::sModifiers /*held*/)
{
    if (button != platform::eMouseButton::Left)
        return;
    // Each press or release of the left button first ends the drag before it, so a release needs
    // nothing more.
    drag_.reset();
    ReleaseMouseCapture();
    if (!isDown || isLocked_)
        return;
    for (const auto &[id, pane] : panes_) {
        // How far into the bar it was taken. OnMouseMove subtracts it so that the bar does not
        // jump to the pointer.
        const int grip = at.x - pane.element->GetRect().right;
        if (pane.element->IsVisible() && grip >= 0 && grip < barWidth_) {
            drag_ = {id, grip};
            StartMouseCapture();
            return;
        }
    }
}

void cSplitterChild::OnMouseMove(sPoint at)
{
    // With the pointer at 150, a grip of 2 and a pane that begins at 40, the pane is to be 108
    // wide.
    if (drag_)
        MoveBar(drag_->pane, at.x - drag_->grip - panes_.at(drag_->pane).element->GetRect().left);
}

// So that the pane left of it is that wide, if it may be.
void cSplitterChild::MoveBar(int id, int width)
{
    sPane &pane = panes_.at(id);
    // The minimum holds in both modes; the limit on the other side exists only in ShareWithNext,
    // as an absolute splitter can grow.
    width = std::max(width, MinWidthOf(*pane.element));
    if (isProportional_)
        ShareWithNext(pane, width);
    else
        pane.pixels = width;
    Relayout();
    PostActionKind(kPanesChanged);
}

// What the one gains the other loses; the rest of the panes stay as they are.
void cSplitterChild::ShareWithNext(sPane &pane, int width)
{
    const std::vector<sPane *> panes = GetVisiblePanes();
    const auto found = std::ranges::find(panes, &pane);
    // True for the last visible pane and for a hidden one, which have no neighbour to trade with.
    if (panes.end() - found < 2)
        return;
    sPane &next = *found[1];
    const int both = pane.element->GetWidth() + next.element->GetWidth();
    if (both == 0)
        return;
    const double shares = pane.share.value_or(0) + next.share.value_or(0);
    // Widths of 100 and 200 with shares of 0.2 and 0.4, moved to 150, give 0.3 each. The sum stays
    // 0.6, which is why the other panes keep their widths. The neighbour keeps its minimum.
    pane.share = shares * std::min(width, both - MinWidthOf(*next.element)) / both;
    next.share = shares - *pane.share;
}

// --- Keys

// The outer ones first. Nothing stands behind the last pane of a proportional splitter.
std::vector<cSplitterChild::sBar> cSplitterChild::FindMovableBars(cChildElement &within)
{
    std::vector<sBar> bars;
    std::vector<cChildElement *> ahead{&within};
    // The list grows while it is walked, which gives the order level by level. An index stays
    // valid when the vector moves its memory.
    for (size_t i = 0; i < ahead.size(); ++i) {
        // Leaves out everything inside a hidden or disabled element as well.
        if (!ahead[i]->IsVisible() || !ahead[i]->IsEnabled())
            continue;
        for (const auto &child : ahead[i]->GetChildren())
            ahead.push_back(child.get());
        auto *splitter = dynamic_cast<cSplitterChild *>(ahead[i]);
        // Only its own bars are left out; its children are in the list already, so splitters
        // inside a locked one still count.
        if (!splitter || splitter->isLocked_)
            continue;
        for (const auto &[id, pane] : splitter->panes_) {
            if (pane.element->IsVisible() &&
                (!splitter->isProportional_ || &pane != splitter->GetVisiblePanes().back()))
                bars.push_back({splitter, id});
        }
    }
    return bars;
}

bool cSplitterChild::FocusNextBarFor(int key, platform::sModifiers held)
{
    cWindowHolder *window = GetWindow();
    if (!window || key != kKeyF8 || held != platform::sModifiers{})
        return false;
    const std::vector<sBar> bars = FindMovableBars(*this);
    const auto keyed =
        std::ranges::find_if(bars, [](const sBar &bar) { return bar.splitter->keyedBar_ == bar.pane; });
    const bool isFirst = keyed == bars.end();
    // The element that had the focus before the first bar is handed on from bar to bar. With two
    // bars, F8 leads to the first, to the second and then back to that element.
    const cElementRef before = isFirst ? cElementRef(window->GetFocused()) : keyed->splitter->focusedBefore_;
    if (const auto next = isFirst ? bars.begin() : keyed + 1; next != bars.end()) {
        next->splitter->focusedBefore_ = before;
        // The bar is set before the focus moves, so the splitter already takes arrow keys and
        // Enter when it gets the focus.
        next->splitter->SetKeyedBar(next->pane);
        window->Focus(next->splitter, eFocusReason::Program);
    } else if (before) {
        window->Focus(before.Get(), eFocusReason::Program);
    }
    // The key counts as used wherever there is a bar to move, even on the way back.
    return !bars.empty();
}

void cSplitterChild::SetKeyedBar(std::optional<int> pane)
{
    Change(keyedBar_, pane);
    // Taken only while a bar is chosen; otherwise these keys stay free for others.
    SetConsumesArrowKeys(pane.has_value());
    SetConsumesEnterKey(pane.has_value());
}

bool cSplitterChild::KeyDown(int key, platform::sModifiers held)
{
    return FocusNextBarFor(key, held) || cChildElement::KeyDown(key, held);
}

bool cSplitterChild::OnKeyDown(int key, platform::sModifiers /*held*/)
{
    if (!keyedBar_)
        return false;
    // Starts from the width on screen, not from the stored size, so each key press moves the bar
    // from where it is seen.
    const int width = panes_.at(*keyedBar_).element->GetWidth();
    if (key == platform::kKeyLeft || key == platform::kKeyRight)
        MoveBar(*keyedBar_, width + (key == platform::kKeyLeft ? -kKeyStep : kKeyStep));
    else if ((key == platform::kKeyEnter || key == platform::kKeyEscape) && focusedBefore_)
        GetWindow()->Focus(focusedBefore_.Get(), eFocusReason::Program);
    else
        return false;
    return true;
}

// When the focus has only gone to another window, it comes back to the same bar.
void cSplitterChild::OnFocusLost()
{
    if (const cWindowHolder *window = GetWindow(); !window || window->GetFocused() != this)
        SetKeyedBar(std::nullopt);
}

} // namespace tessaro
