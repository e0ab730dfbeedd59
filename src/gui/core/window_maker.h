// The desktop with the program's windows on it.

#pragma once

#include "gui/core/window_holder.h"

namespace tessaro {

class cWindowMaker : private platform::cDesktopEvents {
public:
    // The thread that makes it is the UI thread from then on. Null, after one line on standard error, when
    // there is no display that will do, or no font.
    static std::unique_ptr<cWindowMaker> Make();
    ~cWindowMaker() override;

    platform::cDesktop &GetDesktop() const { return *desktop_; }
    sSize GetScreenSize() const { return cCanvas::GetScale().ToUnits(desktop_->ScreenSize()); }
    // What panels leave free of the monitor on which a main window opens.
    sSize GetWorkAreaSize() const { return cCanvas::GetScale().ToUnits(desktop_->WorkArea().Size()); }

    // Shows a window in the middle of the screen until it is closed, which answers 0, or ends itself. The
    // loop of the program is inside. -1 when there is no window.
    int RunMainWindow(std::u16string_view title, sSize size, std::unique_ptr<cChildElement> root,
                      bool isResizable = true);

    // Of the modal window that began to run last: the one that takes input. Null while none runs.
    cChildElement *GetFrontRoot() const { return front_.Get(); }

    // A window beside the others. It and its elements last until the person closes it, or DestroyHolder.
    // It stands at the position, or in the middle of its owner or the screen. Null when there is none.
    cWindowHolder *CreateHolder(std::u16string_view title, sSize size, std::unique_ptr<cChildElement> root,
                                bool isResizable = true, cWindowHolder *owner = nullptr,
                                std::optional<sPoint> position = {});
    void DestroyHolder(cWindowHolder &holder);
    void DestroyAllHolders();
    // For a program without a main window: serves these until the last one is gone. Answers 0.
    int RunMessageLoop();

    // The one that gets the keys; null while another program does.
    cWindowHolder *GetActiveWindow() const;

private:
    friend class cWindowHolder;

    cWindowMaker() = default;

    void OnWoken() override;
    void OnEnded() override;
    void OnException() noexcept override;

    std::unique_ptr<platform::cDesktop> desktop_;
    std::vector<std::unique_ptr<cWindowHolder>> holders_;
    cElementRef lastActive_; // the root of that window
    cElementRef front_;
};

} // namespace tessaro
