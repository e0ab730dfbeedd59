#include "fs/unix/dir_entries.h"

#include "fs/core/reading/lost_sectors.h"

#include <vector>

namespace tessaro {
namespace {

constexpr uint32_t kUfsDirBlockSize = 512;

uint32_t NeededLength(size_t nameLength) { return static_cast<uint32_t>(nameLength + 11) & ~3u; }

void WalkBlock(cByteView block, uint64_t blockOffset, eFsType type, const cOnDirEntry &onEntry,
               sFolderWalk &walk)
{
    for (uint64_t at = 0; at < block.Size() && !walk.isStopped;) {
        if (const std::optional<sDirEntry> entry = ReadDirEntry(block.Sub(at), type)) {
            walk.isStopped = !onEntry(*entry, blockOffset + at);
            at += entry->length;
        } else {
            walk.damage = walk.damage.value_or(blockOffset + at);
            at = type == eFsType::Ext ? block.Size() : (at / kUfsDirBlockSize + 1) * kUfsDirBlockSize;
        }
    }
}

} // namespace

std::optional<sDirEntry> ReadDirEntry(cByteView bytes, eFsType type)
{
    const cOrderedView numbers{bytes, type == eFsType::UfsBigEndian};
    const bool isSnap = type == eFsType::AdaptecUfs;
    uint32_t length = isSnap ? numbers.U32(4) : numbers.U16(4);
    if (type == eFsType::Ext && length == 0xFFFF)
        length = 0x10000;
    const uint32_t nameAt = isSnap ? 24 : 8;
    const bool hasOldLength = type == eFsType::Ext || (!isSnap && bytes.U8(7) == 0);
    const uint32_t nameLength = bytes.U8(hasOldLength ? 6 : nameAt - 1);
    if (length < nameAt + nameLength || length > bytes.Size() || (!isSnap && length % 4 != 0))
        return std::nullopt;

    const std::string_view name = bytes.Sub(nameAt, nameLength).Text();
    return sDirEntry{numbers.U32(0), length, name.substr(0, name.find('\0')),
                     type == eFsType::Ext ? bytes.Sub(0, length).Sub(NeededLength(nameLength)) : cByteView()};
}

void CollectSlackEntries(cByteView slack, const std::function<void(const sDirEntry &)> &onEntry)
{
    while (slack.U8(6) != 0) {
        const uint32_t needed = NeededLength(slack.U8(6));
        const uint32_t length = slack.U16(4);
        if (needed > slack.Size() || needed > length || length % 4 != 0)
            return;
        if (slack.U32(0) != 0 && (slack.U8(7) == 1 || slack.U8(7) == 2))
            onEntry({slack.U32(0), length, slack.Sub(8, slack.U8(6)).Text(), {}});
        slack = slack.Sub(needed);
    }
}

sFolderWalk WalkDirEntries(const cExtentMap &runs, const sUnixFormat &format, const cReadVolume &read,
                           const cOnDirEntry &onEntry)
{
    sFolderWalk walk;
    std::vector<uint8_t> block;
    for (const sExtent &run : runs.GetExtents()) {
        for (uint64_t at = 0; at < run.length && !walk.isStopped; at += format.blockSize) {
            const uint64_t place = static_cast<uint64_t>(run.volumeOffset) + at;
            const bool isThere = !run.IsSparse() && place < format.deviceBytes;
            block.resize(std::min<uint64_t>(format.blockSize, run.length - at));
            if (isThere && ReadAroundLostSectors(read, place, block))
                WalkBlock(block, run.fileOffset + at, format.type, onEntry, walk);
            else
                walk.damage = walk.damage.value_or(run.fileOffset + at);
            if (!isThere)
                break;
        }
    }
    if (runs.GetGaps() == eGaps::Lost)
        walk.damage = walk.damage.value_or(runs.GetEnd());
    return walk;
}

} // namespace tessaro
