//   root item             168 inode of the top folder u64, 176 root node u64
//   root back reference   16 name length u16, 18 name
//   inode                 16 size u64, 52 mode u32; seconds u64: 112 accessed, 124 changed, 136 modified
//   inode reference       8 name length u16, 10 name; the key's offset is the folder
//   directory, attribute  entries whose names have one hash: 0 key of the target, 25 value length u16,
//                         27 name length u16, 30 name, value

#include "fs/btrfs/vbtrfs.h"

#include "base/text/code_pages.h"
#include "base/text/format.h"
#include "fs/btrfs/btrfs_handle.h"
#include "fs/core/fs_time.h"
#include "fs/core/reading/entries_by_number.h"
#include "fs/core/reading/reader_tools.h"
#include "fs/core/reading/unix_mode.h"
#include "io/views/subrange_io.h"

#include <algorithm>
#include <set>

namespace tessaro {
namespace {

constexpr int kInodeBits = 48;
constexpr uint64_t kInodeMask = (uint64_t{1} << kInodeBits) - 1;
constexpr size_t kMostSubvolumes = 65535;
constexpr uint64_t kExtentTree = 2; // of all that is in use
constexpr uint64_t kTopTree = 5;
// The trees of subvolumes; the others are the driver's own, such as -9, in which it moves data.
constexpr uint64_t kFirstFreeTree = 256;
constexpr uint64_t kLastFreeTree = -256;
constexpr size_t kInodeSize = 160;
constexpr size_t kEntryHeader = 30;
constexpr uint64_t kLongestLink = 4096;

// The id of another inode in the same subvolume.
uint64_t SiblingId(uint64_t id, uint64_t inode) { return (id & ~kInodeMask) | (inode & kInodeMask); }

struct sEntry {
    sBtrfsKey target;
    cByteView name;
    cByteView value;
};

// Takes the first entry off an item; nothing when it does not fit.
std::optional<sEntry> TakeEntry(cByteView &item)
{
    const size_t nameLength = item.U16(27);
    const size_t valueLength = item.U16(25);
    if (!item.Has(kEntryHeader, nameLength + valueLength))
        return std::nullopt;
    const sEntry entry{sBtrfsKey::From(item), item.Sub(kEntryHeader, nameLength),
                       item.Sub(kEntryHeader + nameLength, valueLength)};
    item = item.Sub(kEntryHeader + nameLength + valueLength);
    return entry;
}

bool AddSystemChunks(cBtrfsLogicalIO &logical, cByteView chunks)
{
    if (chunks.IsEmpty())
        return false;
    while (chunks.Size() > sBtrfsKey::kSize) {
        const sBtrfsKey key = sBtrfsKey::From(chunks);
        const auto size = logical.AddChunk(key.offset, chunks.Sub(sBtrfsKey::kSize));
        if (key.type != eBtrfsItem::Chunk || !size)
            return false;
        chunks = chunks.Sub(sBtrfsKey::kSize + *size);
    }
    return true;
}

// Snapshot tools give all their subvolumes one name, in folders that are not shown here.
void GiveDistinctNames(std::vector<sBtrfsSubvolume> &subvolumes)
{
    std::set<_guardchar<char16_t>> taken;
    for (sBtrfsSubvolume &subvolume : subvolumes) {
        const auto number = static_cast<long long>(subvolume.treeId);
        if (subvolume.name.empty())
            subvolume.name = subvolume.treeId == kTopTree ? _guardchar<char16_t>(u"[root]")
                                                          : FormatWideText(u"fset%02lld", number);
        while (!taken.insert(subvolume.name).second)
            subvolume.name += FormatWideText(u" (%lld)", number);
    }
}

} // namespace

// --- Mounting

bool cVBTRFS::Probe(cBaseIO &volume, const sPartRecord & /*record*/)
{
    return cBtrfsSuperblock::Read(volume).has_value();
}

bool cVBTRFS::ProbeBackup(cBaseIO &volume, const sPartRecord & /*record*/)
{
    return cBtrfsSuperblock::ReadBackup(volume).has_value();
}

bool cVBTRFS::MountVolume()
{
    std::optional<cBtrfsSuperblock> superblock = cBtrfsSuperblock::Read(*Metadata());
    usedBackup_ = !superblock;
    if (usedBackup_)
        superblock = cBtrfsSuperblock::ReadBackup(*Metadata());
    if (!superblock)
        return false;
    superblock_ = *superblock;
    AttachVolumeInfo();
    if (!MapChunks())
        return false;
    OpenTrees(logical_);
    if (GetRecord().Find<cBtrfsVolumeInfo>()->areHalves &&
        !trees_->HaveOneHistory(oldestRoot_, superblock_.GetGeneration()))
        return false;
    FindSubvolumes();
    if (subvolumes_.empty())
        return false;
    LabelPartition(GetRecord(), MultiByteToWideText(superblock_.GetLabel(), kUtf8CodePage));
    return true;
}

void cVBTRFS::OpenTrees(std::shared_ptr<cBtrfsLogicalIO> logical)
{
    logical_ = std::move(logical);
    trees_.emplace(superblock_, logical_);
    data_ = std::make_shared<cBtrfsDataIO>(superblock_, logical_);
}

void cVBTRFS::AttachVolumeInfo()
{
    if (GetRecord().Find<cBtrfsVolumeInfo>())
        return;
    auto info = std::make_unique<cBtrfsVolumeInfo>();
    info->volumeUuid = {superblock_.GetVolumeUuid().U64(0), superblock_.GetVolumeUuid().U64(8)};
    info->deviceId = superblock_.GetDeviceId();
    info->label = DecodeName(superblock_.GetLabel());
    info->generation = superblock_.GetGeneration();
    info->state = superblock_.GetState();
    GetRecord().SetExtension(std::move(info));
}

// A concatenation is the disks of the volume, or one disk that was put together from pieces.
std::unique_ptr<cBtrfsLogicalIO> cVBTRFS::FindDevices()
{
    auto logical = std::make_unique<cBtrfsLogicalIO>();
    oldestRoot_ = superblock_.GetRootTree();
    const auto add = [&](const cBtrfsSuperblock &superblock, std::shared_ptr<cBaseIO> view, uint64_t base) {
        if (superblock.GetVolumeUuid() != superblock_.GetVolumeUuid())
            return;
        if (superblock.GetGeneration() < oldestRoot_.generation)
            oldestRoot_ = superblock.GetRootTree();
        logical->AddDevice({superblock.GetDeviceId(), std::string(superblock.GetDeviceUuid().Text()), base},
                           std::move(view));
    };
    add(superblock_, Volume(), 0);

    auto *array = dynamic_cast<cRaidIO *>(GetRecord().GetIO());
    if (!array || GetRecord().GetFirstBlock() != 0 || array->GetRaidLevel() != eRaidLevel::Span)
        return logical;
    array->DisableParallelReads();
    uint64_t base = 0;
    for (const auto &[index, member] : array->GetMembers().GetMembers()) {
        if (index > 0 && !array->IsMissing(index)) {
            auto view =
                std::make_shared<cSubrangeIO>(member.io->Clone(), member.firstBlock, member.blockCount);
            if (const auto superblock = cBtrfsSuperblock::Read(*view))
                add(*superblock, std::move(view), base);
        }
        base += static_cast<uint64_t>(member.blockCount) * kBlockSize;
    }
    return logical;
}

bool cVBTRFS::MapChunks()
{
    const std::shared_ptr<cBtrfsLogicalIO> bootstrap = FindDevices();
    if (!AddSystemChunks(*bootstrap, superblock_.GetSystemChunks()))
        return false;
    logical_ = bootstrap->CopyDevices();
    const auto addChunk = [this](const sBtrfsItem &item) {
        return item.key.type != eBtrfsItem::Chunk || logical_->AddChunk(item.key.offset, item.data);
    };
    // What lies in a chunk that is lost cannot be read, and counts as damaged.
    return cBtrfsTrees(superblock_, bootstrap).WalkTree(superblock_.GetChunkTree(), addChunk) !=
           eListing::Stopped;
}

void cVBTRFS::FindSubvolumes()
{
    const eListing ended = trees_->WalkTree(superblock_.GetRootTree(), [this](const sBtrfsItem &item) {
        const uint64_t tree = item.key.object;
        const bool isKnown = !subvolumes_.empty() && subvolumes_.back().treeId == tree;
        if (item.key.type == eBtrfsItem::RootBackReference && isKnown && item.data.Has(18, item.data.U16(16)))
            subvolumes_.back().name = DecodeName(item.data.Sub(18, item.data.U16(16)));
        const bool isSubvolume = tree == kTopTree || (tree >= kFirstFreeTree && tree <= kLastFreeTree);
        if (item.key.type != eBtrfsItem::Root || isKnown || !isSubvolume)
            return true;
        if (item.data.Has(176, 8) && subvolumes_.size() < kMostSubvolumes)
            subvolumes_.push_back({tree, GetRootOf(item.data), item.data.U64(168) & kInodeMask});
        else
            lacksSubvolumes_ = true;
        return true;
    });
    lacksSubvolumes_ |= ended != eListing::Complete;
    if (lacksSubvolumes_ && (subvolumes_.empty() || subvolumes_.front().treeId != kTopTree))
        AddTopSubvolume();
    GiveDistinctNames(subvolumes_);
}

void cVBTRFS::AddTopSubvolume()
{
    constexpr uint64_t kTopFolder = 256;
    const sBtrfsPointer tree = superblock_.GetTopTree();
    const auto stop = [](const sBtrfsItem & /*inode*/) { return false; };
    if (trees_->SearchTree(tree, kTopFolder, eBtrfsItem::Inode, stop) == eListing::Stopped)
        subvolumes_.insert(subvolumes_.begin(), {kTopTree, tree, kTopFolder});
}

std::unique_ptr<cVFS> cVBTRFS::Clone() const
{
    std::unique_ptr<cVFS> clone = CloneOf(*this);
    const std::shared_ptr<cBaseIO> logical = clone ? logical_->Clone() : nullptr;
    if (!logical)
        return nullptr;
    static_cast<cVBTRFS &>(*clone).OpenTrees(std::static_pointer_cast<cBtrfsLogicalIO>(logical));
    return clone;
}

std::vector<uint8_t> cVBTRFS::GetIdentity() const
{
    std::vector<uint8_t> identity{static_cast<uint8_t>(GetTypeCode())};
    std::ranges::copy(superblock_.GetVolumeUuid(), std::back_inserter(identity));
    return identity;
}

std::optional<sFreeSpaceHolder> cVBTRFS::CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                             const sFreeSpaceOptions &options)
{
    auto space = MakeFreeSpace(*this, static_cast<uint64_t>(Volume()->GetBlockCount()));
    std::optional<sBtrfsPointer> extentTree;
    trees_->SearchTree(superblock_.GetRootTree(), kExtentTree, eBtrfsItem::Root, [&](const sBtrfsItem &item) {
        extentTree = GetRootOf(item.data);
        return false;
    });
    if (!space || !extentTree)
        return std::nullopt;
    space->MarkUsed(std::array{sExtent{0, cBtrfsSuperblock::kOffset, sizeof(cBtrfsSuperblock)}});
    const eListing ended = trees_->WalkTree(*extentTree, [&](const sBtrfsItem &item) {
        const auto &[address, type, length] = item.key;
        if (type == eBtrfsItem::UsedData || type == eBtrfsItem::UsedNode) {
            for (const int64_t place : logical_->MapCopiesToVolume(address))
                space->MarkUsed(std::array{sExtent{
                    0, place, type == eBtrfsItem::UsedData ? length : uint64_t{superblock_.GetNodeSize()}}});
        }
        const double part = static_cast<double>(address) / static_cast<double>(superblock_.GetTotalBytes());
        return !progress || progress->ReportPercent(std::min(100 * part, 100.0));
    });
    const bool isSound = ended == eListing::Complete || (ended == eListing::Damaged && options.isTolerant);
    return isSound ? std::move(space) : std::nullopt;
}

