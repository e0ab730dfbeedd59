#include "scan/workers/hfs/journal_search.h"

#include "base/rounding.h"

#include <algorithm>

namespace tessaro::hfs_scan {
namespace {

// A name stands behind the number of its letters. Nearly every place fails on that number.
bool LooksLikeName(cByteView bytes, size_t at)
{
    const uint32_t letters = bytes.U16Be(at);
    if (letters == 0 || letters > kLongestHfsName)
        return false;
    for (uint32_t i = 1; i <= letters; ++i) {
        const uint16_t letter = bytes.U16Be(at + 2 * i);
        if (letter < 0x20 || (letter >= 0xD800 && letter <= 0xDFFF))
            return false;
    }
    return true;
}

// Its size, its count of blocks and its extents agree. Behind eight extents there may be more, and a file
// that was being written has blocks in reserve: without that record only the empty one of its creation is
// left.
bool IsConsistent(const sHfsFork &fork, uint32_t blockSize)
{
    const uint64_t blocks = CountBlocks(fork.extents);
    const uint64_t needed = DivideUp(fork.size, blockSize);
    return fork.blockCount >= needed &&
           (fork.extents.Size() == 64 ? blocks <= fork.blockCount : blocks == fork.blockCount);
}

std::optional<sCatalogRecord> ReadObject(cByteView bytes, sKeyFormat keys, uint32_t blockSize)
{
    const auto record = sBTreeRecord::Read(bytes, keys);
    auto object =
        record && record->key.Size() <= kPaddedCatalogKey + 2 ? sCatalogRecord::Read(*record) : std::nullopt;
    if (!object || !object->IsObject() || object->IsHardLink() || !object->hasFittingMode ||
        object->id < hfs_id::kFirstOfUser || !IsConsistent(object->data, blockSize))
        return std::nullopt;
    object->parent = std::max(object->parent, hfs_id::kRoot);
    return object;
}

std::optional<sAttributeRecord> ReadAttribute(cByteView bytes)
{
    if (bytes.U16Be(2) != 0 || bytes.U16Be(0) != kAttributeNameAt + 2u * bytes.U16Be(kAttributeNameAt))
        return std::nullopt;
    const auto record = sBTreeRecord::Read(bytes, kFileKeys);
    return record ? sAttributeRecord::Read(*record) : std::nullopt;
}

} // namespace

bool ScanJournalForDeleted(cObjectHandle &journal, sKeyFormat catalogKeys, uint32_t blockSize,
                           const sJournalFinds &finds, cProgressNotifyTarget &progress)
{
    // A record that begins in a piece ends in what is read with it.
    constexpr size_t kPiece = size_t{1} << 18;
    std::vector<uint8_t> buffer(kPiece + 2 * kLargestNode);
    for (uint64_t first = 0; first < journal.GetSize();) {
        const cByteView piece(buffer.data(), journal.ReadAt(first, buffer));
        for (size_t at = 0; at < std::min(piece.Size(), kPiece); at += 2) {
            if (LooksLikeName(piece, at + kCatalogNameAt)) {
                if (const auto object = ReadObject(piece.Sub(at), catalogKeys, blockSize))
                    finds.onObject(*object);
            }
            if (LooksLikeName(piece, at + kAttributeNameAt)) {
                if (const auto attribute = ReadAttribute(piece.Sub(at)))
                    finds.onAttribute(*attribute);
            }
        }
        first += std::min(piece.Size() + kBlockSize, kPiece);
        if (!progress.ReportPercent(100))
            return false;
    }
    return true;
}

} // namespace tessaro::hfs_scan
