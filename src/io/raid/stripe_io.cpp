#include "io/raid/stripe_io.h"

#include "base/text/format.h"

#include <algorithm>
#include <utility>

namespace tessaro {

bool cRaid0IO::OpenWithLayout(const cBaseIoResource &members, uint32_t stripeBlocks, bool parallel,
                              bool readOnly, eLongerMembers longer)
{
    stripe_ = stripeBlocks;
    longer_ = longer;
    return OpenArray(members, parallel, readOnly);
}

_guardchar<char16_t> cRaid0IO::Describe() const
{
    return FormatWideText(u"RAID0 (%d drives)", GetMemberCount());
}

// What the other members hold is worth reading however many are missing. Those count as the shortest.
std::optional<int64_t> cRaid0IO::Measure()
{
    int64_t shortest = INT64_MAX;
    for (int32_t i = 0; i < GetMemberCount(); ++i)
        if (!IsMissing(i))
            shortest = std::min(shortest, GetMember(i).blockCount);
    if (stripe_ == 0 || GetMemberCount() < 2 || shortest == INT64_MAX)
        return std::nullopt;

    zones_.clear();
    int64_t stripes = 0;
    for (int64_t row = 0, end = shortest / stripe_; row < end || zones_.empty();) {
        sZone zone{stripes, row, {}};
        int64_t nextEnd = end;
        for (int32_t i = 0; i < GetMemberCount(); ++i) {
            const int64_t rows = (IsMissing(i) ? shortest : GetMember(i).blockCount) / stripe_;
            if (rows >= end)
                zone.members.push_back(i);
            if (rows > end && longer_ != eLongerMembers::Unused)
                nextEnd = nextEnd == end ? rows : std::min(nextEnd, rows);
        }
        stripes += (end - row) * std::ssize(zone.members);
        zones_.push_back(std::move(zone));
        row = std::exchange(end, nextEnd);
    }
    return stripes * stripe_;
}

bool cRaid0IO::HasSameParameters(const cRaidIO &other) const
{
    const auto &array = static_cast<const cRaid0IO &>(other);
    return stripe_ == array.stripe_ && longer_ == array.longer_;
}

// The place in the zone whose turn the zone's first stripe is.
int64_t cRaid0IO::FirstTurn(const sZone &zone) const
{
    return longer_ == eLongerMembers::InTurnFromZero ? zone.firstStripe % std::ssize(zone.members) : 0;
}

cRaidIO::sPlace cRaid0IO::Locate(int64_t block) const
{
    const int64_t stripe = block / stripe_;
    const int64_t inStripe = block % stripe_;
    const sZone &zone = *std::prev(std::ranges::upper_bound(zones_, stripe, {}, &sZone::firstStripe));
    const int64_t members = std::ssize(zone.members);
    const int64_t inZone = stripe - zone.firstStripe;
    const auto place = static_cast<size_t>((FirstTurn(zone) + inZone) % members);
    return {zone.members[place], (zone.firstRow + inZone / members) * stripe_ + inStripe, stripe_ - inStripe};
}

cRaidIO::sArrayOffset cRaid0IO::FindInArray(int32_t member, uint64_t offset) const
{
    const uint64_t stripeBytes = uint64_t{stripe_} * kBlockSize;
    const auto row = static_cast<int64_t>(offset / stripeBytes);
    const sZone &zone = *std::prev(std::ranges::upper_bound(zones_, row, {}, &sZone::firstRow));
    const int64_t members = std::ssize(zone.members);
    const int64_t place = std::ranges::find(zone.members, member) - zone.members.begin();
    if (place == members)
        return {};
    const int64_t stripe =
        zone.firstStripe + (row - zone.firstRow) * members + (place - FirstTurn(zone) + members) % members;
    return {sArrayOffset::Data, static_cast<uint64_t>(stripe) * stripeBytes + offset % stripeBytes};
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