// --- Objects

uint64_t cVBTRFS::GetRootId() const { return superblock_.GetRootDirectory() & kInodeMask; }

const sBtrfsSubvolume *cVBTRFS::FindSubvolume(uint64_t id) const
{
    const uint64_t index = id >> kInodeBits;
    return index >= 1 && index <= subvolumes_.size() ? &subvolumes_[index - 1] : nullptr;
}

eListing cVBTRFS::Search(uint64_t id, eBtrfsItem type, const cBtrfsTrees::cVisitor &visitor)
{
    const sBtrfsSubvolume *subvolume = FindSubvolume(id);
    return subvolume ? trees_->SearchTree(subvolume->rootNode, id & kInodeMask, type, visitor)
                     : eListing::NotFolder;
}

_guardchar<char16_t> cVBTRFS::DecodeName(cByteView name) const
{
    return MultiByteToWideText(name.Text(), codePage_);
}

cFSObject cVBTRFS::MakeFolder(uint64_t id, std::u16string_view name)
{
    return MakeFsObject(*this, eFsObject::Folder, id, GetRootId(), name);
}

std::optional<cFSObject> cVBTRFS::MakeObject(uint64_t id)
{
    cFSObject object = MakeFsObject(*this, eFsObject::Bad, id, GetRootId());
    std::optional<eFsObject> kind = eFsObject::Bad;
    Search(id, eBtrfsItem::Inode, [&](const sBtrfsItem &item) {
        const cByteView inode = item.data;
        if (inode.Size() < kInodeSize || inode.U64(16) > INT64_MAX)
            return false;
        kind = KindOfUnixMode(inode.U32(52));
        object.size = inode.U64(16);
        object.attributes = AttributesOfUnixMode(inode.U32(52), 1);
        object.accessed = TimeFromUnix(static_cast<int64_t>(inode.U64(112)));
        object.created = TimeFromUnix(static_cast<int64_t>(inode.U64(124)));
        object.modified = TimeFromUnix(static_cast<int64_t>(inode.U64(136)));
        return false;
    });
    if (!kind)
        return std::nullopt;
    object.kind = *kind;
    if (object.kind == eFsObject::Link) {
        const std::unique_ptr<cObjectHandle> data = OpenFileData(id, object.size);
        const auto target = data ? data->ReadAll(kLongestLink) : std::nullopt;
        object.linkTarget = target ? DecodeName(*target) : u"";
        if (object.linkTarget.empty())
            object.kind = eFsObject::Bad;
    }
    return object;
}

