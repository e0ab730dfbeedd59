// A progress panel in the words of the hex viewer.

#pragma once

#include "gui/controls/bars/std_basic_progress_child.h"

namespace tessaro {

class cBasicProgressChild : public cStdBasicProgressChild {
protected:
    std::string_view GetLangSectionName() const override { return "wyhex::progress"; }
};

} // namespace tessaro
