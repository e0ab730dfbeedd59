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

cPictureRef cCheckBoxChild::GetPicture() const { return GetMark(kUncheckedBox, isChecked_); }

} // namespace tessaro
