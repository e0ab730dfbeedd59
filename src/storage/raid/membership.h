// Whether a disk still belongs to the array that its metadata names. Who takes a disk out of its array and
// formats it leaves that metadata behind as a rule; and who makes an array of used disks leaves their old
// volumes behind, wherever the array is not full.

#pragma once

#include "storage/raid/soft_raid_info.h"
#include "storage/tree_builder.h"

#include <optional>

namespace tessaro {

// Whether what begins at a block of the item lies there in one piece, as nothing does that is striped over
// several disks: a volume, a GPT, or the first partition of a table. Nothing when it keeps no copy of its
// start behind the first stripe, which could tell.
std::optional<bool> AreContentsInPlace(const sPartStart &start, uint64_t firstBlock, uint64_t stripeBlocks);

// Whether the array may no longer begin with its first member, because that has other contents in one piece
// in place of the array's first. Any other member may still have them from before.
bool IsFirstMemberInDoubt(const sPartStart &start, uint64_t firstBlock, const cPartSoftRAIDInfo &info);

// Whether the item of a member also has a volume of its own from its first block to its last. That is newer
// than the array, or the array has not overwritten it.
bool HoldsVolumeBeside(const sPartStart &start, const cPartSoftRAIDInfo &info);

// A member that begins with its disk shows the first blocks of the array, and a table in them counts in
// blocks of the array. Takes out what was found through such a table: it would be read from the wrong places.
void DropItemsOfArray(cPartTree &tree, const sPartStart &root);

} // namespace tessaro
