// SNIA's Common RAID Disk Data Format. An anchor in the last block leads to a header of the same form, from
// which the sections are counted in blocks.
//
//   header                                        configuration record, one for each array of this disk
//     0  u32      signature                         0  u32      EEEEEEEE
//     8  24       GUID; the vendor at 20            8  24       GUID of the virtual disk
//    32  8        revision                         36  u32      sequence number
//    96  2 x u64  the header, and its copy         64  u16      members
//   136  u16      R                                66  u8       stripe, as a power of two of blocks
//   192  u32      controller data                  67  2 x u8   level, qualifier
//   200  2 x u32  physical disks: place, length    69  3 x u8   the array above: members, index, level
//   208  2 x u32  virtual disks                    72  u64      blocks of each member
//   216  2 x u32  configuration records           492  u8       tells arrays with one GUID apart
//   224  u32      this disk: its reference at 32  512  R x u32  the members' references
//   248  2 x u32  vendor log                           R x u64  their first blocks
//
// The standard is big-endian. Revision 02.00.00 is little-endian, and has the habits of Adaptec's
// controllers.

#include "storage/parsers/raid/ddf.h"

#include "storage/parsers/raid/member.h"
#include "storage/parsers/raid/ordered_bytes.h"

#include <algorithm>
#include <map>
#include <optional>
#include <set>

namespace tessaro {
namespace {

constexpr uint32_t kSignature = 0xDE11DE11;
constexpr uint32_t kOtherSignature = 0x31907157;
constexpr uint16_t kAdaptec = 0x9005;
constexpr std::string_view kNamesBackwards = "00.00.10";
constexpr uint32_t kMostSectionBlocks = 4096;

// What a configuration record says of the array above its own.
struct sUpperArray {
    uint32_t count;
    uint32_t index;
    uint8_t level;
};

class cDdfReader {
public:
    cDdfReader(const sPartStart &root, cPartTreeBuilder &builder, bool isBigEndian)
        : root_(root), builder_(builder), isBigEndian_(isBigEndian)
    {
    }

    void Read();

private:
    sOrderedBytes ReadBlocks(uint64_t first, uint32_t count = 1) const
    {
        return {root_.ReadBlocks(first, count), isBigEndian_};
    }
    uint64_t GetSection(uint64_t field) const { return base_ + header_.U32(field); }
    uint32_t GetSectionBlocks(uint64_t field) const
    {
        return std::min(header_.U32(field + 4), kMostSectionBlocks);
    }
    uint16_t GetVendor() const { return isBigEndian_ ? uint16_t{0} : header_.U16(20); }

    sOrderedBytes ReadAnchor() const;
    bool FindHeader();
    void ReadVendorLog();
    void ReadPhysicalDisks();
    void ReadVirtualDisks();
    void ReadRecord(const sOrderedBytes &record, uint32_t number);
    void SetLevel(cPartSoftRAIDInfo &info, const sOrderedBytes &record) const;
    eSoftRaidLayout GetLayout(eSoftRaidLevel level, uint8_t qualifier) const;
    bool FindPlace(cPartSoftRAIDInfo &info, sUpperArray &upper, const sOrderedBytes &record,
                   uint32_t number) const;
    std::optional<uint64_t> FindFirstBlock(const sOrderedBytes &record, uint32_t index) const;
    void NoteFailures(cPartSoftRAIDInfo &info, const sOrderedBytes &record) const;
    void SetIdentity(cPartSoftRAIDInfo &info, const sOrderedBytes &record) const;

    const sPartStart &root_;
    cPartTreeBuilder &builder_;
    const bool isBigEndian_;

