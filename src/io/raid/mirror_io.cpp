/*
 * Reads two mirrored layouts: one in which every member holds the same blocks, and one in which
 * each stripe has copies on two neighbouring members. Both turn array blocks into member blocks
 * and, when a read stops short, go on with another copy from the block where it stopped. A read
 * ends early only when all copies fail at one block. The first layout also counts failures for
 * each member, by which it can choose whom to ask first.
 */
#include "io/raid/mirror_io.h"

#include "base/text/format.h"

#include <algorithm>

namespace tessaro {

bool cRaid1IO::OpenWithLayout(const cBaseIoResource &members, bool parallel, bool readOnly, bool balance)
{
    balances_ = balance;
    return OpenArray(members, parallel, readOnly);
}

_guardchar<char16_t> cRaid1IO::Describe() const
{
    return FormatWideText(u"RAID1 (%d drives)", GetMemberCount());
}

std::optional<int64_t> cRaid1IO::Measure()
{
    // GetPreferredMember and FinishFromOtherCopies index this by member, so it needs one count for
    // each.
    errors_.assign(static_cast<size_t>(GetMemberCount()), 0);
    return GetShortestMember();
}

int32_t cRaid1IO::GetPreferredMember() const
{
    const auto errorsOf = [this](int32_t member) {
        // A missing member ranks behind all others. On a tie the lowest index wins, so without
        // balancing this is the first member present; with counts of 3, 0 and 0 and balancing, it
        // is member 1.
        return IsMissing(member) ? UINT64_MAX : balances_ ? errors_[static_cast<size_t>(member)] : 0;
    };
    int32_t best = 0;
    for (int32_t i = 1; i < GetMemberCount(); ++i)
        if (errorsOf(i) < errorsOf(best))
            best = i;
    return best;
}

cRaidIO::sPlace cRaid1IO::Locate(int64_t block) const
{
    return {GetPreferredMember(), block, GetBlockCount() - block};
}

cRaidIO::sArrayOffset cRaid1IO::FindInArray(int32_t /*member*/, uint64_t offset) const
{
    return {sArrayOffset::Data, offset};
}

uint32_t cRaid1IO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap * /*readMap*/)
{
    std::vector<sIORequest> requests =
        isParallel_ ? ShareAmongMembers(first, buffer, count)
                    : std::vector<sIORequest>{{GetPreferredMember(), first, count, buffer}};
    ReadRequests(requests);

    uint32_t done = 0;
    for (sIORequest &request : requests) {
        FinishFromOtherCopies(request);
        done += request.done;
        // The answer counts blocks from the start without a gap, so what later requests have read
        // cannot count.
        if (request.done < request.count)
            break;
    }
    return done;
}

std::vector<sIORequest> cRaid1IO::ShareAmongMembers(int64_t first, uint8_t *buffer, uint32_t count) const
{
    std::vector<sIORequest> requests;
    // The array is dealt out in pieces of transferLimit_ blocks. With a limit of 256 and 3
    // members, 500 blocks from 700 on become 68 for member 2, 256 from 768 on for member 0 and 176
    // from 1024 on for member 1.
    auto member = static_cast<int32_t>(first / transferLimit_ % GetMemberCount());
    for (uint32_t at = 0; at < count; member = (member + 1) % GetMemberCount()) {
        // The turn passes to the next member while the position stays, so at least one member has
        // to be present.
        if (IsMissing(member))
            continue;
        const auto rest = static_cast<uint32_t>(transferLimit_ - (first + at) % transferLimit_);
        requests.push_back(
            {member, first + at, std::min(rest, count - at), buffer + size_t{at} * kBlockSize});
        at += requests.back().count;
    }
    return requests;
}

// Goes round the members until all of them have failed at the same block.
void cRaid1IO::FinishFromOtherCopies(sIORequest &request)
{
    // Starts at 1 because the member of the request has already failed at this block.
    for (int32_t failed = 1; request.done < request.count; ++failed) {
        ++errors_[static_cast<size_t>(request.member)];
        if (failed == GetMemberCount())
            return;
        request.member = (request.member + 1) % GetMemberCount();
        const uint32_t got =
            ReadMember(request.member, request.first + request.done,
                       request.buffer + size_t{request.done} * kBlockSize, request.count - request.done);
        request.done += got;
        // Some progress means a new block, at which only this member has failed; the loop's step
        // makes the count 1 again.
        if (got > 0)
            failed = 0;
    }
}

