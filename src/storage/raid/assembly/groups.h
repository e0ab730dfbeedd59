// The members of arrays as they were found on the disks, and the arrays that stand in the list already.

#pragma once

#include "storage/raid/assembly.h"

#include <map>
#include <optional>

namespace tessaro {

// The items that call themselves members of one array. The newest are the first.
using cGroup = std::vector<const sPartRecord *>;
using cGroups = std::map<std::pair<eRaidMetadata, std::string>, cGroup>;

// Without spares and members that are out of date, so a group may be empty.
cGroups FindGroups(cQRNLStorageManager &storages, bool looksIntoMirrors = false);
const cPartSoftRAIDInfo &InfoOf(const sPartRecord *member);
// The RAID10 whose stripes the mirror holds; null for any other.
const cPartSoftRAIDInfo *FindRaid10(const cPartSoftRAIDInfo &info);

// A disk and its copy, or two machines made of one template, have the same arrays. What one of them has whole
// is not joined with the pieces of the other: this parts the group into arrays.
std::vector<cGroup> PartCopies(const cGroup &group);
// The member for each place, null for a missing one; nothing when the members disagree about the array.
std::optional<cGroup> FillSlots(const cGroup &group);
std::unique_ptr<cRaidIO> CreateFromSlots(const cGroup &slots, const cPartSoftRAIDInfo &info, bool parallel);

// The storage that stands for the same array already, perhaps with other members missing.
cRaidIO *FindAssembledArray(cQRNLStorageManager &storages, const cRaidIO &fresh);
// Whether the other has that member, and the array has the same.
bool SharesMember(const cRaidIO &array, const cRaidIO &other, int32_t member);

} // namespace tessaro
