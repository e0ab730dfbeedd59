// What stat tells of a file stands in the bonus of its dnode, as numbers of 64 bits. Old file systems have a
// fixed znode there. Later ones have system attributes behind a header (0 magic u32, 4 its size in bits 10 to
// 15 u16, from 6 the lengths u16 of those that vary), in an order that is the same wherever ZFS made the
// file.

#include "fs/zfs/vzfs.h"

#include "base/text/code_pages.h"
#include "fs/core/fs_time.h"
#include "fs/core/reading/entries_by_number.h"
#include "fs/core/reading/reader_tools.h"
#include "fs/core/reading/unix_mode.h"
#include "fs/zfs/zap.h"
#include "io/views/subrange_io.h"
#include "storage/raid/zfs_pool.h"

#include <algorithm>
#include <ranges>

namespace tessaro {
namespace {

constexpr int kObjectBits = 48;
constexpr uint64_t kObjectMask = (uint64_t{1} << kObjectBits) - 1;
constexpr uint64_t kDatasetIds = uint64_t{1} << 63;
constexpr uint64_t kVolumeIds = uint64_t{3} << 62;
constexpr uint64_t kDatasetsFolderId = cVZFS::kMetadataId + 1;
constexpr uint64_t kVolumesFolderId = cVZFS::kMetadataId + 2;
constexpr uint32_t kAttributesMagic = 0x2F505A;
constexpr size_t kZnodeSize = 264;
constexpr uint64_t kLongestLink = 4096;

bool IsDatasetId(uint64_t id) { return (id & kVolumeIds) == kDatasetIds; }
uint64_t DatasetOf(uint64_t id) { return IsDatasetId(id) ? id - kDatasetIds : id >> kObjectBits; }
uint64_t SiblingId(uint64_t id, uint64_t object) { return (id & ~kObjectMask) | (object & kObjectMask); }

struct sStat {
    uint32_t mode, links;
    uint64_t size, parent;
    int64_t accessed, modified, changed;
    std::optional<cByteView> linkTarget; // nothing when it is the object's data
};

std::optional<sStat> ReadStat(const cZfsDnode &dnode)
{
    const cOrderedView bonus = dnode.GetBonus();
    const auto low = [](cOrderedView bytes, size_t at) { return static_cast<uint32_t>(bytes.U64(at)); };
    const auto seconds = [](cOrderedView bytes, size_t at) { return static_cast<int64_t>(bytes.U64(at)); };
    if (dnode.GetBonusType() == eZfsType::Znode && bonus.bytes.Size() >= kZnodeSize) {
        const uint64_t size = bonus.U64(80);
        const auto target = bonus.bytes.Has(kZnodeSize, size)
                                ? std::optional(bonus.bytes.Sub(kZnodeSize, size))
                                : std::nullopt;
        return sStat{low(bonus, 72),     low(bonus, 96),     size,  bonus.U64(88), seconds(bonus, 0),
                     seconds(bonus, 16), seconds(bonus, 32), target};
    }

    // They keep the byte order of the machine that made the file, whoever writes the dnode again.
    const cOrderedView attributes{bonus.bytes, bonus.isBigEndian == (bonus.U32(0) == kAttributesMagic)};
    const size_t headerSize = (attributes.U16(4) >> 10) * 8u;
    const cOrderedView values = attributes.Sub(headerSize);
    if (dnode.GetBonusType() != eZfsType::SystemAttributes || attributes.U32(0) != kAttributesMagic ||
        (headerSize != 8 && headerSize != 16) || !values.bytes.Has(88, 8))
        return std::nullopt;
    // The target follows the access list. One that did not fit lies in a spill block, which is not read.
    const uint64_t size = values.U64(8);
    const uint64_t targetAt = 136u + attributes.U16(6);
    const bool hasTarget = headerSize == 16 && attributes.U16(8) == size && values.bytes.Has(targetAt, size);
    return sStat{low(values, 0),
                 1,
                 size,
                 values.U64(40),
                 seconds(values, 56),
                 seconds(values, 72),
                 seconds(values, 88),
                 hasTarget ? values.bytes.Sub(targetAt, size) : cByteView()};
}

std::optional<cZFSComponentInfo> FindComponent(cBaseIO &volume, const sPartRecord &record)
{
    const auto *known = record.Find<cZFSComponentInfo>();
    return known ? *known : ReadZfsComponent(volume);
}

cFSObject WithAttributes(cFSObject object, uint32_t attributes)
{
    object.attributes |= attributes | (object.name.starts_with(u'.') ? fs_attribute::kHidden : 0);
    return object;
}

// The labels of a mirror come in the order of its disks.
void FindWholeDisks(std::span<const cZFSComponentInfo> labels, std::map<uint32_t, cZfsPool::sVdev> &vdevs)
{
    for (auto &[number, vdev] : vdevs) {
        const auto isOfVdev = [id = number](const cZFSComponentInfo &label) { return label.vdevId == id; };
        auto disks = labels | std::views::filter(isOfVdev);
        const auto whole = std::ranges::find(disks, true, &cZFSComponentInfo::isWhole);
        vdev.wholeDisk.reset();
        if (std::ranges::all_of(disks, &cZFSComponentInfo::isWhole))
            vdev.wholeDisk = cZfsPool::kAllDisks;
        else if (whole != disks.end())
            vdev.wholeDisk = static_cast<int32_t>(std::ranges::distance(disks.begin(), whole));
    }
}

} // namespace

// --- Mounting

bool cVZFS::Probe(cBaseIO &volume, const sPartRecord &record)
{
    if (record.Find<cZFSAssembledPoolInfo>())
        return true;
    const std::optional<cZFSComponentInfo> member = FindComponent(volume, record);
    return member && member->vdevType != eZfsVdev::RaidZ;
}

bool cVZFS::MountVolume()
{
    return GetRecord().Find<cZFSAssembledPoolInfo>() ? MountAssembled() : MountMember();
}

bool cVZFS::MountMember()
{
    const cZFSComponentInfo member = FindComponent(*Metadata(), GetRecord()).value_or(cZFSComponentInfo());
    if (member.vdevType == eZfsVdev::RaidZ ||
        !OpenPool({{member.vdevId, {.io = Volume()}}}, std::array{Metadata()}, {member}))
        return false;
    LabelPartition(GetRecord(), DecodeName(member.poolName));
    return true;
}

bool cVZFS::MountAssembled()
{
    const cRaidIO *stripe = AsArray(GetRecord().GetIO(), eRaidLevel::Span);
    if (!stripe)
        return false;
    const auto viewOf = [](const cNestedIOResourceChain::sMember &member) {
        return std::make_shared<cSubrangeIO>(member.io->Clone(), member.firstBlock, member.blockCount);
    };

    std::map<uint32_t, cZfsPool::sVdev> vdevs;
    uint64_t start = 0;
    for (const auto &[index, member] : stripe->GetMembers().GetMembers()) {
        std::shared_ptr<cBaseIO> io;
        if (AsArray(member.io.get(), eRaidLevel::RaidZ) || AsArray(member.io.get(), eRaidLevel::Raid1))
            io = member.io->Clone();
        else if (!stripe->IsMissing(index))
            io = viewOf(member);
        if (io)
            vdevs[static_cast<uint32_t>(index)] = {.io = std::move(io), .start = start};
        start += static_cast<uint64_t>(member.blockCount) * kBlockSize;
    }

    const cNestedIOResourceChain members = ListPoolDisks(*stripe);
    std::vector<std::shared_ptr<cBaseIO>> disks;
    std::vector<cZFSComponentInfo> labels;
    uint64_t count = 0; // of the vdevs; 0 is unknown
    for (const auto &[index, member] : members.GetMembers()) {
        disks.push_back(viewOf(member));
        labels.push_back(ReadZfsComponent(*disks.back()).value_or(cZFSComponentInfo()));
        count = std::max(count, labels.back().vdevCount);
    }
    // A copy of a disk from before the pool grew may stand in for one that is missing.
    for (const cZFSComponentInfo &label : labels) {
        const auto vdev = vdevs.find(label.vdevId);
        if (vdev != vdevs.end() && label.vdevCount != 0 && label.vdevCount < count)
            vdev->second.lastTransaction = label.states[0].transaction;
    }
    if (!OpenPool(std::move(vdevs), disks, labels))
        return false;
    LabelPartition(GetRecord(), DecodeName(labels.front().poolName));
    return true;
}

bool cVZFS::OpenPool(std::map<uint32_t, cZfsPool::sVdev> vdevs,
                     std::span<const std::shared_ptr<cBaseIO>> disks, std::vector<cZFSComponentInfo> labels)
{
    FindWholeDisks(labels, vdevs);
    pool_ = std::make_shared<cZfsPool>(vdevs);
    std::optional<sZfsContents> contents = ReadZfsContents(*pool_, disks);
    if (!contents)
        return false;

    // The lists of what the disks lack lie in the pool itself, so which of them are whole shows only now.
    for (cZFSComponentInfo &label : labels)
        label.isWhole |= label.missingList != 0 && contents->newestMos &&
                         IsEmptyMissingList(*pool_, *contents->newestMos, label.missingList);
    FindWholeDisks(labels, vdevs);
    pool_ = std::make_shared<cZfsPool>(std::move(vdevs));
    contents_ = std::make_shared<sZfsContents>(std::move(*contents));
    return true;
}

std::unique_ptr<cVFS> cVZFS::Clone() const
{
    std::unique_ptr<cVFS> clone = CloneOf(*this);
    std::shared_ptr<cZfsPool> pool = clone ? pool_->Clone() : nullptr;
    if (!pool)
        return nullptr;
    static_cast<cVZFS &>(*clone).pool_ = std::move(pool);
    return clone;
}

std::vector<uint8_t> cVZFS::GetIdentity() const { return MakeIdentity({contents_->guidSum}); }

// --- Objects

uint64_t cVZFS::GetRootId() const { return kDatasetIds | 1; }

const sZfsDataset *cVZFS::FindDataset(uint64_t number) const
{
    return number >= 1 && number <= contents_->datasets.size() ? &contents_->datasets[number - 1] : nullptr;
}

std::optional<uint64_t> cVZFS::GetRootDirectory(uint64_t number)
{
    if (!rootDirectories_.contains(number))
        rootDirectories_.emplace(number, FindRootDirectory(*pool_, *FindDataset(number)));
    return rootDirectories_[number];
}

std::optional<cZfsDnode> cVZFS::ReadDnode(uint64_t id)
{
    const sZfsDataset *dataset = FindDataset(DatasetOf(id));
    if (!dataset || !dataset->dnodes)
        return std::nullopt;
    const std::optional<uint64_t> object =
        IsDatasetId(id) ? GetRootDirectory(DatasetOf(id)) : id & kObjectMask;
    return object ? dataset->dnodes->ReadDnode(*pool_, *object) : std::nullopt;
}

_guardchar<char16_t> cVZFS::DecodeName(std::string_view name) const
{
    return MultiByteToWideText(name, codePage_);
}

cFSObject cVZFS::MakeDataset(size_t number)
{
    const sZfsDataset &dataset = *FindDataset(number);
    cFSObject folder = MakeFsObject(*this, eFsObject::Folder, kDatasetIds | number,
                                    kDatasetIds | std::max<size_t>(dataset.parent, 1),
                                    dataset.parent == 0 ? u"[root]" : DecodeName(dataset.name));
    folder.attributes = dataset.isLocked ? fs_attribute::kLockedVolume : 0;
    return folder;
}

cFSObject cVZFS::MakeVolume(uint64_t head)
{
    const sZfsVolume &volume = contents_->volumes.at(head);
    cFSObject file = MakeFsObject(*this, eFsObject::File, kVolumeIds | head, kDatasetIds | volume.parent,
                                  DecodeName(volume.name));
    file.size = volume.size;
    file.attributes = volume.isLocked ? fs_attribute::kLockedVolume : 0;
    return file;
}

std::optional<cFSObject> cVZFS::BuildObject(uint64_t id)
{
    cFSObject object = MakeFsObject(*this, eFsObject::Bad, id, GetRootId());
    const std::optional<cZfsDnode> dnode = ReadDnode(id);
    const std::optional<sStat> stat = dnode ? ReadStat(*dnode) : std::nullopt;
    if (!stat || stat->size > INT64_MAX)
        return object;
    const std::optional<eFsObject> kind = KindOfUnixMode(stat->mode);
    if (!kind)
        return std::nullopt;
    if (dnode->GetType() != (kind == eFsObject::Folder ? eZfsType::Directory : eZfsType::File))
        return object;

    const uint64_t dataset = DatasetOf(id);
    const uint64_t parentId = SiblingId(id, stat->parent);
    const bool isInRoot = parentId == id || (parentId & kObjectMask) == GetRootDirectory(dataset);
    object.kind = *kind;
    object.parentId = isInRoot ? kDatasetIds | dataset : parentId;
    object.size = object.IsFolder() && stat->size > 0 ? (stat->size - 1) * 64 : stat->size;
    object.accessed = TimeFromUnix(stat->accessed);
    object.modified = TimeFromUnix(stat->modified);
    object.created = TimeFromUnix(stat->changed);
    object.attributes = AttributesOfUnixMode(stat->mode, stat->links);
    if (object.kind != eFsObject::Link)
        return object;

    if (stat->linkTarget)
        object.linkTarget = DecodeName(stat->linkTarget->Text());
    else if (const auto data = cZFSHandle(pool_, *dnode, stat->size).ReadAll(kLongestLink))
        object.linkTarget = DecodeName(cByteView(*data).Text());
    else
        object.kind = eFsObject::Bad;
    return object;
}

std::optional<cFSObject> cVZFS::GetObjectById(uint64_t id)
{
    if (id == kMetadataId)
        return MakeFsObject(*this, eFsObject::Folder, id, GetRootId(), u".metadata");
    if (id == kDatasetsFolderId || id == kVolumesFolderId)
        return MakeFsObject(*this, eFsObject::Folder, id, kMetadataId,
                            id == kDatasetsFolderId ? u".datasets" : u".zvols");
    if (id >= kVolumeIds)
        return contents_->volumes.contains(id - kVolumeIds) ? std::optional(MakeVolume(id - kVolumeIds))
                                                            : std::nullopt;
    if (IsDatasetId(id))
        return FindDataset(id - kDatasetIds) ? std::optional(MakeDataset(id - kDatasetIds)) : std::nullopt;

    std::optional<cFSObject> object = BuildObject(id);
    if (!object || object->kind == eFsObject::Bad)
        return std::nullopt;
    object->name = object->IsFolder() ? u"folder" : object->kind == eFsObject::File ? u"file" : u"link";
    if (const std::optional<cZfsDnode> parent = ReadDnode(object->parentId)) {
        ParseZapObject(*pool_, *parent, [&](std::string_view name, uint64_t value) {
            if (SiblingId(id, value) == id)
                object->name = DecodeName(name);
            return SiblingId(id, value) != id;
        });
    }
    return object;
}

// --- Folders

std::vector<cFSObject> cVZFS::ListMadeUpFolder(uint64_t id)
{
    std::vector<cFSObject> entries;
    if (id == kDatasetsFolderId) {
        for (size_t number = 2; number <= contents_->datasets.size(); ++number)
            entries.push_back(MakeDataset(number));
    } else if (id == kVolumesFolderId) {
        for (const auto &[head, volume] : contents_->volumes)
            entries.emplace_back(MakeVolume(head)).parentId = id;
    } else {
        if (contents_->datasets.size() > 1)
            entries.push_back(WithAttributes(*GetObjectById(kDatasetsFolderId), fs_attribute::kSystem));
        if (!contents_->volumes.empty())
            entries.push_back(WithAttributes(*GetObjectById(kVolumesFolderId), fs_attribute::kSystem));
    }
    return entries;
}

eListing cVZFS::EnumerateDirectory(const cFSObject &folder, const cFolderCallback &callback)
{
    const std::optional<cZfsDnode> directory = ReadDnode(folder.id);
    if (!directory || directory->GetType() != eZfsType::Directory)
        return eListing::Damaged;
    const uint64_t inDataset = IsDatasetId(folder.id) ? folder.id << kObjectBits : folder.id;
    cEntriesByNumber entries([&](uint64_t number, std::string_view name) {
        std::optional<cFSObject> object = BuildObject(SiblingId(inDataset, number));
        if (!object)
            return true;
        object->parentId = folder.id;
        object->name = DecodeName(name);
        return callback(WithAttributes(std::move(*object), 0));
    });
    const eListing ended = ParseZapObject(*pool_, *directory, [&](std::string_view name, uint64_t value) {
        return entries.Add(value & kObjectMask, name);
    });
    return ended == eListing::Stopped || !entries.Flush() ? eListing::Stopped : ended;
}

// A child dataset takes the place of the folder on which it is mounted.
eListing cVZFS::EnumerateDataset(const cFSObject &folder, const sZfsDataset &dataset,
                                 const cFolderCallback &callback)
{
    std::multimap<_guardchar<char16_t>, size_t> unlisted;
    for (const size_t child : dataset.children)
        unlisted.emplace(MakeDataset(child).name, child);
    const eListing ended = EnumerateDirectory(folder, [&](const cFSObject &entry) {
        const auto child = entry.IsFolder() ? unlisted.extract(entry.name) : decltype(unlisted)::node_type();
        if (!child)
            return callback(entry);
        cFSObject mounted = entry;
        mounted.id = kDatasetIds | child.mapped();
        return callback(WithAttributes(mounted, MakeDataset(child.mapped()).attributes));
    });

    const auto deliver = [&](cFSObject extra) {
        return callback(WithAttributes(std::move(extra), fs_attribute::kSystem));
    };
    if (ended == eListing::Stopped ||
        !std::ranges::all_of(unlisted,
                             [&](const auto &child) { return deliver(MakeDataset(child.second)); }) ||
        !std::ranges::all_of(dataset.volumes, [&](uint64_t head) { return deliver(MakeVolume(head)); }))
        return eListing::Stopped;
    return dataset.lacksChildren ? eListing::Damaged : ended;
}

eListing cVZFS::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    const bool isMadeUp = folder.id >= kMetadataId && folder.id <= kVolumesFolderId;
    const sZfsDataset *dataset = FindDataset(DatasetOf(folder.id));
    if (!folder.IsFolder() || (!isMadeUp && !dataset))
        return eListing::NotFolder;
    const auto parent =
        folder.parentId >= kDatasetIds ? GetObjectById(folder.parentId) : BuildObject(folder.parentId);
    if (!DeliverDots(folder, parent, callback))
        return eListing::Stopped;
    if (isMadeUp)
        return std::ranges::all_of(ListMadeUpFolder(folder.id), callback) ? eListing::Complete
                                                                          : eListing::Stopped;

