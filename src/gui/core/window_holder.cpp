#include "gui/core/window_holder.h"

#include "gui/core/hint_master.h"
#include "gui/core/window_maker.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace tessaro {

using platform::eMouseButton;
using platform::sModifiers;

namespace {

// From the element up to its root.
std::vector<cElementRef> PathOf(const cChildElement *element)
{
    std::vector<cElementRef> path;
    for (; element; element = element->GetParent())
        path.emplace_back(element);
    return path;
}

bool IsWithin(const cChildElement *element, const cChildElement &whole)
{
    return element && (element == &whole || whole.IsAncestorOf(*element));
}

const cScale &Scale() { return cCanvas::GetScale(); }

// From units on the screen, as a window counts them; without one from its corner.
sPoint ToScreenPixels(const platform::cWindow *window, sPoint at)
{
    const sPoint corner = window ? window->ClientArea().Corner() : sPoint{};
    const sPoint start = Scale().ToUnits(corner);
    const sPoint way = Scale().ToPixels(sPoint{at.x - start.x, at.y - start.y});
    return {corner.x + way.x, corner.y + way.y};
}

// As many whole units as lie inside.
sRect ToScreenUnits(const platform::cWindow &window, const sRect &area)
{
    const sPoint corner = window.ClientArea().Corner();
    const sPoint start = Scale().ToUnits(corner);
    return {start.x + Scale().ToCoveringUnits(area.left - corner.x),
            start.y + Scale().ToCoveringUnits(area.top - corner.y),
            start.x + Scale().ToUnits(area.right - corner.x),
            start.y + Scale().ToUnits(area.bottom - corner.y)};
}

} // namespace

std::unique_ptr<cWindowHolder> cWindowHolder::Open(cWindowMaker &maker,
                                                   const platform::sWindowRequest &request,
                                                   std::unique_ptr<cChildElement> root)
{
    std::unique_ptr<cWindowHolder> holder(new cWindowHolder(maker, std::move(root)));
    platform::sWindowRequest inPixels = request;
    inPixels.size = Scale().ToPixels(request.size);
    if (request.position)
        inPixels.position = ToScreenPixels(request.owner, *request.position);
    holder->host_ = maker.GetDesktop().CreateWindow(inPixels, *holder);
    if (!holder->host_)
        return nullptr;
    cChildElement &element = *holder->root_;
    element.window_ = holder.get();
    holder->SetMinimumSize(element.minimum_);
    holder->SetMaximumSize(element.maximum_);
    element.Move(sRect::At({}, holder->GetClientArea().Size()));
    element.Init();
    return holder;
}

cWindowHolder::cWindowHolder(cWindowMaker &maker, std::unique_ptr<cChildElement> root)
    : maker_(maker), root_(std::move(root))
{
}

cWindowHolder::~cWindowHolder()
{
    hint_.reset();
    focused_ = nullptr; // a window that goes with an element of this one hands the focus over to it
    root_->window_ = nullptr;
    root_.reset();
}

sRect cWindowHolder::GetClientArea() const
{
    const sRect area = host_->ClientArea();
    return sRect::At(Scale().ToUnits(area.Corner()), Scale().ToCoveringUnits(area.Size()));
}

sRect cWindowHolder::GetWorkArea() const { return ToScreenUnits(*host_, host_->WorkArea()); }

sRect cWindowHolder::GetLargestClientArea() const
{
    return ToScreenUnits(*host_, host_->LargestClientArea());
}

void cWindowHolder::Move(const sRect &clientArea)
{
    host_->Move(
        sRect::At(ToScreenPixels(host_.get(), clientArea.Corner()), Scale().ToPixels(clientArea.Size())));
}

void cWindowHolder::SetMinimumSize(sSize size) { host_->SetMinimumSize(Scale().ToPixels(size)); }

void cWindowHolder::SetMaximumSize(sSize size) { host_->SetMaximumSize(Scale().ToPixels(size)); }

void cWindowHolder::Invalidate(const sRect &rect) { host_->Invalidate(Scale().ToPixels(rect)); }

