// A box with a text behind it that is checked or not. Posts kPressed when the person changes that.

#pragma once

#include "gui/controls/labels/clickable_element.h"

namespace tessaro {

class cCheckBoxChild : public cClickableElement {
public:
    using cClickableElement::cClickableElement;

    bool IsChecked() const { return isChecked_; }
    // Posts it too if wanted.
    void SetChecked(bool isChecked, bool notify = false);

protected:
    void OnClick() override { SetChecked(!isChecked_, true); }
    cPictureRef GetPicture() const override;

private:
    bool isChecked_ = false;
};

} // namespace tessaro
