#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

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
