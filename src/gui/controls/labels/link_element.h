// An underlined text that leads somewhere. Posts kPressed when it is clicked; whoever handles that knows
// where.

#pragma once

#include "gui/controls/labels/clickable_element.h"

namespace tessaro {

class cLinkElement : public cClickableElement {
public:
    explicit cLinkElement(std::u16string_view text = {});

    // For its owner, to tell where it leads.
    void SetUserValue(intptr_t value) { userValue_ = value; }
    intptr_t GetUserValue() const { return userValue_; }

protected:
    void OnClick() override { PostAction(); }
    bool OnKeyDown(int key, platform::sModifiers held) override;

private:
    intptr_t userValue_ = 0;
};

} // namespace tessaro
