// The form in which the tool tells how a storage is divided: a line for the storage, then one for each item
// of its partition tree, indented by its depth, with what is known of it behind the partition's type.
//
//   # disk.img
//   first=0 sectors=131072 [unknown] table=MBR
//     first=2048 sectors=129024 NTFS filesystem=NTFS label=Photos

#pragma once

#include "storage/storage_manager.h"

#include <string>

namespace tessaro::engine {

// "array RAID5 (4 drives) incomplete name=data"
std::string NameOfArray(const cBaseIO &array);

// Writes to standard output.
void PrintTree(const sStorage &storage, const std::string &name);

} // namespace tessaro::engine
