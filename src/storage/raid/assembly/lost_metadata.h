// Disks that have lost their metadata, and what the other disks tell of them.
//
//   when                   what                   why then
//   once, before all       CompleteIntelSets      serial numbers tell enough, whatever is joined later
//   before each pass over  CompleteVolumeGroups   an array that the last pass made may hold a volume of the
//   the members            CompleteDynamicDisks   group, or a copy of the database
//   after a pass that      FindLostLinuxMember    compares contents, which takes hundreds of reads, and wants
//   made no array                                 all that can be joined without it
//
// Only then arrays are made that lack a member, for it may have been found until then.

#pragma once

#include "storage/storage_manager.h"

namespace tessaro {

struct sPartStart;

// All disks of a set of Intel's firmware have the same metadata. Finds the members on those that have lost
// it, and whose serial numbers stand in that of another.
void CompleteIntelSets(cQRNLStorageManager &storages);

// In a large group of LVM2 only some of the physical volumes keep the text, and one may have lost its label.
// Finds the logical volumes on those.
void CompleteVolumeGroups(cQRNLStorageManager &storages);

// Every dynamic disk of a group has a copy of the database. Finds the partitions whose records a disk has
// lost.
void CompleteDynamicDisks(cQRNLStorageManager &storages);

// Nothing but its contents shows which disk a Linux array lacks that has lost its superblock. Marks the only
// one that fits. Answers whether there was one.
bool FindLostLinuxMember(cQRNLStorageManager &storages);

// For the searches above: adds the members to an item that the others tell of. What was found on it is kept
// only where it can be its own.
void AddMembersByOthers(cQRNLStorageManager &storages, sStorage &storage, cPartTreeItem &item,
                        const std::function<void(const sPartStart &, cPartTreeBuilder &)> &add);

} // namespace tessaro