    sOrderedBytes header_;
    uint64_t base_ = 0;
    uint32_t reference_ = 0;
    uint16_t controller_ = 0;
    std::map<uint32_t, sOrderedBytes> vendorLog_; // by the number of a configuration record
    std::set<uint32_t> outOfSync_;                // references
    std::vector<uint8_t> virtualDisks_;
};

void cDdfReader::Read()
{
    if (!FindHeader() || header_.U32(224) == 0)
        return;
    const sOrderedBytes disk = ReadBlocks(GetSection(224));
    if (disk.U32(0) != 0x33333333)
        return;
    reference_ = disk.U32(32);
    if (!isBigEndian_) {
        const sOrderedBytes controller = ReadBlocks(GetSection(192));
        controller_ = controller.U32(0) == 0xAD111111 ? controller.U16(36) : uint16_t{0};
    }
    if (GetVendor() == kAdaptec)
        ReadVendorLog();
    ReadPhysicalDisks();
    ReadVirtualDisks();

    const uint32_t blocks = GetSectionBlocks(216);
    const uint32_t recordBlocks = !isBigEndian_ ? std::min(blocks, 7u) : header_.U32(0) == kSignature ? 7 : 2;
    ReadBlocks(GetSection(216), blocks); // in one request; the probe keeps them
    for (uint32_t i = 0; blocks > 0 && i < blocks / recordBlocks; ++i)
        ReadRecord(ReadBlocks(GetSection(216) + i * recordBlocks, recordBlocks), i);
}

// Where the anchor cannot be read, its fields are those of the header, which Linux puts 16 MiB before the
// disk's end, or of its copy.
sOrderedBytes cDdfReader::ReadAnchor() const
{
    sOrderedBytes anchor;
    for (const uint64_t distance : {1, 32768, 65536})
        if (anchor.bytes.empty() && distance <= root_.item.record.GetBlockCount())
            anchor = ReadBlocks(root_.item.record.GetBlockCount() - distance);
    return anchor;
}

bool cDdfReader::FindHeader()
{
    const sOrderedBytes anchor = ReadAnchor();
    const uint32_t signature = anchor.U32(0);
    const std::string_view revision = anchor.Sub(32, 8).Text();
    const bool isKnown =
        isBigEndian_ ? (signature == kSignature || signature == kOtherSignature) &&
                           (revision == "01.00.00" || revision == "01.02.00" || revision == kNamesBackwards)
                     : signature == kSignature && revision == "02.00.00";
    if (!isKnown)
        return false;
    for (const uint64_t field : {96, 104}) {
        base_ = anchor.U64(field);
        header_ = ReadBlocks(base_);
        if (header_.U32(0) == signature && header_.Sub(8, 16) == anchor.Sub(8, 16))
            return true;
    }
    return false;
}

void cDdfReader::ReadVendorLog()
{
    const sOrderedBytes log = ReadBlocks(GetSection(248), GetSectionBlocks(248));
    for (uint32_t i = 0; i < log.bytes.size() / kBlockSize; ++i) {
        const cByteView block = log.Sub(i * kBlockSize, kBlockSize);
        if (block.U32(0) < i && block.Sub(32, 8) == header_.Sub(12, 8))
            vendorLog_.try_emplace(block.U32(0), sOrderedBytes{{block.begin(), block.end()}});
    }
}

// 64 bytes of a head, and 64 for each: its reference at 24, its state at 30. Unused ones are all ones.
void cDdfReader::ReadPhysicalDisks()
{
    constexpr uint16_t kFailedOrRebuilding = 2 | 4;
    const sOrderedBytes disks = ReadBlocks(GetSection(200), GetSectionBlocks(200));
    for (uint64_t at = 64; disks.U32(0) == 0x22222222 && at < disks.bytes.size(); at += 64)
        if (disks.U32(at + 24) != 0 && (disks.U16(at + 30) & kFailedOrRebuilding) != 0)
            outOfSync_.insert(disks.U32(at + 24));
}

// 64 bytes of a head with their number at 8, and 64 for each: the GUID, and the name at 48.
void cDdfReader::ReadVirtualDisks()
{
    const sOrderedBytes head = ReadBlocks(GetSection(208));
    const uint32_t size = 64 + 64u * head.U16(8);
    if (head.U32(0) != 0xDDDDDDDD || size > GetSectionBlocks(208) * kBlockSize)
        return;
    const sOrderedBytes all = ReadBlocks(GetSection(208), (size + kBlockSize - 1) / kBlockSize);
    const cByteView entries = all.Sub(64, size - 64);
    virtualDisks_.assign(entries.begin(), entries.end());
}

eSoftRaidLayout cDdfReader::GetLayout(eSoftRaidLevel level, uint8_t qualifier) const
{
    if (level == eSoftRaidLevel::Raid5EE || qualifier == 2 || (qualifier == 0 && GetVendor() == kAdaptec))
        return eSoftRaidLayout::LeftAsymmetric;
    if (qualifier == 0 && level == eSoftRaidLevel::Raid6)
        return eSoftRaidLayout::RightByTwo;
    return qualifier == 3 ? eSoftRaidLayout::LeftSymmetric : eSoftRaidLayout::RightAsymmetric;
}

void cDdfReader::SetLevel(cPartSoftRAIDInfo &info, const sOrderedBytes &record) const
{
    using enum eSoftRaidLevel;
    const bool hasXorRaid6 = GetVendor() == kAdaptec && controller_ == 0x02C7;
    const std::pair<uint8_t, eSoftRaidLevel> levels[] = {
        {0, Stripe},
        {1, isBigEndian_ && info.memberCount > 2 ? AdjacentMirror : Mirror},
        {5, Raid5},
        {6, Raid6},
        {15, Span},
        {17, OffsetMirror},
        {22, hasXorRaid6 ? AdaptecRaid6 : Raid6},
        {53, isBigEndian_ ? None : Raid5EE},
    };
    for (const auto &[number, level] : levels)
        if (number == record.U8(67))
            info.level = level;
    info.layout = GetLayout(info.level, record.U8(68));
}

// Adaptec gives every disk the reference 0, and keeps its place in the vendor log.
bool cDdfReader::FindPlace(cPartSoftRAIDInfo &info, sUpperArray &upper, const sOrderedBytes &record,
                           uint32_t number) const
{
    if (reference_ != 0 || GetVendor() != kAdaptec) {
        while (info.memberIndex < info.memberCount && record.U32(512 + 4 * info.memberIndex) != reference_)
            ++info.memberIndex;
    } else if (const auto found = vendorLog_.find(number); found != vendorLog_.end()) {
        const sOrderedBytes &entry = found->second;
        info.memberIndex = entry.U16(60);
        if (entry.U32(76) > upper.count && entry.U32(76) < 255 && entry.U32(80) < entry.U32(76))
            upper = {entry.U32(76), entry.U32(80), upper.level};
    } else {
        return false;
    }
    return info.memberIndex < info.memberCount;
}

std::optional<uint64_t> cDdfReader::FindFirstBlock(const sOrderedBytes &record, uint32_t index) const
{
    const uint16_t entries = header_.U16(136);
    uint64_t table = 0;
    if (isBigEndian_ || (entries != 0 && entries != 0xFFFF))
        table = 512 + 4 * uint64_t{entries};
    else if (GetVendor() == 0x8EA8 && controller_ == kAdaptec)
        table = 572;
    else if (GetVendor() == kAdaptec)
        table = controller_ == 0x9580 || record.U32(1532) != UINT32_MAX ? 1532 : 1536;
    else
        table = record.bytes.size() == 2 * kBlockSize ? 576 : 1536;

    const uint64_t at = table + 8 * uint64_t{index};
    if (!record.Sub(0).Has(at, 8))
        return std::nullopt;
    const uint64_t first = record.U64(at);
    return !isBigEndian_ && first >> 32 == UINT32_MAX ? first & UINT32_MAX : first;
}

void cDdfReader::NoteFailures(cPartSoftRAIDInfo &info, const sOrderedBytes &record) const
{
    for (uint32_t place = 0; place < info.memberCount; ++place) {
        const uint32_t reference = record.U32(512 + 4 * place);
        if (reference == UINT32_MAX || outOfSync_.contains(reference))
            info.failedPlaces.push_back(place);
    }
}

void cDdfReader::SetIdentity(cPartSoftRAIDInfo &info, const sOrderedBytes &record) const
{
    const cByteView disks(virtualDisks_);
    const cByteView guid = record.Sub(8, 24);
    uint64_t at = 0;
    while (at < disks.Size() && disks.Sub(at, 24) != guid)
        at += 64;

    std::string name(disks.Sub(at + 48, 16).Text());
    if (header_.Sub(32).StartsWith(kNamesBackwards))
        std::ranges::reverse(name);
    info.arrayName = ReadArrayName(name);

    const auto mark = static_cast<char>(record.U8(492));
    info.arrayId = guid.Text();
    if (isBigEndian_) {
        info.arrayId += mark;
    } else {
        info.arrayId[16] = mark;
        info.arrayId += at < disks.Size() ? static_cast<char>(at / 64) : '\xFF';
    }
}

// Linux reads the standard in its own way, and signs the virtual disks that it makes.
void AdjustToLinux(cPartSoftRAIDInfo &info, sUpperArray &upper, uint8_t qualifier)
{
    constexpr uint8_t kSpanned = 3;
    if (upper.level == kSpanned)
        upper.level = 0;
    if (info.level == eSoftRaidLevel::AdjacentMirror)
        info.level = eSoftRaidLevel::Mirror;
    else if (info.level == eSoftRaidLevel::OffsetMirror && qualifier == 0)
        info.level = eSoftRaidLevel::AdjacentMirror;
    info.coefficientIndex = eSoftRaidIndex::Member;
    info.isPBeforeQ = info.layout != eSoftRaidLayout::LeftSymmetric;
}

void SetUpperArray(cPartSoftRAIDInfo &info, const sUpperArray &upper, uint64_t eventCount)
{
    using enum eSoftRaidLevel;
    const uint32_t dataMembers = info.level == Mirror  ? 1
                                 : info.level == Raid5 ? info.memberCount - 1
                                 : info.level == Raid6 ? info.memberCount - 2
                                                       : 0;
    if (upper.level == 0 && dataMembers != 0)
        SetArrayAbove(info, Stripe, dataMembers * info.stripeBytes, upper.index, upper.count, eventCount);
    else
        SetArrayAbove(info, upper.level == 1 ? Mirror : None, kBlockSize, upper.index, upper.count,
                      eventCount);
}

void cDdfReader::ReadRecord(const sOrderedBytes &record, uint32_t number)
{
    cPartSoftRAIDInfo info;
    info.metadata = eRaidMetadata::Ddf;
    info.memberCount = record.U16(64);
    info.stripeBytes = kBlockSize << record.U8(66) % 32;
    info.eventCount = record.U32(36);
    sUpperArray upper = {record.U8(69), record.U8(70), record.U8(71)};
    if (record.U32(0) != 0xEEEEEEEE || info.memberCount > 256 || !FindPlace(info, upper, record, number))
        return;
    const std::optional<uint64_t> first = FindFirstBlock(record, info.memberIndex);
    if (!first)
        return;

    SetLevel(info, record);
    NoteFailures(info, record);
    const bool hasParity = info.level == eSoftRaidLevel::Raid5 || info.level == eSoftRaidLevel::Raid6;
    if (isBigEndian_ && hasParity && record.U8(68) == 3 && upper.level == 0 && upper.count > 1) {
        if (upper.count > 2)
            info.level = eSoftRaidLevel::None;
        info.layout = eSoftRaidLayout::LeftByTwo; // the parity moves on with the rows of both lower arrays
        info.memberIndex = (info.memberIndex + upper.index) % info.memberCount;
        for (uint32_t &place : info.failedPlaces)
            place = (place + upper.index) % info.memberCount;
    }
    if (outOfSync_.contains(reference_))
        info.memberIndex = info.memberCount;
    if (info.layout == eSoftRaidLayout::LeftSymmetric)
        info.coefficientIndex = eSoftRaidIndex::AfterQ;
    if (info.layout == eSoftRaidLayout::RightByTwo)
        info.coefficientSource = eSoftRaidSource::TwoTables;
    info.isPBeforeQ = GetVendor() != kAdaptec;
    if (record.Sub(8).StartsWith("Linux-MD"))
        AdjustToLinux(info, upper, record.U8(68));
    SetIdentity(info, record);
    if (upper.count > 1)
        SetUpperArray(info, upper, header_.U32(40)); // a record counts the changes of its own array

    const uint64_t blocks = record.U64(72);
    if (*first == 0 && info.memberCount < 2 && !info.IsOnlyAPiece() && IsNearlyWholeDisk(root_, blocks))
        return;
    AddMember(root_, builder_, *first, blocks, info);
}

} // namespace

void ReadDDFAnchor(const sPartStart &root, cPartTreeBuilder &builder)
{
    cDdfReader(root, builder, true).Read();
}

void ReadDDFAnchorSwapped(const sPartStart &root, cPartTreeBuilder &builder)
{
    cDdfReader(root, builder, false).Read();
}

} // namespace tessaro
