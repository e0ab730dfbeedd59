#pragma once

#include "storage/tree_builder.h"

#include <optional>
#include <string>
#include <vector>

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

// Adds the members that the disk's metadata tells of.
void ReadIntelMatrixMetadata(const sPartStart &root, cPartTreeBuilder &builder);

// All disks of a set have the same metadata. Empty when there is none, or not all of it.
std::vector<uint8_t> ReadIntelMetadata(const sPartStart &root);
// Adds a member for each volume that uses the disk. When the disk is none of those in the metadata, members
// of striped volumes are added all the same, without a place.
void AddIntelMembers(const sPartStart &root, cPartTreeBuilder &builder, cByteView metadata);

// The set to which metadata counts the disk, by its serial number; nothing when it does not.
struct sIntelSet {
    std::string id;
    uint32_t generation; // of the metadata
};
std::optional<sIntelSet> FindIntelSetOf(const cBaseIO &disk, cByteView metadata);
// Whether the disk holds nothing else where its metadata should be, of which a part may be left.
bool HasLostIntelMetadata(const sPartStart &root, cByteView ofOthers);

} // namespace tessaro
