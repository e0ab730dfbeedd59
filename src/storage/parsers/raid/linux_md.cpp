// The superblock of a member of a Linux software RAID, in the byte order of the machine that wrote it.
//
//   version 1                                  version 0.90
//     0  u32      A92B4EFC                        0  u32     A92B4EFC
//     4  u32      1                               4  u32     0, and 90 at 8; 91 while it is reshaped
//     8  u32      features                       20  u32     UUID, with 52 to 63
//    16  16       UUID                           24  u32     when it was made
//    32  32       name                           28  i32     level
//    64  u64      when it was made, low 40 bits  32  u32     used size in KiB
//    72  i32      level                          36  u32     disks, with the spares
//    76  u32      layout                         40  u32     members
//    80  u64      used size in blocks           156  u64     events
//    88  u32      chunk in blocks               256  u32     layout
//    92  u32      members                       260  u32     chunk in bytes
//   128  2 x u64  start and room of the data    512  128 ... each place: u32 at 16, bit 2: in sync
//   144  u64      where the superblock is      3968  u32     this disk's place
//   152  u64      how far it is rebuilt        The data lies before it.
//   160  u32      this disk's number
//   185  u8       unit of the bad-block log, as a shift
//   186  u16      its blocks
//   188  i32      how far it is from here
//   192  u64      when it changed, low 40 bits
//   200  u64      events
//   220  u32      how many numbers there are
//   256  u16 ...  the place of each number

#include "storage/parsers/raid/linux_md.h"

#include "base/zeros.h"
#include "storage/parsers/marks/zfs_label.h"
#include "storage/parsers/raid/member.h"
#include "storage/parsers/raid/ordered_bytes.h"
#include "storage/parsers/tables/mbr.h"
#include "storage/raid/membership.h"
#include "storage/signs/volume_signs.h"

#include <algorithm>
#include <numeric>
#include <optional>