int cWindowHolder::RunModal()
{
    cElementRef &front = maker_.front_;
    const cElementRef behind = std::exchange(front, root_.get());
    const int result = host_->RunModal();
    front = behind;
    return result;
}

int cWindowHolder::RunModalForm(platform::sWindowRequest request, std::unique_ptr<cChildElement> form)
{
    SetHovered(nullptr);
    request.owner = host_.get();
    const std::unique_ptr<cWindowHolder> window = Open(maker_, request, std::move(form));
    return window ? window->RunModal() : -1;
}

bool cWindowHolder::CanClose() { return root_->Agrees(&cChildElement::CanCloseSelf); }

void cWindowHolder::OnClosed() { maker_.DestroyHolder(*this); }

bool cWindowHolder::CanEndSession() { return root_->Agrees(&cChildElement::CanEndSessionSelf); }

void cWindowHolder::OnSize(sSize client) { root_->Move(sRect::At({}, Scale().ToCoveringUnits(client))); }

void cWindowHolder::OnPaint(cSurface &surface, const cRegion &damaged)
{
    cCanvas canvas(surface, damaged);
    root_->Paint(canvas);
}

// --- The focus

void cWindowHolder::OnFocus()
{
    const cElementRef root(root_.get());
    isActive_ = true;
    maker_.lastActive_ = root;
    if (!focused_)
        focused_ = root_.get();
    TellFocus(nullptr, focused_, eFocusReason::Program, {});
    if (root)
        root->OnHostFocus();
}

void cWindowHolder::OnFocusLost()
{
    const cElementRef root(root_.get());
    isActive_ = false;
    TellFocus(focused_, nullptr, eFocusReason::Program, {});
    if (root)
        root->OnHostKillFocus();
}

void cWindowHolder::Focus(cChildElement *element, eFocusReason reason, sModifiers held)
{
    if (element == focused_ || (element && !element->IsVisibleInTree()))
        return;
    cChildElement *before = std::exchange(focused_, element);
    if (isActive_)
        TellFocus(before, element, reason, held);
}

// Each handler may move the focus again, or destroy elements and this window.
void cWindowHolder::TellFocus(cChildElement *from, cChildElement *to, eFocusReason reason, sModifiers held)
{
    const cElementRef lost(from);
    const cElementRef got(to);
    std::vector<cElementRef> left = PathOf(from);
    std::vector<cElementRef> entered = PathOf(to);
    while (!left.empty() && !entered.empty() && left.back().Get() == entered.back().Get()) {
        left.pop_back();
        entered.pop_back();
    }

    if (lost)
        lost->OnFocusLost();
    for (const cElementRef &element : left) {
        if (element)
            element->OnFocusLeft();
    }
    std::ranges::reverse(entered);
    for (const cElementRef &element : entered) {
        if (element)
            element->OnFocusEntered();
    }
    if (got && got->HasFocus())
        got->OnFocusChanged(reason, held);
    if (got && got->HasFocus())
        got->PostAction(std::make_shared<cFocusAction>(reason));
}

// --- The mouse

cChildElement *cWindowHolder::ElementAt(sPoint at) const
{
    const auto [capturing, hasChildren] = GetCapture();
    if (capturing && !hasChildren)
        return capturing;
    cChildElement *element = capturing ? capturing : root_.get();
    while (true) {
        const sPoint origin = element->GetOrigin();
        cChildElement *child = element->ChildAt({at.x - origin.x, at.y - origin.y});
        if (!child)
            return element;
        element = child;
    }
}

void cWindowHolder::OnMouseButton(sPoint at, eMouseButton button, bool isDown, sModifiers held)
{
    if (!root_->TakesInput())
        return;
    at = Scale().ToUnits(at);
    const cElementRef root(root_.get());
    root->MouseButton(at, button, isDown, held);
    if (root && button == eMouseButton::Left && isDown)
        root->FocusAtPoint(at, held);
}

void cWindowHolder::OnMouseMove(sPoint at)
{
    at = Scale().ToUnits(at);
    const cElementRef element(ElementAt(at));
    SetHovered(element.Get());
    if (!element)
        return;
    const sPoint origin = element->GetOrigin();
    element->OnMouseMove({at.x - origin.x, at.y - origin.y});
    if (cWindowHolder *window = element ? element->GetWindow() : nullptr) // it may have chosen another cursor
        window->host_->SetCursor(element->cursor_);
}

