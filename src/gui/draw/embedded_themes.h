// What the build made with tools/resources/draw_theme.py.

#pragma once

#include "gui/draw/theme.h"

namespace tessaro::embedded {

extern const sThemeTables kToolkitTheme;
extern const sThemeTables kWizardTheme;

} // namespace tessaro::embedded
