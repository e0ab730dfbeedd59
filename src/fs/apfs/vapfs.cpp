// Beside the objects of objects.h, these are read here:
//
//   checkpoint map     36 u32 entries, 40 entries of 40 bytes: 24 u64 object id, 32 u64 its block
//   snapshot record    value: 8 u64 block of its superblock, 48 u16 length of the name, 50 the name
//   space manager      32 u32 block size, 48 u64 blocks, 64 u32 chunk-info blocks, 68 u32 address blocks,
//                      80 u32 offset of the list of the latter, or without any of the former
//   address block      36 u32 count, 40 the chunk-info blocks, u64 each
//   chunk-info block   36 u32 count, 40 chunks of 32 bytes: 8 u64 first block, 16 u32 blocks, 24 u64 block of
//                      the bitmap, 0 when all are free

#include "fs/apfs/vapfs.h"

#include "base/rounding.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "base/zeros.h"
#include "fs/core/reading/allocation_read.h"
#include "fs/core/reading/reader_tools.h"

#include <algorithm>
#include <ranges>
#include <set>

namespace tessaro {

using namespace apfs;

namespace {

constexpr size_t kSuperblockSize = 3 * kBlockSize; // all that is used of it
constexpr size_t kListStart = 40;

// The list behind the count at byte 36; nothing when the block has no room for it.
std::optional<cByteView> ListOf(cByteView block, uint64_t entrySize)
{
    const uint64_t size = block.U32(36) * entrySize;
    return block.Has(kListStart, size) ? std::optional(block.Sub(kListStart, size)) : std::nullopt;
}

bool LiesInside(uint64_t block, uint32_t blockSize, uint64_t sectors)
{
    return block != 0 && block <= sectors / (blockSize / kBlockSize);
}

// The copy in the first checkpoint, for its area lies behind block 0 as a rule. Empty when there is none.
std::vector<uint8_t> ReadCopyOfSuperblock(cBaseIO &volume)
{
    constexpr uint64_t kTried = 16;
    std::vector<uint8_t> block(kUsualBlockSize);
    const cContainerSuperblock copy(block);
    for (uint64_t number = 1; number <= kTried; ++number) {
        if (volume.ReadBytesExact(block.data(), number * kUsualBlockSize, kUsualBlockSize) &&
            copy.IsValid() && copy.GetBlockSize() == kUsualBlockSize && VerifyObjectChecksum(block))
            return block;
    }
    return {};
}

// Whether the head of an object is.
bool IsLost(cByteView block) { return IsZeroFilled(block.Sub(0, kBlockSize)); }

_guardchar<char> NameOfSnapshot(std::string_view name, std::string_view volume)
{
    constexpr std::string_view kTimeMachine = "com.apple.TimeMachine.";
    if (!name.starts_with(kTimeMachine))
        return _guardchar<char>(name);
    return _guardchar<char>(volume)
        .append(volume.empty() ? "" : ".")
        .append(name.substr(kTimeMachine.size()));
}

std::optional<std::vector<uint64_t>> ListChunkInfoBlocks(const sBlockSource &blocks, cByteView manager)
{
    constexpr uint32_t kLeastListOffset = 88;
    const bool isIndirect = manager.U32(68) != 0;
    const uint64_t listSize = uint64_t{8} * manager.U32(isIndirect ? 68 : 64);
    if (manager.U32(32) != blocks.blockSize || manager.U32(80) < kLeastListOffset || listSize == 0 ||
        !manager.Has(manager.U32(80), listSize))
        return std::nullopt;

    std::vector<uint64_t> found;
    const auto add = [&found](cByteView list) {
        for (size_t at = 0; at < list.Size(); at += 8)
            found.push_back(list.U64(at));
    };
    add(manager.Sub(manager.U32(80), listSize));
    for (const uint64_t block : isIndirect ? std::exchange(found, {}) : std::vector<uint64_t>()) {
        const std::vector<uint8_t> addresses = blocks.ReadObject(block);
        const std::optional<cByteView> list = ListOf(addresses, 8);
        if (!list)
            return std::nullopt;
        add(*list);
    }
    if (std::set(found.begin(), found.end()).size() != found.size())
        return std::nullopt;
    return found;
}

} // namespace

// --- Mounting

bool cVAPFS::Probe(cBaseIO &volume, const sPartRecord &record)
{
    std::array<uint8_t, kBlockSize> sector = {};
    const cContainerSuperblock superblock(sector);
    return volume.ReadBytesExact(sector.data(), 0, kBlockSize) && superblock.IsValid() &&
           LiesInside(superblock.GetObjectMap(), superblock.GetBlockSize(), record.GetBlockCount()) &&
           volume.ReadBytesExact(sector.data(), superblock.GetObjectMap() * superblock.GetBlockSize(),
                                 kBlockSize);
}

bool cVAPFS::ProbeBackup(cBaseIO &volume, const sPartRecord & /*record*/)
{
    return !ReadCopyOfSuperblock(volume).empty();
}

sBlockSource cVAPFS::Blocks() const
{
    return {layout_.blockSize, [this](uint64_t block, std::span<uint8_t> buffer) {
                const std::optional<uint64_t> position = layout_.PositionOf(block);
                return position && ReadMetadata(*position, buffer);
            }};
}

bool cVAPFS::MountVolume()
{
    std::vector<uint8_t> bytes(kSuperblockSize);
    usedBackup_ = !ReadMetadata(0, bytes) || !cContainerSuperblock(bytes).IsValid();
    if (usedBackup_)
        bytes = ReadCopyOfSuperblock(*Metadata());
    const cContainerSuperblock first(bytes);
    if (!first.IsValid())
        return false;
    layout_ = {first.GetBlockSize(), 0, BuildMemberStartTable(*GetRecord().GetIO())};
    uuid_ = first.GetUuid();
    blockCount_ = first.GetBlockCount();
    descriptorBase_ = first.GetDescriptorBase();
    descriptorBlocks_ = first.GetDescriptorBlocks();

    // Block 0 is only as new as the last unmount. When it is damaged, any checkpoint is better.
    cCheckpoints checkpoints = ReadCheckpoints();
    const uint64_t firstXid = VerifyObjectChecksum(Blocks().ReadBlock(0)) ? first.GetXid() : 0;
    checkpoints.try_emplace(firstXid, bytes);
    const cContainerSuperblock newest(checkpoints.rbegin()->second);
    std::optional<uint64_t> tree;
    for (const auto &[xid, superblock] : checkpoints | std::views::reverse) {
        tree = FindObjectMapTree(superblock);
        shownXid_ = xid;
        nextDescriptor_ = cContainerSuperblock(superblock).GetNextDescriptor();
        if (tree)
            break;
    }
    if (!tree)
        return false;

    volumes_ = std::make_shared<cVolsInfo>();
    volumes_->keys = ReadContainerKeybag(Blocks(), newest);
    CollectVolumes(*tree);
    volumes_->indexes = std::vector<sVolumeIndex>(GetVolumes().size());
    if (!GetVolumes().empty())
        LabelPartition(GetRecord(), Utf8ToWideText(GetVolumes()[0].name));
    spaceManager_ = FindSpaceManager(newest);
    return true;
}

cVAPFS::cCheckpoints cVAPFS::ReadCheckpoints() const
{
    cCheckpoints checkpoints;
    for (uint32_t i = 0; i < descriptorBlocks_; ++i) {
        const std::vector<uint8_t> block = Blocks().ReadBlock(descriptorBase_ + i);
        const cContainerSuperblock copy(block);
        // One with another UUID was left by the container that lay here before.
        if (copy.IsValid() && copy.GetBlockSize() == layout_.blockSize && copy.GetUuid() == uuid_ &&
            VerifyObjectChecksum(block)) {
            const cByteView used = cByteView(block).Sub(0, kSuperblockSize);
            checkpoints[copy.GetXid()].assign(used.begin(), used.end());
        }
    }
    return checkpoints;
}

// A checkpoint that is newer than what is shown and was lost has left its map or its superblock, or an area
// that cannot be read.
bool cVAPFS::HasChangesInLog()
{
    constexpr uint32_t kUsualCheckpoint = 2; // blocks
    for (uint32_t i = 0; i < kUsualCheckpoint && descriptorBlocks_ != 0; ++i) {
        const uint64_t place = (uint64_t{nextDescriptor_} + i) % descriptorBlocks_;
        const std::vector<uint8_t> block = Blocks().ReadBlock(descriptorBase_ + place);
        if (block.empty() || cObject(block).GetXid() == shownXid_ + 1)
            return true;
    }
    return false;
}

// Nothing when the checkpoint's object map is no longer there.
std::optional<uint64_t> cVAPFS::FindObjectMapTree(const std::vector<uint8_t> &checkpoint) const
{
    const uint64_t block = cContainerSuperblock(checkpoint).GetObjectMap();
    if (!LiesInside(block, layout_.blockSize, GetPartitionSectors()))
        return std::nullopt;
    const std::vector<uint8_t> head = Blocks().ReadObject(block);
    return cObjectMapHead(head).HasPhysicalTrees() ? std::optional(cObjectMapHead(head).GetTree())
                                                   : std::nullopt;
}

void cVAPFS::CollectVolumes(uint64_t tree)
{
    std::set<uint64_t> visited;
    const cObjectMap objects = cObjectMap::ReadObjectMap(Blocks(), tree);
    volumes_->hasLost |= !objects.IsWhole();
    for (const sMapping &mapping : objects.GetMappings()) {
        if (GetVolumes().size() == kMostVolumeFolders || !visited.insert(mapping.block).second)
            continue;
        const std::vector<uint8_t> block = Blocks().ReadBlock(mapping.block);
        const cVolumeSuperblock volume(block);
        volumes_->hasLost |= IsLost(block);
        if (!volume.IsValid() || volume.IsPhysical())
            continue;
        volumes_->entries.push_back({
            .position = *layout_.PositionOf(mapping.block),
            .uuid = volume.GetUuid(),
            .rootTreeId = volume.GetRootTreeId(),
            .objectMap = volume.GetObjectMap(),
            .objectMapTree = cObjectMapHead(Blocks().ReadObject(volume.GetObjectMap())).GetTree(),
            .xid = volume.GetXid(),
            .name = _guardchar<char>(volume.GetName()),
            .isLocked = volume.IsEncrypted() || GetEncryptionInfo().contains(volume.GetUuid()),
            .parent = std::nullopt,
        });
        CollectSnapshots(volume.GetSnapshotTree());
    }
}

// Of the volume that was entered last.
void cVAPFS::CollectSnapshots(uint64_t tree)
{
    constexpr uint8_t kSnapshotRecord = 1;
    const size_t parent = GetVolumes().size() - 1;
    volumes_->hasLost |= !WalkPhysicalTree(Blocks(), tree, [&](const sRecord &record) {
        const cByteView value = record.value;
        if (record.key.U8(7) >> 4 != kSnapshotRecord || !value.Has(50, value.U16(48)) ||
            GetVolumes().size() == kMostVolumeFolders)
            return;
        const std::vector<uint8_t> block = Blocks().ReadBlock(value.U64(8));
        const cVolumeSuperblock superblock(block);
        volumes_->hasLost |= IsLost(block);
        if (!superblock.IsValid())
            return;
        sVolEntry snapshot = GetVolumes()[parent];
        snapshot.position = *layout_.PositionOf(value.U64(8));
        snapshot.uuid = superblock.GetUuid();
        snapshot.xid = superblock.GetXid();
        snapshot.name = NameOfSnapshot(UpToZero(value.Sub(50, value.U16(48)).Text()), snapshot.name);
        snapshot.parent = parent;
        volumes_->entries.push_back(std::move(snapshot));
    });
}

std::vector<uint8_t> cVAPFS::GetIdentity() const
{
    std::vector<uint8_t> identity{static_cast<uint8_t>(GetTypeCode())};
    std::ranges::copy(uuid_.Bytes(), std::back_inserter(identity));
    return identity;
}

// --- Free space

uint64_t cVAPFS::FindSpaceManager(const cContainerSuperblock &checkpoint) const
{
    constexpr size_t kEntrySize = 40;
    const std::vector<uint8_t> map = Blocks().ReadObject(checkpoint.GetCheckpointMap());
    const cByteView entries = ListOf(map, kEntrySize).value_or(cByteView());
    for (size_t at = 0; at < entries.Size(); at += kEntrySize) {
        if (entries.U64(at + 24) == checkpoint.GetSpaceManagerId())
            return entries.U64(at + 32);
    }
    return 0;
}

// Their blocks by transaction.
std::map<uint64_t, uint64_t> cVAPFS::FindSpaceManagers() const
{
    std::map<uint64_t, uint64_t> managers;
    for (const auto &[xid, superblock] : ReadCheckpoints()) {
        const cContainerSuperblock checkpoint(superblock);
        const bool hasObjectMap = checkpoint.GetObjectMap() != 0 && checkpoint.GetObjectMap() < blockCount_;
        if (const uint64_t block = hasObjectMap ? FindSpaceManager(checkpoint) : 0)
            managers[xid] = block;
    }
    return managers;
}

std::vector<sMetadataCopy> cVAPFS::ListMetadataCopies() const
{
    std::vector<sMetadataCopy> copies;
    for (const auto &[xid, block] : FindSpaceManagers())
        copies.push_back({static_cast<uint32_t>(copies.size() + 1), FormatWideText(u"Gen%04X", xid)});
    return copies;
}

std::optional<sFreeSpaceHolder> cVAPFS::CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                            const sFreeSpaceOptions &options)
{
    uint64_t block = spaceManager_;
    if (options.metadataCopy != 0) {
        const std::map<uint64_t, uint64_t> copies = FindSpaceManagers();
        block = options.metadataCopy <= copies.size()
                    ? std::next(copies.begin(), options.metadataCopy - 1)->second
                    : 0;
    }
    const std::vector<uint8_t> manager = block != 0 ? Blocks().ReadBlock(block) : std::vector<uint8_t>();
    const std::optional<std::vector<uint64_t>> chunkInfos = ListChunkInfoBlocks(Blocks(), manager);
    const uint64_t blockCount = cByteView(manager).U64(48);

    sFreeSpaceHolder space;
    space.sectorsPerUnit = layout_.blockSize / kBlockSize;
    if (!chunkInfos ||
        !space.used.Create(std::min(blockCount, GetPartitionSectors() / space.sectorsPerUnit), false))
        return std::nullopt;
    for (size_t done = 0; done < chunkInfos->size();) {
        if (!FillChunkBitmaps((*chunkInfos)[done++], blockCount, options, space.used))
            return std::nullopt;
        const double percent = static_cast<double>(done) * 100 / static_cast<double>(chunkInfos->size());
        if (progress && !progress->ReportPercent(percent))
            return std::nullopt;
    }
    return space;
}

// The map may be shorter than the container.
bool cVAPFS::FillChunkBitmaps(uint64_t chunkInfo, uint64_t blockCount, const sFreeSpaceOptions &options,
                              cBitMap &used) const
{
    constexpr size_t kChunkSize = 32;
    const std::vector<uint8_t> block = Blocks().ReadObject(chunkInfo);
    const std::optional<cByteView> chunks = ListOf(block, kChunkSize);
    for (size_t at = 0; chunks && at < chunks->Size(); at += kChunkSize) {
        const uint64_t first = chunks->U64(at + 8);
        const uint64_t count = chunks->U32(at + 16);
        const std::optional<uint64_t> bitmap = layout_.PositionOf(chunks->U64(at + 24));
        if (first >= blockCount || count > blockCount - first || first % 8 != 0 || !bitmap ||
            count > uint64_t{8} * layout_.blockSize)
            return false;
        if (*bitmap == 0 || first >= used.GetSize())
            continue;
        const uint64_t bits = std::min(count, used.GetSize() - first);
        if (!ReadAllocation(*Volume(), *bitmap, used.Bytes().subspan(first / 8, DivideUp(bits, 8)), options))
            return false;
    }
    return chunks.has_value();
}

} // namespace tessaro
