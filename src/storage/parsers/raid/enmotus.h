#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

// The disk is one of two tiers. What the values mean is not known.
class cEnmotusFuzeInfo : public cPartFact<cEnmotusFuzeInfo, eExtension::Enmotus> {
public:
    int64_t tierPosition = -1; // stays so when the disk is not found in its pair
    uint64_t pairedValue = 0;
    uint64_t partnerValue = 0;
    uint32_t quarterValue = 0;
    uint32_t countValue = 0;
    uint64_t rawValue = 0;
    uint8_t matchSide = 255;
};

void ReadEnmotusTiering(const sPartStart &root);

} // namespace tessaro
