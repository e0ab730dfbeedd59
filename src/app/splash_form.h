// The window that greets people, and tells them what not to do before they begin.

#pragma once

#include <string_view>

namespace tessaro {

class cSiDocLoader;

enum class eSplashResult { Closed, Continue, ContinueAndNeverAgain };

// Continue, without a window, when there is no page in the language of the interface.
eSplashResult ShowSplashDocument(std::u16string_view title, std::u16string_view productName,
                                 const cSiDocLoader &pages);

} // namespace tessaro