std::optional<cFSObject> cVBTRFS::GetObjectById(uint64_t id)
{
    if (id == GetRootId())
        return MakeFolder(id, u"[root]");
    const sBtrfsSubvolume *subvolume = FindSubvolume(id);
    if (subvolume && (id & kInodeMask) == subvolume->topFolder)
        return MakeFolder(id, subvolume->name);

    std::optional<cFSObject> object = MakeObject(id);
    if (!object || object->kind == eFsObject::Bad)
        return std::nullopt;
    Search(id, eBtrfsItem::InodeReference, [&](const sBtrfsItem &item) {
        object->parentId = SiblingId(id, item.key.offset);
        object->name = DecodeName(item.data.Sub(10, item.data.U16(8)));
        return false;
    });
    return object;
}

eListing cVBTRFS::EnumerateSubvolumes(const cFolderCallback &callback)
{
    for (uint64_t i = 0; i < subvolumes_.size(); ++i) {
        if (!callback(MakeFolder((i + 1) << kInodeBits | subvolumes_[i].topFolder, subvolumes_[i].name)))
            return eListing::Stopped;
    }
    return lacksSubvolumes_ ? eListing::Damaged : eListing::Complete;
}

eListing cVBTRFS::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    if (!folder.IsFolder() || (!IsRoot(folder) && !FindSubvolume(folder.id)))
        return eListing::NotFolder;
    if (!DeliverDots(folder, GetObjectById(folder.parentId), callback))
        return eListing::Stopped;
    if (IsRoot(folder))
        return EnumerateSubvolumes(callback);

    cEntriesByNumber entries([&](uint64_t inode, std::string_view name) {
        std::optional<cFSObject> object = MakeObject(SiblingId(folder.id, inode));
        if (!object)
            return true;
        object->parentId = folder.id;
        object->name = DecodeName(name);
        return callback(*object);
    });
    bool isDamaged = false;
    const eListing ended = Search(folder.id, eBtrfsItem::Directory, [&](const sBtrfsItem &item) {
        cByteView rest = item.data;
        while (const std::optional<sEntry> entry = TakeEntry(rest)) {
            const eBtrfsItem type = entry->target.type;
            if (type == eBtrfsItem::Inode && !entries.Add(entry->target.object, entry->name.Text()))
                return false;
            isDamaged |= type != eBtrfsItem::Inode && type != eBtrfsItem::Root;
        }
        isDamaged |= !rest.IsEmpty();
        return true;
    });
    if (ended == eListing::Stopped || !entries.Flush())
        return eListing::Stopped;
    if (ended == eListing::Complete && !isDamaged)
        return eListing::Complete;
    ReportDamagedFolder(folder, -1);
    return eListing::Damaged;
}

