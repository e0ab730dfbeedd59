// A logical volume is a row of segments. A segment lies in stripes on physical volumes (one stripe is the
// plain case), or is an array whose members are hidden logical volumes:
//
//   group {
//       extent_size = 8192
//       physical_volumes { pv0 { id = "..."  pe_start = 2048 } }
//       logical_volumes {
//           data { id = "..."  segment1 { type = "raid1"  device_count = 2  raids = [meta, image, ...] } }
//           data_rimage_0 { segment1 { type = "striped"  extent_count = 25  stripes = ["pv0", 1] } }
//       }
//   }
//
// Only stripes become items. Each gets a chain of cPartSoftRAIDInfo that leads from the smallest whole that
// it is a part of to the largest, and the assembly follows it.

#include "storage/parsers/volumes/lvm2_volumes.h"

#include "base/text/format.h"
#include "base/text/utf8.h"
#include "storage/parsers/bounds.h"
#include "storage/partition_type.h"
#include "storage/raid/soft_raid_info.h"

#include <algorithm>
#include <utility>

namespace tessaro {
namespace {

using cIntVal = cLVM2TextConfig::cIntVal;
using cStrVal = cLVM2TextConfig::cStrVal;
using cArrVal = cLVM2TextConfig::cArrVal;
using cSubVal = cLVM2TextConfig::cSubVal;

constexpr int kMostLevels = 16; // of volumes in volumes

struct sArrayType {
    std::string_view name;
    eSoftRaidLevel level;
    eSoftRaidLayout layout = eSoftRaidLayout::LeftSymmetric;
    bool isPBeforeQ = true;
    // The list of members has `step` elements for each, of which the one at `position` names it.
    std::string_view countKey = "device_count";
    std::string_view listKey = "raids";
    size_t step = 2;
    size_t position = 1;
};

constexpr sArrayType kArrayTypes[] = {
    {.name = "mirror",
     .level = eSoftRaidLevel::Mirror,
     .countKey = "mirror_count",
     .listKey = "mirrors",
     .position = 0},
    {.name = "raid0",
     .level = eSoftRaidLevel::Stripe,
     .countKey = "stripe_count",
     .listKey = "raid0_lvs",
     .step = 1,
     .position = 0},
    {.name = "raid0_meta", .level = eSoftRaidLevel::None, .countKey = "stripe_count"},
    {"raid1", eSoftRaidLevel::Mirror},
    {"raid10", eSoftRaidLevel::Stripe}, // over mirrors
    {"raid4", eSoftRaidLevel::DedicatedParity},
    {"raid5", eSoftRaidLevel::Raid5, eSoftRaidLayout::LeftSymmetric},
    {"raid5_ls", eSoftRaidLevel::Raid5, eSoftRaidLayout::LeftSymmetric},
    {"raid5_la", eSoftRaidLevel::Raid5, eSoftRaidLayout::LeftAsymmetric},
    {"raid5_rs", eSoftRaidLevel::Raid5, eSoftRaidLayout::RightSymmetric},
    {"raid5_ra", eSoftRaidLevel::Raid5, eSoftRaidLayout::RightAsymmetric},
    {"raid5_n", eSoftRaidLevel::Raid5, eSoftRaidLayout::Raid5ParityLast},
    {"raid6", eSoftRaidLevel::Raid6, eSoftRaidLayout::RightAsymmetric},
    {"raid6_zr", eSoftRaidLevel::Raid6, eSoftRaidLayout::RightAsymmetric},
    {"raid6_nr", eSoftRaidLevel::Raid6, eSoftRaidLayout::LeftAsymmetric},
    {"raid6_nc", eSoftRaidLevel::Raid6, eSoftRaidLayout::LeftSymmetric, false},
};

// The members of any other array are still named, so that the first is not mistaken for the volume.
constexpr sArrayType kUnknownArray = {"", eSoftRaidLevel::None};

// Segments that are not read, and whose data lies in a hidden volume. That begins like a file system without
// being one: a pool has the chunks of its thin volumes in the order of their writing, a volume with
// checksums is one member of an array, and the newest blocks of a cached one may lie in its cache alone.
struct sWrapperType {
    std::string_view name;
    std::string_view volumeKey;
    uint32_t memberCount; // a pool needs its metadata too, a cached volume its cache
};
constexpr sWrapperType kWrapperTypes[] = {{"thin-pool", "pool", 2},
                                          {"integrity", "origin", 1},
                                          {"cache", "origin", 2},
                                          {"writecache", "origin", 2}};

// `absent` stands for a key that is not there; one that is negative or no number gives nothing.
std::optional<uint64_t> NumberOf(const cSubVal &section, std::string_view key,
                                 std::optional<uint64_t> absent = std::nullopt)
{
    if (const auto *number = section.Find<cIntVal>(key); number && *number >= 0)
        return static_cast<uint64_t>(*number);
    return section.FindValue(key) ? std::nullopt : absent;
}

// Of segments, stripes or members. 0 for one that cannot be right.
uint32_t CountOf(const cSubVal &section, std::string_view key, std::optional<uint64_t> absent = std::nullopt)
{
    const uint64_t count = NumberOf(section, key, absent).value_or(0);
    return count <= 65535 ? static_cast<uint32_t>(count) : 0;
}

std::string WithNumber(std::string id, uint32_t number)
{
    for (int i = 0; i < 4; ++i)
        id += static_cast<char>(number >> 8 * i);
    return id;
}

// The items on this physical volume of which a segment or a logical volume consists.
using cPieces = std::vector<cPartTreeItem *>;

// Null when the chain is as long as it may be.
std::unique_ptr<cPartSoftRAIDInfo> WithLastLink(const cPartExtension *chain, const cPartSoftRAIDInfo &link,
                                                int level = 0)
{
    if (!chain)
        return level < kMostLevels ? std::make_unique<cPartSoftRAIDInfo>(link) : nullptr;
    auto first = std::make_unique<cPartSoftRAIDInfo>(static_cast<const cPartSoftRAIDInfo &>(*chain));
    first->arrayExtension = WithLastLink(first->arrayExtension.get(), link, level + 1);
    return first->arrayExtension ? std::move(first) : nullptr;
}

// The pieces together are a member of an array, and so belong to its pieces.
void Join(const cPieces &pieces, const cPartSoftRAIDInfo &member, cPieces &ofArray)
{
    for (cPartTreeItem *piece : pieces) {
        if (auto chain = WithLastLink(piece->record.Find<cPartSoftRAIDInfo>(), member)) {
            piece->record.SetExtension(std::move(chain));
            ofArray.push_back(piece);
        }
    }
}

// A segment, or all of a volume.
struct sWhole {
    std::string id;
    std::string name;

