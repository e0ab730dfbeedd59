#include "fs/ext/vext23.h"

#include "base/rounding.h"
#include "base/text/utf8.h"
#include "fs/core/fs_time.h"
#include "fs/core/reading/allocation_read.h"
#include "fs/core/reading/entries_by_number.h"
#include "fs/core/reading/reader_tools.h"

#include <algorithm>
#include <bit>
#include <map>

namespace tessaro {
namespace {

std::optional<sExtSuperblock> ReadSuperblockAt(cBaseIO &volume, uint64_t offset)
{
    std::array<uint8_t, kExtSuperblockSize> bytes;
    const size_t came = ReadBytesTolerant(volume, offset, bytes, eBadSectors::Short);
    return came >= kBlockSize ? ReadExtSuperblock(cByteView(bytes).Sub(0, came)) : std::nullopt;
}

// The first that is found. A group has as many blocks as a block has bits, unless mke2fs was told otherwise.
std::optional<sExtSuperblock> ReadBackupSuperblock(cBaseIO &volume, uint64_t blockSize)
{
    for (const uint32_t group : kExtBackupGroups) {
        const uint64_t block = group * blockSize * 8 + (blockSize == 1024 ? 1 : 0);
        std::optional<sExtSuperblock> backup = ReadSuperblockAt(volume, block * blockSize);
        if (backup && !backup->hasGroupNumber) // the first ext2
            backup->group = group;
        // One that counts itself from another start belongs to another volume.
        if (backup && backup->group == group && backup->blockSize == blockSize &&
            backup->GetFirstBlockOf(group) == block)
            return backup;
    }
    return std::nullopt;
}

// A volume that was formatted with other blocks before may still have the old backups.
std::optional<sExtSuperblock> ReadBackupSuperblock(cBaseIO &volume)
{
    std::optional<sExtSuperblock> newest;
    for (const uint64_t blockSize : {4096, 2048, 1024}) {
        const std::optional<sExtSuperblock> backup = ReadBackupSuperblock(volume, blockSize);
        if (backup && (!newest || backup->creationTime > newest->creationTime))
            newest = backup;
    }
    return newest;
}

} // namespace

// --- Mounting

bool cVExt23::Probe(cBaseIO &volume, const sPartRecord &)
{
    return ReadSuperblockAt(volume, kExtSuperblockOffset).has_value();
}

bool cVExt23::ProbeBackup(cBaseIO &volume, const sPartRecord &)
{
    return ReadBackupSuperblock(volume).has_value();
}

bool cVExt23::MountVolume()
{
    std::optional<sExtSuperblock> superblock = ReadSuperblockAt(*Metadata(), kExtSuperblockOffset);
    usedBackup_ = !superblock;
    if (usedBackup_)
        superblock = ReadBackupSuperblock(*Metadata());
    if (!superblock)
        return false;
    superblock_ = *superblock;
    SetFormat({.type = eFsType::Ext,
               .unitSize = superblock_.blockSize,
               .blockSize = superblock_.blockSize,
               .volumeBytes = superblock_.blockCount * superblock_.blockSize});
    if (!ReadDescriptors())
        return false;

    hasRebuiltDescriptors_ = !CheckGroupDescriptors(superblock_, groups_);
    for (auto group = static_cast<uint32_t>(groups_.size()); group < CountGroupsToRead(); ++group)
        groups_.push_back({.inodeTable = GuessInodeTableBlock(superblock_, group)});
    NamePartition(superblock_.name);
    return true;
}

// The journal's superblock has the block in which its changes begin at 28, or 0 when none wait.
bool cVExt23::HasChangesInLog()
{
    constexpr uint32_t kJournalMagic = 0xC03B3998;
    if (!superblock_.needsJournal)
        return false;
    std::array<uint8_t, kBlockSize> bytes;
    const cByteView journal = bytes;
    const std::unique_ptr<cObjectHandle> data = OpenInodeHandle(superblock_.journalInode);
    const bool isRead = data && data->ReadAt(0, bytes) == bytes.size() && journal.U32Be(0) == kJournalMagic;
    return !isRead || journal.U32Be(28) != 0;
}

// The groups that have anything on the partition, with room for those behind its end whose inode tables stand
// before it: an image may have the start of a volume only. A superblock may claim millions more.
uint32_t cVExt23::CountGroupsToRead() const
{
    constexpr uint64_t kSmallestGroup = 1 << 20;
    constexpr uint64_t kMostBehindEnd = 1 << 14;
    const uint64_t most = GetPartitionSectors() * kBlockSize / kSmallestGroup + kMostBehindEnd;
    return static_cast<uint32_t>(std::min<uint64_t>(superblock_.GetGroupCount(), most));
}

// Up to a descriptor that begins with eight bytes FF: the table was never written from there on.
bool cVExt23::ReadDescriptors()
{
    const uint32_t size = superblock_.descriptorSize;
    const uint32_t count = CountGroupsToRead();
    std::optional<std::vector<uint32_t>> backups;
    std::vector<uint8_t> block;
    for (uint32_t i = 0; groups_.size() < count; ++i) {
        const uint64_t place = superblock_.GetDescriptorBlock(i, usedBackup_ ? superblock_.group : 0);
        block.resize(size * std::min<size_t>(superblock_.GetDescriptorsPerBlock(), count - groups_.size()));
        const auto isRead = [&](uint64_t from) {
            return ReadWholeMetadata(from * superblock_.blockSize, block);
        };
        const bool isLost = !isRead(place);
        if (isLost && !backups)
            backups = FindBackupGroups();
        if (isLost && std::ranges::none_of(ListDescriptorBackups(i, *backups), isRead))
            std::ranges::fill(block, uint8_t{0}); // as in an image of such a disk; the tables are guessed
        for (cByteView rest = block; !rest.IsEmpty(); rest = rest.Sub(size)) {
            if (size >= 64 && rest.U64(0) == UINT64_MAX)
                return true;
            sExtGroup &group = groups_.emplace_back(ReadExtDescriptor(rest.Sub(0, size)));
            if (usedBackup_ || isLost) // a backup has the flags of the day when the volume was made
                group = {group.blockBitmap, group.inodeBitmap, group.inodeTable};
        }
    }
    return true;
}

// Some volumes have no backups in the usual groups, but files.
std::vector<uint32_t> cVExt23::FindBackupGroups() const
{
    std::vector<uint32_t> groups;
    for (const uint32_t group : kExtBackupGroups) {
        const uint64_t place = superblock_.GetFirstBlockOf(group) * superblock_.blockSize;
        const auto backup =
            group < superblock_.GetGroupCount() ? ReadSuperblockAt(*Metadata(), place) : std::nullopt;
        if (backup && backup->uuid == superblock_.uuid)
            groups.push_back(group);
    }
    return groups;
}

std::vector<uint64_t> cVExt23::ListDescriptorBackups(uint32_t descriptorBlock,
                                                     std::span<const uint32_t> groups) const
{
    if (descriptorBlock >= superblock_.GetLeadingDescriptorBlocks()) {
        const auto copies = superblock_.GetMetaGroupBlocks(descriptorBlock);
        return {copies.begin() + 1, copies.end()};
    }
    std::vector<uint64_t> blocks;
    for (const uint32_t group : groups)
        blocks.push_back(superblock_.GetDescriptorBlock(descriptorBlock, group));
    return blocks;
}

bool cVExt23::MountFromHint(sPartRecord &record, const sHint &hint)
{
    if (hint.blockSize < kBlockSize || !std::has_single_bit(hint.blockSize) || hint.inodesPerGroup == 0 ||
        hint.inodeSize < kExtInodeCoreSize || !OpenVolume(record))
        return false;
    superblock_ = {.blockCount = hint.blockCount,
                   .inodeCount = hint.inodeCount,
                   .blockSize = hint.blockSize,
                   .inodesPerGroup = hint.inodesPerGroup,
                   .inodeSize = hint.inodeSize,
                   .firstMetaGroup = {}};
    const uint32_t groupCount = superblock_.GetGroupCount();
    if (groupCount == 0 || groupCount > hint.groups.size())
        return false;
    groups_.assign(hint.groups.begin(), hint.groups.begin() + groupCount);
    SetFormat({eFsType::Ext, hint.blockSize, hint.blockSize});
    return true;
}

// --- The volume

std::vector<uint8_t> cVExt23::GetIdentity() const
{
    const uint64_t counts = uint64_t{superblock_.inodeCount} << 32 | (superblock_.blockCount & UINT32_MAX);
    std::vector<uint8_t> identity = MakeIdentity({counts});
    std::ranges::copy(superblock_.uuid, std::back_inserter(identity));
    return identity;
}

uint32_t cVExt23::GetCreationTime()
{
    if (superblock_.creationTime != 0)
        return TimeFromUnix(superblock_.creationTime);
    const std::optional<sInodeInfo> root = ReadInodeCore(kRootInode);
    return root ? TimeFromUnix(root->changed) : kNoTime;
}

std::optional<sFreeSpaceHolder> cVExt23::CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                             const sFreeSpaceOptions &options)
{
    sFreeSpaceHolder space;
    space.sectorsPerUnit = superblock_.blockSize / kBlockSize;
    if (!CanReportFreeSpace() || superblock_.blocksPerGroup == 0 || superblock_.blocksPerGroup % 8 != 0 ||
        !space.used.Create(superblock_.blockCount, false))
        return std::nullopt;
    for (uint32_t group = 0; group < groups_.size(); ++group) {
        if (!groups_[group].hasUnwrittenBlocks && !ReadBlockBitmap(group, space.used, options))
            return std::nullopt;
        if (progress && !progress->ReportPercent(100.0 * (group + 1) / static_cast<double>(groups_.size())))
            return std::nullopt;
    }
    space.used.SetRange(0, superblock_.firstDataBlock, true);
    for (uint32_t group = 0; group < groups_.size(); ++group)
        MarkMetadata(group, space.used);
    for (uint32_t group = 0; options.unwrittenIsFree && group < groups_.size(); ++group)
        ClearUnwrittenMetadata(group, space.used);
    return space;
}