int64_t cVBTRFS::GetObjectRecordOffset(const cFSObject &object)
{
    if (IsRoot(object))
        return cBtrfsSuperblock::kOffset;
    const sBtrfsSubvolume *subvolume = FindSubvolume(object.id);
    if (subvolume && (object.id & kInodeMask) == subvolume->topFolder)
        return logical_->MapToVolume(subvolume->rootNode.address);
    int64_t offset = -1;
    Search(object.id, eBtrfsItem::Inode, [&](const sBtrfsItem &item) {
        offset = logical_->MapToVolume(item.address);
        return false;
    });
    return offset;
}

// --- Data

std::unique_ptr<cObjectHandle> cVBTRFS::OpenObject(const cFSObject &object)
{
    const std::optional<cFSObject> inode = MakeObject(object.id);
    return inode && inode->kind != eFsObject::Bad && !inode->IsFolder() ? OpenFileData(object.id, inode->size)
                                                                        : nullptr;
}

// An extent that is lost could not be told from a hole, so such a file does not open.
std::unique_ptr<cObjectHandle> cVBTRFS::OpenFileData(uint64_t id, uint64_t size)
{
    std::vector<sBtrfsExtent> extents;
    const eListing ended = Search(id, eBtrfsItem::FileExtent, [&](const sBtrfsItem &item) {
        return AddBtrfsExtent(extents, item.key.offset, item.data, superblock_.GetNodeSize());
    });
    if (ended != eListing::Complete)
        return nullptr;
    return std::make_unique<cBTRFSHandle>(data_, std::move(extents), size, superblock_.GetSectorSize());
}

