/*
 * Hands the extended attributes of one inode to a callback, one at a time. FindXfsAttrFork first
 * cuts the fork down to the short form or the extent records, and ReadXattrs lets a cAttrReader
 * walk them. Small values are passed as views into the bytes being parsed, those in blocks of
 * their own as runs on the disk. The reader remembers these blocks, so that its walk over the fork
 * does not parse them as leaves.
 */
#include "fs/xfs/attributes.h"

#include <algorithm>
#include <set>

namespace tessaro {
namespace {

constexpr uint8_t kLocal = 0x01;
constexpr uint8_t kTrusted = 0x02;
constexpr uint8_t kSecurity = 0x04;
constexpr uint8_t kParentPointer = 0x08;
constexpr uint8_t kIncomplete = 0x80;

constexpr uint64_t kLongestValue = 65536;
// Nodes are few, and so are values that lie before their leaf. More such blocks are those of a damaged
// extent.
constexpr uint32_t kMostOtherBlocks = 4096;

std::string MakeAttrName(cByteView name, uint8_t flags)
{
    // The whole rest of the byte is compared, so 0x03 gives "trusted." but 0x06, with both bits
    // set, gives no prefix.
    const int space = flags & ~kLocal;
    return std::string(space == kTrusted    ? "trusted."
                       : space == kSecurity ? "security."
                                            : "")
        .append(name.Text());
}

class cAttrReader {
public:
    cAttrReader(const sXfsGeometry &geometry, const std::function<bool(const sXfsAttribute &)> &take)
        : geometry_(geometry), take_(take)
    {
    }

    void ReadShortform(cByteView bytes) const
    {
        // The u16 size is already gone, so the count stands at 0 and the first entry at 2.
        cByteView entry = bytes.Sub(2);
        for (int left = bytes.U8(0); left > 0; --left) {
            const uint64_t nameLength = entry.U8(0);
            if (!TakeLocal(entry, nameLength, entry.U8(1), entry.U8(2)))
                return;
            entry = entry.Sub(3 + nameLength + entry.U8(1));
        }
    }

    void ReadBlocks(cByteView records, const cXfsRead &read)
    {
        fork_ = MapXfsExtents(records, geometry_, std::nullopt).value_or(cExtentMap());
        std::vector<uint8_t> block(geometry_.blockSize);
        for (const sExtent &run : fork_.GetExtents()) {
            for (uint64_t at = run.fileOffset; !run.IsSparse() && at < run.End(); at += block.size()) {
                // This helps only when the leaf came first. A value's block met before its leaf
                // still goes through ParseXfsAttrLeaf.
                if (valueBlocks_.contains(at / block.size()))
                    continue;
                if (!read(fork_.MapOffset(at), block) || !ParseXfsAttrLeaf(block))
                    return;
            }
        }
    }

private:
    // All of these answer whether to go on.

    bool ParseXfsAttrLeaf(cByteView block)
    {
        // The two bytes behind the magic must be zero as well, so a value passes for a leaf less
        // easily.
        const bool isVersion5 = block.U32Be(8) == 0x3BEE0000;
        if (block.StartsWith("XARM") || (!isVersion5 && block.U32Be(8) != 0xFBEE0000))
            return ++otherBlocks_ < kMostOtherBlocks;
        const uint64_t table = isVersion5 ? 80 : 32;
        const uint64_t tableEnd = table + 8 * uint64_t{block.U16Be(isVersion5 ? 56 : 12)};
        if (tableEnd >= block.Size())
            return false;
        for (uint64_t row = table; row < tableEnd; row += 8) {
            const cByteView entry = block.Sub(block.U16Be(row + 4));
            const uint8_t flags = block.U8(row + 6);
            if (block.U16Be(row + 4) < tableEnd)
                return false;
            if (!((flags & kLocal) != 0 ? TakeLocal(entry, entry.U8(2), entry.U16Be(0), flags)
                                        : TakeRemote(entry, flags, isVersion5 ? kXfsRemoteHeader : 0)))
                return false;
        }
        return true;
    }

    bool TakeLocal(cByteView entry, uint64_t nameLength, uint64_t valueLength, uint8_t flags) const
    {
        if (nameLength == 0 || !entry.Has(3, nameLength + valueLength))
            return false;
        // A hidden entry has to fit like the others, but is passed over with true so that the walk
        // goes on.
        return IsHidden(flags) || take_({MakeAttrName(entry.Sub(3, nameLength), flags),
                                         entry.Sub(3 + nameLength, valueLength),
                                         {}});
    }

    bool TakeRemote(cByteView entry, uint8_t flags, uint32_t header)
    {
        // Asked before the checks, since an incomplete attribute may have no block for its value
        // yet and would otherwise end the walk as damage.
        if (IsHidden(flags))
            return true;
        const uint64_t length = entry.U32Be(4);
        if (entry.U32Be(0) == 0 || length > kLongestValue || entry.U8(8) == 0 || !entry.Has(9, entry.U8(8)))
            return false;
        cExtentMap runs;
        // The blocks of a value follow one another in the fork but may lie apart on the disk, so
        // each is mapped by itself. In blocks of 4096 without a header, 5000 bytes become runs of
        // 4096 and 904.
        for (uint64_t block = entry.U32Be(0); runs.GetEnd() < length; ++block) {
            const uint64_t at = block * geometry_.blockSize;
            const int64_t position = fork_.MapOffset(at + 1) - 1; // the end of a run would map as well
            if (position < 0)
                return false;
            valueBlocks_.insert(block);
            runs.AppendRun(position + header,
                           std::min<uint64_t>(geometry_.blockSize - header, length - runs.GetEnd()));
        }
        return take_({MakeAttrName(entry.Sub(9, entry.U8(8)), flags), {}, std::move(runs)});
    }

    static bool IsHidden(uint8_t flags) { return (flags & (kParentPointer | kIncomplete)) != 0; }

    const sXfsGeometry &geometry_;
    const std::function<bool(const sXfsAttribute &)> &take_;
    cExtentMap fork_;
    std::set<uint64_t> valueBlocks_;
    uint32_t otherBlocks_ = 0;
};

} // namespace

std::optional<sXfsAttrFork> FindXfsAttrFork(const sXfsInode &inode)
{
    const cByteView fork = inode.GetAttrFork();
    cByteView bytes;
    // The size counts its own two bytes: 40 leaves 38, beginning with the count.
    if (inode.GetAttrFormat() == eXfsFork::Local && fork.U16Be(0) <= fork.Size()) {
        bytes = fork.Sub(0, fork.U16Be(0)).Sub(2);
    } else if (inode.GetAttrFormat() == eXfsFork::Extents) {
        const cByteView records = TakeXfsExtents(fork, inode.GetAttrExtentCount()).value_or(cByteView());
        uint64_t end = 0;
        // A record of zero blocks ends the list. Behind the last record the view is empty, and has
        // to unpack to zero blocks too for the loop to end.
        while (UnpackXfsBmbtRecord(records.Sub(end)).blockCount != 0)
            end += kXfsExtentSize;
        bytes = records.Sub(0, end);
    }
    if (bytes.IsEmpty())
        return std::nullopt;
    return sXfsAttrFork{inode.GetAttrFormat(), bytes};
}

void ReadXattrs(const sXfsAttrFork &fork, const sXfsGeometry &geometry, const cXfsRead &read,
                const std::function<bool(const sXfsAttribute &)> &take)
{
    cAttrReader reader(geometry, take);
    if (fork.format == eXfsFork::Local)
        reader.ReadShortform(fork.bytes);
    else
        reader.ReadBlocks(fork.bytes, read);
}

} // namespace tessaro
