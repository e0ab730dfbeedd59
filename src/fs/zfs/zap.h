// ZAP objects: the tables of names and numbers that folders and the pool's own records are made of.

#pragma once

#include "fs/core/vfs.h"
#include "fs/zfs/zfs_handle.h"

namespace tessaro {

// False ends the listing.
using cZapVisitor = std::function<bool(std::string_view name, uint64_t value)>;

// Visits the entries whose value is one number, leaf by leaf, and goes on behind a leaf that is damaged.
eListing ParseZapObject(cZfsPool &pool, const cZfsDnode &zap, const cZapVisitor &visitor);
std::optional<uint64_t> ZapLookup(cZfsPool &pool, const cZfsDnode &zap, std::string_view name);

} // namespace tessaro
