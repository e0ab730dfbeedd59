#include "io/raid/stripe_io.h"

#include "base/text/format.h"

#include <algorithm>

namespace tessaro {

bool cRaid0IO::OpenWithLayout(const cBaseIoResource &members, uint32_t stripeBlocks, bool parallel,
                              bool readOnly)
{
    stripe_ = stripeBlocks;
    return OpenArray(members, parallel, readOnly);
}

_guardchar<char16_t> cRaid0IO::Describe() const
{
    return FormatWideText(u"RAID0 (%d drives)", GetMemberCount());
}

// What the other members hold is worth reading however many are missing.
std::optional<int64_t> cRaid0IO::Measure()
{
    int64_t shortest = INT64_MAX;
    for (int32_t i = 0; i < GetMemberCount(); ++i)
        if (!IsMissing(i))
            shortest = std::min(shortest, GetMember(i).blockCount);
    if (stripe_ == 0 || GetMemberCount() < 2 || shortest == INT64_MAX)
        return std::nullopt;
    return shortest / stripe_ * stripe_ * GetMemberCount();
}

bool cRaid0IO::HasSameParameters(const cRaidIO &other) const
{
    return stripe_ == static_cast<const cRaid0IO &>(other).stripe_;
}

cRaidIO::sPlace cRaid0IO::Locate(int64_t block) const
{
    const int64_t unit = block / stripe_;
    const int64_t inUnit = block % stripe_;
    return {static_cast<int32_t>(unit % GetMemberCount()), unit / GetMemberCount() * stripe_ + inUnit,
            stripe_ - inUnit};
}

cRaidIO::sArrayOffset cRaid0IO::FindInArray(int32_t member, uint64_t offset) const
{
    const uint64_t unitBytes = uint64_t{stripe_} * kBlockSize;
    const uint64_t unit =
        offset / unitBytes * static_cast<uint64_t>(GetMemberCount()) + static_cast<uint64_t>(member);
    return {sArrayOffset::Data, unit * unitBytes + offset % unitBytes};
}

uint32_t cRaid0IO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap)
{
    if (!isParallel_ || HasMissingMembers())
        return cRaidIO::ReadRange(first, buffer, count, readMap);

    std::vector<sIORequest> requests;
    for (uint32_t at = 0; at < count; at += requests.back().count) {
        const sPlace place = Locate(first + at);
        requests.push_back(
            {place.member, place.block, place.Limit(count - at), buffer + size_t{at} * kBlockSize});
    }
    ReadRequests(requests);

    uint32_t done = 0;
    for (const sIORequest &request : requests) {
        done += request.done;
        if (request.done < request.count)
            break;
    }
    return done;
}

} // namespace tessaro
