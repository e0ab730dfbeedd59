// A solid-state disk that keeps copies of the busiest blocks of other volumes.

#pragma once

#include "storage/tree_builder.h"

#include <string>

namespace tessaro {

class cSSDCacheInfo : public cPartFact<cSSDCacheInfo, eExtension::SsdCache> {
public:
    enum class eLayout { Table = 1, Single = 2 };
    struct sVolume {
        uint32_t id;
        std::string name;
    };

    uint64_t firstValue = 0;
    uint32_t entrySize = 0;
    uint32_t blockSize = 0;
    eLayout layout = eLayout::Table;
    bool hasMainSignature = false;
    std::vector<sVolume> volumes; // that it serves; never none
};

bool DetectSSDCache(const sPartStart &start);

} // namespace tessaro