    cPartSoftRAIDInfo MakeMember(eSoftRaidLevel level, uint32_t index, uint32_t count) const
    {
        cPartSoftRAIDInfo member;
        member.metadata = eRaidMetadata::Lvm2;
        member.arrayId = id;
        member.arrayName = Utf8ToWideText(name);
        member.memberName = Utf8ToWideText(FormatText("%s-%03d", name, index));
        member.level = level;
        member.memberIndex = index;
        member.memberCount = count;
        return member;
    }
};

// What all members of an array have in common.
struct sArray {
    sWhole whole;
    const sArrayType &type;
    uint32_t count;
    uint32_t copies = 1; // above 1, neighbours are mirrors, and the array stripes over those
    uint32_t stripeBytes = kBlockSize;
    uint64_t version = 0; // of the text

    cPartSoftRAIDInfo MakeMember(uint32_t index) const;
    cPartSoftRAIDInfo MakeCopy(uint32_t index) const;
};

cPartSoftRAIDInfo sArray::MakeMember(uint32_t index) const
{
    cPartSoftRAIDInfo member = whole.MakeMember(type.level, index, count);
    member.layout = type.layout;
    member.isPBeforeQ = type.isPBeforeQ;
    member.stripeBytes = stripeBytes;
    if (type.level == eSoftRaidLevel::DedicatedParity) // LVM2 has the parity first
        member.memberIndex = (index + count - 1) % count;
    if (type.level == eSoftRaidLevel::Raid6)
        member.coefficientIndex = eSoftRaidIndex::Member;
    // A disk that was replaced still claims its place, in an older text.
    if (type.level != eSoftRaidLevel::Stripe)
        member.eventCount = version;
    return member;
}

cPartSoftRAIDInfo sArray::MakeCopy(uint32_t index) const
{
    const uint32_t mirror = index / copies;
    cPartSoftRAIDInfo stripe = whole.MakeMember(type.level, mirror, count / copies);
    stripe.stripeBytes = stripeBytes;
    stripe.memberName.clear();
    stripe.eventCount = version;

    cPartSoftRAIDInfo copy = whole.MakeMember(eSoftRaidLevel::Mirror, index, copies);
    copy.arrayId = WithNumber(whole.id, mirror);
    copy.arrayName = Utf8ToWideText(FormatText("%s-s%03d", whole.name, mirror));
    copy.memberIndex = index % copies;
    copy.eventCount = version;
    copy.arrayExtension = stripe.CloneExtension();
    return copy;
}

// Nothing for a segment that is no array.
std::optional<sArray> DescribeArray(const cSubVal &segment, std::string_view typeName, const sWhole &whole)
{
    const auto *type = std::ranges::find(kArrayTypes, typeName, &sArrayType::name);
    if (type == std::end(kArrayTypes) && !typeName.starts_with("raid"))
        return std::nullopt;
    if (type == std::end(kArrayTypes))
        type = &kUnknownArray;

    const uint32_t count = CountOf(segment, type->countKey);
    const uint32_t copies = typeName == "raid10" ? CountOf(segment, "data_copies") : 1;
    const auto stripeBlocks = type->level == eSoftRaidLevel::Mirror ? 1 : NumberOf(segment, "stripe_size");
    // After a change of shape the data no longer begins where its members do.
    const bool isReshaped = NumberOf(segment, "reshape_count", 0) != 0u;
    if (!stripeBlocks || copies == 0 || count % copies != 0 || isReshaped)
        return sArray{whole, kUnknownArray, count};
    return sArray{whole, *type, count, copies, StripeBytesOf(*stripeBlocks)};
}

struct sLVMBuildContext {
    const cSubVal &group;
    const cSubVal &logicalVolumes;
    std::string_view physicalVolume; // its name in the text
    sExtentGrid grid;
    cPartTreeItem &dataArea;
    cPartTreeBuilder &builder;
    std::map<std::string_view, cPieces> volumes = {}; // those that are built, by name
    cPieces unsplit = {};                             // the items that are all of their volume

