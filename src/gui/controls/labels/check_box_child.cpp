#include "gui/controls/labels/check_box_child.h"

#include "gui/draw/theme.h"

namespace tessaro {

void cCheckBoxChild::SetChecked(bool isChecked, bool notify)
{
    if (isChecked_ == isChecked)
        return;
    isChecked_ = isChecked;
    Invalidate();
    if (notify)
        PostAction();
}

cPictureRef cCheckBoxChild::GetPicture() const
{
    const int state = !IsEnabledInTree() ? 2 : HasFocus() ? 1 : 0;
    return GetUiTheme().GetPicture(kUncheckedBox + 2 * state + (isChecked_ ? 1 : 0));
}

} // namespace tessaro
