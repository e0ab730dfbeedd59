// What the build made of resources/help: files for cSiDocLoader.

#pragma once

#include "base/byte_view.h"

namespace tessaro::embedded {

extern const cByteView kSplashHelp;
extern const cByteView kDiskHelp;
extern const cByteView kPartitionHelp;
extern const cByteView kScanHelp;
extern const cByteView kScanAllHelp; // for the wizard for all disks
extern const cByteView kExplorerHelp;
extern const cByteView kTargetHelp;
extern const cByteView kCopyingHelp;

} // namespace tessaro::embedded
