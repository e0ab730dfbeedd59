/*
 * Keeps the tree of elements: where they stand, what is painted again, and how they reach texts,
 * actions and the desktop. A new size runs downwards, as Move lays out the children; a request to
 * paint runs upwards through Invalidate, cut at each parent to what shows, until the root passes
 * it to its window. GetWindow climbs to that root too. Init, Agrees, LayOutChildren and
 * TellEnabled loop by index, since a handler that they call may add or remove children.
 */
#include "gui/core/child_element.h"

#include "gui/core/action_queue.h"
#include "gui/core/window_maker.h"
#include "gui/draw/theme.h"
#include "gui/language/language.h"

#include <algorithm>

namespace tessaro {
namespace {

sRect Moved(const sRect &rect, int dx, int dy)
{
    return {rect.left + dx, rect.top + dy, rect.right + dx, rect.bottom + dy};
}

// A length of 50 with a minimum of 60 and a maximum of 40 is cut to 40, then raised to 60. Without
// limits, -3 becomes 0.
int Limited(int length, int minimum, int maximum)
{
    return std::max({maximum > 0 ? std::min(length, maximum) : length, minimum, 0});
}

} // namespace

// The deleter does nothing, as this pointer is only there to be watched: when it goes with the
// element, references to it expire.
cChildElement::cChildElement()
    : self_(this, [](cChildElement *) {}), backColour_(GetUiTheme().GetColour(kFill))
{
}

cChildElement::~cChildElement() = default;

// --- The tree

void cChildElement::Adopt(std::unique_ptr<cChildElement> child, const sPlace &place, ePin pin)
{
    cChildElement &added = *child;
    children_.push_back(std::move(child));
    // The parent comes first, since SetPlace measures against it and GetWindow climbs through it.
    // OnInit then finds the child already placed.
    added.parent_ = this;
    added.pin_ = pin;
    added.SetPlace(place);
    if (GetWindow())
        added.Init();
    // Move marks nothing when the rectangle stays the same, as for a child that is removed and
    // added again at its old place.
    added.Invalidate();
}

std::unique_ptr<cChildElement> cChildElement::RemoveChild(cChildElement &child)
{
    if (child.parent_ != this)
        return nullptr;
    // Done while the parent link is still there, as Invalidate climbs through it to reach the
    // window.
    child.Invalidate();
    if (cWindowHolder *window = GetWindow())
        window->OnRemoving(child);
    // Looked up after OnRemoving, so that a change to the list during that call cannot leave the
    // position stale; a child already taken out gives null.
    const auto found = std::ranges::find(children_, &child, &std::unique_ptr<cChildElement>::get);
    if (found == children_.end())
        return nullptr;
    std::unique_ptr<cChildElement> removed = std::move(*found);
    children_.erase(found);
    removed->parent_ = nullptr;
    return removed;
}

void cChildElement::MoveChildToEnd(const cChildElement &child)
{
    const auto found = std::ranges::find(children_, &child, &std::unique_ptr<cChildElement>::get);
    if (found != children_.end())
        std::rotate(found, found + 1, children_.end());
}

// A child that an OnInit adds is initialised by Adopt, and not a second time here.
void cChildElement::Init()
{
    // The flag stays set when the element is removed, so OnInit does not run again in another
    // window. The walk below still reaches children that were added in between.
    if (!isInitialised_) {
        isInitialised_ = true;
        OnInit();
    }
    for (size_t i = 0; i < children_.size(); ++i)
        children_[i]->Init();
}

bool cChildElement::IsAncestorOf(const cChildElement &element) const
{
    const cChildElement *at = element.parent_;
    while (at && at != this)
        at = at->parent_;
    return at != nullptr;
}

cChildElement *cChildElement::ChildTowards(const cChildElement *element) const
{
    while (element && element->parent_ != this)
        element = element->parent_;
    return const_cast<cChildElement *>(element);
}

cWindowHolder *cChildElement::GetWindow() const
{
    const cChildElement *root = this;
    while (root->parent_)
        root = root->parent_;
    return root->window_;
}

// An element may open a dialog to answer, and be destroyed while that runs.
bool cChildElement::Agrees(bool (cChildElement::*question)())
{
    // Tested before each look at children_, which goes with the element. An element that did not
    // survive its question counts as a refusal, and the first refusal ends the walk.
    const cElementRef self(this);
    if (!(this->*question)())
        return false;
    for (size_t i = 0; self && i < children_.size(); ++i) {
        if (!children_[i]->Agrees(question))
            return false;
    }
    return bool(self);
}

// --- Place and size

sSize cChildElement::Limited(sSize size) const
{
    // A window keeps to the minimum of its root as far as the screen allows; beyond it nothing would show.
    const sSize minimum = window_ ? sSize{} : minimum_;
    return {tessaro::Limited(size.width, minimum.width, maximum_.width),
            tessaro::Limited(size.height, minimum.height, maximum_.height)};
}

void cChildElement::SetRect(const sRect &rect)
{
    place_.reset();
    if (window_)
        window_->Move(rect);
    else
        Move(rect);
}

void cChildElement::SetPlace(const sPlace &place)
{
    place_ = place;
    TakePlace();
}

void cChildElement::TakePlace()
{
    // With nothing to resolve against, the rectangle stays and only the limits are applied anew,
    // as after SetMinSize.
    if (!parent_ || !place_) {
        Move(rect_);
        return;
    }
    // In a pinned direction the child is measured against the whole parent, otherwise against the
    // client area, held within the parent's limits.
    const sSize client = parent_->Limited(parent_->GetClientSize());
    const int across = IsPinnedAcross() ? parent_->GetWidth() : client.width;
    const int down = IsPinnedDown() ? parent_->GetHeight() : client.height;
    // In a length of 200, -1 gives 200 and -21 gives 180; 0 and above stay as they are.
    const auto resolved = [](int value, int length) { return value < 0 ? length + 1 + value : value; };
    Move(sRect::At({resolved(place_->x, across), resolved(place_->y, down)},
                   {resolved(place_->width, across), resolved(place_->height, down)}));
}

void cChildElement::Move(const sRect &rect)
{
    const sRect before = rect_;
    const sRect now = sRect::At({rect.left, rect.top}, Limited(rect.Size()));
    if (now == before)
        return;
    rect_ = now;
    if (parent_)
        parent_->InvalidateChange(*this, before);
    else if (redrawsOnResize_)
        Invalidate();
    // Children stand relative to this element, so a mere move leaves them alone. They are laid out
    // before OnResized, which thus finds those with a place where they now belong.
    if (now.Size() != before.Size()) {
        LayOutChildren();
        OnResized();
    }
}

void cChildElement::LayOutChildren()
{
    for (size_t i = 0; i < children_.size(); ++i) {
        if (children_[i]->place_)
            children_[i]->TakePlace();
    }
}

void cChildElement::SetMinSize(sSize size)
{
    minimum_ = size;
    if (window_)
        window_->SetMinimumSize(size);
    TakePlace();
}

void cChildElement::SetMaxSize(sSize size)
{
    maximum_ = size;
    if (window_)
        window_->SetMaximumSize(size);
    TakePlace();
}

sSize cChildElement::GetClientSize() const
{
    return {std::max(GetWidth() - 2 * borderWidth_, 0), std::max(GetHeight() - 2 * borderWidth_, 0)};
}

sRect cChildElement::GetClientRect() const { return {0, 0, GetWidth(), GetHeight()}; }

sRect cChildElement::GetInsideRect() const
{
    const sRect client = GetClientRect();
    return {client.left + borderWidth_, client.top + borderWidth_, client.right - borderWidth_,
            client.bottom - borderWidth_};
}

sRect cChildElement::AreaOf(const cChildElement &child) const
{
    // The offset is added: with -30 down, a child at 50 shows at 20, while one pinned down stays
    // at 50.
    const sPoint offset = GetScrollOffset();
    return Moved(child.rect_, child.IsPinnedAcross() ? 0 : offset.x, child.IsPinnedDown() ? 0 : offset.y);
}

sRect cChildElement::ShownAreaOf(const cChildElement &child) const
{
    sRect shown = GetInsideRect();
    if (child.IsPinnedAcross()) {
        shown.left = 0;
        shown.right = GetWidth();
    }
    if (child.IsPinnedDown()) {
        shown.top = 0;
        shown.bottom = GetHeight();
    }
    return AreaOf(child).Intersected(shown);
}

sPoint cChildElement::GetOrigin() const
{
    sPoint origin;
    // Adds up the scrolled positions: 10 in a form that stands at 100 gives 110. The root's own
    // position is not counted, so the result is relative to the window.
    for (const cChildElement *at = this; at->parent_; at = at->parent_) {
        const sRect area = at->parent_->AreaOf(*at);
        origin = {origin.x + area.left, origin.y + area.top};
    }
    return origin;
}

sRect cChildElement::FindDescendantRect(const cChildElement &element) const
{
    sRect rect = element.rect_;
    // Each step adds the parent's position and its scroll offset, which is the area less the
    // rectangle: 5 in a box at 100 that is scrolled by -10 gives 95. This element's own offset
    // stays out, so scrolling it does not change the result.
    for (const cChildElement *at = &element; at->parent_ && at->parent_ != this; at = at->parent_) {
        const cChildElement &parent = *at->parent_;
        const sRect area = parent.AreaOf(*at);
        rect = Moved(rect, area.left - at->rect_.left + parent.rect_.left,
                     area.top - at->rect_.top + parent.rect_.top);
    }
    return rect;
}

// --- Looks

void cChildElement::Invalidate() { Invalidate({0, 0, GetWidth(), GetHeight()}); }

void cChildElement::Invalidate(const sRect &rect)
{
    sRect shown = rect.Intersected({0, 0, GetWidth(), GetHeight()});
    const cChildElement *at = this;
    // Each turn moves the rectangle into the parent's coordinates and cuts it to what the parent
    // shows of the child. A hidden element or an empty rest stops the climb, and then no window is
    // told.
    while (at->isVisible_ && at->parent_ && !shown.IsEmpty()) {
        const sRect area = at->parent_->AreaOf(*at);
        shown = Moved(shown, area.left, area.top).Intersected(at->parent_->ShownAreaOf(*at));
        at = at->parent_;
    }
    if (at->isVisible_ && at->window_ && !shown.IsEmpty())
        at->window_->Invalidate(shown);
}

// A child has another place or size than before.
void cChildElement::InvalidateChange(const cChildElement &child, const sRect &before)
{
    if (!child.isVisible_)
        return;
    const sRect &now = child.rect_;
    const sRect area = AreaOf(child);
    const auto invalidate = [&](const sRect &rect) {
        Invalidate(Moved(rect, area.left - now.left, area.top - now.top));
    };
    const bool hasMoved = now.left != before.left || now.top != before.top;
    if (hasMoved || child.redrawsOnResize_) {
        invalidate(before);
        invalidate(now);
        return;
    }
    // The upper left corner has not moved, so strips are enough: growing from 100 to 120 wide
    // marks 100 to 120 over the larger height. Shrinking back marks the same strip, where the
    // parent shows again.
    const sRect both{now.left, now.top, std::max(now.right, before.right),
                     std::max(now.bottom, before.bottom)};
    if (now.right != before.right)
        invalidate({std::min(now.right, before.right), both.top, both.right, both.bottom});
    if (now.bottom != before.bottom)
        invalidate({both.left, std::min(now.bottom, before.bottom), both.right, both.bottom});
}

void cChildElement::Paint(cCanvas &canvas)
{
    cCanvas own = canvas;
    for (const auto &child : children_) {
        if (child->isVisible_)
            own.ExcludeClipRect(ShownAreaOf(*child));
    }
    // The base OnPaint fills the background only for opaque elements, so a transparent one gets it
    // here, and not twice.
    if (isTransparent_)
        PaintOwnBackground(own);
    OnPaint(own);

    for (const auto &child : children_) {
        if (!child->isVisible_)
            continue;
        const sRect shown = ShownAreaOf(*child);
        // The first canvas is the part that shows, the second the whole child, counted from that
        // part's corner. With a border of 10 and a child scrolled to -5, the part begins at 10 and
        // the child at -15 within it.
        if (const std::optional<cCanvas> part = canvas.CreateSubCanvas(shown)) {
            const sRect whole = Moved(AreaOf(*child), -shown.left, -shown.top);
            if (std::optional<cCanvas> all = part->CreateSubCanvas(whole))
                child->Paint(*all);
        }
    }
}

void cChildElement::OnPaint(cCanvas &canvas)
{
    if (!isTransparent_)
        PaintOwnBackground(canvas);
}

void cChildElement::PaintOwnBackground(cCanvas &canvas)
{
    // The climb ends at the nearest opaque parent, or at the root, which fills even when
    // transparent because nothing stands behind it.
    if (!isTransparent_ || !parent_) {
        canvas.Fill({0, 0, GetWidth(), GetHeight()}, backColour_);
        return;
    }
    // Shifted so that the parent's background lines up: for a child at 30, 40 the parent begins at
    // -30, -40.
    const sRect area = parent_->AreaOf(*this);
    if (std::optional<cCanvas> behind =
            canvas.CreateSubCanvas(sRect::At({-area.left, -area.top}, parent_->GetSize())))
        parent_->PaintOwnBackground(*behind);
}

void cChildElement::SetTransparent(bool isTransparent) { Change(isTransparent_, isTransparent); }

void cChildElement::Show(bool isVisible)
{
    if (isVisible_ == isVisible)
        return;
    cWindowHolder *window = GetWindow();
    if (window && !isVisible)
        window->OnHiding(*this);
    // Invalidate passes over hidden elements, so the call before the change works when hiding, and
    // the one after it when showing.
    Invalidate();
    isVisible_ = isVisible;
    Invalidate();
    if (window && !isVisible && parent_ && (window->GetFocused() == this || FocusedChild()))
        window->Focus(parent_, eFocusReason::Program);
}

bool cChildElement::IsVisibleInTree() const { return isVisible_ && (!parent_ || parent_->IsVisibleInTree()); }

void cChildElement::Enable(bool isEnabled)
{
    if (isEnabled_ == isEnabled)
        return;
    cWindowHolder *window = GetWindow();
    if (window && !isEnabled)
        window->OnDisabling(*this);
    isEnabled_ = isEnabled;
    // Below a disabled parent nothing changes in effect, so nobody is told; the walk that starts
    // when that parent is enabled reaches this element.
    if (parent_ && !parent_->IsEnabledInTree())
        return;
    TellEnabled();
    Invalidate();
}

bool cChildElement::IsEnabledInTree() const { return isEnabled_ && (!parent_ || parent_->IsEnabledInTree()); }

void cChildElement::TellEnabled()
{
    OnEnabledChanged();
    for (size_t i = 0; i < children_.size(); ++i) {
        if (children_[i]->isEnabled_)
            children_[i]->TellEnabled();
    }
}

// --- Texts

void cChildElement::SetText(std::u16string_view text)
{
    if (text_ == text)
        return;
    text_ = text;
    Invalidate();
}

void cChildElement::SetHint(std::u16string_view text, eHintPlace place)
{
    if (hint_ == text && hintPlace_ == place)
        return;
    hint_ = text;
    hintPlace_ = place;
    if (cWindowHolder *window = GetWindow())
        window->UpdateHint(*this);
}

std::u16string_view cChildElement::LangText(int n) const
{
    const cChildElement *at = this;
    // The nearest name decides: when its section is not found the text is empty, and no parent
    // further up is asked.
    while (at && at->GetLangSectionName().empty())
        at = at->parent_;
    const cLangStringTable *section = at ? FindLangSection(at->GetLangSectionName()) : nullptr;
    return section ? section->GetString(n) : std::u16string_view();
}

std::u16string_view cChildElement::LangTextOf(const cChildElement &context, int n) const
{
    return GetLangSectionName().empty() ? context.LangText(n) : LangText(n);
}

// --- Actions

bool cChildElement::PostAction(std::shared_ptr<cChildAction> action)
{
    return cActionQueue::Get().Post(this, std::move(action), cActionQueue::eReach::Parents);
}

bool cChildElement::PostActionKind(int kind) { return PostAction(std::make_shared<cChildAction>(kind)); }

bool cChildElement::PostDirectAction(std::shared_ptr<cChildAction> action)
{
    return cActionQueue::Get().Post(this, std::move(action), cActionQueue::eReach::Element);
}

bool cChildElement::SendDirectAction(const std::shared_ptr<cSentChildAction> &action)
{
    return cActionQueue::Get().Send(this, action);
}

bool cChildElement::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (action.kind != kFocusRequested)
        return false;
    // Works on the origin, so it does not matter which parent the action has climbed to. Without a
    // window the request still counts as handled, and nothing gets the focus.
    if (cWindowHolder *window = origin.GetWindow()) {
        window->Focus(&origin, eFocusReason::Program);
        window->GetHost().Focus();
    }
    return true;
}