bool cVExt23::ReadBlockBitmap(uint32_t group, cBitMap &used, const sFreeSpaceOptions &options) const
{
    const uint64_t first = superblock_.GetFirstBlockOf(group);
    const uint64_t count = std::min<uint64_t>(superblock_.blocksPerGroup, superblock_.blockCount - first);
    const uint64_t block = groups_[group].blockBitmap;
    if (block == 0) {
        used.SetRange(first, count, options.unreadableIsUsed);
        return options.isTolerant;
    }
    std::vector<uint8_t> bits(DivideUp(count, 8));
    if (!ReadAllocation(*Volume(), block * superblock_.blockSize, bits, options))
        return false;
    if (first % 8 == 0) {
        std::ranges::copy(bits, used.Bytes().subspan(first / 8).begin());
        return true;
    }
    for (uint64_t bit = 0; bit < count; ++bit)
        used.SetBit(first + bit, (bits[bit / 8] >> bit % 8 & 1) != 0);
    return true;
}

// What a bitmap that was never written would say.
void cVExt23::MarkMetadata(uint32_t group, cBitMap &used) const
{
    const auto mark = [&](uint64_t first, uint64_t count) {
        used.SetRange(first, first == 0 ? 0 : count, true);
    };
    mark(groups_[group].blockBitmap, 1);
    mark(groups_[group].inodeBitmap, 1);
    mark(groups_[group].inodeTable, superblock_.GetInodeTableBlocks());

    const uint32_t leading = superblock_.GetLeadingDescriptorBlocks();
    const uint32_t descriptorBlock = group / superblock_.GetDescriptorsPerBlock();
    if (superblock_.HasSuperblockIn(group)) {
        const uint32_t behind =
            descriptorBlock < leading ? leading + superblock_.reservedDescriptorBlocks : 0;
        mark(superblock_.GetFirstBlockOf(group), 1 + behind);
    }
    if (descriptorBlock >= leading) {
        for (const uint64_t block : superblock_.GetMetaGroupBlocks(descriptorBlock))
            mark(block, 1);
    }
}

