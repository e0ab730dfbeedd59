// What has to be known of a target before anything is copied to it.

#pragma once

#include "copyout/target/target_names.h"
#include "platform/drives.h"
#include "storage/fs_type.h"
#include "storage/part_record.h"

#include <cstdint>
#include <optional>
#include <string>

namespace tessaro {

struct sTargetVolume {
    eFsType type = eFsType::Unknown; // of those whose limits matter: FAT takes no files of 4 GiB
    uint64_t size = 0;
    uint64_t free = 0;
    bool isForbidden = false; // to the person, whatever room there is
    bool isInMemory = false;  // so what is saved there is gone when the computer is switched off
    std::string device{};     // tells it from all others that are mounted
    eNamesFor namesFor = eNamesFor::Host;
};
// Of the folder, which need not exist yet. Nothing when it cannot be asked.
std::optional<sTargetVolume> GetTargetVolumeInfo(std::u16string_view targetPath);

enum class eTargetDisk { Other, Unknown, Source };
// Whether the folder lies where the source is read from: what is written there destroys what is still to be
// found. Unknown when nobody can tell on which disk the folder lies, or on which image.
eTargetDisk CheckTargetOffSourceDisks(std::u16string_view targetPath, const sPartRecord &source,
                                      platform::cDrives &drives = platform::MachineDrives());

// Whether the path leads to an image that the source is read from, under whatever name.
bool IsSourceFile(std::u16string_view path, const sPartRecord &source,
                  const platform::cDrives &drives = platform::MachineDrives());

} // namespace tessaro