bool cChildUpdaterJob::StartTicking(cChildElement &element)
{
    if (IsRunning())
        return false;
    // Set before Start, since Run reads it in the job; the test above keeps it unchanged while
    // that runs.
    element_ = &element;
    return Start();
}

int cChildUpdaterJob::Run()
{
    constexpr std::chrono::milliseconds kPeriod{100};
    // Nobody signals this one, so the wait is a plain pause and the first tick comes after 100 ms.
    // The stop request is tested after each pause, before the next post.
    cSignal never;
    while (!never.WaitFor(kPeriod) && !IsStopRequested())
        element_->PostActionKind(kTick);
    return 0;
}

// --- The desktop

int cChildElement::RunModalForm(std::u16string_view title, sSize size, std::unique_ptr<cChildElement> form,
                                bool isResizable)
{
    cWindowHolder *window = GetWindow();
    return window ? window->RunModalForm(
                        {.title = _guardchar<char16_t>(title), .size = size, .isResizable = isResizable},
                        std::move(form))
                  : -1;
}

int cChildElement::RunModalFormAt(const sRect &place, std::unique_ptr<cChildElement> form)
{
    cWindowHolder *window = GetWindow();
    return window ? window->RunModalForm({.kind = platform::eWindowKind::Popup,
                                          .position = sPoint{place.left, place.top},
                                          .size = place.Size()},
                                         std::move(form))
                  : -1;
}