    uint64_t GetVersion() const { return NumberOf(group, "seqno").value_or(0); }
    void BuildVolumes();
    cPieces &BuildLogicalVolume(const cSubVal &volume, int level);
    cPieces BuildSegment(const cSubVal &segment, const sWhole &whole, int level);
    cPieces BuildStripes(const cSubVal &segment, const sWhole &whole);
    cPieces BuildArray(const cSubVal &segment, const sArray &array, int level);
    void AddMember(std::string_view volumeName, const cPartSoftRAIDInfo &member, int level, cPieces &ofArray);
};

void sLVMBuildContext::BuildVolumes()
{
    for (const cSubVal *volume : logicalVolumes.GetSections())
        BuildLogicalVolume(*volume, 0);
    // The first member of a stripe set begins with the table of the whole volume, which says nothing of it.
    for (cPartTreeItem *item : unsplit) {
        const auto *member = item->record.Find<cPartSoftRAIDInfo>();
        if (!member || !member->IsOnlyAPiece())
            builder.BuildNestedContents(*item, true);
    }
}

cPieces &sLVMBuildContext::BuildLogicalVolume(const cSubVal &volume, int level)
{
    const auto [entry, isNew] = volumes.try_emplace(volume.name);
    const auto *id = volume.Find<cStrVal>("id");
    if (!isNew || !id)
        return entry->second;

    const sWhole whole{*id, group.name + "-" + volume.name};
    const uint32_t count = CountOf(volume, "segment_count", 1);
    cPieces pieces;
    for (uint32_t i = 1; i <= count; ++i) {
        const auto *segment = volume.Find<cSubVal>(FormatText("segment%lld", i));
        if (!segment)
            break;
        if (count == 1) {
            pieces = BuildSegment(*segment, {WithNumber(*id, 0), whole.name}, level);
            continue;
        }
        const sWhole part{WithNumber(*id, i), FormatText("%s-seg%03d", whole.name, i)};
        cPartSoftRAIDInfo member = whole.MakeMember(eSoftRaidLevel::Span, i - 1, count);
        member.memberName = Utf8ToWideText(part.name);
        member.groupVersion = GetVersion();
        Join(BuildSegment(*segment, part, level), member, pieces);
    }
    if (pieces.size() == 1 && !pieces.front()->record.Find<cPartSoftRAIDInfo>()) {
        unsplit.push_back(pieces.front());
        if (level == 0)
            pieces.front()->record.SetExtension(std::make_unique<cLVMLVID>(*id, volume.name));
    }
    return entry->second = std::move(pieces);
}

cPieces sLVMBuildContext::BuildSegment(const cSubVal &segment, const sWhole &whole, int level)
{
    const auto *type = segment.Find<cStrVal>("type");
    if (!type)
        return {};
    if (*type == "striped")
        return BuildStripes(segment, whole);
    if (level >= kMostLevels)
        return {};
    const std::string_view withoutFlags = std::string_view(*type).substr(0, type->find('+'));
    if (const auto *wrapper = std::ranges::find(kWrapperTypes, withoutFlags, &sWrapperType::name);
        wrapper != std::end(kWrapperTypes)) {
        cPieces pieces;
        if (const auto *name = segment.Find<cStrVal>(wrapper->volumeKey))
            AddMember(*name, whole.MakeMember(eSoftRaidLevel::None, 0, wrapper->memberCount), level, pieces);
        return pieces;
    }
    auto array = DescribeArray(segment, *type, whole);
    if (!array)
        return {};
    array->version = GetVersion();
    return BuildArray(segment, *array, level);
}

cPieces sLVMBuildContext::BuildStripes(const cSubVal &segment, const sWhole &whole)
{
    const uint32_t count = CountOf(segment, "stripe_count", 1);
    const auto extents = NumberOf(segment, "extent_count");
    const auto stripeBlocks = NumberOf(segment, "stripe_size");
    const auto *stripes = segment.Find<cArrVal>("stripes");
    if (!extents || grid.BlocksOf(*extents) == UINT64_MAX || !stripes || stripes->size() != 2 * count ||
        (count > 1 && !stripeBlocks))
        return {};

    cPieces pieces;
    for (uint32_t i = 0; i < count; ++i) {
        const auto *place = (*stripes)[2 * i].As<cStrVal>();
        const auto *firstExtent = (*stripes)[2 * i + 1].As<cIntVal>();
        if (!place || !firstExtent || *firstExtent < 0)
            break;
        cPartTreeItem *item =
            *place == physicalVolume
                ? AddBoundedChild(builder, dataArea, grid.PlaceOf(static_cast<uint64_t>(*firstExtent)),
                                  grid.BlocksOf(*extents) / count, partition_type::kLvm)
                : nullptr;
        if (!item)
            continue;
        pieces.push_back(item);
        if (count == 1) {
            item->record.SetExtension(std::make_unique<cLVMPartName>(Utf8ToWideText(whole.name)));
        } else {
            cPartSoftRAIDInfo member = whole.MakeMember(eSoftRaidLevel::Stripe, i, count);
            member.stripeBytes = StripeBytesOf(*stripeBlocks);
            member.groupVersion = GetVersion();
            item->record.SetExtension(member.CloneExtension());
        }
    }
    return pieces;
}

cPieces sLVMBuildContext::BuildArray(const cSubVal &segment, const sArray &array, int level)
{
    const auto *list = segment.Find<cArrVal>(array.type.listKey);
    if (!list || list->size() != array.type.step * array.count)
        return {};
    cPieces pieces;
    for (uint32_t i = 0; i < array.count; ++i) {
        const auto *name = (*list)[array.type.step * i + array.type.position].As<cStrVal>();
        if (!name)
            break;
        AddMember(*name, array.copies > 1 ? array.MakeCopy(i) : array.MakeMember(i), level, pieces);
    }
    return pieces;
}

// The array takes the pieces away: no volume is a member twice.
void sLVMBuildContext::AddMember(std::string_view volumeName, const cPartSoftRAIDInfo &member, int level,
                                 cPieces &ofArray)
{
    if (const auto *volume = logicalVolumes.Find<cSubVal>(volumeName))
        Join(std::exchange(BuildLogicalVolume(*volume, level + 1), {}), member, ofArray);
}

// The text writes the id with dashes: 6, five times 4, and 6 characters. Empty when it is no such id.
std::string ReadId(const cSubVal &physicalVolume)
{
    const auto *text = physicalVolume.Find<cStrVal>("id");
    if (!text || text->size() != 38)
        return {};
    std::string bare = *text;
    for (const size_t dash : {31, 26, 21, 16, 11, 6})
        bare.erase(dash, 1);
    return bare;
}

std::vector<const cSubVal *> ListPhysicalVolumes(const cLVM2TextConfig &config)
{
    const std::vector<const cSubVal *> groups = config.GetTop().GetSections();
    const auto *volumes = groups.empty() ? nullptr : groups.front()->Find<cSubVal>("physical_volumes");
    return volumes ? volumes->GetSections() : std::vector<const cSubVal *>();
}

// The section of a physical volume; null when the group has none with that id.
const cSubVal *FindPhysicalVolume(const cLVM2TextConfig &config, std::string_view id)
{
    const std::vector<const cSubVal *> all = ListPhysicalVolumes(config);
    const auto found = std::ranges::find(all, id, [](const cSubVal *one) { return ReadId(*one); });
    return found == all.end() ? nullptr : *found;
}

} // namespace

int64_t GetLvm2Version(const cLVM2TextConfig &config)
{
    const std::vector<const cSubVal *> groups = config.GetTop().GetSections();
    const auto *version = groups.empty() ? nullptr : groups.front()->Find<cIntVal>("seqno");
    return version ? *version : 0;
}

bool HasLvm2Volume(const cLVM2TextConfig &config, std::string_view id)
{
    return FindPhysicalVolume(config, id) != nullptr;
}

std::vector<sLvm2VolumeInText> ListLvm2PhysicalVolumes(const cLVM2TextConfig &config)
{
    std::vector<sLvm2VolumeInText> volumes;
    for (const cSubVal *one : ListPhysicalVolumes(config)) {
        const uint64_t start = NumberOf(*one, "pe_start").value_or(0);
        const bool isSound = start > 0 && start <= INT64_MAX / kBlockSize;
        volumes.emplace_back(isSound ? ReadId(*one) : std::string(), start * kBlockSize,
                             NumberOf(*one, "dev_size").value_or(0));
    }
    return volumes;
}

std::optional<sLvm2VolumeInText> FindLvm2VolumeBySize(const cLVM2TextConfig &group, uint64_t blockCount,
                                                      const std::set<std::string> &others)
{
    std::vector<sLvm2VolumeInText> volumes = ListLvm2PhysicalVolumes(group);
    if (volumes.size() > 1)
        std::erase_if(volumes, [&](const sLvm2VolumeInText &one) {
            return one.blockCount != blockCount || others.contains(one.id);
        });
    return volumes.size() == 1 && !volumes.front().id.empty() ? std::optional(volumes.front()) : std::nullopt;
}

void BuildLvm2Volumes(const cLVM2TextConfig &config, const sLvm2PhysicalVolume &volume,
                      cPartTreeBuilder &builder)
{
    const cSubVal *self = FindPhysicalVolume(config, volume.id);
    if (!self)
        return;
    const cSubVal &group = *config.GetTop().GetSections().front();
    const auto *logicalVolumes = group.Find<cSubVal>("logical_volumes");
    const auto extentBlocks = NumberOf(group, "extent_size");
    if (!logicalVolumes || !extentBlocks)
        return;

    const uint64_t dataStart = volume.dataArea.record.GetFirstBlock() - volume.firstBlock;
    if (const auto firstExtent = NumberOf(*self, "pe_start", dataStart)) {
        const sExtentGrid grid{volume.firstBlock + *firstExtent, *extentBlocks};
        sLVMBuildContext{group, *logicalVolumes, self->name, grid, volume.dataArea, builder}.BuildVolumes();
    }
}

} // namespace tessaro
