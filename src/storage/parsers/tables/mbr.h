#pragma once

#include "storage/tree_builder.h"

#include <array>

namespace tessaro {

constexpr uint16_t kMbrSignature = 0xAA55; // at 510

struct sMbrEntry {
    uint8_t status;
    uint8_t type;
    uint32_t start;
    uint32_t count;
    bool isZero;
};
std::array<sMbrEntry, 4> ReadMbrEntries(cByteView sector);

// On a logical partition: how many sectors before it its extended boot record stands.
class cSBRLegacyOffset : public cPartExtension {
public:
    static constexpr eExtension kKind = eExtension::LegacyOffset;

    explicit cSBRLegacyOffset(uint64_t distance) : sectors(distance) {}
    eExtension GetKind() const override { return kKind; }

    uint64_t sectors;
};

extern const sPartFormat kMbrFormat;

} // namespace tessaro
