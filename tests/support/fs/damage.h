// What every reader must survive: the images of real volumes with random damage, mounted, listed and read
// whole. No fault of memory, no hang, no gigabytes. A reader joins by adding its image to the list in
// tests/fs/damage_test.cpp.

#pragma once

#include <cstdint>
#include <string>

namespace tessaro {

// Damages the image in as many ways as there are rounds. The same seed always does the same damage; when a
// round crashes or hangs, its seed is the last thing on standard error.
void SurviveDamage(const std::string &image, uint64_t firstSeed, int rounds);

} // namespace tessaro
