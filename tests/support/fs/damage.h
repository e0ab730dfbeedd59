// What every reader must survive: the images of real volumes with random damage, mounted, listed and read
// whole. No fault of memory, no hang, no gigabytes. A reader joins by adding its image to the list in
// tests/fs/damage_test.cpp.

#pragma once

#include "fs/core/vfs.h"

#include <cstdint>
#include <functional>
#include <string>

namespace tessaro {

using cOnRange = std::function<void(sPartRecord &range)>;

// Mounts what a range holds and uses it.
void UseMounted(sPartRecord &range);
// Uses a file system as the program does, for as long as a round may take.
void UseWhole(cVFS &fileSystem);

// Damages the image in 30 ways, or as many as DAMAGE_ROUNDS says, from DAMAGE_SEED on. The same seed always
// does the same damage; when a round crashes or hangs, its seed is the last thing on standard error.
// A volume that mounts only with what a partition table says of it gets that from `describe`.
void SurviveDamage(const std::string &image, const cOnRange &use = UseMounted, const cOnRange &describe = {});

// Makes single sectors of the metadata unreadable, each in its turn, and expects that as many files are
// right as with zeros there.
void LoseSectors(const std::string &image);

} // namespace tessaro
