/*
 * Turns key presses into a key code for commands and into characters for text. The constructor
 * sets the locale before it opens the input method, which composes in that locale. CodeOf goes by
 * the symbols of the layout and falls back on the place names that LoadPlaces has read. TextOf
 * uses the context that AddWindow made for the window of the press. When the input method ends,
 * its callback clears the pointers, and the next AddWindow or gain of focus opens one anew.
 */
#include "platform/desktop/keyboard.h"

#include "base/text/utf8.h"
#include "platform/desktop.h"

#include <X11/XKBlib.h>
#include <X11/keysym.h>
#include <algorithm>
#include <clocale>
#include <cstring>
#include <langinfo.h>
#include <string_view>

namespace tessaro::platform {
namespace {

struct sSymbol {
    KeySym symbol;
    int code;
};

// Keys that are the same under every layout.
constexpr std::array kNamedKeys{
    sSymbol{XK_BackSpace, kKeyBackspace},
    sSymbol{XK_Tab, kKeyTab},
    sSymbol{XK_ISO_Left_Tab, kKeyTab},
    sSymbol{XK_Return, kKeyEnter},
    sSymbol{XK_KP_Enter, kKeyEnter},
    sSymbol{XK_Pause, kKeyPause},
    sSymbol{XK_Escape, kKeyEscape},
    sSymbol{XK_space, kKeySpace},
    sSymbol{XK_Prior, kKeyPageUp},
    sSymbol{XK_Next, kKeyPageDown},
    sSymbol{XK_End, kKeyEnd},
    sSymbol{XK_Home, kKeyHome},
    sSymbol{XK_Left, kKeyLeft},
    sSymbol{XK_Up, kKeyUp},
    sSymbol{XK_Right, kKeyRight},
    sSymbol{XK_Down, kKeyDown},
    sSymbol{XK_Insert, kKeyInsert},
    sSymbol{XK_Delete, kKeyDelete},
    sSymbol{XK_Menu, kKeyMenu},
    sSymbol{XK_KP_Prior, kKeyPageUp},
    sSymbol{XK_KP_Next, kKeyPageDown},
    sSymbol{XK_KP_End, kKeyEnd},
    sSymbol{XK_KP_Home, kKeyHome},
    sSymbol{XK_KP_Left, kKeyLeft},
    sSymbol{XK_KP_Up, kKeyUp},
    sSymbol{XK_KP_Right, kKeyRight},
    sSymbol{XK_KP_Down, kKeyDown},
    sSymbol{XK_KP_Insert, kKeyInsert},
    sSymbol{XK_KP_Delete, kKeyDelete},
    sSymbol{XK_KP_Multiply, kKeyPadMultiply},
    sSymbol{XK_KP_Add, kKeyPadAdd},
    sSymbol{XK_KP_Separator, kKeyPadSeparator},
    sSymbol{XK_KP_Subtract, kKeyPadSubtract},
    sSymbol{XK_KP_Decimal, kKeyPadDecimal},
    sSymbol{XK_KP_Divide, kKeyPadDivide},
};

constexpr std::array kSigns{
    sSymbol{XK_semicolon, kKeySemicolon}, sSymbol{XK_equal, kKeyEquals},
    sSymbol{XK_comma, kKeyComma},         sSymbol{XK_minus, kKeyMinus},
    sSymbol{XK_period, kKeyPeriod},       sSymbol{XK_slash, kKeySlash},
    sSymbol{XK_grave, kKeyBackquote},     sSymbol{XK_bracketleft, kKeyLeftBracket},
    sSymbol{XK_backslash, kKeyBackslash}, sSymbol{XK_bracketright, kKeyRightBracket},
    sSymbol{XK_apostrophe, kKeyQuote},
};

// The rows of an American keyboard, from the key 01 of each. A layout without Latin letters has these in
// their place.
struct sRow {
    std::string_view name;
    std::string_view keys;
};
constexpr std::string_view kDigitRow = "AE";
constexpr std::array kRows{
    sRow{kDigitRow, "1234567890-="},
    sRow{"AD", "QWERTYUIOP[]"},
    sRow{"AC", "ASDFGHJKL;'"},
    sRow{"AB", "ZXCVBNM,./"},
};

int CodeIn(std::span<const sSymbol> table, KeySym symbol)
{
    const auto found = std::ranges::find(table, symbol, &sSymbol::symbol);
    return found == table.end() ? 0 : found->code;
}

// XK_a to XK_z follow each other as the ASCII letters do: XK_q is 16 after XK_a and gives 65 + 16
// = 81, 'Q'.
int LetterCode(KeySym symbol) { return symbol >= XK_a && symbol <= XK_z ? int(symbol - XK_a) + 'A' : 0; }

// Splits a name such as "AC10" into the row "AC" and the number 10, which makes index 9, the
// character ';' and so kKeySemicolon. Digits and letters have no entry in kSigns and are their own
// code.
int CodeOfPlace(std::string_view place)
{
    if (place == "TLDE")
        return kKeyBackquote;
    if (place == "BKSL" || place == "LSGT")
        return kKeyBackslash;
    if (place.size() != 4)
        return 0;
    const auto row = std::ranges::find(kRows, place.substr(0, 2), &sRow::name);
    // A key 00 wraps round to a huge index, which the test against the length of the row turns
    // away.
    const size_t number = size_t(place[2] - '0') * 10 + size_t(place[3] - '0') - 1;
    if (row == kRows.end() || number >= row->keys.size())
        return 0;
    const char key = row->keys[number];
    const int sign = CodeIn(kSigns, KeySym(key)); // the symbol of an ASCII character is the character
    return sign ? sign : key;
}

} // namespace

cKeyboard::cKeyboard(cConnection &connection) : connection_(connection)
{
    // Composed letters arrive in the encoding of the locale.
    std::setlocale(LC_CTYPE, "");
    if (std::string_view(nl_langinfo(CODESET)) != "UTF-8" || !XSupportsLocale())
        std::setlocale(LC_CTYPE, "C.UTF-8");
    XkbSetDetectableAutoRepeat(connection_.Get(), true, nullptr);
    LoadPlaces();
    OpenInputMethod();
}

cKeyboard::~cKeyboard()
{
    if (inputMethod_ && !connection_.IsLost())
        XCloseIM(inputMethod_); // with its contexts
}

void cKeyboard::LoadPlaces()
{
    XkbDescPtr description = XkbGetMap(connection_.Get(), 0, XkbUseCoreKbd);
    if (!description)
        return;
    if (XkbGetNames(connection_.Get(), XkbKeyNamesMask, description) == 0 && description->names->keys) {
        // The counter is wider than a key code, so the loop ends even when the highest code is
        // 255. A name of four characters has no null behind it, hence the bounded length.
        for (size_t i = description->min_key_code; i <= description->max_key_code; ++i) {
            const char *name = description->names->keys[i].name;
            places_[i].assign(name, strnlen(name, XkbKeyNameLength));
        }
    }
    XkbFreeKeyboard(description, 0, true);
}

void cKeyboard::Reload(XMappingEvent &change)
{
    XRefreshKeyboardMapping(&change);
    if (change.request == MappingKeyboard)
        LoadPlaces();
}

void cKeyboard::OpenInputMethod()
{
    // The person's own one first, then the dead keys and Compose of the X library itself.
    for (const char *modifiers : {"", "@im=none"}) {
        XSetLocaleModifiers(modifiers);
        inputMethod_ = XOpenIM(connection_.Get(), nullptr, nullptr, nullptr);
        if (inputMethod_)
            break;
    }
    if (!inputMethod_)
        return;
    // A program that served it may end before ours does.
    XIMCallback gone{reinterpret_cast<XPointer>(this), [](XIM, XPointer self, XPointer) {
                         // The method and its contexts are no longer valid here, so the pointers
                         // are forgotten and not closed. The entries stay in the map, with null,
                         // so that SetFocus can find the window and give it a new context.
                         auto *keyboard = reinterpret_cast<cKeyboard *>(self);
                         keyboard->inputMethod_ = nullptr;
                         for (auto &[window, context] : keyboard->contexts_)
                             context = nullptr;
                     }};
    XSetIMValues(inputMethod_, XNDestroyCallback, &gone, nullptr);
}

// A window gets its entry even when no context can be made; TextOf then uses XLookupString, and
// SetFocus tries again.
void cKeyboard::AddWindow(Window window)
{
    if (!inputMethod_)
        OpenInputMethod();
    XIC context = inputMethod_ ? XCreateIC(inputMethod_, XNInputStyle, XIMPreeditNothing | XIMStatusNothing,
                                           XNClientWindow, window, XNFocusWindow, window, nullptr)
                               : nullptr;
    contexts_[window] = context;
}

void cKeyboard::RemoveWindow(Window window)
{
    const auto found = contexts_.find(window);
    if (found == contexts_.end())
        return;
    if (found->second && !connection_.IsLost()) // or it would wait for an answer
        XDestroyIC(found->second);
    contexts_.erase(found);
}

void cKeyboard::SetFocus(Window window, bool hasFocus)
{
    const auto found = contexts_.find(window);
    if (found == contexts_.end())
        return;
    // AddWindow writes to the entry that is there already, and a map keeps its iterators valid, so
    // `found` sees the new context.
    if (!found->second && hasFocus)
        AddWindow(window);
    if (!found->second)
        return;
    if (hasFocus)
        XSetICFocus(found->second);
    else
        XUnsetICFocus(found->second);
}

// The first rule that fits wins, from the symbols of the current layout down to the place on an
// American keyboard. A Cyrillic key at AD01, with no Latin letter in another group, thus still
// gives 'Q'.
int cKeyboard::CodeOf(XKeyEvent &press) const
{
    Display *display = connection_.Get();
    const KeyCode key = KeyCode(press.keycode);
    const int group = XkbGroupForCoreState(press.state);

    // Shift and Num Lock decide what the numeric pad is.
    KeySym symbol = NoSymbol;
    XkbLookupKeySym(display, key, press.state & ~unsigned(ControlMask | Mod1Mask), nullptr, &symbol);
    if (symbol >= XK_KP_0 && symbol <= XK_KP_9)
        return kKeyPad0 + int(symbol - XK_KP_0);
    if (symbol >= XK_F1 && symbol <= XK_F12)
        return kKeyF1 + int(symbol - XK_F1);
    if (const int code = CodeIn(kNamedKeys, symbol))
        return code;

    const KeySym own = XkbKeycodeToKeysym(display, key, unsigned(group), 0);
    if (const int code = CodeIn(kNamedKeys, own))
        return code;
    if (const int letter = LetterCode(own))
        return letter;
    const std::string_view place = places_[key];
    // A French layout has an apostrophe at AE04 without Shift. Asked before the signs, the place
    // gives '4'; after them the key would be kKeyQuote. Names of equal length compare in the order
    // of their numbers, so AE11 and AE12 are left to the rules below.
    if (place.starts_with(kDigitRow) && place <= "AE10")
        return CodeOfPlace(place);
    if (const int sign = CodeIn(kSigns, own))
        return sign;
    // With a Cyrillic and a German group, the key AD06 gives 'Z' as on the German layout, and not
    // the 'Y' of the American row.
    for (unsigned other = 0; other < XkbNumKbdGroups; ++other) {
        if (const int letter = LetterCode(XkbKeycodeToKeysym(display, key, other, 0)))
            return letter;
    }
    return CodeOfPlace(place);
}

std::u16string cKeyboard::TextOf(XKeyEvent &press) const
{
    const auto context = contexts_.find(press.window);
    std::string bytes(32, '\0');
    int length = 0;
    if (context != contexts_.end() && context->second) {
        int status = 0;
        length =
            Xutf8LookupString(context->second, &press, bytes.data(), int(bytes.size()), nullptr, &status);
        // On overflow the length is the size that is needed, so the same press is looked up again
        // with room enough.
        if (status == XBufferOverflow) {
            bytes.resize(size_t(length));
            length =
                Xutf8LookupString(context->second, &press, bytes.data(), int(bytes.size()), nullptr, &status);
        }
        if (status != XLookupChars && status != XLookupBoth)
            length = 0;
    } else {
        length = XLookupString(&press, bytes.data(), int(bytes.size()), nullptr, nullptr);
    }
    std::u16string text = Utf8ToWideText(std::string_view(bytes).substr(0, size_t(std::max(length, 0))));
    // Ctrl+A, Enter and Backspace type control characters such as 0x01, 0x0D and 0x08, which go
    // here, while a no-break space, 0xA0, stays.
    std::erase_if(text, [](char16_t c) { return c < 0x20 || (c >= 0x7F && c < 0xA0); });
    return text;
}

bool cKeyboard::IsAlt(XKeyEvent &event)
{
    // Column 0 is the symbol without modifiers, so Alt is still recognised while Shift is held.
    const KeySym symbol = XLookupKeysym(&event, 0);
    return symbol == XK_Alt_L || symbol == XK_Alt_R;
}

} // namespace tessaro::platform