void cWindowHolder::SetHovered(cChildElement *element)
{
    if (element == hovered_)
        return;
    const cElementRef before(std::exchange(hovered_, element));
    const cElementRef now(element);
    hint_.reset();
    if (before)
        before->OnMouseLeave();
    if (now)
        now->OnMouseEnter();
    cWindowHolder *window = now ? now->GetWindow() : nullptr;
    if (window && !window->hint_) // which the element may have changed just now
        window->UpdateHint(*now.Get());
}

void cWindowHolder::UpdateHint(const cChildElement &element)
{
    if (hovered_ != &element)
        return;
    hint_.reset();
    if (!element.GetHintText().empty())
        hint_ = cHintMaster::ShowHint(element, element.GetHintText(), {.place = element.GetHintPlace()});
}

void cWindowHolder::OnMouseWheel(sPoint at, bool isUp, int notches, sModifiers held)
{
    at = Scale().ToUnits(at);
    for (cElementRef element(ElementAt(at)); element;) {
        const cElementRef parent(element->GetParent());
        const sPoint origin = element->GetOrigin();
        if (element->IsEnabledInTree() &&
            element->OnMouseWheel({at.x - origin.x, at.y - origin.y}, isUp, notches, held))
            return;
        element = parent;
    }
}

bool cWindowHolder::IsDoubleClick(const cChildElement &element, sPoint at)
{
    constexpr std::chrono::milliseconds kLongest{500};
    constexpr int kFarthest = 3;
    const cClock::time_point now = cClock::now();
    if (lastPress_.element.Get() == &element && now - lastPress_.time < kLongest &&
        std::abs(at.x - lastPress_.at.x) < kFarthest && std::abs(at.y - lastPress_.at.y) < kFarthest)
        return true;
    lastPress_ = {cElementRef(&element), at, now};
    return false;
}

void cWindowHolder::CaptureMouse(cChildElement &element, bool alsoChildren)
{
    ReleaseMouse(element);
    if (host_->CaptureMouse(true))
        captures_.push_back({&element, alsoChildren});
}

void cWindowHolder::ReleaseMouse(const cChildElement &element)
{
    const size_t released =
        std::erase_if(captures_, [&](const sCapture &it) { return it.element == &element; });
    if (released > 0 && captures_.empty())
        host_->CaptureMouse(false);
}

// Another window began a modal run, which takes the mouse.
void cWindowHolder::OnCaptureLost()
{
    while (!captures_.empty())
        TakeMouseFrom(captures_.back());
}

// To the element it is as if the button had been let go somewhere else.
void cWindowHolder::TakeMouseFrom(sCapture capture)
{
    ReleaseMouse(*capture.element);
    if (!capture.hasChildren)
        capture.element->OnMouseButton({-1, -1}, eMouseButton::Left, false, {});
}

// --- Elements that go

void cWindowHolder::OnDisabling(const cChildElement &element)
{
    const auto isInside = [&](const sCapture &capture) { return IsWithin(capture.element, element); };
    while (true) {
        const auto found = std::ranges::find_if(captures_, isInside);
        if (found == captures_.end())
            return;
        TakeMouseFrom(*found);
    }
}

void cWindowHolder::OnHiding(const cChildElement &element)
{
    OnDisabling(element);
    if (IsWithin(hovered_, element))
        SetHovered(nullptr);
}

void cWindowHolder::OnRemoving(const cChildElement &element)
{
    OnHiding(element);
    if (IsWithin(focused_, element)) // those around it still get the keys
        focused_ = element.GetParent();
}

// --- Keys

void cWindowHolder::OnCharacter(char16_t character, sModifiers held)
{
    if (root_->TakesInput())
        root_->KeyChar(character, held);
}

void cWindowHolder::OnKey(int code, sModifiers held)
{
    if (root_->TakesInput())
        root_->KeyDown(code, held);
}

void cWindowHolder::OnAltKey()
{
    if (root_->TakesInput())
        root_->OnAltKey();
}

} // namespace tessaro
