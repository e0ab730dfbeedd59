// What a key press means: the key, by its place on the keyboard, and the characters that it types.

#pragma once

#include "platform/desktop/connection.h"

#include <array>
#include <map>
#include <string>

namespace tessaro::platform {

class cKeyboard {
public:
    explicit cKeyboard(cConnection &connection);
    cKeyboard(const cKeyboard &) = delete;
    cKeyboard &operator=(const cKeyboard &) = delete;
    ~cKeyboard();

    // Characters are composed for each window that can have the focus of the X server.
    void AddWindow(Window window);
    void RemoveWindow(Window window);
    void SetFocus(Window window, bool hasFocus);

    // An eKey; 0 for keys that the program does not know.
    int CodeOf(XKeyEvent &press) const;
    // Without control characters. The press must have passed XFilterEvent.
    std::u16string TextOf(XKeyEvent &press) const;
    static bool IsAlt(XKeyEvent &event);

    void Reload(XMappingEvent &change);

private:
    void LoadPlaces();
    void OpenInputMethod();

    cConnection &connection_;
    std::array<std::string, 256> places_; // of each key, as "AD01" for the first of the upper row of letters
    XIM inputMethod_ = nullptr;
    std::map<Window, XIC> contexts_;
};

} // namespace tessaro::platform