namespace tessaro {
namespace {

constexpr uint32_t kMagic = 0xA92B4EFC;
constexpr uint32_t kIsBeingRebuilt = 2; // features
constexpr uint32_t kIsBeingReshaped = 4;
constexpr uint32_t kHasBadBlockLog = 8;
constexpr uint32_t kKnowsStripeOrder = 4096;
constexpr uint16_t kSpare = 0xFFFF;
constexpr uint32_t kMostOldDisks = 27;
constexpr uint64_t kFewestBlocks = 256; // of a disk that may be a member

constexpr int32_t kMultipath = -4;
constexpr int32_t kMirror = 1;
constexpr int32_t kRaid10 = 10;

constexpr std::pair<int32_t, eSoftRaidLevel> kLevels[] = {
    {kMultipath, eSoftRaidLevel::None},   {-1, eSoftRaidLevel::Span},
    {0, eSoftRaidLevel::Stripe},          {kMirror, eSoftRaidLevel::Mirror},
    {4, eSoftRaidLevel::DedicatedParity}, {5, eSoftRaidLevel::Raid5},
    {6, eSoftRaidLevel::Raid6},           {kRaid10, eSoftRaidLevel::AdjacentMirror},
};

// The layouts of RAID5, RAID6 and RAID10 that we can read.
struct sLayout {
    int32_t level;
    uint32_t word;
    eSoftRaidLayout layout = eSoftRaidLayout::LeftSymmetric;
    int32_t rotationOffset = 0;
    eSoftRaidIndex index = eSoftRaidIndex::AfterQ;
    bool isPBeforeQ = true;
};
constexpr sLayout kLayouts[] = {
    {5, 0, eSoftRaidLayout::LeftAsymmetric},
    {5, 1, eSoftRaidLayout::RightAsymmetric},
    {5, 2, eSoftRaidLayout::LeftSymmetric},
    {5, 3, eSoftRaidLayout::RightSymmetric},
    {5, 5, eSoftRaidLayout::Raid5ParityLast},
    {6, 0, eSoftRaidLayout::LeftAsymmetric, 1},
    {6, 1, eSoftRaidLayout::RightAsymmetric},
    {6, 2, eSoftRaidLayout::LeftSymmetric, 1},
    {6, 3, eSoftRaidLayout::RightSymmetric},
    {6, 5, eSoftRaidLayout::Raid6ParityLast},
    {6, 8, eSoftRaidLayout::RightAsymmetric, 0, eSoftRaidIndex::Member}, // the three of DDF
    {6, 9, eSoftRaidLayout::LeftAsymmetric, 0, eSoftRaidIndex::Member},
    {6, 10, eSoftRaidLayout::LeftSymmetric, 0, eSoftRaidIndex::Member, false},
    {kRaid10, 0x102}, // two near copies
};

struct sMember {
    uint64_t firstBlock = 0;
    uint64_t blockCount = 0;
    cPartSoftRAIDInfo info;
};

std::optional<eSoftRaidLevel> FindLevel(int32_t number)
{
    const auto found = std::ranges::find(kLevels, number, [](const auto &level) { return level.first; });
    return found == std::end(kLevels) ? std::nullopt : std::optional(found->second);
}

// The blocks that a FAT16 boot sector or a partition table counts on; 0 when the sector is neither.
uint64_t CountClaimedBlocks(cByteView sector)
{
    if (sector.U16(510) != kMbrSignature)
        return 0;
    if (sector.Sub(54).StartsWith("FAT"))
        return uint64_t{sector.U32(32)} * sector.U16(11) / kBlockSize;
    uint64_t end = 0;
    for (const sMbrEntry &entry : ReadMbrEntries(sector)) {
        if ((entry.status & 0x7F) != 0) // boot code
            return 0;
        if (entry.count != UINT32_MAX) // which a GPT's guard may say on a disk of any size
            end = std::max(end, uint64_t{entry.start} + entry.count);
    }
    return end;
}

// The size of the device for which the volume or the table at this start was made; 0 when nothing tells.
uint64_t CountBlocksMadeFor(const sPartStart &start)
{
    constexpr uint64_t kMostBlocks = uint64_t{1} << 48;
    const cByteView head = start.blocks.Sub(0, 8 * kBlockSize);
    const cByteView second = head.Sub(kBlockSize, kBlockSize);
    if (second.StartsWith("EFI PART"))
        return second.U64(32) + 1;
    if (second.StartsWith("LABELONE"))
        return second.Sub(second.U32(20)).U64(32) / kBlockSize;
    if (const auto blocks = FsSizeFromBootSector(head, kMostBlocks, /*firstSector=*/1))
        return *blocks;
    if (const uint64_t blocks = CountClaimedBlocks(head))
        return blocks;
    return RecogniseVolume(start.GetIO(), start.item.record.GetFirstBlock())
        .value_or(sVolumeClaim{})
        .sectorCount;
}

bool EndsNear(uint64_t blocks, uint64_t place) { return blocks <= place && place - blocks <= 65536; }

// The most that an array with a superblock of version 0.90 can hold.
uint64_t CountBlocksOfOldArray(const sMdSuperblock &super)
{
    const int32_t level = super.GetLevel();
    const uint32_t members = std::clamp(super.U32(40), 1u, kMostOldDisks);
    const uint32_t parity = level == 6 ? 2 : level == 4 || level == 5 ? 1 : 0;
    return 2 * uint64_t{super.U32(32)} * (members - std::min(parity, members));
}

// Tells the first member of an array from a disk that was put to another use and kept the old superblock: by
// the size of the device for which the table or volume at its start was made. It errs on a disk in new use
// whose table or volume is smaller than both the disk and the array, or as large as the array: that passes
// for the array's. DropItemsOfArray still keeps its partitions when one of them leads to a volume.
bool BeginsWithContentsOfArray(const sPartStart &start, const sMdSuperblock &super)
{
    const uint64_t madeFor = CountBlocksMadeFor(start);
    if (madeFor == 0)
        return IsVolumeAt(start.GetIO(), start.item.record.GetFirstBlock(),
                          start.item.record.GetBlockCount());
    const uint64_t arrayBlocks = CountBlocksOfOldArray(super);
    if (madeFor > start.item.record.GetBlockCount() || EndsNear(madeFor, arrayBlocks))
        return true;
    const bool fillsThisDisk = madeFor > super.place || EndsNear(madeFor, super.place);
    return !fillsThisDisk && madeFor <= arrayBlocks;
}

// Whether the disk itself may be the member, though the partition table that it may have had in its first
// sector cannot be read. The blocks before the first partition are empty but for a boot loader. It errs on a
// member that holds nothing there, and has more room than the array uses.
bool BeginsBeforePartitions(const sPartStart &disk, const sMdSuperblock &super)
{
    constexpr uint64_t kFirstPartition = 2048;
    const uint64_t used = 2 * uint64_t{super.U32(32)};
    if (used != 0 && used <= super.place && super.place - used < kFirstPartition)
        return true;
    return std::ranges::any_of(disk.ReadBlocks(kFirstPartition / 2, kFirstPartition / 2),
                               [](uint8_t byte) { return byte != 0; });
}

// ZFS leaves the 4 KiB alone in which version 1.2 stands, so the superblock of a former array stays there.
bool IsUnderNewerPool(const sPartStart &start, const sMdSuperblock &super)
{
    constexpr uint64_t kSeconds = (uint64_t{1} << 40) - 1; // above them are microseconds
    return super.place == 8 &&
           FindLastUseOfPool(start.probe, start.item.record.GetFirstBlock()) > (super.U64(192) & kSeconds);
}

// The old superblock does not say where it is. One that lies far behind the used size belongs to the last
// partition of this disk, or the disk is larger than the other members. Only the first member shows which.
bool IsPlausible(const sPartStart &start, const sMdSuperblock &super)
{
    if (super.GetVersion() == 1)
        return super.U32(92) != 0 && super.U64(144) == super.place && FindLevel(super.GetLevel()) &&
               !IsUnderNewerPool(start, super);
    const uint64_t used = super.U32(32);
    if (super.GetVersion() != 0 || super.place == 0)
        return false;
    if (!start.item.GetParent() && start.ReadBlocks(0).empty() && !BeginsBeforePartitions(start, super))
        return false;
    if (used == 0 || EndsNear(used, super.place) || EndsNear(2 * used, super.place))
        return true;
    const bool isStriped = super.GetLevel() == 0 || (super.GetLevel() > kMirror && super.U32(40) > 2);
    const auto areInPlace =
        isStriped ? AreContentsInPlace(start, 0, super.U32(260) / kBlockSize) : std::nullopt;
    return areInPlace ? !*areInPlace : BeginsWithContentsOfArray(start, super);
}

uint64_t PlaceNearEnd(uint64_t blocks) { return (blocks - 16) / 8 * 8; }
uint64_t PlaceOfOldSuperblock(uint64_t blocks) { return blocks / 128 * 128 - 128; }

std::optional<sMdSuperblock> DetectMDSuperblock(const sPartStart &start)
{
    const uint64_t blocks = start.item.record.GetBlockCount();
    const uint64_t nearEnd = PlaceNearEnd(blocks);
    // Of the versions 1.2, 1.1, 1.0 and 0.90.
    const uint64_t places[] = {8, 0, nearEnd, nearEnd + 8, PlaceOfOldSuperblock(blocks)};
    for (const uint64_t &place : places) {
        sMdSuperblock super{{start.ReadBlocks(place)}, place}; // none of a block that cannot be read
        super.isBigEndian = super.U32(0) != kMagic;
        if (super.U32(0) != kMagic)
            continue;
        if (IsPlausible(start, super) && (&place != &places[4] || super.GetVersion() == 0))
            return super;
        break;
    }
    return std::nullopt;
}

void SetLayout(cPartSoftRAIDInfo &info, int32_t level, uint32_t word)
{
    info.metadata = eRaidMetadata::LinuxMd;
    info.level = FindLevel(level).value_or(eSoftRaidLevel::None);
    if (level < 5)
        return;
    const auto found = std::ranges::find_if(
        kLayouts, [&](const sLayout &layout) { return layout.level == level && layout.word == word; });
    if (found == std::end(kLayouts)) {
        info.level = eSoftRaidLevel::None;
        return;
    }
    info.layout = found->layout;
    info.rotationOffset = found->rotationOffset;
    info.coefficientIndex = found->index;
    info.isPBeforeQ = found->isPBeforeQ;
}

// With two members, the parity of one stripe is that stripe again, and so is its copy.
void TakeTwoForMirror(cPartSoftRAIDInfo &info)
{
    using enum eSoftRaidLevel;
    if (info.memberCount == 2 &&
        (info.level == DedicatedParity || info.level == Raid5 || info.level == AdjacentMirror))
        info.level = Mirror;
}

// The blocks of a member that the array uses. Spans and stripe sets name no size, and use all that there is.
uint64_t CountUsedBlocks(uint64_t room, uint64_t usedSize)
{
    return usedSize != 0 ? std::min(room, usedSize) : room;
}

// The places that no disk has. Disks get the lowest free number, so the first block of the table tells.
std::vector<uint32_t> ListEmptyPlaces(const sMdSuperblock &super)
{
    constexpr uint32_t kInFirstBlock = 128;
    std::vector<uint32_t> places(std::min(super.U32(92), kInFirstBlock));
    std::iota(places.begin(), places.end(), 0);
    for (uint32_t number = 0; number < std::min(super.U32(220), kInFirstBlock); ++number)
        std::erase(places, super.U16(256 + 2 * number));
    return places;
}

// A stripe set goes on over its longer members, and the order of the stripes there changed with Linux 3.14.
// Since Linux 5.4 the superblock tells it. Where it does not, the date on which the array was made decides.
eLongerMembers FindStripeOrder(uint32_t order, uint32_t madeAt)
{
    constexpr uint32_t kLinux3_14 = 1396137600; // 30 March 2014
    return order == 1 || (order != 2 && madeAt < kLinux3_14) ? eLongerMembers::InTurnFromZero
                                                             : eLongerMembers::InTurn;
}

// Each entry has a place on the disk and, in its low ten bits, a count. The last is followed by ones.
std::vector<std::pair<uint64_t, uint64_t>> ReadBadBlockLog(const sPartStart &start,
                                                           const sMdSuperblock &super, const sMember &member)
{
    std::vector<std::pair<uint64_t, uint64_t>> bad;
    if ((super.U32(8) & kHasBadBlockLog) == 0)
        return bad;
    constexpr uint16_t kMostBlocks = 128; // a page of the machine, at most 64 KiB
    const auto distance = static_cast<int64_t>(static_cast<int32_t>(super.U32(188)));
    const sOrderedBytes log{start.ReadBlocks(super.place + static_cast<uint64_t>(distance),
                                             std::min(super.U16(186), kMostBlocks)),
                            super.isBigEndian};
    const int shift = std::min<int>(super.U8(185), 9);
    for (size_t at = 0; at < log.bytes.size() && log.U64(at) != UINT64_MAX; at += 8) {
        const uint64_t first = (log.U64(at) >> 10 << shift) - member.firstBlock;
        if (first < member.blockCount)
            bad.emplace_back(first, (log.U64(at) & 1023) << shift);
    }
    return bad;
}

std::optional<sMember> ReadVersion1(const sPartStart &start, const sMdSuperblock &super)
{
    const uint32_t number = super.U32(160);
    const uint64_t roleAt = 256 + 2 * uint64_t{number};
    const sOrderedBytes roles{start.ReadBlocks(super.place + roleAt / kBlockSize), super.isBigEndian};
    if (roles.bytes.empty())
        return std::nullopt;

    sMember member{super.U64(128), CountUsedBlocks(super.U64(136), super.U64(80)), {}};
    cPartSoftRAIDInfo &info = member.info;
    SetLayout(info, super.GetLevel(), super.U32(76));
    info.arrayName = ReadArrayName(super.Sub(32, 32));
    info.arrayId = super.Sub(16, 16).Text();
    info.stripeBytes = super.U32(88) * kBlockSize;
    info.memberCount = super.U32(92);
    info.eventCount = super.U64(200);
    info.failedPlaces = ListEmptyPlaces(super);
    info.madeAt = static_cast<uint32_t>(super.U64(64)); // above them are microseconds
    info.longerMembers =
        FindStripeOrder((super.U32(8) & kKnowsStripeOrder) != 0 ? super.U32(76) : 0, info.madeAt);
    info.staleBlocks = ReadBadBlockLog(start, super, member);

    const uint16_t role = roles.U16(roleAt % kBlockSize);
    const bool isHalfRebuilt = (super.U32(8) & kIsBeingRebuilt) != 0 && super.U64(152) < member.blockCount;
    info.memberIndex = role == kSpare || isHalfRebuilt ? std::max(number, info.memberCount) : role;
    TakeTwoForMirror(info);
    if ((super.U32(8) & kIsBeingReshaped) != 0) // a part lies in the old layout, a part in the new
        info.level = eSoftRaidLevel::None;
    return member;
}

std::string ReadOldId(const sMdSuperblock &super)
{
    return std::string(super.Sub(20, 4).Text()).append(super.Sub(52, 12).Text());
}

std::optional<sMember> ReadVersion0(const sPartStart &start, const sMdSuperblock &super)
{
    const auto readBlock = [&](uint64_t index) { // none is ever zeros, but those that an image lacks
        const std::vector<uint8_t> block = start.ReadBlocks(super.place + index);
        return sOrderedBytes{IsZeroFilled(block) ? std::vector<uint8_t>() : block, super.isBigEndian};
    };
    const sOrderedBytes last = readBlock(7);
    if (last.bytes.empty() || super.U32(36) == 0 || !FindLevel(super.GetLevel()))
        return std::nullopt;

    sMember member{0, CountUsedBlocks(super.place, 2 * uint64_t{super.U32(32)}), {}};
    cPartSoftRAIDInfo &info = member.info;
    SetLayout(info, super.GetLevel(), super.U32(256));
    info.arrayId = ReadOldId(super);
    info.stripeBytes = super.U32(260);
    info.memberCount = super.U32(40);
    info.memberIndex = last.U32(3968 % kBlockSize);
    info.eventCount = super.U64(156);
    info.madeAt = super.U32(24);
    info.longerMembers = FindStripeOrder(0, info.madeAt);
    for (uint32_t place = 0; place < std::min(info.memberCount, kMostOldDisks); ++place) {
        const sOrderedBytes states = readBlock(1 + place / 4);
        if (!states.bytes.empty() && (states.U32(place % 4 * 128 + 16) & 4) == 0)
            info.failedPlaces.push_back(place);
    }
    TakeTwoForMirror(info);
    if (super.U32(8) == 91 || super.GetLevel() == kRaid10)
        info.level = eSoftRaidLevel::None;
    return member;
}

uint64_t RoundToStripes(uint64_t blocks, const cPartSoftRAIDInfo &info)
{
    return blocks - blocks % std::max(info.stripeBytes / kBlockSize, 1u);
}

std::optional<sMember> ReadMember(const sPartStart &start, const sMdSuperblock &super)
{
    std::optional<sMember> member =
        super.GetVersion() == 1 ? ReadVersion1(start, super) : ReadVersion0(start, super);
    if (!member)
        return std::nullopt;
    member->blockCount = RoundToStripes(member->blockCount, member->info);
    return member;
}

bool RecogniseLinuxMd(const sPartStart &start)
{
    const std::optional<sMdSuperblock> super = DetectMDSuperblock(start);
    return super && ReadMember(start, *super);
}

bool ParseLinuxMd(const sPartStart &start, cPartTreeBuilder &builder)
{
    const std::optional<sMdSuperblock> super = DetectMDSuperblock(start);
    const std::optional<sMember> member = super ? ReadMember(start, *super) : std::nullopt;
    cPartTreeItem *item =
        member ? AddMember(start, builder, member->firstBlock, member->blockCount, member->info) : nullptr;
    if (item && (member->info.level == eSoftRaidLevel::Mirror || super->GetLevel() == kMultipath))
        builder.BuildNestedContents(*item, true);
    return item != nullptr;
}

// Where the superblock stands on another member of the array.
uint64_t FindPlaceLike(const sMdPattern &known, uint64_t blocks)
{
    if (known.super.GetVersion() == 0)
        return PlaceOfOldSuperblock(blocks);
    return known.super.place <= 8 ? known.super.place
                                  : known.super.place + PlaceNearEnd(blocks) - PlaceNearEnd(known.blockCount);
}

// The blocks of another member that the array uses; 0 when it has too few.
uint64_t CountBlocksLike(const sMdPattern &known, uint64_t blocks)
{
    const sMdSuperblock &super = known.super;
    const bool isOld = super.GetVersion() == 0;
    const uint64_t used = isOld ? 2 * uint64_t{super.U32(32)} : super.U64(80);
    const bool isAtStart = !isOld && super.place <= 8;
    const uint64_t more = isAtStart ? blocks - known.blockCount : FindPlaceLike(known, blocks) - super.place;
    const auto room = static_cast<int64_t>((isOld ? super.place : super.U64(136)) + more);
    return room > 0 && static_cast<uint64_t>(room) >= used
               ? CountUsedBlocks(static_cast<uint64_t>(room), used)
               : 0;
}

// Whether the superblock was lost, or what it says of this disk.
bool HasLostSuperblock(const sPartStart &start, const sMdSuperblock &known, uint64_t place)
{
    const sMdSuperblock own{{start.ReadBlocks(place), known.isBigEndian}, place};
    return IsLostMetadata(start, own.bytes) ||
           (known.GetVersion() == 0 && own.U32(0) == kMagic && ReadOldId(own) == ReadOldId(known) &&
            IsLostMetadata(start, start.ReadBlocks(place + 7)));
}

} // namespace

constinit const sPartFormat kLinuxMdFormat = {ePartParser::LinuxMd, RecogniseLinuxMd, ParseLinuxMd};

// The superblock at the end of the disk may as well be that of its last partition, which has found it then.
void ReadMDMemberBesideTable(const sPartStart &start, cPartTreeBuilder &builder)
{
    const std::optional<sMdSuperblock> super = DetectMDSuperblock(start);
    const std::optional<sMember> member = super ? ReadMember(start, *super) : std::nullopt;
    if (member && !HoldsMember(start.item, member->info.arrayId))
        AddMember(start, builder, member->firstBlock, member->blockCount, member->info);
}

std::optional<sMdPattern> ReadMdPattern(const sPartStart &member)
{
    const std::optional<sMdSuperblock> super = DetectMDSuperblock(member);
    return super ? std::optional(sMdPattern{*super, member.item.record.GetBlockCount()}) : std::nullopt;
}

uint64_t CountBlocksOfLostMember(const sPartStart &start, const sMdPattern &known,
                                 const cPartSoftRAIDInfo &info)
{
    const uint64_t blocks = start.item.record.GetBlockCount();
    const uint64_t count = blocks < kFewestBlocks ? 0 : RoundToStripes(CountBlocksLike(known, blocks), info);
    return count != 0 && HasLostSuperblock(start, known.super, FindPlaceLike(known, blocks)) ? count : 0;
}

} // namespace tessaro
