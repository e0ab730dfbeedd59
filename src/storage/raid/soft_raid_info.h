// Says of a partition that it is one member of an array: of which, in which place, and how the array lays out
// its blocks. The readers of RAID metadata and the volume managers attach it; the assembly joins the members.

#pragma once

#include "base/text/text.h"
#include "io/raid/stripe_io.h"
#include "storage/part_marks.h"

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace tessaro {

// Whose metadata tells of the array.
enum class eRaidMetadata {
    None = 0,
    LinuxMd = 1,
    AixLvm = 2,
    HpUxLvm = 3,
    AppleRaid = 4,
    IntelMatrix = 5,
    Lvm2 = 6,
    Ldm = 7,
    Ddf = 8,
    RaidSd = 9,
    SiliconImage = 11,
    ApfsFusion = 12,
};

// As the members' metadata describes the array; not the numbers of eRaidLevel.
enum class eSoftRaidLevel {
    None = 0, // a layout that we cannot read: the member is named, and never assembled
    Span = 1,
    Stripe = 2,
    Mirror = 3,
    DedicatedParity = 5, // RAID4, or RAID3 when a stripe is less than a block
    Raid5 = 6,
    Raid6 = 7,
    AdjacentMirror = 8, // RAID10 and RAID 1E with the copy right behind each stripe
    OffsetMirror = 9,   // RAID 1E with a row of copies behind each row
    Raid5EE = 10,
    AdaptecRaid6 = 11,
};

// How the parity moves from row to row.
enum class eSoftRaidLayout {
    LeftSymmetric = 0,
    LeftAsymmetric = 1,
    RightSymmetric = 2,
    RightAsymmetric = 3,
    LeftByTwo = 4,
    Raid6ParityLast = 5,
    RightByTwo = 6, // RAID6 only
    Raid5ParityLast = 7,
};

// The Q parity of RAID6 multiplies each data member by a coefficient, which follows from an index k.
enum class eSoftRaidSource { Linear = 0, PowersOfTwo = 1, TwoTables = 2, Table = 3 };
enum class eSoftRaidPolynomial { X11D = 0, X14D = 1 };
enum class eSoftRaidIndex { AfterQ = 0, Member = 1, AmongData = 2 };

class cPartSoftRAIDInfo : public cPartFact<cPartSoftRAIDInfo, eExtension::SoftRaidInfo> {
public:
    // Whether the member's blocks mean nothing without those of the others.
    bool IsOnlyAPiece() const
    {
        const auto *above = dynamic_cast<const cPartSoftRAIDInfo *>(arrayExtension.get());
        return (memberCount > 1 && level != eSoftRaidLevel::Mirror) || (above && above->IsOnlyAPiece());
    }

    // How many members the array can do without.
    uint32_t GetMostMissing() const
    {
        switch (level) {
        case eSoftRaidLevel::Span:
        case eSoftRaidLevel::Stripe:
            return 0;
        case eSoftRaidLevel::Mirror:
            return memberCount - 1;
        case eSoftRaidLevel::Raid6:
        case eSoftRaidLevel::AdaptecRaid6:
            return 2;
        default:
            return 1;
        }
    }

    _guardchar<char16_t> arrayName;
    _guardchar<char16_t> memberName;
    // Members with the same metadata and the same bytes here belong to one array.
    eRaidMetadata metadata = eRaidMetadata::None;
    std::string arrayId;

    eSoftRaidLevel level = eSoftRaidLevel::None;
    eSoftRaidLayout layout = eSoftRaidLayout::LeftSymmetric;
    uint32_t stripeBytes = 512;
    uint32_t parityDelay = 1; // rows that keep the parity in one place
    int32_t rotationOffset = 0;

    eLongerMembers longerMembers = eLongerMembers::Unused; // of a stripe set

    uint32_t madeAt = 0; // Unix, UTC; 0 where the metadata does not tell
    uint32_t memberCount = 0;
    uint32_t memberIndex = 0; // the count or more: a spare, or a member whose place is not known
    // Grows with every change of the array's state, so a member that dropped out has less than the others.
    uint64_t eventCount = 0;
    std::vector<uint32_t> failedPlaces; // whose members had dropped out by then
    uint64_t groupVersion = 0; // of a volume group, which a copy that was changed since no longer shares
    bool isInDoubt = false;    // the disk may have left the array; only the other members can tell
    // Where writing failed, so that old data stands there: first blocks, counted from the member's, and
    // counts.
    std::vector<std::pair<uint64_t, uint64_t>> staleBlocks;

    bool isPBeforeQ = true;
    eSoftRaidSource coefficientSource = eSoftRaidSource::PowersOfTwo;
    eSoftRaidPolynomial polynomial = eSoftRaidPolynomial::X11D;
    eSoftRaidIndex coefficientIndex = eSoftRaidIndex::AmongData;

    // The assembled array gets a copy on its root. Another record like this one makes it a member in turn.
    std::shared_ptr<const cPartExtension> arrayExtension;
};

} // namespace tessaro
