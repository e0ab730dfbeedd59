#include "scan/workers/jfs/inode_record.h"

#include "fs/core/reading/unix_mode.h"

#include <algorithm>
#include <bit>

namespace tessaro::jfs_scan {
namespace {

using cBytes = std::vector<uint8_t>;

// Places in the root of a tree.
constexpr uint32_t kTableAt = 24;
constexpr uint32_t kTableSize = 8;
constexpr uint32_t kEntriesAt = 32;
// One more than a root has room for; the last ones count as empty.
constexpr uint32_t kMostSlots = 9;
constexpr uint32_t kMostExtents = 17;

// Zeros stand for what lies outside.
void Append(cBytes &description, cByteView root, uint32_t at, uint32_t length)
{
    for (uint32_t i = 0; i < length; ++i)
        description.push_back(root.U8(at + i));
}

bool DescribeFolder(cByteView root, cBytes &description)
{
    Append(description, root, 20, 4);
    if (!jfs::IsLeaf(root)) {
        Append(description, root, jfs::kSlotSize * root.U8(kTableAt), 8);
        return root.U8(kTableAt) <= kMostSlots;
    }
    // Behind its count, which is 0 for an empty folder, the table still has the slots of entries that were
    // removed.
    const cByteView table = root.Sub(kTableAt, std::min<uint32_t>(root.U8(17), kTableSize));
    Append(description, table, 0, kTableSize);
    Append(description, root, kEntriesAt, kMostSlots * jfs::kSlotSize);
    return std::ranges::all_of(UpToZero(table.Text()),
                               [](char slot) { return static_cast<uint8_t>(slot) <= kMostSlots; });
}

bool DescribeFile(cByteView root, cBytes &description)
{
    if (!jfs::IsLeaf(root)) {
        Append(description, root, kEntriesAt + 8, 8);
        return true;
    }
    const uint32_t count = root.U16(18) - 2u;
    if (count == 0 || count > kMostExtents)
        return false;
    for (uint32_t at = kEntriesAt; at < kEntriesAt + 16 * count; at += 16) {
        Append(description, root, at + 8, 8);
        Append(description, root, at, 8);
    }
    return true;
}

} // namespace

jfs::sBlocks BlocksOf(uint64_t extent)
{
    return jfs::kLinuxLayout.GetBlocks(std::bit_cast<std::array<uint8_t, 8>>(extent));
}

// Beside the fields of the reader: 0 the time of formatting, 16 the extent that holds the inode, 32 its
// blocks.
std::optional<sInodeRec> RecogniseInode(cByteView sector, uint64_t sourceSectors, cBytes &buffer)
{
    constexpr uint32_t kYear1990 = 0x259E9D80;
    if (sector.U32(0) <= kYear1990 || BlocksOf(sector.U64(16)).address >= sourceSectors)
        return std::nullopt;
    const jfs::sInode inode = jfs::kLinuxLayout.GetInode(sector);
    const bool isFolder = KindOfUnixMode(inode.mode) == eFsObject::Folder;
    const bool isFile = KindOfUnixMode(inode.mode) == eFsObject::File && sector.U64(32) != 0;
    if (inode.fileset < jfs::kFirstFileset || inode.fileset > 255 || inode.number >= sourceSectors ||
        inode.size == 0 || !(isFolder || isFile))
        return std::nullopt;

    const int kind = (isFolder ? sInodeRec::kFolder : 0) |
                     (jfs::IsLeaf(inode.root) ? 0 : sInodeRec::kHasPages) |
                     (inode.links == 0 ? sInodeRec::kDeleted : 0);
    buffer = {static_cast<uint8_t>(inode.fileset), static_cast<uint8_t>(kind),
              static_cast<uint8_t>(inode.mode >> 6 & 7)};
    if (!(isFolder ? DescribeFolder(inode.root, buffer) : DescribeFile(inode.root, buffer)))
        return std::nullopt;
    return sInodeRec{sector.U64(16),
                     inode.size,
                     static_cast<uint32_t>(inode.number),
                     static_cast<uint32_t>(inode.modified),
                     static_cast<uint32_t>(inode.accessed),
                     static_cast<uint32_t>(inode.changed),
                     buffer};
}

std::array<uint8_t, jfs::kRootSize> sInodeRec::MakeRoot() const
{
    std::array<uint8_t, jfs::kRootSize> root = {};
    const auto place = [&root](size_t at, cByteView bytes) {
        std::ranges::copy(bytes.Sub(0, root.size() - at), root.begin() + at);
    };
    const cByteView tree = description.Sub(Is(kFolder) ? 7 : 3);
    root[16] = Is(kHasPages) ? jfs::kInternalFlag : jfs::kLeafFlag;
    if (Is(kFolder) && Is(kHasPages)) {
        root[kTableAt] = 1;
        place(kEntriesAt, tree);
    } else if (Is(kFolder)) {
        root[17] = static_cast<uint8_t>(UpToZero(tree.Sub(0, kTableSize).Text()).size());
        place(kTableAt, tree);
    } else if (Is(kHasPages)) {
        place(kEntriesAt + 8, tree);
    } else {
        const size_t count = std::min<size_t>(tree.Size() / 16, kMostExtents - 1);
        root[18] = static_cast<uint8_t>(count + 2);
        for (size_t at = 0; at < 16 * count; at += 16) {
            place(kEntriesAt + at, tree.Sub(at + 8, 8));
            place(kEntriesAt + at + 8, tree.Sub(at, 8));
        }
    }
    return root;
}

} // namespace tessaro::jfs_scan