void cVBTRFS::VisitAttributes(uint64_t id, const cAttributeVisitor &visitor)
{
    constexpr std::string_view kOfUsers = "user.";
    Search(id, eBtrfsItem::Attribute, [&](const sBtrfsItem &item) {
        cByteView rest = item.data;
        const std::optional<sEntry> entry = TakeEntry(rest);
        if (!entry || entry->name.IsEmpty())
            return true;
        const bool isOfUser = entry->name.StartsWith(kOfUsers) && entry->name.Size() > kOfUsers.size();
        return visitor(DecodeName(entry->name.Sub(isOfUser ? kOfUsers.size() : 0)), entry->value);
    });
}

std::vector<sFsStream> cVBTRFS::GetStreams(const cFSObject &object)
{
    std::vector<sFsStream> streams;
    VisitAttributes(object.id, [&](_guardchar<char16_t> name, cByteView value) {
        streams.push_back({std::move(name), value.Size()});
        return true;
    });
    return streams;
}

std::unique_ptr<cObjectHandle> cVBTRFS::OpenStream(const cFSObject &object, std::u16string_view name)
{
    std::unique_ptr<cObjectHandle> stream;
    VisitAttributes(object.id, [&](const _guardchar<char16_t> &found, cByteView value) {
        if (found == name)
            stream = std::make_unique<cStoredObjectHandle>(value);
        return !stream;
    });
    return stream;
}

} // namespace tessaro
