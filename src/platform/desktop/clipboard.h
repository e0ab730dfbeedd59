// The clipboard. On this system it is no store but a promise: the program that copied last gives its data to
// each one that asks, in the form that it asks for, and large data in pieces.

#pragma once

#include "platform/desktop/connection.h"

#include <chrono>
#include <cstdint>
#include <list>
#include <string_view>

namespace tessaro::platform {

class cClipboard {
public:
    explicit cClipboard(cConnection &connection);
    cClipboard(const cClipboard &) = delete;
    cClipboard &operator=(const cClipboard &) = delete;

    bool CopyText(std::u16string_view text);
    bool CopyBytes(std::span<const uint8_t> bytes);
    std::optional<std::u16string> PasteText();
    std::optional<std::vector<uint8_t>> PasteBytes();
    bool CanPaste(bool isTextOnly) const;

    // Answers others. True when the event was one of the clipboard's.
    bool Handle(const XEvent &event);

private:
    using cBytes = std::vector<uint8_t>;
    using cData = std::shared_ptr<const cBytes>;

    // Data on its way to a program that takes it piece by piece.
    struct sDelivery {
        Window window;
        Atom property;
        Atom type;
        cData data;
        size_t sent = 0;
    };

    bool Promise();
    bool IsOwner() const;
    void Answer(const XSelectionRequestEvent &request);
    bool Deliver(Window window, Atom property, Atom type, const cData &data);
    void ContinueDelivery(const XPropertyEvent &event);

    // The answer has to begin by then.
    using cTime = std::chrono::steady_clock::time_point;
    std::optional<cBytes> Ask(Atom form, cTime until) const;
    std::optional<std::u16string> AskForText(cTime until) const;
    bool IsOffered(Atom form, cTime until) const;

    cConnection &connection_;
    const Window window_;
    const Atom clipboard_;
    const Atom forms_;
    const Atom utf8_;
    const Atom latin1_;
    const Atom bytes_;

    cData text_; // what was copied last, in UTF-8
    cData raw_;  // or this, never both
    std::list<sDelivery> deliveries_;
};

} // namespace tessaro::platform
