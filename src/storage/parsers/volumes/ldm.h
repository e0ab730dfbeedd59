#pragma once

#include "storage/parsers/volumes/ldm_database.h"
#include "storage/tree_builder.h"

namespace tessaro {

extern const sPartFormat kLdmFormat;

struct sLdmHeader {
    std::optional<cLdmGuid> disk;
    std::string group;
    uint64_t logicalStart;
    uint64_t configStart;
    uint64_t configBlocks;
    uint64_t databaseEnd = 0; // in the configuration
};

// On the disk's item: what it tells of its group.
class cLdmDisk : public cPartParser {
public:
    cLdmDisk(sLdmHeader head, sLdmDatabase copy)
        : cPartParser(ePartParser::Ldm), header(std::move(head)), database(std::move(copy))
    {
    }

    sLdmHeader header;
    sLdmDatabase database;
};

// Null for any other item.
const cLdmDisk *FindLdmDisk(const cPartTreeItem &item);
// Makes children of the partitions that the item's cLdmDisk describes.
void AddLdmPartitions(cPartTreeItem &disk, cPartTreeBuilder &builder);

} // namespace tessaro
