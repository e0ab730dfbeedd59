/*
 * Finds the member and block behind each block of an array that keeps one or two parities in a
 * row, and reads through a band, the same blocks of all members. Locate and FindInArray both rest
 * on GetDataMember, which starts from the parity that the derived class places. ReadRange moves
 * the band, loads the wanted pieces, rebuilds those that are not whole from the equations of their
 * row and delivers them in order.
 */
#include "io/raid/parity_io.h"

#include "base/text/format.h"

#include <algorithm>

namespace tessaro {
namespace {

// Of one stripe, and of the band over all members, which takes only a part of a row that is larger.
constexpr uint32_t kMostBlocks = (64 << 20) / kBlockSize;

} // namespace

std::optional<int64_t> cParityRaidIO::Measure()
{
    const std::optional<int64_t> shortest = GetShortestMember();
    const uint32_t stripe = layout_.stripeBlocks;
    // A stripe or delay of zero would be divided by later. What is left of a member after its last
    // full stripe is not used: 1000 blocks in stripes of 128 count as 896, so four members with
    // one parity give 2688.
    if (!shortest || GetMemberCount() < 3 || stripe == 0 || stripe > kMostBlocks || stripe > *shortest ||
        layout_.parityDelay == 0)
        return std::nullopt;
    band_.Forget();
    return *shortest / stripe * stripe * (GetMemberCount() - parityCount_);
}

bool cParityRaidIO::HasSameParameters(const cRaidIO &other) const
{
    return layout_ == static_cast<const cParityRaidIO &>(other).layout_;
}

int32_t cParityRaidIO::WrapMember(int64_t member) const
{
    // PlaceParity goes below zero, and % keeps the sign: with four members -1 stays -1, and adding
    // 4 before the second % makes it 3.
    return static_cast<int32_t>((member % GetMemberCount() + GetMemberCount()) % GetMemberCount());
}

int32_t cParityRaidIO::GetParityMember(int64_t row) const
{
    if (layout_.kind == eParityLayout::ParityLast)
        return GetMemberCount() - parityCount_;
    return WrapMember(PlaceParity(row / layout_.parityDelay));
}

// Four members, one parity, row 1 with the parity on member 2: position 0 is member 3 when
// symmetric, member 0 when not. ParityLast always takes the first return, where the sum wraps to
// the position itself.
int32_t cParityRaidIO::GetDataMember(int64_t row, int32_t position) const
{
    const int32_t parity = GetParityMember(row);
    const bool isSymmetric = layout_.kind == eParityLayout::LeftSymmetric ||
                             layout_.kind == eParityLayout::RightSymmetric ||
                             layout_.kind == eParityLayout::LeftByTwo;
    // Parity that reaches the last member, or wraps around it, leaves the data in one piece in any layout.
    if (isSymmetric || parity + parityCount_ >= GetMemberCount())
        return WrapMember(parity + parityCount_ + position);
    return position < parity ? position : position + parityCount_;
}

cRaidIO::sPlace cParityRaidIO::Locate(int64_t block) const
{
    // Four members, stripes of 128, LeftSymmetric: block 700 is in stripe 5, so row 1, position 2,
    // which is member 1. There it is block 128 + 60 = 188, with 68 blocks left in the stripe.
    const int64_t stripe = layout_.stripeBlocks;
    const int32_t dataMembers = GetMemberCount() - parityCount_;
    const int64_t row = block / stripe / dataMembers;
    return {GetDataMember(row, static_cast<int32_t>(block / stripe % dataMembers)),
            row * stripe + block % stripe, stripe - block % stripe};
}

cRaidIO::sArrayOffset cParityRaidIO::FindInArray(int32_t member, uint64_t offset) const
{
    const uint64_t unitBytes = uint64_t{layout_.stripeBlocks} * kBlockSize;
    const uint64_t row = offset / unitBytes;
    const auto dataMembers = static_cast<uint32_t>(GetMemberCount() - parityCount_);
    // The layouts are not inverted by formula; each position is tried, and a member that has none
    // in this row holds parity.
    for (uint32_t position = 0; position < dataMembers; ++position)
        if (GetDataMember(static_cast<int64_t>(row), static_cast<int32_t>(position)) == member)
            return {sArrayOffset::Data, (row * dataMembers + position) * unitBytes + offset % unitBytes};
    return {sArrayOffset::Parity};
}

// Puts the band where the first block lies. Answers the pieces of the read that lie in it, in their order.
std::vector<cMemberBand::sRange> cParityRaidIO::MoveBandTo(int64_t first, uint32_t count)
{
    const uint32_t stripe = layout_.stripeBlocks;
    const uint32_t blocks = std::min(stripe, kMostBlocks / static_cast<uint32_t>(GetMemberCount()));
    // Bands are counted anew from the start of each stripe, so none of the pieces leaves the row
    // of the first block, also where a stripe takes several bands.
    const auto startOfBand = [&](const sPlace &place) { return place.block - place.block % stripe % blocks; };
    const int64_t start = startOfBand(Locate(first));
    band_.MoveTo(*this, start, blocks);

    std::vector<cMemberBand::sRange> pieces;
    // Stripes of 128 on four members, a read of 400 from block 100: the pieces have 28, 128 and
    // 128 blocks, then row 1 begins and the loop ends. The first block always lies in the band, so
    // there is at least one piece.
    for (uint32_t at = 0; at < count; at += pieces.back().count) {
        const sPlace place = Locate(first + at);
        if (startOfBand(place) != start)
            break;
        const auto from = static_cast<uint32_t>(place.block - start);
        pieces.push_back({place.member, from, place.Limit(std::min(count - at, blocks - from))});
    }
    return pieces;
}

uint32_t cParityRaidIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap)
{
    uint32_t done = 0;
    while (done < count) {
        // One row serves all pieces, because MoveBandTo stops at its end.
        const int64_t row = (first + done) / layout_.stripeBlocks / (GetMemberCount() - parityCount_);
        const std::vector<cMemberBand::sRange> pieces = MoveBandTo(first + done, count - done);
        band_.Load(*this, pieces);
        for (const cMemberBand::sRange &piece : pieces) {
            if (!band_.IsWhole(piece))
                band_.Rebuild(*this, piece, GetEquations(row));
            if (!band_.Deliver(*this, piece, buffer, done, readMap))
                return done;
        }
    }
    return done;
}

