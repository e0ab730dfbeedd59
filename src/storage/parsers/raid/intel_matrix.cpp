// The metadata of Intel's RAID firmware (IMSM). It begins in the last sector but one, and goes on in the
// sectors before that. Every disk of a set has the same, and finds itself in it by its serial number.
//
//     0  23        signature             a volume                  a map
//    36  u32       bytes                   0  16  name               0  u32  first sector; high word at 20
//    44  u32       generation             16  u64  sectors           4  u32  sectors; high word at 24
//    56  2 x u8    disks, volumes         88  u8  migrating         12  u16  sectors of a strip
//    64  u32       first family number    89  u8  to what end       15  u8   level, members, domains
//   216  48 each   disks: serial         112      its map, and      48  u32  each member's disk in the low 24
//        ...       volumes                        a second while             bits; bit 24: out of sync
//                                                 it migrates

#include "storage/parsers/raid/intel_matrix.h"

#include "base/rounding.h"
#include "base/text/utf8.h"
#include "base/zeros.h"
#include "storage/parsers/bounds.h"
#include "storage/parsers/raid/member.h"

#include <algorithm>
#include <optional>

namespace tessaro {
namespace {

constexpr uint64_t kDiskTable = 216;
constexpr uint64_t kDiskBytes = 48;
constexpr uint64_t kSerialBytes = 16;
constexpr uint64_t kMap = 112;
constexpr uint8_t kToAnotherLayout = 3;

std::string PadSerial(std::string_view serial)
{
    std::string padded(serial);
    padded.resize(kSerialBytes);
    return padded;
}

// The serials of all disks. A colon begins what the firmware adds to that of a failed one.
std::string ListSerials(cByteView metadata)
{
    std::string serials;
    for (uint64_t i = 0; i < metadata.U8(56); ++i) {
        const std::string_view serial =
            UpToZero(metadata.Sub(kDiskTable + kDiskBytes * i, kSerialBytes).Text());
        serials += PadSerial(serial.substr(0, serial.find(':')));
    }
    return serials;
}

// As the firmware keeps it: without blanks, and of a long one the end.
std::string ShortenSerial(std::string_view serial)
{
    std::string kept(serial);
    std::erase(kept, ' ');
    return PadSerial(
        std::string_view(kept).substr(kept.size() - std::min<size_t>(kept.size(), kSerialBytes)));
}

bool HasSerial(const cBaseIO &io)
{
    const _guardchar<char16_t> identity = io.GetSourceId();
    return !identity.empty() && !io.GetPath().empty() && identity != io.GetPath() && identity != u"[n/a]";
}

std::optional<uint32_t> FindDisk(const cBaseIO &io, std::string_view serials)
{
    if (!HasSerial(io))
        return serials.size() == kSerialBytes && !io.GetSourceId().empty() ? std::optional(0u) : std::nullopt;

    const std::string serial = ShortenSerial(WideToUtf8Text(io.GetSourceId()));
    std::optional<uint32_t> disk;
    for (uint32_t i = 0; i < serials.size() / kSerialBytes; ++i)
        if (serials.substr(i * kSerialBytes, kSerialBytes) == serial)
            disk = i;
    return disk;
}

// What all disks of a set have in common: a CRC-64 of their serials. Where there is a family number, of that:
// a disk that was replaced lists other serials, and would pass for what is left of another array.
std::string MakeSetId(cByteView metadata, std::string_view serials)
{
    uint64_t sum = 0;
    for (const uint8_t byte : metadata.U32(64) != 0 ? metadata.Sub(64, 4) : cByteView(serials)) {
        sum ^= byte;
        for (int bit = 0; bit < 8; ++bit)
            sum = sum >> 1 ^ (sum & 1 ? 0xA17870F5D4F51B49 : 0);
    }
    std::string id = "INTEL";
    for (int shift = 0; shift < 64; shift += 8)
        id += static_cast<char>(sum >> shift);
    return id;
}

uint64_t SizeOfMap(cByteView map) { return 48 + 4 * uint64_t{map.U8(16)}; }
uint32_t EntryOfMap(cByteView map, uint32_t member) { return map.U32(48 + 4 * uint64_t{member}); }

cByteView GetSecondMap(cByteView volume)
{
    return volume.U8(88) != 0 ? volume.Sub(kMap + SizeOfMap(volume.Sub(kMap))) : cByteView();
}

uint64_t SizeOfVolume(cByteView volume)
{
    return kMap + SizeOfMap(volume.Sub(kMap)) + (volume.U8(88) != 0 ? SizeOfMap(GetSecondMap(volume)) : 0);
}

// Whether the member has failed, or is being rebuilt.
bool IsOutOfSync(cByteView volume, uint32_t member)
{
    return ((EntryOfMap(volume.Sub(kMap), member) | EntryOfMap(GetSecondMap(volume), member)) >> 24 & 1) != 0;
}

// How many disks hold different data.
uint32_t CountDataMembers(cByteView map)
{
    const uint32_t members = map.U8(16), domains = map.U8(17);
    if (map.U8(15) == 1)
        return domains > 0 && domains < members ? members / domains : 1;
    return map.U8(15) == 5 && members > 1 ? members - 1 : members;
}

// The sectors of each member that the volume uses. Its map has those that were set aside for it.
uint64_t CountUsedSectors(cByteView volume)
{
    const cByteView map = volume.Sub(kMap);
    const uint64_t setAside = uint64_t{map.U32(24)} << 32 | map.U32(4);
    const uint64_t members = std::max(CountDataMembers(map), 1u);
    // The last strip may be used in part.
    const uint64_t strip = members > 1 ? std::max<uint64_t>(map.U16(12), 1) : 1;
    const uint64_t used = RoundUp(DivideUp(volume.U64(16), members), strip);
    return used != 0 ? std::min(used, setAside) : setAside;
}

// RAID10 is a stripe set of mirrors, whose disks stand side by side.
void SplitIntoMirrors(cPartSoftRAIDInfo &info, uint32_t mirrors)
{
    const uint32_t disks = info.memberCount / mirrors;
    const uint32_t mirror = info.memberIndex / disks;
    SetArrayAbove(info, eSoftRaidLevel::Stripe, info.stripeBytes, mirror, mirrors, info.eventCount);
    info.memberCount = disks;
    info.memberIndex %= disks;
    std::erase_if(info.failedPlaces, [&](uint32_t place) { return place / disks != mirror; });
    for (uint32_t &place : info.failedPlaces)
        place %= disks;
}

// Completes what is known of the volume. False when it does not use the disk. A disk that is not known has no
// place in it.
bool SetMembership(cPartSoftRAIDInfo &info, cByteView volume, std::optional<uint32_t> disk,
                   uint32_t diskCount)
{
    const cByteView map = volume.Sub(kMap);
    info.memberCount = map.U8(16);
    while (info.memberIndex < info.memberCount && (EntryOfMap(map, info.memberIndex) & 0xFFFFFF) != disk)
        ++info.memberIndex;
    if (disk && info.memberIndex == info.memberCount)
        return false;
    const bool hasPlace = disk && !IsOutOfSync(volume, info.memberIndex);
    for (uint32_t member = 0; member < info.memberCount; ++member)
        if (IsOutOfSync(volume, member))
            info.failedPlaces.push_back(member);

    const uint8_t level = map.U8(15);
    if (level == 0) {
        info.level = diskCount == 1 ? eSoftRaidLevel::Span : eSoftRaidLevel::Stripe;
    } else if (level == 1) {
        info.level = eSoftRaidLevel::Mirror;
        if (const uint32_t mirrors = CountDataMembers(map); mirrors > 1)
            SplitIntoMirrors(info, mirrors);
    } else if (level == 5) {
        info.level = eSoftRaidLevel::Raid5;
        info.layout = eSoftRaidLayout::LeftAsymmetric;
    }

    if (!hasPlace)
        info.memberIndex = info.memberCount;
    if (volume.U8(88) != 0 && volume.U8(89) == kToAnotherLayout)
        info.level = eSoftRaidLevel::None;
    // An image has no serial number, and a USB case may tell its own. The half of a mirror is read as the
    // disk that it is; a piece must not be.
    return disk || info.IsOnlyAPiece();
}

//    0  32   signature                  the record
//   34  u16  where the name is, less 8     0  2 x u32  positions; the second counts when 8 is not 0
//   36  u32  where the record is          24  u32      and 88: not 0
//   40  u16  there is a name              92  u32      bytes of a unit
std::unique_ptr<cIntelCacheExtension> ReadCacheConfiguration(cByteView block, uint64_t volumeBlocks)
{
    const uint32_t recordAt = block.U32(36);
    if (!block.StartsWith("Intel IMSM NV Cache Cfg. Sig.   ") || recordAt > 842)
        return nullptr;
    const cByteView record = block.Sub(recordAt);
    auto cache = std::make_unique<cIntelCacheExtension>();
    if (block.U16(40) != 0 && block.U16(34) < recordAt)
        cache->name = ReadArrayName(block.Sub(8u + block.U16(34), 16));
    cache->unitBytes = record.U32(92);
    cache->position = record.U32(record.U32(8) != 0 ? 4 : 0);
    cache->valueAt88 = record.U32(88);
    cache->valueAt24 = record.U32(24);

    const auto isInside = [&](uint32_t position) { return position != 0 && position < volumeBlocks; };
    const bool isSound = IsBlockSize(cache->unitBytes) && isInside(cache->position) &&
                         isInside(cache->valueAt24) && cache->valueAt88 != 0;
    return isSound ? std::move(cache) : nullptr;
}

void AddVolume(const sPartStart &root, cPartTreeBuilder &builder, cByteView volume,
               const cPartSoftRAIDInfo &info)
{
    const uint32_t scale = root.GetSectorBlocks();
    const cByteView map = volume.Sub(kMap);
    const uint64_t first = (uint64_t{map.U32(20)} << 32 | map.U32(0)) * scale;
    const uint64_t count = CountUsedSectors(volume) * scale;

    cPartTreeItem *member = AddMember(root, builder, first, count, info);
    if (!member || first == 0 || info.IsOnlyAPiece()) // what begins with the disk is found on the disk
        return;
    if (info.level == eSoftRaidLevel::None || info.level == eSoftRaidLevel::Mirror)
        builder.BuildNestedContents(*member, true);
    else if (info.level == eSoftRaidLevel::Span)
        member->record.SetExtension(ReadCacheConfiguration(root.ReadBlocks(first, 2), count));
}

} // namespace

std::vector<uint8_t> ReadIntelMetadata(const sPartStart &root)
{
    const uint32_t scale = root.GetSectorBlocks();
    const uint64_t anchor = root.item.record.GetBlockCount() - 2 * scale;
    std::vector<uint8_t> bytes = root.ReadBlocks(anchor, scale);
    const cByteView head(bytes);
    const uint32_t size = head.U32(36);
    if (!head.StartsWith("Intel Raid ISM Cfg Sig.") || head.U8(56) == 0 || head.U8(57) == 0 || size > 65536 ||
        size < kDiskTable + kDiskBytes * head.U8(56) + 164u * head.U8(57))
        return {};

    const uint32_t further = (size - 1) / (scale * kBlockSize) * scale;
    const std::vector<uint8_t> rest = root.ReadBlocks(anchor - further, further);
    if (rest.size() < further * kBlockSize)
        return {};
    bytes.insert(bytes.end(), rest.begin(), rest.end());
    bytes.resize(size);
    return bytes;
}

void AddIntelMembers(const sPartStart &root, cPartTreeBuilder &builder, cByteView metadata)
{
    const std::string serials = ListSerials(metadata);
    const std::optional<uint32_t> disk = FindDisk(root.GetIO(), serials);

    cByteView volume = metadata.Sub(kDiskTable + kDiskBytes * metadata.U8(56));
    for (int i = 0; i < metadata.U8(57) && volume.Has(0, SizeOfVolume(volume)); ++i) {
        cPartSoftRAIDInfo info;
        info.metadata = eRaidMetadata::IntelMatrix;
        info.arrayName = ReadArrayName(volume.Sub(0, 16));
        info.arrayId = MakeSetId(metadata, serials) + static_cast<char>(i);
        info.eventCount = metadata.U32(44);
        info.stripeBytes = volume.Sub(kMap).U16(12) * root.GetSectorBlocks() * kBlockSize;
        if (SetMembership(info, volume, disk, metadata.U8(56)))
            AddVolume(root, builder, volume, info);
        volume = volume.Sub(SizeOfVolume(volume));
    }
    if (disk)
        root.item.record.SetExtension(std::make_unique<cPartParser>(ePartParser::IntelMatrix));
}

void ReadIntelMatrixMetadata(const sPartStart &root, cPartTreeBuilder &builder)
{
    if (const std::vector<uint8_t> metadata = ReadIntelMetadata(root); !metadata.empty())
        AddIntelMembers(root, builder, metadata);
}

std::optional<sIntelSet> FindIntelSetOf(const cBaseIO &disk, cByteView metadata)
{
    const std::string serials = ListSerials(metadata);
    return HasSerial(disk) && FindDisk(disk, serials)
               ? std::optional(sIntelSet{MakeSetId(metadata, serials), metadata.U32(44)})
               : std::nullopt;
}

bool HasLostIntelMetadata(const sPartStart &root, cByteView ofOthers)
{
    const uint32_t scale = root.GetSectorBlocks();
    const std::vector<uint8_t> first = root.ReadBlocks(root.item.record.GetBlockCount() - 2 * scale, scale);
    return IsLostMetadata(root, first) ||
           (ofOthers.StartsWith(cByteView(first).Text()) && ReadIntelMetadata(root).empty());
}

} // namespace tessaro
