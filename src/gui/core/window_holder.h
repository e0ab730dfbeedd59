// A window and the tree of elements that it shows: brings them what people do, and does for them what a
// desktop can do.
//
// The desktop counts in pixels and the elements in units (see cScale). They meet here, and nowhere else.

#pragma once

#include "gui/core/child_element.h"

#include <chrono>

namespace tessaro {

class cWindowMaker;

class cWindowHolder : private platform::cWindowEvents {
public:
    // Null when the desktop makes no window.
    static std::unique_ptr<cWindowHolder> Open(cWindowMaker &maker, const platform::sWindowRequest &request,
                                               std::unique_ptr<cChildElement> root);
    ~cWindowHolder() override;

    cChildElement &GetRoot() const { return *root_; }
    cWindowMaker &GetMaker() const { return maker_; }
    // For what has neither place nor size.
    platform::cWindow &GetHost() const { return *host_; }

    // On the screen. A unit there is counted from the corner of this window: what elements put beside
    // themselves stands exactly there.
    sRect GetClientArea() const;
    sRect GetWorkArea() const;
    sRect GetLargestClientArea() const;
    void Move(const sRect &clientArea);
    void SetMinimumSize(sSize size);
    void SetMaximumSize(sSize size);
    void Invalidate(const sRect &rect);

    // Until EndModal is called for the host, or the person closes the window. This object may be gone then.
    int RunModal();
    // Runs another window before this one.
    int RunModalForm(platform::sWindowRequest request, std::unique_ptr<cChildElement> form);

    // Null for none. An element that cannot be seen does not get it.
    void Focus(cChildElement *element, eFocusReason reason, platform::sModifiers held = {});
    // The element that has the focus while the window does.
    cChildElement *GetFocused() const { return focused_; }
    bool IsActive() const { return isActive_; }

    // They nest: when a button in a list that has the mouse is pressed and let go, the list has it again.
    void CaptureMouse(cChildElement &element, bool alsoChildren);
    void ReleaseMouse(const cChildElement &element);
    struct sCapture {
        cChildElement *element = nullptr;
        bool hasChildren = false; // take part
    };
    sCapture GetCapture() const { return captures_.empty() ? sCapture{} : captures_.back(); }

    // An element, with all inside it, is about to be out of use, hidden, or gone.
    void OnDisabling(const cChildElement &element);
    void OnHiding(const cChildElement &element);
    void OnRemoving(const cChildElement &element);

    bool IsDoubleClick(const cChildElement &element, sPoint at);
    void UpdateHint(const cChildElement &element);

private:
    using cClock = std::chrono::steady_clock;

    cWindowHolder(cWindowMaker &maker, std::unique_ptr<cChildElement> root);

    bool CanClose() override;
    void OnClosed() override;
    bool CanEndSession() override;
    void OnSize(sSize client) override;
    void OnPaint(cSurface &surface, const cRegion &damaged) override;
    void OnFocus() override;
    void OnFocusLost() override;
    void OnMouseButton(sPoint at, platform::eMouseButton button, bool isDown,
                       platform::sModifiers held) override;
    void OnMouseMove(sPoint at) override;
    void OnMouseLeave() override { SetHovered(nullptr); }
    void OnCaptureLost() override;
    void OnMouseWheel(sPoint at, bool isUp, int notches, platform::sModifiers held) override;
    void OnCharacter(char16_t character, platform::sModifiers held) override;
    void OnKey(int code, platform::sModifiers held) override;
    void OnAltKey() override;

    static void TellFocus(cChildElement *from, cChildElement *to, eFocusReason reason,
                          platform::sModifiers held);
    void TakeMouseFrom(sCapture capture);
    cChildElement *ElementAt(sPoint at) const;
    void SetHovered(cChildElement *element);

    cWindowMaker &maker_;
    std::unique_ptr<cChildElement> root_;
    std::unique_ptr<platform::cWindow> host_;
    std::unique_ptr<cWindowHolder> hint_;

    cChildElement *focused_ = nullptr;
    cChildElement *hovered_ = nullptr;
    std::vector<sCapture> captures_;
    bool isActive_ = false;

    // The last press of the left button that was not the second of a pair.
    struct sPress {
        cElementRef element;
        sPoint at;
        cClock::time_point time;
    } lastPress_;
};

} // namespace tessaro