bool cRaid1EIO::OpenWithLayout(const cBaseIoResource &members, uint32_t stripeBlocks, eMirrorVariant variant,
                               bool readOnly)
{
    stripe_ = stripeBlocks;
    variant_ = variant;
    return OpenArray(members, false, readOnly);
}

_guardchar<char16_t> cRaid1EIO::Describe() const
{
    return FormatWideText(u"RAID 1E (%d drives)", GetMemberCount());
}

std::optional<int64_t> cRaid1EIO::Measure()
{
    const std::optional<int64_t> shortest = GetShortestMember();
    if (!shortest || stripe_ == 0 || GetMemberCount() < 3)
        return std::nullopt;
    // The product is formed before it is halved, so an odd number of rows is not wasted. With 3
    // members, stripes of 128 and a shortest member of 1000, 7 rows hold 21 units, which make 10
    // pairs, or 1280 blocks.
    return *shortest / stripe_ * GetMemberCount() / 2 * stripe_;
}

bool cRaid1EIO::HasSameParameters(const cRaidIO &other) const
{
    const auto &array = static_cast<const cRaid1EIO &>(other);
    return stripe_ == array.stripe_ && variant_ == array.variant_;
}

cRaidIO::sPlace cRaid1EIO::LocateCopy(int64_t block, int copy) const
{
    const int64_t members = GetMemberCount();
    const int64_t unit = block / stripe_;
    const int64_t inUnit = block % stripe_;
    const bool isAdjacent = variant_ == eMirrorVariant::Adjacent;
    // With 3 members, the adjacent copies of unit 1 take places 2 and 3 of the row-by-row order:
    // member 2 in row 0 and member 0 in row 1. In the other variant, rows come in pairs, the
    // second shifted by one: member 1 in row 0 and member 2 in row 1.
    const int64_t member = ((isAdjacent ? 2 * unit : unit) + copy) % members;
    const int64_t row = isAdjacent ? (2 * unit + copy) / members : unit / members * 2 + copy;
    return {static_cast<int32_t>(member), row * stripe_ + inUnit, stripe_ - inUnit};
}

cRaidIO::sPlace cRaid1EIO::Locate(int64_t block) const
{
    const sPlace primary = LocateCopy(block, 0);
    // Looks only at whether the member is missing. Read errors are dealt with in ReadRange, which
    // calls LocateCopy itself.
    return IsMissing(primary.member) ? LocateCopy(block, 1) : primary;
}

cRaidIO::sArrayOffset cRaid1EIO::FindInArray(int32_t member, uint64_t offset) const
{
    const auto members = static_cast<uint64_t>(GetMemberCount());
    const auto column = static_cast<uint64_t>(member);
    const uint64_t unitBytes = uint64_t{stripe_} * kBlockSize;
    const uint64_t row = offset / unitBytes;
    // The reverse of LocateCopy; both copies lead to the same unit. Of 3 members, member 2 in row
    // 1 of the shifted variant gives (2 + 3 - 1) % 3 = 1. Adding members first keeps the unsigned
    // difference from going below 0.
    const uint64_t unit = variant_ == eMirrorVariant::Adjacent
                              ? (row * members + column) / 2
                              : row / 2 * members + (column + members - row % 2) % members;
    return {sArrayOffset::Data, unit * unitBytes + offset % unitBytes};
}

uint32_t cRaid1EIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap * /*readMap*/)
{
    uint32_t done = 0;
    int failed = 0; // copies of the block behind those that are done
    int copy = 0;
    while (done < count && failed < 2) {
        const sPlace place = LocateCopy(first + done, copy);
        const uint32_t wanted = place.Limit(count - done);
        const uint32_t got =
            ReadMember(place.member, place.block, buffer + size_t{done} * kBlockSize, wanted);
        done += got;
        // A short read that got something has failed once, at a new block; one that got nothing
        // adds to the failures at the same block. If copy 0 gives 3 of 8 blocks, copy 1 is asked
        // for the other 5, and the next piece starts with copy 0 again.
        failed = got == wanted ? 0 : got > 0 ? 1 : failed + 1;
        copy = got == wanted ? 0 : 1 - copy;
    }
    return done;
}

} // namespace tessaro
