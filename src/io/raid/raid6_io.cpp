/*
 * Adds the second parity to the layouts of cParityRaidIO. PlaceParity says where the pair stands,
 * and GetEquations gives each member of a row its weight in the two sums, P first and Q second,
 * from which the inherited ReadRange rebuilds what is lost. GetWeight supplies the weights of the
 * data as coding_ asks. RAID5EE keeps the same places but has one sum only, with the spare left
 * out of it.
 */
#include "io/raid/raid6_io.h"

#include "base/byte_view.h"
#include "base/text/format.h"

#include <cstdlib>

namespace tessaro {
namespace {

constexpr uint8_t kTable[48] = {0x65, 0xBA, 0xBC, 0xA0, 0x97, 0xEA, 0x45, 0x69, 0x16, 0x12, 0xAA, 0x66,
                                0xC6, 0x9C, 0x91, 0xB8, 0x43, 0xA4, 0xFD, 0x96, 0x98, 0x1E, 0x4C, 0x3C,
                                0x11, 0x2B, 0x4E, 0xC1, 0x0B, 0x24, 0x47, 0x5A, 0x89, 0x60, 0x36, 0xC9,
                                0x6C, 0xC2, 0x1A, 0x2F, 0x9B, 0x7E, 0xB4, 0x85, 0x8D, 0x15, 0x00, 0x00};
// Read with the same index as the table of Q below; GetWeight checks it against the length of this
// one, so the two must stay equally long.
constexpr uint8_t kTableOfP[48] = {0x02, 0x06, 0x0E, 0x1E, 0x3E, 0x7E, 0xFE, 0xE3, 0xD9, 0xAD, 0x45, 0x88,
                                   0x13, 0x24, 0x46, 0x8A, 0x0F, 0x1C, 0x36, 0x6A, 0xD2, 0xBF, 0x61, 0xC0,
                                   0x63, 0xC4, 0x9B, 0x29, 0x50, 0x9E, 0x27, 0x4C, 0x96, 0x37, 0x6C, 0xD6,
                                   0xB7, 0x71, 0xE0, 0xA3, 0x59, 0xB0, 0x43, 0x84, 0x1B, 0x34, 0x66, 0xCA};
constexpr uint8_t kTableOfQ[48] = {0x03, 0x07, 0x0F, 0x1F, 0x3F, 0x7F, 0xFF, 0xE2, 0xD8, 0xAC, 0x44, 0x87,
                                   0x12, 0x23, 0x45, 0x89, 0x0E, 0x1B, 0x35, 0x69, 0xD1, 0xBE, 0x60, 0xBF,
                                   0x62, 0xC3, 0x9A, 0x28, 0x4F, 0x9D, 0x26, 0x4B, 0x95, 0x36, 0x6B, 0xD5,
                                   0xB6, 0x70, 0xDF, 0xA2, 0x58, 0xAF, 0x42, 0x83, 0x1A, 0x33, 0x65, 0xC9};

} // namespace

bool cRaid6IO::OpenWithLayout(const cBaseIoResource &members, const sParityLayout &layout,
                              const sRaid6Coding &coding, bool parallel, bool readOnly)
{
    layout_ = layout;
    coding_ = coding;
    return OpenArray(members, parallel && layout.stripeBlocks >= 8, readOnly);
}

_guardchar<char16_t> cRaid6IO::Describe() const
{
    return FormatWideText(u"RAID6 (%d drives)", GetMemberCount());
}

std::optional<int64_t> cRaid6IO::Measure()
{
    // The offset may turn the parity less than once around, either way. It is widened first
    // because the smallest int32_t has no positive counterpart for abs.
    if (coding_.family != 0 || layout_.kind > eParityLayout::RightByTwo ||
        std::abs(int64_t{layout_.rotationOffset}) >= GetMemberCount())
        return std::nullopt;
    return cParityRaidIO::Measure();
}

bool cRaid6IO::HasSameParameters(const cRaidIO &other) const
{
    return cParityRaidIO::HasSameParameters(other) && coding_ == static_cast<const cRaid6IO &>(other).coding_;
}

int64_t cRaid6IO::PlaceParity(int64_t step) const
{
    // The offset counts members here and is added in every layout, whereas RAID5 adds it to the
    // step. Five members, offset 0: the left layouts put the first parity on 3, 2, 1, LeftByTwo on
    // 3, 1, 4 and RightByTwo on 0, 2, 4.
    switch (layout_.kind) {
    case eParityLayout::RightSymmetric:
    case eParityLayout::RightAsymmetric:
        return layout_.rotationOffset + step;
    case eParityLayout::RightByTwo:
        return layout_.rotationOffset + 2 * step;
    case eParityLayout::LeftByTwo:
        return layout_.rotationOffset - 2 - 2 * step;
    default:
        return layout_.rotationOffset - 2 - step;
    }
}

// Nothing when it is not known what the member adds to P.
std::optional<sParityEquations::sWeight> cRaid6IO::GetWeight(uint32_t index) const
{
    // Except with TwoTables the data enters P unchanged, with weight 1. For index 3, Linear gives
    // 4 and PowersOfTwo gives 8. An index past the two tables, or a source not listed, falls
    // through to the empty answer.
    switch (coding_.source) {
    case eCoefficientSource::Linear:
        return {{1, static_cast<uint8_t>(index + 1)}};
    case eCoefficientSource::PowersOfTwo:
        return {{1, cGaloisField::Get(coding_.polynomial).PowerOfTwo(index)}};
    case eCoefficientSource::Table:
        return {{1, cByteView(kTable).U8(index)}};
    case eCoefficientSource::Given:
        return {{1, cByteView(coding_.given).U8(index)}};
    case eCoefficientSource::TwoTables:
        if (index < std::size(kTableOfP))
            return {{kTableOfP[index], kTableOfQ[index]}};
    }
    return std::nullopt;
}

sParityEquations cRaid6IO::GetEquations(int64_t row) const
{
    const int32_t firstParity = GetParityMember(row);
    sParityEquations equations(GetMemberCount());
    equations.polynomial = coding_.polynomial;
    int32_t amongData = 0;
    for (int32_t member = 0; member < GetMemberCount(); ++member) {
        sParityEquations::sWeight &weight = equations.weights[static_cast<size_t>(member)];
        // Steps to the right of the first parity, around the end: 0 and 1 are the two parities,
        // data begins at 2.
        const int32_t distance = WrapMember(member - firstParity);
        if (distance < 2) {
            // True for Q alone, whichever of the two comes first. Q counts only in the second sum,
            // and P keeps the weight it was constructed with.
            if ((distance == 0) != coding_.isPBeforeQ)
                weight = {0, 1};
            continue;
        }
        // Five members with parity on 1 and 2, so data on 0, 3 and 4: AmongData numbers them 0, 1,
        // 2, Member 0, 3, 4, and AfterParity 2, 0, 1. Parities never get here, so they do not
        // advance amongData.
        const int32_t index = coding_.index == eCoefficientIndex::AmongData ? amongData++
                              : coding_.index == eCoefficientIndex::Member  ? member
                                                                            : distance - 2;
        const auto known = GetWeight(static_cast<uint32_t>(index));
        if (!known) {
            // With one share unknown neither sum can be solved, so the weights already set are
            // cleared too.
            equations.weights.assign(equations.weights.size(), {0, 0});
            break;
        }
        weight = *known;
    }
    return equations;
}

bool cAdaptecRaid5EEIO::OpenRaid5EE(const cBaseIoResource &members, eParityLayout kind, uint32_t stripeBlocks)
{
    // Always read only and without parallel reads; the parity moves on with every row, from offset
    // 0. The default coding serves only to pass Measure, as GetEquations does not use it.
    return OpenWithLayout(members, {kind, stripeBlocks}, {}, false, true);
}

_guardchar<char16_t> cAdaptecRaid5EEIO::Describe() const
{
    return FormatWideText(u"RAID5EE (%d drives)", GetMemberCount());
}

std::optional<int64_t> cAdaptecRaid5EEIO::Measure()
{
    // RAID6 would accept three, which leaves one data member beside spare and parity.
    return GetMemberCount() >= 4 ? cRaid6IO::Measure() : std::nullopt;
}

// The spare stands before the parity, and whatever it holds is in no sum.
sParityEquations cAdaptecRaid5EEIO::GetEquations(int64_t row) const
{
    // Five members, LeftSymmetric, row 0: member 3 is the spare and gets no weight, member 4 holds
    // the parity. That leaves a single sum, hence one missing member at most.
    sParityEquations equations(GetMemberCount());
    equations.weights[static_cast<size_t>(GetParityMember(row))] = {0, 0};
    return equations;
}

} // namespace tessaro
