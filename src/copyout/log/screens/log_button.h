// The round button that owns the log of the program. It blinks when something bad was logged, opens the log's
// window, and warns when a storage begins to fail.

#pragma once

#include "copyout/log/screens/log_window.h"
#include "gui/controls/panels/panel_child.h"

#include <set>

namespace tessaro {

class cWYSimpleCircButton;

// What both kinds of log buttons look like. It is as large as the other round buttons.
class cLogButtonFace : public cPanelChild {
public:
    // Of the sign, and of what stands behind the button.
    void SetColours(uint32_t ink, uint32_t paper);
    sSize GetPictureSize() const;

protected:
    cLogButtonFace();

    // Draws the sign in another colour; nothing gives it its own again.
    void SetColour(std::optional<uint32_t> colour);
    virtual void OnClick() = 0;

    void OnInit() override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    std::string_view GetLangSectionName() const override { return "qrnl::logui"; }

private:
    cWYSimpleCircButton &button_;
    uint32_t ink_ = 0;
};

class cQRNLLogHolderButton : public cLogButtonFace,
                             private cQRNLSysLog::cLogUpdateNotifyTarget,
                             private cQRNLSysLog::cLogFilterTarget {
public:
    // The button whose log is installed; null for none.
    static cQRNLLogHolderButton *GetHolder();

    cQRNLLogHolderButton();
    ~cQRNLLogHolderButton() override;

    // Makes a log with the limits of the settings, and installs it for as long as the button lives.
    void AttachSystemLog();
    // Null before that.
    cQRNLSysLog *GetLog() const { return log_.get(); }

    void SetPathCheck(cPathCheck mayWrite) { mayWrite_ = std::move(mayWrite); }
    // Or brings it to the front. Ends the blinking.
    void OpenLog();
    // Null while it is closed.
    cLogWindow *GetLogWindow() const;

protected:
    virtual std::unique_ptr<cQRNLSysLog> CreateSysLog();

    bool HandleAction(cChildElement &origin, cChildAction &action) override;

private:
    // Posts one action to the button, some time after it was first armed. Any thread may arm it.
    class cTimer : public cJob {
    public:
        cTimer(cChildElement &element, int kind, std::chrono::milliseconds delay);
        ~cTimer() override { Stop(); }

        void Arm() { armed_.Signal(); }

    private:
        int Run() override;

        cChildElement &element_;
        const int kind_;
        const std::chrono::milliseconds delay_;
        cSignal armed_;
    };

    // On the thread of the event.
    bool AcceptEvent(const sEvent &event) override;
    void OnLogUpdated(const sLogEntry *entry) override;

    void OnClick() override { OpenLog(); }
    void ReleaseLog();
    void KeepLoggingTo(std::unique_ptr<cTextFile> file);
    void RefreshWindow();
    void Blink();
    void ShowColour(std::optional<uint32_t> colour);
    void ShowDefectWarning(const _guardchar<char16_t> &storage);

    std::unique_ptr<cQRNLSysLog> log_;
    cElementRef window_;
    cPathCheck mayWrite_;

    std::mutex fileMutex_;
    std::unique_ptr<cTextFile> keptFile_;

    std::atomic<eSeverity> worstUnseen_ = eSeverity::Notice; // a notice is nothing to blink for
    bool isLit_ = false;
    cTimer notifyTimer_;
    cTimer blinkTimer_;

    std::set<_guardchar<char16_t>> notToWarnOf_; // storages, by name
    bool isWarning_ = false;
};

// For other windows: blinks with the holder, and opens the same log.
class cQRNLLogSecondaryButton : public cLogButtonFace {
public:
    cQRNLLogSecondaryButton();
    ~cQRNLLogSecondaryButton() override;

    using cLogButtonFace::SetColour;

private:
    void OnClick() override;
};

} // namespace tessaro
