#include "io/raid/adaptec_raid6_io.h"
#include "io/raid/mirror_io.h"
#include "io/raid/raid3_io.h"
#include "io/raid/raid6_io.h"
#include "io/raid/span_io.h"
#include "io/raid/stripe_io.h"
#include "storage/raid/assembly.h"

namespace tessaro {
namespace {

eParityLayout GetParityLayout(const cPartSoftRAIDInfo &info)
{
    using enum eSoftRaidLayout;
    const bool isRaid5 = info.level == eSoftRaidLevel::Raid5;
    const bool isRaid6 = info.level == eSoftRaidLevel::Raid6;
    if (info.layout <= RightAsymmetric)
        return static_cast<eParityLayout>(info.layout);
    if (info.layout == LeftByTwo && (isRaid5 || isRaid6))
        return eParityLayout::LeftByTwo;
    if (info.layout == RightByTwo && isRaid6)
        return eParityLayout::RightByTwo;
    if ((info.layout == Raid5ParityLast && isRaid5) || (info.layout == Raid6ParityLast && isRaid6))
        return eParityLayout::ParityLast;
    return eParityLayout::LeftSymmetric;
}

sRaid6Coding GetRaid6Coding(const cPartSoftRAIDInfo &info)
{
    constexpr eCoefficientIndex kIndices[] = {eCoefficientIndex::AfterParity, eCoefficientIndex::Member,
                                              eCoefficientIndex::AmongData};
    constexpr eCoefficientSource kSources[] = {eCoefficientSource::Linear, eCoefficientSource::PowersOfTwo,
                                               eCoefficientSource::TwoTables, eCoefficientSource::Table};
    return {.isPBeforeQ = info.isPBeforeQ,
            .polynomial =
                info.polynomial == eSoftRaidPolynomial::X14D ? ePolynomial::X14D : ePolynomial::X11D,
            .index = kIndices[static_cast<size_t>(info.coefficientIndex)],
            .source = kSources[static_cast<size_t>(info.coefficientSource)]};
}

template <class Array, class Open> std::unique_ptr<cRaidIO> Create(Open open)
{
    auto array = std::make_unique<Array>();
    return open(*array) ? std::move(array) : nullptr;
}

template <class Array, class... Arguments>
std::unique_ptr<cRaidIO> CreateWithLayout(const Arguments &...arguments)
{
    return Create<Array>([&](Array &array) { return array.OpenWithLayout(arguments...); });
}

std::unique_ptr<cRaidIO> CreateArray(const cNestedIOResourceChain &members, const cPartSoftRAIDInfo &info,
                                     bool parallel)
{
    constexpr bool kReadOnly = true;
    const uint32_t stripe = info.stripeBytes / kBlockSize;
    const sParityLayout layout = {GetParityLayout(info), stripe, info.parityDelay, info.rotationOffset};
    switch (info.level) {
    case eSoftRaidLevel::Span:
        return Create<cRaidJIO>([&](cRaidJIO &array) { return array.Open(members, kReadOnly); });
    case eSoftRaidLevel::Stripe:
        return CreateWithLayout<cRaid0IO>(members, stripe, parallel, kReadOnly, info.longerMembers);
    case eSoftRaidLevel::Mirror:
        return CreateWithLayout<cRaid1IO>(members, parallel, kReadOnly, /*balance=*/true);
    case eSoftRaidLevel::DedicatedParity:
        if (stripe == 0)
            return CreateWithLayout<cRaid3IO>(members, info.stripeBytes, parallel, kReadOnly);
        return CreateWithLayout<cRaid5IO>(members, sParityLayout{eParityLayout::ParityLast, stripe}, parallel,
                                          kReadOnly);
    case eSoftRaidLevel::Raid5:
        return CreateWithLayout<cRaid5IO>(members, layout, parallel, kReadOnly);
    case eSoftRaidLevel::Raid6:
        return CreateWithLayout<cRaid6IO>(members, layout, GetRaid6Coding(info), parallel, kReadOnly);
    case eSoftRaidLevel::AdjacentMirror:
        return CreateWithLayout<cRaid1EIO>(members, stripe, eMirrorVariant::Adjacent, kReadOnly);
    case eSoftRaidLevel::OffsetMirror:
        return CreateWithLayout<cRaid1EIO>(members, stripe, eMirrorVariant::Offset, kReadOnly);
    case eSoftRaidLevel::Raid5EE:
        return Create<cAdaptecRaid5EEIO>(
            [&](cAdaptecRaid5EEIO &array) { return array.OpenRaid5EE(members, layout.kind, stripe); });
    case eSoftRaidLevel::AdaptecRaid6:
        return CreateWithLayout<cRaid6AIO>(members, stripe, kReadOnly);
    default:
        return nullptr;
    }
}

} // namespace

std::unique_ptr<cRaidIO> CreateArrayFromInfo(const cNestedIOResourceChain &members,
                                             const cPartSoftRAIDInfo &info, bool parallel)
{
    std::unique_ptr<cRaidIO> array = CreateArray(members, info, parallel);
    if (array && !info.arrayName.empty())
        array->SetName(info.arrayName);
    return array;
}

} // namespace tessaro
