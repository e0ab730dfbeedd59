/*
 * Reads an array whose blocks are cut into units and dealt out in turn to all members but the
 * last, which holds parity. ReadRange lays a band over transferLimit_ blocks of each member,
 * LoadDataMembers fills and rebuilds the part needed, and Gather puts each block together again
 * from its units. The divisions rely on Measure having accepted the unit.
 */
#include "io/raid/raid3_io.h"

#include "base/text/format.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace tessaro {

bool cRaid3IO::OpenWithLayout(const cBaseIoResource &members, uint32_t unitBytes, bool parallel,
                              bool readOnly)
{
    unitBytes_ = unitBytes;
    return OpenArray(members, parallel, readOnly);
}

_guardchar<char16_t> cRaid3IO::Describe() const
{
    return FormatWideText(u"RAID3 (%d drives)", GetMemberCount());
}

std::optional<int64_t> cRaid3IO::Measure()
{
    const std::optional<int64_t> shortest = GetShortestMember();
    // The test for a single bit also refuses zero, and a unit below the block size divides it
    // evenly.
    if (!shortest || GetMemberCount() < 3 || !std::has_single_bit(unitBytes_) || unitBytes_ >= kBlockSize)
        return std::nullopt;
    band_.Forget();
    return *shortest * GetDataMembers();
}

bool cRaid3IO::HasSameParameters(const cRaidIO &other) const
{
    return unitBytes_ == static_cast<const cRaid3IO &>(other).unitBytes_;
}

cRaidIO::sPlace cRaid3IO::Locate(int64_t block) const
{
    // As many blocks of the array as there are data members fill exactly one block on each of
    // them, so no block reaches into a second one.
    return {static_cast<int32_t>(block * (kBlockSize / unitBytes_) % GetDataMembers()),
            block / GetDataMembers(), 1};
}

std::optional<cBaseIO::sMapping> cRaid3IO::MapToUnderlying(uint64_t offset)
{
    if (offset >= static_cast<uint64_t>(GetByteSize()))
        return {};
    // Three data members, units of 128: byte 2100 is 52 bytes into unit 16, which is on member 1
    // as its unit 5, so at 692.
    const uint64_t unit = offset / unitBytes_;
    const auto member = static_cast<int32_t>(unit % GetDataMembers());
    return sMapping{unit / GetDataMembers() * unitBytes_ + offset % unitBytes_, GetMember(member).io.get(),
                    member};
}

cRaidIO::sArrayOffset cRaid3IO::FindInArray(int32_t member, uint64_t offset) const
{
    if (member == GetMemberCount() - 1)
        return {sArrayOffset::Parity};
    // The way back from MapToUnderlying: 692 on member 1 is unit 5 * 3 + 1 = 16, byte 2100.
    const uint64_t unit = offset / unitBytes_ * GetDataMembers() + static_cast<uint64_t>(member);
    return {sArrayOffset::Data, unit * unitBytes_ + offset % unitBytes_};
}

uint32_t cRaid3IO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap)
{
    const uint32_t inBand = transferLimit_ * GetDataMembers(); // blocks of the array
    uint32_t done = 0;
    while (done < count) {
        // Bands start at multiples of inBand, so the division in Locate leaves no rest.
        const auto from = static_cast<uint32_t>((first + done) % inBand);
        const uint32_t end = from + std::min(count - done, inBand - from);
        band_.MoveTo(*this, Locate(first + done - from).block, transferLimit_);
        // From blocks of the array to blocks of a member: with three data members, 10 to 14 need
        // blocks 3 and 4 of each.
        LoadDataMembers(from / GetDataMembers(), (end - 1) / GetDataMembers() - from / GetDataMembers() + 1);
        for (uint32_t block = from; block < end; ++block, ++done)
            if (!Gather(block, buffer + size_t{done} * kBlockSize) && !PassLostBlock(buffer, done, readMap))
                return done;
    }
    return done;
}

void cRaid3IO::LoadDataMembers(uint32_t from, uint32_t count)
{
    std::vector<cMemberBand::sRange> ranges;
    for (int32_t member = 0; member < GetMemberCount() - 1; ++member)
        ranges.push_back({member, from, count});
    // All are loaded before the first is rebuilt, as a lost one is computed from the same blocks
    // of the others.
    band_.Load(*this, ranges);
    const sParityEquations equations(GetMemberCount());
    for (const cMemberBand::sRange &range : ranges)
        band_.Rebuild(*this, range, equations);
}

// A block of the array, counted from the start of the band. False when a part of it is lost.
bool cRaid3IO::Gather(uint32_t block, uint8_t *to) const
{
    const uint32_t members = GetDataMembers();
    const uint32_t units = kBlockSize / unitBytes_;
    const uint32_t firstUnit = block % members * units; // of those in one block of every member
    // A block with fewer units than there are data members touches only some of them, and only
    // those must be real. A false answer can leave the target partly filled.
    for (uint32_t i = 0; i < std::min(units, members); ++i) {
        const auto member = static_cast<int32_t>((firstUnit + i) % members);
        if (!band_.IsReal(member, block / members))
            return false;
        const uint8_t *from =
            band_.GetBytes(member, block / members) + (firstUnit + i) / members * unitBytes_;
        // Neighbouring units of a member lie a whole round apart in the block. Three data members,
        // units of 128, block 4: member 1 gives units 0 and 3, from its byte 128 on.
        for (uint32_t unit = i; unit < units; unit += members, from += unitBytes_)
            std::memcpy(to + unit * unitBytes_, from, unitBytes_);
    }
    return true;
}

} // namespace tessaro