    const eListing ended = IsDatasetId(folder.id) ? EnumerateDataset(folder, *dataset, callback)
                                                  : EnumerateDirectory(folder, callback);
    if (ended == eListing::Damaged && !dataset->isLocked)
        ReportDamagedFolder(folder, -1);
    return ended;
}

// --- Data

std::unique_ptr<cObjectHandle> cVZFS::OpenObject(const cFSObject &object)
{
    if (object.id >= kVolumeIds) {
        const auto volume = contents_->volumes.find(object.id - kVolumeIds);
        if (volume == contents_->volumes.end() || volume->second.isLocked)
            return nullptr;
        return std::make_unique<cZFSHandle>(pool_, volume->second.data, volume->second.size);
    }

    const std::optional<cZfsDnode> dnode = IsRoot(object) ? std::nullopt : ReadDnode(object.id);
    const std::optional<sStat> stat = dnode ? ReadStat(*dnode) : std::nullopt;
    if (!stat || stat->size > INT64_MAX || object.kind == eFsObject::Bad)
        return nullptr;
    if (object.kind == eFsObject::Link && stat->linkTarget) {
        const cByteView target = *stat->linkTarget;
        return target.IsEmpty() ? nullptr : std::make_unique<cStoredObjectHandle>(target);
    }
    return std::make_unique<cZFSHandle>(pool_, *dnode, object.IsFolder() ? object.size : stat->size);
}

} // namespace tessaro
