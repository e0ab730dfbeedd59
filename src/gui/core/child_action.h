// What elements are told after the fact: that a button was pressed, that a job has come further. An action
// waits until the current event has been dealt with; then HandleAction of its element gets it, and the
// parents up to the first that wants it. Any thread may post one: this is the only way from a job to what
// people see.

#pragma once

#include "base/job.h"
#include "gui/draw/pixels.h"
#include "platform/desktop.h"

#include <atomic>

namespace tessaro {

class cChildElement;

// What a kind means depends on who sends it. These are common to all elements; controls begin at 6.
enum eActionKind : int {
    kPressed = 0,
    kFocused = 1,          // cFocusAction
    kContextRequested = 2, // cCtxRequestAction
    kDoubleClicked = 3,    // cDoubleClickAction
    kFocusRequested = 4,   // see cChildElement::RequestFocus
    kTick = 6,             // of a cChildUpdaterJob
};

// Derive from it for what comes along.
class cChildAction {
public:
    explicit cChildAction(int what = kPressed) : kind(what) {}
    virtual ~cChildAction() = default;

    const int kind;

private:
    friend class cActionQueue;

    // False when nobody wants it any more.
    virtual bool Begin() { return true; }
    virtual void End(bool /*isHandled*/) {}
};

// A question from a job, which waits for the answer. The handler writes it into members of the derived class.
class cSentChildAction : public cChildAction {
public:
    using cChildAction::cChildAction;

private:
    friend class cActionQueue;
    enum class eState { Waiting, Begun, Handled, Dropped };

    bool Begin() override;
    void End(bool isHandled) override;

    std::atomic<eState> state_ = eState::Waiting;
    cSignal ended_;
};

enum class eFocusReason {
    Mouse,
    Program, // or the keys that lead from one element to the next
};

class cFocusAction : public cChildAction {
public:
    explicit cFocusAction(eFocusReason why) : cChildAction(kFocused), reason(why) {}

    const eFocusReason reason;
};

// The person wants the menu that belongs to a place: the right button was released there, or the menu key
// pressed, which gives 0, 0.
class cCtxRequestAction : public cChildAction {
public:
    cCtxRequestAction(sPoint where, platform::sModifiers modifiers)
        : cChildAction(kContextRequested), at(where), held(modifiers)
    {
    }

    const sPoint at; // in the element
    const platform::sModifiers held;
};

// Of elements that ask for it with SetWantsDoubleClicks.
class cDoubleClickAction : public cChildAction {
public:
    explicit cDoubleClickAction(sPoint where) : cChildAction(kDoubleClicked), at(where) {}

    const sPoint at; // in the element
};

// Ticks for what moves by itself: posts kTick to an element ten times a second until it is stopped.
class cChildUpdaterJob : public cJob {
public:
    ~cChildUpdaterJob() override { Stop(); }

    // False when it ticks already. Stop it before the element goes.
    bool StartTicking(cChildElement &element);

private:
    int Run() override;

    cChildElement *element_ = nullptr;
};

} // namespace tessaro