// The blocks that are reserved for more descriptors are written in the first group only.
void cVExt23::ClearUnwrittenMetadata(uint32_t group, cBitMap &used) const
{
    const auto clear = [&](uint64_t first, uint64_t count) {
        used.SetRange(first, first == 0 ? 0 : count, false);
    };
    const sExtGroup &own = groups_[group];
    clear(own.blockBitmap, own.hasUnwrittenBlocks);
    clear(own.inodeBitmap, own.hasUnwrittenInodes);
    const uint32_t written = superblock_.GetWrittenTableBlocks(own);
    if (own.inodeTable != 0)
        clear(own.inodeTable + written, superblock_.GetInodeTableBlocks() - written);
    if (group != 0 && superblock_.HasSuperblockIn(group))
        clear(superblock_.GetBlockBehindSuperblock(group) + superblock_.GetLeadingDescriptorBlocks(),
              superblock_.reservedDescriptorBlocks);
}

// --- Inodes

int64_t cVExt23::GetInodeTableBlock(uint64_t group) const
{
    const bool isKnown = group < groups_.size() && groups_[group].inodeTable != 0;
    return isKnown ? static_cast<int64_t>(groups_[group].inodeTable) : -1;
}

int64_t cVExt23::GetInodeOffset(uint64_t number) const
{
    const int64_t table = number == 0 ? -1 : GetInodeTableBlock((number - 1) / superblock_.inodesPerGroup);
    if (table < 0)
        return -1;
    const auto index = static_cast<int64_t>((number - 1) % superblock_.inodesPerGroup);
    return table * superblock_.blockSize + index * superblock_.inodeSize;
}

