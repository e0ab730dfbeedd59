// What the build drew with tools/resources.

#pragma once

#include "gui/draw/theme.h"

#include <span>

namespace tessaro::embedded {

extern const sThemeTables kToolkitTheme;
extern const sThemeTables kWizardTheme;

// Packed, in the order of eArt.
std::span<const cByteView> Artwork();

} // namespace tessaro::embedded
