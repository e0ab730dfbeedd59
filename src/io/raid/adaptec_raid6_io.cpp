/*
 * Reads an array whose members hold groups of data stripes followed by one parity stripe, and
 * rebuilds absent blocks by XOR. Locate and FindInArray turn array positions into member positions
 * and back. ReadRange moves the band to the group that holds the wanted blocks, loads only those,
 * and calls RebuildGroup when some are not real. RebuildGroup then loads the group from all
 * members and applies the relations until they give nothing more.
 */
#include "io/raid/adaptec_raid6_io.h"

#include "base/text/format.h"

#include <algorithm>
#include <cstring>

namespace tessaro {
namespace {

// For 4 to 8 members, a word for the parity of each: the stripes whose sum it is, "c1" being stripe 1 of the
// third member.
constexpr std::string_view kRelations[] = {
    "c0d0 a0d0 a0b0 b0c0",
    "b0e0 a0c0 b0d0 c0e0 a0d0",
    "b1c1d0f0 a0c1d1e0 b0d1e1f0 a0c0e1f1 a1b0d0f1 a1b1c0e0",
    "b0c1f1g0 a0c0d1g1 a1b0d0e1 b1c0e0f1 c1d0f0g1 a1d1e0g0 a0b1e1f0",
    "b0c1e0f2g0h2 a2c0d1e1f1h2 a2d0e0f0g2h1 a1b2c1f1g2h0 a0b2c0d2f0g1 a1b1d2e2g0h1 a0b0c2d1e2h0 b1c2d0e1f2g1",
};
// With 14 members, that of the first; the others are the same, shifted.
constexpr std::string_view kRelationOf14 = "b4c3g2h1i0j0k1l2m3n4";

struct sStripe {
    int32_t member;
    uint32_t index; // in the group
};
// Stripes whose sum is zero.
using cRelation = std::vector<sStripe>;

// None for the numbers of members whose relations are not known.
std::vector<cRelation> ListRelations(int32_t members, uint32_t dataStripes)
{
    // Needs at least 4 members, which Measure sees to, because the table starts there. With 4
    // members each has 1 data stripe and words are 4 characters long, so the word of member 1
    // starts at 1 * 5 and is "a0d0": its parity is the sum of stripe 0 of members 0 and 3.
    std::vector<cRelation> relations;
    for (int32_t member = 0; member < members && (members <= 8 || members == 14); ++member) {
        const size_t length = 4 * dataStripes;
        const std::string_view word =
            members == 14
                ? kRelationOf14
                : kRelations[members - 4].substr(static_cast<size_t>(member) * (length + 1), length);
        const int32_t shift = members == 14 ? member : 0;
        // The parity stripe lies right behind the data stripes, so its index is their number. With
        // it included, the relation sums to zero and can give any one of its stripes.
        cRelation &relation = relations.emplace_back(cRelation{{member, dataStripes}});
        // Two characters make one stripe. With 14 members the shift wraps round: for member 13,
        // "b4" becomes stripe 4 of member (1 + 13) % 14 = 0.
        for (size_t at = 0; at < length; at += 2)
            relation.push_back(
                {(word[at] - 'a' + shift) % members, static_cast<uint32_t>(word[at + 1] - '0')});
    }
    return relations;
}

// When the relation lacks exactly one stripe at this block, the others give it.
bool SolveRelation(cMemberBand &band, const cRelation &relation, uint32_t stripeBlocks, uint32_t block)
{
    const auto blockOf = [&](const sStripe &stripe) { return stripe.index * stripeBlocks + block; };
    const auto isAbsent = [&](const sStripe &stripe) { return !band.IsReal(stripe.member, blockOf(stripe)); };
    // None absent leaves nothing to do, and two or more cannot be told apart by one sum.
    if (std::ranges::count_if(relation, isAbsent) != 1)
        return false;

    const sStripe &absent = *std::ranges::find_if(relation, isAbsent);
    uint8_t *sum = band.GetBytes(absent.member, blockOf(absent));
    // The place may hold leftovers of a failed read, so the sum starts from zero. A factor of 1
    // makes AddMultiple a plain XOR, for which either polynomial would do.
    std::memset(sum, 0, kBlockSize);
    for (const sStripe &stripe : relation)
        if (&stripe != &absent)
            cGaloisField::Get(ePolynomial::X11D)
                .AddMultiple(sum, band.GetBytes(stripe.member, blockOf(stripe)), kBlockSize, 1);
    // From here on other relations can use the block.
    band.MarkReal({absent.member, blockOf(absent), 1});
    return true;
}

} // namespace

bool cRaid6AIO::OpenWithLayout(const cBaseIoResource &members, uint32_t stripeBlocks, bool readOnly)
{
    stripe_ = stripeBlocks;
    return OpenArray(members, false, readOnly);
}

_guardchar<char16_t> cRaid6AIO::Describe() const
{
    return FormatWideText(u"Adaptec RAID6 (%d drives)", GetMemberCount());
}

uint32_t cRaid6AIO::GetDataStripes() const
{
    // The half is rounded down, so 4 and 5 members both have 1 stripe and 8 have 3. With 14
    // members it is 5, not 6, in step with their word, which names ten stripes, two for each data
    // stripe.
    return GetMemberCount() == 14 ? 5 : static_cast<uint32_t>(GetMemberCount() - 2) / 2;
}

std::optional<int64_t> cRaid6AIO::Measure()
{
    const std::optional<int64_t> shortest = GetShortestMember();
    if (!shortest || stripe_ == 0 || stripe_ > 2048 || GetMemberCount() < 4 || GetMemberCount() > 16)
        return std::nullopt;
    // MoveTo keeps its blocks when position and shape are the same, so blocks read before this
    // point must be dropped.
    band_.Forget();
    // Only whole groups count. With 4 members, stripes of 128 blocks and a shortest member of
    // 1000, there are 3 groups of 256, which hold 3 * 128 * 4 = 1536 blocks of data.
    return *shortest / GetGroupBlocks() * GetDataBlocks() * GetMemberCount();
}

bool cRaid6AIO::HasSameParameters(const cRaidIO &other) const
{
    return stripe_ == static_cast<const cRaid6AIO &>(other).stripe_;
}

cRaidIO::sPlace cRaid6AIO::Locate(int64_t block) const
{
    // A run is the data of one member in one group. With 4 members and stripes of 128, block 700
    // is block 60 of run 5: member 1, group 1, so block 256 + 60 = 316 there, with 68 blocks left
    // in the run.
    const int64_t run = block / GetDataBlocks();
    const int64_t inRun = block % GetDataBlocks();
    return {static_cast<int32_t>(run % GetMemberCount()), run / GetMemberCount() * GetGroupBlocks() + inRun,
            GetDataBlocks() - inRun};
}

cRaidIO::sArrayOffset cRaid6AIO::FindInArray(int32_t member, uint64_t offset) const
{
    const uint64_t groupBytes = uint64_t{GetGroupBlocks()} * kBlockSize;
    const uint64_t dataBytes = uint64_t{GetDataBlocks()} * kBlockSize;
    if (offset % groupBytes >= dataBytes)
        return {sArrayOffset::Parity};
    // The reverse of Locate: block 316 of member 1 lies in group 1, so its run is 1 * 4 + 1 = 5.
    const uint64_t run =
        offset / groupBytes * static_cast<uint64_t>(GetMemberCount()) + static_cast<uint64_t>(member);
    return {sArrayOffset::Data, run * dataBytes + offset % groupBytes};
}

uint32_t cRaid6AIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap)
{
    uint32_t done = 0;
    while (done < count) {
        const sPlace place = Locate(first + done);
        const auto from = static_cast<uint32_t>(place.block % GetGroupBlocks());
        const cMemberBand::sRange piece = {place.member, from, place.Limit(count - done)};
        // The band begins at the start of the group, so its block numbers are those within the
        // group, as the relations need them.
        band_.MoveTo(*this, place.block - from, GetGroupBlocks());
        band_.Load(*this, {&piece, 1});
        // The thorough round asks failing members for every block still unknown, so it comes only
        // when the brief one was not enough.
        for (const auto effort : {cMemberBand::eEffort::Brief, cMemberBand::eEffort::Thorough})
            if (!band_.IsWhole(piece))
                RebuildGroup(effort);
        if (!band_.Deliver(*this, piece, buffer, done, readMap))
            break;
    }
    return done;
}

// Each block that a relation gives may leave another relation with only one that is absent.
void cRaid6AIO::RebuildGroup(cMemberBand::eEffort effort)
{
    band_.LoadAllMembers(*this, 0, GetGroupBlocks(), effort);
    const std::vector<cRelation> relations = ListRelations(GetMemberCount(), GetDataStripes());
    for (uint32_t block = 0; block < stripe_; ++block) {
        // With members 0 and 1 of 4 gone, the first pass gives the parity of 0 and the data of 1,
        // the second the data of 0, the third the parity of 1. It ends because each further pass
        // needs a newly real block.
        for (bool goesOn = true; goesOn;) {
            goesOn = false;
            for (const cRelation &relation : relations)
                goesOn |= SolveRelation(band_, relation, stripe_, block);
        }
    }
}

} // namespace tessaro
