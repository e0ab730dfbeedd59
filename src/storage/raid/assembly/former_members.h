// Disks whose metadata still names an array that they have left, as the other members show it.

#pragma once

#include "io/raid/raid_io.h"
#include "storage/storage_manager.h"

#include <functional>
#include <span>
#include <vector>

namespace tessaro {

// Shows blocks of a member, counted from its first, beside what the rest of the array makes of them; none
// when that cannot do without the member. Ends when the answer is false, and after some failed reads: on a
// dying disk they would last for minutes.
void CompareWithOthers(const cRaidIO &array, int32_t member, std::span<const uint64_t> blocks,
                       int mostFailures, const std::function<bool(cByteView own, cByteView expected)> &visit);

// Takes those members out of the array on whose disks another volume has written, because they have other
// contents there than the rest of the array makes of them. The records are null for missing members. False
// when the array has been given up, and its disks were put to other uses.
bool TakeOutFormerMembers(cRaidIO &array, const std::vector<const sPartRecord *> &members,
                          uint32_t mostMissing, cQRNLStorageManager &storages);

} // namespace tessaro
