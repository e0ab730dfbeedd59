// The settings that depend on the language of the interface while nobody has set them.

#pragma once

namespace tessaro {

// In which the 8-bit names of each system's file systems are read.
struct sChosenCodePages {
    int forWindows;
    int forDos;
    int forUnix;
};
sChosenCodePages GetChosenCodePages();

} // namespace tessaro
