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

private:
    void OnPaint(cCanvas &canvas) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    void Choose();

    const cFont *font_;
};
using cStdLangSwitchCtl = cLangSwitchCtl;

} // namespace tessaro
