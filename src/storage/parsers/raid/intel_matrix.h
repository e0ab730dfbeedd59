#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

// The volume is the cache of other disks.
class cIntelCacheExtension : public cPartFact<cIntelCacheExtension, eExtension::IntelCache> {
public:
    _guardchar<char16_t> name;
    uint32_t unitBytes = 0;
    uint32_t position = 0;
    uint32_t valueAt88 = 0; // of the record; what they mean is not known
    uint32_t valueAt24 = 0;
};

// Adds a member for each volume that uses the disk. When the disk is none of those in its metadata, members
// of striped volumes are added all the same, without a place.
void ReadIntelMatrixMetadata(const sPartStart &root, cPartTreeBuilder &builder);

class cQRNLStorageManager;

// Every disk of a set has the same metadata. Finds the members on those that have lost it, and whose serial
// numbers stand in that of another.
void ReadIntelDisksByOtherDisks(cQRNLStorageManager &storages);

} // namespace tessaro
