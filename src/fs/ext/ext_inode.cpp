#include "fs/ext/ext_inode.h"

#include "base/date_time.h"

#include <set>
#include <utility>
#include <vector>

namespace tessaro {
namespace {

constexpr uint32_t kMostExtentDepth = 5;
constexpr uint32_t kAttributeMagic = 0xEA020000;
constexpr uint32_t kMostAttributeBlocks = 2048;

// Goes on behind what is lost: a broken entry or node becomes a gap.
class cExtentWalker {
public:
    cExtentWalker(const sUnixFormat &format, const cReadVolume &read, uint64_t most)
        : format_(format), read_(read), most_(most)
    {
    }

    bool Walk(const sInodeInfo &inode)
    {
        return AddExtentNode(cExtentNode(cByteView(inode.area).Sub(0, kExtAreaSize)), kMostExtentDepth + 1);
    }

    cExtentMap runs;
    bool endsInGap = false;

private:
    bool AddExtentNode(const cExtentNode &node, uint32_t depthAbove)
    {
        if (!node.IsValid() || node.GetDepth() >= depthAbove)
            return false;
        for (uint32_t i = 0; i < node.GetCount(); ++i) {
            if (node.IsLost(i) || node.GetBlock(i) > cExtentMap::kLongest / format_.blockSize ||
                !(node.GetDepth() == 0 ? AddExtent(node, i) : AddChild(node, i)))
                LeaveGap();
        }
        return true;
    }

    void LeaveGap()
    {
        runs.SetGaps(eGaps::Lost);
        endsInGap = true;
    }

    bool AddChild(const cExtentNode &node, uint32_t i)
    {
        if (uint64_t{node.GetLogicalBlock(i)} * format_.blockSize >= most_)
            return true;
        std::vector<uint8_t> block(format_.blockSize);
        if (!visited_.insert(node.GetBlock(i)).second ||
            !ReadAroundLostSectors(read_, node.GetBlock(i) * format_.blockSize, block))
            return false;
        // A node without entries is what a deletion leaves, not a hole.
        const cExtentNode child(block);
        return child.GetCount() > 0 && AddExtentNode(child, node.GetDepth());
    }

    bool AddExtent(const cExtentNode &leaf, uint32_t i)
    {
        const bool isWritten = leaf.IsWritten(i);
        const uint64_t offset = std::min(uint64_t{leaf.GetLogicalBlock(i)} * format_.blockSize, most_);
        const uint64_t length = std::min(uint64_t{leaf.GetLength(i)} * format_.blockSize, most_ - offset);
        mapped_ += isWritten ? length : 0;
        if (leaf.GetLength(i) == 0 || mapped_ > format_.GetVolumeEnd())
            return false;
        runs.TruncateAt(offset); // a later extent replaces what it overlaps
        const int64_t place =
            isWritten ? static_cast<int64_t>(leaf.GetBlock(i) * format_.blockSize) : kSparse;
        return std::exchange(endsInGap, false) ? runs.InsertRun(offset, place, length)
                                               : runs.AppendRunAt(offset, place, length);
    }

