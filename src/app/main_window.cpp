#include "app/main_window.h"

#include "gui/core/application.h"

#include <algorithm>

namespace tessaro {

sSize GetMainWindowSize(sSize workArea)
{
    constexpr sSize kWanted{1154, 768};
    constexpr int kReserve = 96; // for the title, and for a panel that the desktop does not tell of
    if (workArea.width <= 0 || workArea.height <= kReserve)
        return kWanted;
    return {std::min(kWanted.width, workArea.width), std::min(kWanted.height, workArea.height - kReserve)};
}

int RunInMainWindow(std::u16string_view title, std::unique_ptr<cChildElement> root, bool isResizable)
{
    if (!GetApplication())
        return 0;
    cWindowMaker &maker = GetApplication()->GetWindowMaker();
    return maker.RunMainWindow(title, GetMainWindowSize(maker.GetWorkAreaSize()), std::move(root),
                               isResizable);
}

} // namespace tessaro
