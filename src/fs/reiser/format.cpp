/*
 * Takes the items of a ReiserFS leaf apart. GetItem cuts an item from the node by its head and
 * brings both versions of keys to one form; the methods of the item then read its body according
 * to its type. File contents end up in an extent map, either as bytes inside the leaf or as runs
 * of blocks that ToRuns joins and InsertRuns places. Damaged heads, bodies and entries give an
 * empty or false result.
 */
#include "fs/reiser/format.h"

#include "base/text/text.h"

namespace tessaro::reiser {
namespace {

constexpr uint32_t kEntrySize = 16;

// The numbers of both versions of keys; none has two meanings.
eItem TypeOf(uint32_t code)
{
    switch (code) {
    case 0:
        return eItem::Stat;
    case 1:
    case 0xFFFFFFFE:
        return eItem::Indirect;
    case 2:
    case 0xFFFFFFFF:
        return eItem::Direct;
    case 3:
    case 500:
        return eItem::Folder;
    default:
        return eItem::Other;
    }
}

} // namespace

std::vector<sBlockRun> ToRuns(cByteView blockNumbers)
{
    std::vector<sBlockRun> runs;
    // Block 0 is a hole, and holes join only with holes: 5, 6, 7, 0, 0, 9 become {5, 3}, {0, 2},
    // {9, 1}. The sum is made in 64 bits, so that a run ending at the highest number does not wrap
    // and swallow a hole.
    for (size_t at = 0; blockNumbers.Has(at, 4); at += 4) {
        const uint32_t block = blockNumbers.U32(at);
        if (!runs.empty() &&
            block == (runs.back().first == 0 ? 0 : uint64_t{runs.back().first} + runs.back().count))
            ++runs.back().count;
        else
            runs.push_back({block, 1});
    }
    return runs;
}

void InsertRuns(cExtentMap &file, uint64_t fileOffset, std::span<const sBlockRun> runs, uint32_t blockSize,
                int64_t origin)
{
    for (const auto &[first, count] : runs) {
        const uint64_t length = uint64_t{count} * blockSize;
        file.InsertRun(fileOffset, first == 0 ? kSparse : origin + int64_t{first} * blockSize, length);
        fileOffset += length;
    }
}

std::optional<sStatData> sItem::GetStatData() const
{
    // The older layout takes 32 bytes and the newer one 44; a shorter body is refused before its
    // fields are read.
    if (type != eItem::Stat || body.Size() < (version == 0 ? 32 : 44))
        return std::nullopt;
    if (version == 0)
        return sStatData{body.U16(0),  body.U16(2),  body.U32(8), body.U32(12),
                         body.U32(16), body.U32(20), body.U32(24)};
    return sStatData{body.U16(0),  body.U32(4),  body.U64(8), body.U32(24),
                     body.U32(28), body.U32(32), body.U32(36)};
}

bool sItem::ForEachEntry(const std::function<bool(uint64_t, std::string_view)> &callback) const
{
    size_t nameEnd = body.Size();
    for (uint32_t i = 0; i < entryCount; ++i) {
        const cByteView entry = body.Sub(kEntrySize * i, kEntrySize);
        const size_t nameStart = entry.U16(12);
        // Names are stored from the end of the body backwards, each ending where the one before it
        // starts: in a body of 100 bytes, starts 92 and 80 give the bytes 92 to 99 and 80 to 91. A
        // start that does not descend, or lies among the entry heads, is damage. A stop by the
        // callback still returns true.
        if (nameStart >= nameEnd || nameStart < kEntrySize * entryCount)
            return false;
        const std::string_view name = UpToZero(body.Sub(nameStart, nameEnd - nameStart).Text());
        if (!callback(uint64_t{entry.U32(4)} << 32 | entry.U32(8), name))
            break;
        nameEnd = nameStart;
    }
    return true;
}

void sItem::AddRunsTo(cExtentMap &runs, uint32_t leafBlock, uint32_t blockSize) const
{
    // The bytes stand in the leaf itself: block 100 of 4096 bytes and location 3000 give byte
    // 412600 of the volume.
    if (type == eItem::Direct)
        runs.InsertRun(fileOffset, int64_t{leafBlock} * blockSize + location, body.Size());
    else if (type == eItem::Indirect)
        InsertRuns(runs, fileOffset, ToRuns(body), blockSize, 0);
}

std::optional<sItem> cNode::GetItem(uint32_t i) const
{
    constexpr uint64_t kOffsetBits = (uint64_t{1} << 60) - 1;
    const cByteView head = bytes_.Sub(24 + 24 * i, 24);
    const uint16_t length = head.U16(18), location = head.U16(20), version = head.U16(22);
    if (length == 0 || location == 0 || !bytes_.Has(location, length))
        return std::nullopt;
    // Newer keys share 64 bits between the type, in the upper 4, and the offset, in the lower 60.
    // Offsets count from 1, so 4097 becomes 4096, and the mask below removes the type.
    const uint64_t offset = version == 0 ? head.U32(8) : head.U64(8);
    return sItem{.object = GetKey(i).object,
                 .type = TypeOf(version == 0 ? head.U32(12) : head.U32(12) >> 28),
                 .fileOffset = (offset - 1) & kOffsetBits,
                 .version = version,
                 .entryCount = head.U16(16),
                 .location = location,
                 .body = bytes_.Sub(location, length)};
}

} // namespace tessaro::reiser