bool cVExt23::ReadInode(uint64_t number, std::span<uint8_t> bytes) const
{
    const int64_t offset = GetInodeOffset(number);
    return offset >= 0 && ReadWholeMetadata(static_cast<uint64_t>(offset), bytes);
}

std::optional<sInodeInfo> cVExt23::ReadInodeCore(uint64_t number) const
{
    std::array<uint8_t, kExtInodeTimesEnd> room;
    const auto bytes = std::span(room).first(std::min(superblock_.inodeSize, kExtInodeTimesEnd));
    if (!ReadInode(number, bytes))
        return std::nullopt;
    sInodeInfo inode = ReadExtInode(bytes);
    if (superblock_.hasAttributeInodes) // which the inode counts as its own
        inode.sectors = 0;
    return inode;
}

std::optional<cExtentMap> cVExt23::MapData(const sInodeInfo &inode) const
{
    return inode.data == eInodeData::ExtentTree ? MapExtentTree(inode, GetFormat(), MetadataReader())
                                                : cVUnixFS::MapData(inode);
}

// The index blocks of a hashed folder look like entries without an inode, so it is read as any other.
eListing cVExt23::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    bool isOtherData = false;
    uint64_t secondOffset = UINT64_MAX;
    std::optional<uint64_t> wrongDots;
    cEntriesByNumber entries([&](uint64_t inode, std::string_view name) {
        return DeliverEntry(folder, {.inode = static_cast<uint32_t>(inode), .name = name, .slack = {}},
                            callback);
    });
    std::optional<sFolderWalk> walk = WalkFolder(folder, [&](const sDirEntry &entry, uint64_t offset) {
        if (offset == 0) {
            isOtherData = entry.name != ".";
            secondOffset = entry.length;
            return !isOtherData && callback(Renamed(folder, u"."));
        }
        if (offset == secondOffset && entry.name != "..")
            wrongDots = offset;
        return entry.name == ".." ? DeliverEntry(folder, entry, callback)
                                  : entries.Add(entry.inode, entry.name);
    });
    if (walk && !walk->isStopped)
        walk->isStopped = !entries.Flush();
    if (isOtherData)
        return eListing::Damaged;
    if (wrongDots)
        walk->damage = wrongDots;
    const eListing listing = ListingOf(walk);
    if (listing == eListing::Damaged)
        ReportDamagedFolder(folder, static_cast<int64_t>(*walk->damage));
    return listing;
}

// --- Extended attributes

void cVExt23::ForEachAttribute(uint64_t number,
                               const std::function<void(const sExtAttribute &)> &onAttribute) const
{
    std::vector<uint8_t> inode(superblock_.inodeSize);
    if (!ReadInode(number, inode))
        return;
    ReadXattrs(inode, superblock_.blockSize, MetadataReader(), [&](const sExtAttribute &attribute) {
        onAttribute(attribute);
        return true;
    });
}

std::vector<sFsStream> cVExt23::GetStreams(const cFSObject &object)
{
    std::map<std::string, uint64_t> sizes;
    ForEachAttribute(object.id,
                     [&](const sExtAttribute &attribute) { sizes[attribute.name] = attribute.size; });
    std::vector<sFsStream> streams;
    for (const auto &[name, size] : sizes)
        streams.push_back({Utf8ToWideText(name), size});
    return streams;
}

std::unique_ptr<cObjectHandle> cVExt23::OpenStream(const cFSObject &object, std::u16string_view name)
{
    std::unique_ptr<cObjectHandle> value;
    ForEachAttribute(object.id, [&](const sExtAttribute &attribute) {
        if (Utf8ToWideText(attribute.name) != name)
            return;
        if (superblock_.hasAttributeInodes && attribute.valueInode != 0)
            value = OpenInodeHandle(attribute.valueInode);
        else if (!attribute.value.IsEmpty() || attribute.size == 0)
            value = std::make_unique<cStoredObjectHandle>(attribute.value);
    });
    return value;
}

} // namespace tessaro
