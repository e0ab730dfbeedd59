// Shows the language of the interface and lets people choose another one, which is remembered. Posts
// kLanguageChanged then: texts that stand on the screen are still the old ones.

#pragma once

#include "gui/controls/buttons/gen_button_child.h"

namespace tessaro {

class cLangSwitchCtl : public cGenButtonChild {
public:
    static constexpr int kLanguageChanged = 6;

    // Whether the wizard speaks more than one language.
    static bool HasChoice();

    cLangSwitchCtl();

    // Null for the common font.
    void SetFont(const cFont *font);
    // "EN" in place of "ENG".
    void UseShortCodes(bool on) { Change(usesShortCodes_, on); }

    // The code of the language.
    _guardchar<char16_t> GetText() const override;

private:
    void OnPaint(cCanvas &canvas) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    void Choose();

    const cFont *font_;
    bool usesShortCodes_ = false;
};
using cStdLangSwitchCtl = cLangSwitchCtl;

} // namespace tessaro
