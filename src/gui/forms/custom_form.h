// What all modal forms have in common: a frame around a body, Enter for Accept and Escape for Cancel.
//
//   +---------------------------+
//   | header                    |
//   | +-----------------------+ |
//   | | body                  | |
//   | +-----------------------+ |
//   | footer      [ Ok ] [ No ] |
//   +---------------------------+
//
// A form is run with cChildElement::RunModalForm, which answers what it ended with: 1 for accepted, 0 for
// cancelled or closed. It is gone by then, so it writes its results into what its caller owns.

#pragma once

#include "gui/controls/panels/panel_child.h"

namespace tessaro {

class cToolBarChild;

class cCustomForm : public cChildElement {
public:
    // Messages before the window of the owner, which may be any element. The first line is the heading.
    // Without a title they have the usual one.
    static void ShowInformation(cChildElement &owner, std::u16string_view text,
                                std::u16string_view title = {});
    static void ShowWarning(cChildElement &owner, std::u16string_view text, std::u16string_view title = {});
    static void ShowError(cChildElement &owner, std::u16string_view text, std::u16string_view title = {});
    // True for Yes.
    static bool AskConfirm(cChildElement &owner, std::u16string_view text, std::u16string_view title = {});
    static bool AskConfirmWarning(cChildElement &owner, std::u16string_view text,
                                  std::u16string_view title = {});

    cCustomForm();

    cPanelChild &GetBody() const { return body_; }
    // Within the limits of the theme.
    void SetHeaderHeight(int height);
    void SetFooterHeight(int height);
    int GetFooterHeight() const { return footerHeight_; }

    // A focused button or list gets Enter before the form does: see SetConsumesEnterKey.
    bool KeyDown(int key, platform::sModifiers held) override;

protected:
    // True when it has dealt with the key; otherwise the focused element gets it.
    virtual bool Accept() { return false; }
    virtual bool Cancel() { return false; }
    // For those two: `return End(1);`
    bool End(int result);
    // Once, when the window is there and the form is laid out.
    virtual bool OnFormReady() { return false; }

    struct sButton {
        std::u16string_view caption;
        int picture; // of the theme
    };
    // At the right of the footer, numbered from 1; once, from OnInit. Tab reaches them after the body.
    cToolBarChild &AddButtonBar(std::span<const sButton> buttons);
    cToolBarChild &AddButtonBar(std::initializer_list<sButton> buttons)
    {
        return AddButtonBar(std::span(buttons));
    }
    // One of them was pressed: 1 is Accept and 2 is Cancel.
    virtual void OnButton(int number);
    // In the header, numbered from 1. Its cTbButtonAction is for the derived class.
    cToolBarChild &AddTopBar(std::span<const sButton> buttons);

    // An override calls this one first.
    void OnInit() override { BuildLayout(); }
    void BuildLayout();
    void PaintOwnBackground(cCanvas &canvas) override { PaintFrame(canvas); }
    virtual void PaintFrame(cCanvas &canvas);
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

private:
    void PlaceBody();
    bool IsEnterForFocused() const;
    cToolBarChild &AddBar(std::span<const sButton> buttons);

    cPanelChild &body_;
    int headerHeight_;
    int footerHeight_;
    const cChildElement *buttonBar_ = nullptr;
};

} // namespace tessaro
