#include "fs/xfs/log_record.h"

#include "base/rounding.h"
#include "fs/xfs/extents.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace tessaro {
namespace {

constexpr uint64_t kSector = 512;
constexpr uint64_t kWordsInHead = 64; // for the sectors of 32 KiB
constexpr uint32_t kLargestRecord = 256 << 10;

constexpr uint64_t kOperationHead = 12;
constexpr uint64_t kInodeHead = 56;
constexpr uint64_t kInodeCore = 176;
constexpr uint64_t kLargestLoggedInode = kInodeHead + kXfsLargestInode;

bool IsRecord(cByteView bytes)
{
    return bytes.U32Be(0) == kXfsLogRecord && bytes.U32Be(4) != kXfsLogRecord && bytes.U32Be(4) != 0 &&
           bytes.U32Be(12) <= kLargestRecord && bytes.U32Be(320) <= kLargestRecord;
}

// The operations, up to the first sector that another round has written over.
std::vector<uint8_t> RestoreBody(cByteView record)
{
    const uint32_t round = record.U32Be(4);
    std::vector<uint8_t> body;
    for (cByteView left = record.Sub(CountXfsLogHeads(record) * kSector, record.U32Be(12));
         left.U32Be(0) == round; left = left.Sub(kSector)) {
        const uint64_t sector = body.size() / kSector;
        const uint64_t list = sector / kWordsInHead * kSector + (sector < kWordsInHead ? 44 : 4);
        const cByteView word = record.Sub(list + sector % kWordsInHead * 4, 4);
        const cByteView rest = left.Sub(4, kSector - 4);
        body.insert(body.end(), word.begin(), word.end());
        body.insert(body.end(), rest.begin(), rest.end());
    }
    return body;
}

std::optional<sXfsLoggedInode> ReadInode(cByteView parts)
{
    constexpr uint32_t kExtents = 4;
    constexpr uint16_t kRealTime = 1; // they lie on another device
    const cByteView core = parts.Sub(kInodeHead, kInodeCore);
    if (!core.StartsWith("NI") || core.U8(4) != 3)
        return std::nullopt;
    const bool hasExtents = (parts.U32(4) & kExtents) != 0 && (core.U16(90) & kRealTime) == 0;
    const bool hasLargeCounts = (core.U64(120) & sXfsInode::kLargeCounts) != 0;
    return sXfsLoggedInode{.number = parts.U64(16),
                           .generation = core.U32(92),
                           .size = core.U64(56),
                           .extentCount = hasLargeCounts ? core.U64(24) : core.U32(76),
                           .extents = parts.Sub(kInodeHead + kInodeCore, hasExtents ? parts.U16(10) : 0)};
}

} // namespace

uint64_t CountXfsLogHeads(cByteView record)
{
    return std::max<uint64_t>(DivideUp(record.U32Be(320), kWordsInHead * kSector), 1);
}

bool cXfsLogReader::Read(cByteView bytes, const cVisit &visit)
{
    if (!IsRecord(bytes))
        return false;
    if (bytes.U32Be(36) != lastRecord_)
        inode_.clear();
    lastRecord_ = bytes.U32Be(20);

    const std::vector<uint8_t> body = RestoreBody(bytes);
    uint32_t count = bytes.U32Be(40);
    for (cByteView left = body; count > 0 && left.Has(kOperationHead, left.U32Be(4)); --count) {
        const cByteView data = left.Sub(kOperationHead, left.U32Be(4));
        if (TakeOperation(left, data)) {
            if (auto inode = ReadInode(inode_)) {
                inode->logPosition = bytes.U64Be(16);
                inode->volumeUuid = bytes.Sub(304, 16);
                visit(*inode);
            }
            inode_.clear();
        }
        left = left.Sub(kOperationHead + data.Size());
    }
    if (count > 0)
        inode_.clear();
    return true;
}

// Whether an inode has all its parts now.
bool cXfsLogReader::TakeOperation(cByteView head, cByteView data)
{
    constexpr uint8_t kGoesOn = 4; // in the next record of the log
    constexpr uint8_t kIsRest = 8;
    constexpr uint16_t kInode = 0x123B;
    if (std::exchange(transaction_, head.U32(0)) != head.U32(0))
        inode_.clear();
    if (inode_.empty()) {
        parts_ = 0;
        if ((head.U8(9) & kIsRest) != 0)
            return false;
    }
    data = data.Sub(0, kLargestLoggedInode - inode_.size());
    inode_.insert(inode_.end(), data.begin(), data.end());
    if ((head.U8(9) & kGoesOn) != 0)
        return false;
    const cByteView inode = inode_;
    if (inode.U16(0) != kInode || (++parts_ == 1 && inode.Size() != kInodeHead))
        inode_.clear();
    return !inode_.empty() && parts_ >= inode.U16(2);
}

} // namespace tessaro
