// The events of the log as a list, in a window beside the others. It does not follow the log by itself: the
// log's button tells it when to look again.

#pragma once

#include "copyout/log/system_log.h"
#include "gui/controls/panels/panel_child.h"
#include "gui/forms/host_paths.h"

namespace tessaro {

class cAppBarChild;
class cListViewChild;
class cTextFile;

class cLogWindow : public cPanelChild {
public:
    enum eCommand { kView = 10, kSave = 20, kConfigure = 30, kClear = 40 };
    // Takes a saved file to which all later events are to be added.
    using cKeepFile = std::function<void(std::unique_ptr<cTextFile>)>;

    // The log has to outlive the window.
    cLogWindow(cQRNLSysLog &log, cKeepFile keepFile, cPathCheck mayWrite);

    // Takes away the rows that the log has dropped, and adds the new ones.
    void RefreshLogWindow();

    // Escape closes it.
    bool KeyDown(int key, platform::sModifiers held) override;

private:
    void OnInit() override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    std::string_view GetLangSectionName() const override { return "qrnl::logui"; }

    void EnableCommands();
    void RunCommand(int command);
    void ShowSelected();
    void SaveLogToFile();
    void ClearLog();

    cQRNLSysLog &log_;
    const cKeepFile keepFile_;
    const cPathCheck mayWrite_;
    cAppBarChild &bar_;
    cListViewChild &list_;
    std::deque<sLogEntry> shown_; // the rows; the id of each is the number of its entry
};

// Opens a window and remembers it in the slot, or brings the one that is there to the front.
void OpenLogWindow(cChildElement &owner, cElementRef &slot, cQRNLSysLog &log, cLogWindow::cKeepFile keepFile,
                   cPathCheck mayWrite);

} // namespace tessaro
