// An array of several devices that reads as one.

#pragma once

#include "io/base_io.h"

namespace tessaro {

enum class eRaidLevel {
    None = 0,
    Span = 1,
    Raid0 = 3,
    Raid1 = 4,
    Raid3 = 5,
    Raid5 = 6,
    Raid6 = 7,
    AdaptecRaid6 = 8,
    Raid1E = 11,
    RaidZ = 12,
    Raid5EE = 13,
};

class cRaidIO : public cBaseIO {
public:
    eIOKind GetIOKind() const override { return eIOKind::VirtualRaid; }
    bool IsRaidArray() const override { return true; }

    virtual eRaidLevel GetRaidLevel() const = 0;
    // Whether a member is absent, or a placeholder stands in for it.
    virtual bool HasMissingMembers() const = 0;
};

} // namespace tessaro
