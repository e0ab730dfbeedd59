#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

// What a segment of a traditional NetWare volume is mounted with.
class cNWPartData : public cPartExtension {
public:
    static constexpr eExtension kKind = eExtension::NetWareData;
    eExtension GetKind() const override { return kKind; }

    uint32_t allocationTableBlock = 0;
    uint32_t sectorsPerBlock = 0; // 0 when the table does not tell
    uint32_t directoryBlock = 0;
};

extern const sPartFormat kNetWareFormat;
extern const sPartFormat kNssFormat;

} // namespace tessaro