bool cRaid5IO::OpenWithLayout(const cBaseIoResource &members, const sParityLayout &layout, bool parallel,
                              bool readOnly)
{
    // RightByTwo is refused, since PlaceParity has no case for it here, and the array then stays
    // closed.
    Close();
    layout_ = layout;
    return layout.kind <= eParityLayout::LeftByTwo && OpenArray(members, parallel, readOnly);
}

_guardchar<char16_t> cRaid5IO::Describe() const
{
    return FormatWideText(u"RAID5 (%d drives)", GetMemberCount());
}

uint32_t cRaid5IO::SetTransferLimit(uint32_t blocks)
{
    return cRaidIO::SetTransferLimit(std::max(blocks, 8u));
}

int64_t cRaid5IO::PlaceParity(int64_t step) const
{
    // The offset counts steps of the rotation. LeftByTwo with five members puts the parity on 4,
    // 2, 0, 3, 1. ParityLast never comes here, as GetParityMember answers it first.
    const int64_t turn = step + layout_.rotationOffset;
    switch (layout_.kind) {
    case eParityLayout::RightSymmetric:
    case eParityLayout::RightAsymmetric:
        return turn;
    case eParityLayout::LeftByTwo:
        return -1 - 2 * turn;
    default:
        return -1 - turn;
    }
}

sParityEquations cRaid5IO::GetEquations(int64_t /*row*/) const { return sParityEquations(GetMemberCount()); }

} // namespace tessaro
