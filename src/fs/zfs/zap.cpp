// A micro ZAP is one block: a header of 64 bytes, then entries of 64 bytes with the value u64 at 0 and the
// name at 14. A fat ZAP has a header block and then leaves, among which blocks of its hash table may stand.
//
//   header   8 magic u64, 72 number of entries u64
//   leaf     24 magic u32, 48 a hash table of a 16th of the block, then chunks of 24 bytes
//   entry    0 252, 1 width of the value's numbers, u16: 4 first chunk of the name, 6 its length,
//            8 first chunk of the value, 10 count of its numbers, which are always big-endian
//   array    0 251, 1 21 bytes, 22 next chunk u16

#include "fs/zfs/zap.h"

namespace tessaro {
namespace {

constexpr uint64_t kMicroZap = 0x8000000000000003;
constexpr uint64_t kFatZap = 0x8000000000000001;
constexpr uint64_t kFatMagic = 0x2F52AB2AB;
constexpr uint32_t kLeafMagic = 0x2AB1EAF;
constexpr size_t kMicroEntrySize = 64;
constexpr size_t kChunkSize = 24;
constexpr uint8_t kEntryChunk = 252;
constexpr uint8_t kArrayChunk = 251;
constexpr size_t kLongestName = 1024;
constexpr uint64_t kMostBlocks = uint64_t{1} << 22; // some hundred million entries

eListing ParseMicroZap(cOrderedView block, const cZapVisitor &visitor)
{
    for (size_t at = kMicroEntrySize; block.bytes.Has(at, kMicroEntrySize); at += kMicroEntrySize) {
        const std::string_view name = UpToZero(block.bytes.Sub(at + 14, 50).Text());
        if (!name.empty() && !visitor(name, block.U64(at)))
            return eListing::Stopped;
    }
    return eListing::Complete;
}

std::optional<std::string> ReadArray(cOrderedView chunks, size_t chunk, size_t length)
{
    std::string bytes;
    while (bytes.size() < length) {
        const cOrderedView array = chunks.Sub(chunk * kChunkSize, kChunkSize);
        if (array.bytes.Size() < kChunkSize || array.U8(0) != kArrayChunk || length > kLongestName)
            return std::nullopt;
        bytes += array.bytes.Sub(1, std::min<size_t>(21, length - bytes.size())).Text();
        chunk = array.U16(22);
    }
    return bytes;
}

// Counts the entries that are sound. False when the visitor has had enough.
bool ParseFatZapLeaf(cOrderedView leaf, const cZapVisitor &visitor, uint64_t &count)
{
    const cOrderedView chunks = leaf.Sub(48 + leaf.bytes.Size() / 16);
    for (size_t at = 0; chunks.bytes.Has(at, kChunkSize); at += kChunkSize) {
        const cOrderedView entry = chunks.Sub(at);
        if (entry.U8(0) != kEntryChunk)
            continue;
        if (entry.U8(1) != 8 || entry.U16(10) != 1) {
            ++count;
            continue;
        }
        const auto name = ReadArray(chunks, entry.U16(4), entry.U16(6));
        const auto value = ReadArray(chunks, entry.U16(8), 8);
        if (!name || !value || UpToZero(*name).empty())
            continue;
        ++count;
        if (!visitor(UpToZero(*name), cByteView(*value).U64Be(0)))
            return false;
    }
    return true;
}

} // namespace

eListing ParseZapObject(cZfsPool &pool, const cZfsDnode &zap, const cZapVisitor &visitor)
{
    const sZfsBlock header = zap.ReadBlock(pool, 0);
    if (header.U64(0) == kMicroZap)
        return ParseMicroZap(header, visitor);

    // Leaves are known by their own magic, and so outlive their header.
    const bool hasHeader = header.U64(0) == kFatZap && header.U64(8) == kFatMagic;
    uint64_t count = 0;
    for (uint64_t block = 1; block <= std::min(zap.GetLastBlock(), kMostBlocks);) {
        const cZfsDnode::sFound found = zap.FindBlock(pool, block);
        const sZfsBlock leaf = found.kind == found.Data ? pool.ReadMetadata(found.pointer) : sZfsBlock();
        if (leaf.U32(24) == kLeafMagic && !ParseFatZapLeaf(leaf, visitor, count))
            return eListing::Stopped;
        if (hasHeader && count > header.U64(72))
            break;
        block = found.end;
    }
    return hasHeader && count == header.U64(72) ? eListing::Complete : eListing::Damaged;
}

std::optional<uint64_t> ZapLookup(cZfsPool &pool, const cZfsDnode &zap, std::string_view name)
{
    std::optional<uint64_t> found;
    ParseZapObject(pool, zap, [&](std::string_view key, uint64_t value) {
        if (key == name)
            found = value;
        return !found;
    });
    return found;
}

} // namespace tessaro
