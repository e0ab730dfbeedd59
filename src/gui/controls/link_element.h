// An underlined text that leads somewhere. Posts kPressed when it is clicked; whoever handles that knows
// where.

#pragma once

#include "gui/controls/clickable_element.h"

namespace tessaro {

class cLinkElement : public cClickableElement {
public:
    explicit cLinkElement(std::u16string_view text = {});

protected:
    void OnClick() override { PostAction(); }
    void OnKeyDown(int key, platform::sModifiers held) override;
};

} // namespace tessaro
