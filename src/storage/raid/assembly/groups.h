// The members of arrays as they were found on the disks, and the arrays that stand in the list already.

#pragma once

#include "storage/raid/assembly.h"

#include <map>
#include <optional>
#include <set>

namespace tessaro {

// The items that call themselves members of one array. The newest are the first.
using cGroup = std::vector<const sPartRecord *>;
using cGroups = std::map<std::pair<eRaidMetadata, std::string>, cGroup>;

using cHalves = std::set<const sPartRecord *>; // disks of mirrors

// Without spares and members that are out of date, so a group may be empty. What lies inside a member is its
// array's, but for these halves.
cGroups FindGroups(cQRNLStorageManager &storages, const cHalves &lookedInto = {});
// The newest disk of each mirror that was not put together.
cHalves FindLoneHalves(cQRNLStorageManager &storages);
// Arrays that were made inside a half make room when its mirror is there by now, or a newer half of it.
void RemoveArraysOfOtherHalves(cQRNLStorageManager &storages, const cHalves &halves);
const cPartSoftRAIDInfo &InfoOf(const sPartRecord *member);
// The RAID10 whose stripes the mirror holds; null for any other.
const cPartSoftRAIDInfo *FindRaid10(const cPartSoftRAIDInfo &info);

// A disk and its copy, or two machines of one template, have the same arrays. One that has all members on a
// single disk, or on disks with the same version of their volume group, becomes a group of its own. The
// members of all others stay together.
std::vector<cGroup> SplitCopies(const cGroup &group);
// The member for each place, null for a missing one; nothing when the members disagree about the array.
std::optional<cGroup> FillSlots(const cGroup &group);
std::unique_ptr<cRaidIO> CreateFromSlots(const cGroup &slots, const cPartSoftRAIDInfo &info, bool parallel);

// The storage that stands for the same array already, perhaps with other members missing.
cRaidIO *FindAssembledArray(cQRNLStorageManager &storages, const cRaidIO &fresh);
// Whether the other has that member, and the array has the same.
bool SharesMember(const cRaidIO &array, const cRaidIO &other, int32_t member);

} // namespace tessaro