    const sUnixFormat &format_;
    const cReadVolume &read_;
    const uint64_t most_;
    uint64_t mapped_ = 0;
    std::set<uint64_t> visited_;
};

std::string GetFullName(uint8_t prefix, std::string_view stored)
{
    switch (prefix) {
    case 2:
        return "system.posix_acl_access";
    case 3:
        return "system.posix_acl_default";
    case 4:
        return "trusted." + std::string(stored);
    case 6:
        return "security." + std::string(stored);
    case 7:
        return "system." + std::string(stored);
    case 8:
        return "system.richacl";
    default:
        return std::string(stored);
    }
}

// The offsets of the values count from the start of the area.
void ParseXattrEntries(cByteView area, uint64_t first,
                       const std::function<bool(const sExtAttribute &)> &onAttribute)
{
    for (cByteView entry = area.Sub(first); entry.Size() > 16 && entry.U16(0) != 0;
         entry = entry.Sub((entry.U8(0) + 19u) & ~3u)) {
        if (!entry.Has(16, entry.U8(0)))
            return;
        const uint32_t offset = entry.U16(2);
        const uint32_t size = entry.U32(8);
        if (!onAttribute({GetFullName(entry.U8(1), entry.Sub(16, entry.U8(0)).Text()), size, entry.U32(4),
                          offset != 0 && area.Has(offset, size) ? area.Sub(offset, size) : cByteView()}))
            return;
    }
}

std::vector<uint8_t> ReadAttributeBlock(uint64_t block, uint32_t blockSize, const cReadVolume &read)
{
    std::array<uint8_t, 12> bytes{};
    const cByteView header(bytes);
    if (block == 0 || !read(block * blockSize, bytes) || header.U32(0) != kAttributeMagic ||
        header.U32(8) > kMostAttributeBlocks)
        return {};
    // The number at 4 counts the inodes that share the block.
    std::vector<uint8_t> area(size_t{header.U32(8)} * blockSize);
    return read(block * blockSize, area) ? area : std::vector<uint8_t>();
}

// 0 where the inode has no room for it. Behind such an inode a scan may see the next one, which begins with
// its mode.
uint32_t FurtherField(cByteView inode, uint32_t at)
{
    constexpr uint32_t kLeastMode = 0x1000;
    const uint32_t fields = inode.U16(kExtInodeCoreSize);
    return fields < kLeastMode && at + 4 <= kExtInodeCoreSize + fields ? inode.U32(at) : 0;
}

// Seconds with a sign. Two bits of a further field say how often they ran over, and the others count
// nanoseconds.
uint32_t TimeAt(cByteView inode, uint32_t at, uint32_t more)
{
    const int64_t overruns = FurtherField(inode, more) & 3;
    return UnixTimeFromSeconds(static_cast<int32_t>(inode.U32(at)) + (overruns << 32));
}

} // namespace

sInodeInfo ReadExtInode(cByteView bytes)
{
    sInodeInfo inode;
    inode.SetMode(bytes.U16(0));
    inode.size = bytes.U32(4) | (inode.type == eInodeType::File ? uint64_t{bytes.U32(108)} << 32 : 0);
    inode.accessed = TimeAt(bytes, 8, 140);
    inode.changed = TimeAt(bytes, 12, 132);
    inode.changedNanoseconds = FurtherField(bytes, 132) >> 2;
    inode.modified = TimeAt(bytes, 16, 136);
    inode.linkCount = bytes.U16(26);
    inode.SetArea(bytes.Sub(kExtAreaOffset, kExtAreaSize));

    const uint32_t flags = GetExtInodeFlags(bytes);
    inode.sectors = flags & ext_flag::kCountsBlocks ? 0 : bytes.U32(28);
    inode.attributeBytes = bytes.U32(104) != 0 ? 1 : 0; // they fill one block
    if (flags & (ext_flag::kEncrypted | ext_flag::kInlineData))
        inode.data = eInodeData::Undecodable;
    else if (inode.type == eInodeType::Link && inode.size < kExtAreaSize)
        inode.data = eInodeData::LinkTarget;
    else if (flags & ext_flag::kExtents)
        inode.data = eInodeData::ExtentTree;
    return inode;
}

std::optional<cExtentMap> MapExtentTree(const sInodeInfo &inode, uint64_t most, const sUnixFormat &format,
                                        const cReadVolume &read)
{
    cExtentWalker walker(format, read, most);
    return walker.Walk(inode) ? std::optional(std::move(walker.runs)) : std::nullopt;
}

std::optional<cExtentMap> MapExtentTree(const sInodeInfo &inode, const sUnixFormat &format,
                                        const cReadVolume &read)
{
    if (inode.size / format.blockSize > uint64_t{1} << 32)
        return std::nullopt;
    cExtentWalker walker(format, read, inode.size);
    if (!walker.Walk(inode))
        return std::nullopt;
    if (!walker.endsInGap)
        walker.runs.AppendRun(kSparse, inode.size - walker.runs.GetEnd());
    return std::move(walker.runs);
}

void ReadXattrs(cByteView inode, uint32_t blockSize, const cReadVolume &read,
                const std::function<bool(const sExtAttribute &)> &onAttribute)
{
    const uint64_t block = uint64_t{inode.U16(118)} << 32 | inode.U32(104);
    ParseXattrEntries(ReadAttributeBlock(block, blockSize, read), 32, onAttribute);

    const cByteView own = inode.Sub(kExtInodeCoreSize + inode.U16(kExtInodeCoreSize));
    if (own.U32(0) == kAttributeMagic)
        ParseXattrEntries(own.Sub(4), 0, onAttribute);
}

} // namespace tessaro
