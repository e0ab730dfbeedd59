#include "fs/ufs/vufs.h"

#include "base/rounding.h"

#include <algorithm>

namespace tessaro {
namespace {

using cSuperblock = std::array<uint8_t, kUfsSuperblockSize>;

constexpr uint32_t kUfs1SuperblockOffset = 8192;

bool ReadSuperblockAt(cBaseIO &volume, uint64_t offset, cSuperblock &superblock)
{
    return ReadBytesTolerant(volume, offset, superblock, eBadSectors::Zeros) == superblock.size();
}

std::optional<sUfsGeometry> FindSnapSuperblock(cBaseIO &volume, cSuperblock &superblock)
{
    if (!ReadSuperblockAt(volume, kSnapSuperblockOffset, superblock))
        return std::nullopt;
    const std::optional<sUfsGeometry> geometry = ReadUfsSuperblock(superblock, eFsType::AdaptecUfs);
    if (!geometry || cByteView(superblock).U32(8) != kSnapSuperblockOffset / geometry->blockSize)
        return std::nullopt;
    // Where fragments are as large as blocks, the first backup of a plain UFS has come this far too.
    cSuperblock plain;
    const bool isPlain =
        ReadSuperblockAt(volume, kUfs1SuperblockOffset, plain) && GetUfsVersion(plain, false);
    return isPlain ? std::nullopt : geometry;
}

std::optional<sUfsGeometry> FindSuperblock(cBaseIO &volume, eFsType type, cSuperblock &superblock)
{
    if (type == eFsType::AdaptecUfs)
        return FindSnapSuperblock(volume, superblock);

    // UFS1 at 65536 is the backup of a volume with large blocks. makefs puts UFS2 where UFS1 belongs.
    constexpr uint32_t kAny = 0;
    constexpr struct {
        uint32_t offset;
        uint32_t version;
    } kPlaces[] = {
        {kUfs1SuperblockOffset, 1}, {65536, 2}, {262144, kAny}, {0, kAny}, {kUfs1SuperblockOffset, 2}};
    for (const auto &[offset, version] : kPlaces) {
        const auto geometry =
            ReadSuperblockAt(volume, offset, superblock) ? ReadUfsSuperblock(superblock, type) : std::nullopt;
        if (geometry && (version == kAny || version == geometry->version))
            return geometry;
    }
    return std::nullopt;
}

bool HasSuperblock(cBaseIO &volume, eFsType type)
{
    cSuperblock superblock;
    return FindSuperblock(volume, type, superblock).has_value();
}

} // namespace

// --- Mounting

bool cVUFS::Probe(cBaseIO &volume, const sPartRecord &) { return HasSuperblock(volume, eFsType::Ufs); }

bool cVUFSBs::Probe(cBaseIO &volume, const sPartRecord &)
{
    return HasSuperblock(volume, eFsType::UfsBigEndian);
}

bool cVSnapUFS::Probe(cBaseIO &volume, const sPartRecord &)
{
    return HasSuperblock(volume, eFsType::AdaptecUfs);
}

bool cVUFS::MountVolume()
{
    const std::optional<sUfsGeometry> geometry = FindSuperblock(*Metadata(), geometry_.type, superblock_);
    if (!geometry)
        return false;
    geometry_ = *geometry;
    SetFormat(geometry_.GetFormat());
    if (!NamePartition(cByteView(superblock_).Sub(680, 32)))
        NamePartition(cByteView(superblock_).Sub(212, 468));
    return true;
}

bool cVUFS::MountFromHint(sPartRecord &record, const sHint &hint)
{
    if (hint.type != geometry_.type || !hint.IsSound() || !OpenVolume(record))
        return false;
    geometry_ = hint;
    SetFormat(geometry_.GetFormat());
    return true;
}

// --- The volume

std::vector<uint8_t> cVUFS::GetIdentity() const
{
    std::vector<uint8_t> identity{static_cast<uint8_t>(GetTypeCode())};
    for (const uint32_t at : {712, 1080, 144})
        std::ranges::copy(cByteView(superblock_).Sub(at, 8), std::back_inserter(identity));
    return identity;
}

std::optional<sFreeSpaceHolder> cVUFS::CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                           const sFreeSpaceOptions &options)
{
    const uint64_t perGroup = geometry_.fragmentsPerGroup;
    const uint64_t total = geometry_.fragmentCount;
    sFreeSpaceHolder space;
    space.sectorsPerUnit = geometry_.fragmentSize / kBlockSize;
    if (perGroup % 8 != 0 || total > perGroup * geometry_.groupCount || !space.used.Create(total, false))
        return std::nullopt;
    for (uint32_t group = 0; group * perGroup < total; ++group) {
        const uint64_t first = group * perGroup;
        const uint64_t count = std::min(perGroup, total - first);
        if (!ReadFreeMap(group, space.used.Bytes().subspan(first / 8, DivideUp(count, 8)), options))
            return std::nullopt;
        const double percent = 100 * static_cast<double>(first + count) / static_cast<double>(total);
        if (progress && !progress->ReportPercent(percent))
            return std::nullopt;
    }
    return space;
}

bool cVUFS::ReadFreeMap(uint32_t group, std::span<uint8_t> used, const sFreeSpaceOptions &options) const
{
    const auto read = [this](uint64_t offset, std::span<uint8_t> bytes) {
        return ReadBytesTolerant(*Volume(), offset, bytes, eBadSectors::Short) == bytes.size();
    };
    const uint64_t offset = geometry_.GetHeaderOffset(group);
    std::array<uint8_t, 1024> header;
    if (read(offset, header)) {
        const std::optional<uint32_t> map = FindUfsFreeMap(header, geometry_.IsBigEndian());
        if (!map)
            return false;
        if (read(offset + *map, used)) {
            for (uint8_t &byte : used)
                byte = static_cast<uint8_t>(~byte);
            return true;
        }
    }
    std::ranges::fill(used, options.unreadableIsUsed ? uint8_t{0xFF} : uint8_t{0});
    return options.isTolerant;
}

// --- Inodes

int64_t cVUFS::GetInodeOffset(uint64_t number) const
{
    const uint64_t group = number / geometry_.inodesPerGroup;
    if (number == 0 || group >= geometry_.groupCount)
        return -1;
    return static_cast<int64_t>(geometry_.GetInodeTableOffset(static_cast<uint32_t>(group)) +
                                number % geometry_.inodesPerGroup * geometry_.GetInodeLayout().inodeSize);
}

std::optional<sInodeInfo> cVUFS::ReadInodeCore(uint64_t number) const
{
    const sUfsInodeLayout &layout = geometry_.GetInodeLayout();
    const int64_t offset = GetInodeOffset(number);
    std::array<uint8_t, kUfs2Inode.inodeSize> room;
    const std::span<uint8_t> bytes = std::span(room).first(layout.inodeSize);
    if (offset < 0 || !ReadMetadata(static_cast<uint64_t>(offset), bytes))
        return std::nullopt;
    return ReadUfsInode(bytes, layout, geometry_.IsBigEndian());
}

eListing cVUFS::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    return ListingOf(WalkFolder(
        folder, [&](const sDirEntry &entry, uint64_t) { return DeliverEntry(folder, entry, callback); }));
}

} // namespace tessaro