void cChildElement::EndModal(int result)
{
    if (cWindowHolder *window = GetWindow())
        window->GetHost().EndModal(result);
}

sPoint cChildElement::GetScreenPos() const
{
    const cWindowHolder *window = GetWindow();
    if (!window)
        return {};
    const sRect client = window->GetClientArea();
    const sPoint origin = GetOrigin();
    return {client.left + origin.x, client.top + origin.y};
}

sRect cChildElement::GetWorkArea() const
{
    const cWindowHolder *window = GetWindow();
    return window ? window->GetWorkArea() : sRect{};
}

sSize cChildElement::GetMaxClientSize() const
{
    const cWindowHolder *window = GetWindow();
    return window ? window->GetLargestClientArea().Size() : sSize{};
}

bool cChildElement::KeepSystemAwake()
{
    const cWindowHolder *window = GetWindow();
    return window && window->GetMaker().GetDesktop().KeepAwake(true);
}

bool cChildElement::AllowSystemSleep()
{
    // To be called while the element is still in a window; otherwise the desktop is not reached,
    // and an earlier KeepSystemAwake is not taken back.
    const cWindowHolder *window = GetWindow();
    return window && window->GetMaker().GetDesktop().KeepAwake(false);
}

bool cChildElement::CopyTextToClipboard(std::u16string_view text)
{
    const cWindowHolder *window = GetWindow();
    return window && window->GetMaker().GetDesktop().CopyText(text);
}

bool cChildElement::CopyBytesToClipboard(std::span<const uint8_t> bytes)
{
    const cWindowHolder *window = GetWindow();
    return window && window->GetMaker().GetDesktop().CopyBytes(bytes);
}

std::optional<_guardchar<char16_t>> cChildElement::PasteClipboardText()
{
    const cWindowHolder *window = GetWindow();
    return window ? window->GetMaker().GetDesktop().PasteText() : std::nullopt;
}

std::optional<std::vector<uint8_t>> cChildElement::PasteClipboardBytes()
{
    const cWindowHolder *window = GetWindow();
    return window ? window->GetMaker().GetDesktop().PasteBytes() : std::nullopt;
}

bool cChildElement::CanPaste(bool isTextOnly) const
{
    const cWindowHolder *window = GetWindow();
    return window && window->GetMaker().GetDesktop().CanPaste(isTextOnly);
}

} // namespace tessaro
