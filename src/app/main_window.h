// The window in which first the splash and then the wizard stands.

#pragma once

#include "gui/core/child_element.h"

namespace tessaro {

constexpr std::u16string_view kProductName = u"Tessaro";
constexpr std::u16string_view kWindowTitle = u"Tessaro - version 9.5";

// What the window would like to have, as far as the screen has room for it.
sSize GetMainWindowSize(sSize workArea);

// Answers what the root ends it with: 0 when it is closed, and without a running application.
int RunInMainWindow(std::u16string_view title, std::unique_ptr<cChildElement> root, bool isResizable);

} // namespace tessaro
