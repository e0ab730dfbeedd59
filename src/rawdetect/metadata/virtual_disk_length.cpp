// Virtual disks that grow. Each has a table that says where the blocks of the disk are kept, and what lies in
// those may look like anything.
//
//   VMDK, in sectors: a directory lists tables, and those the grains; 0 and 1 are grains that are not stored
//     12  u64  size of the disk     44  u32  entries of a table
//     20  u64  size of a grain      56  u64  the directory; all ones when a footer tells its place
//
// Those of VHD and VHDX are drawn in io/images, which opens them.

#include "rawdetect/metadata/file_length.h"

#include "base/rounding.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint64_t kSector = 512;

} // namespace

// Compressed ones do not tell, for their header does not lead to the tables.
sFileLength VmdkLength(cFileIOTarget &stream)
{
    constexpr uint64_t kTableEntries = 512, kLargestGrain = 1 << 16, kMostTables = 1 << 20;

    const std::vector<uint8_t> bytes = ReadAllOf(stream, 0, kSector);
    const cByteView header(bytes);
    const uint64_t disk = header.U64(12), grain = header.U64(20), directoryAt = header.U64(56);
    if (grain == 0 || grain > kLargestGrain || header.U32(44) != kTableEntries || directoryAt > UINT32_MAX)
        return {};
    const uint64_t tables = DivideUp(disk, grain * kTableEntries);
    if (tables > kMostTables)
        return {};
    const std::vector<uint8_t> directory = ReadAllOf(stream, directoryAt * kSector, 4 * tables);

    uint64_t lastGrain = 0;
    for (cByteView table(directory); !table.IsEmpty(); table = table.Sub(4)) {
        if (table.U32(0) == 0)
            continue;
        const std::vector<uint8_t> grains = ReadAllOf(stream, table.U32(0) * kSector, 4 * kTableEntries);
        if (grains.empty())
            return {sFileLength::kEndIsMissing};
        for (cByteView entry(grains); !entry.IsEmpty(); entry = entry.Sub(4))
            lastGrain = std::max<uint64_t>(lastGrain, entry.U32(0));
    }
    return lastGrain > 1 ? sFileLength{(lastGrain + grain) * kSector, directoryAt * kSector} : sFileLength();
}

// Ends with a footer, of which the file also begins with a copy.
sFileLength VhdLength(cFileIOTarget &stream)
{
    constexpr uint32_t kNoBlock = UINT32_MAX, kMostBlocks = 1 << 22;

    const std::vector<uint8_t> footer = ReadAllOf(stream, 0, kSector);
    const std::vector<uint8_t> header = ReadAllOf(stream, cByteView(footer).U64Be(16), 1024);
    const uint64_t tableAt = cByteView(header).U64Be(16), blockSize = cByteView(header).U32Be(32);
    const uint64_t tableSize = 4 * uint64_t{cByteView(header).U32Be(28)};
    if (!cByteView(header).StartsWith("cxsparse") || tableSize > 4 * kMostBlocks)
        return {};
    const std::vector<uint8_t> table = ReadAllOf(stream, tableAt, tableSize);
    if (table.empty())
        return {sFileLength::kEndIsMissing};

    const uint64_t bitmapSize = RoundUp(DivideUp(blockSize / kSector, 8), kSector);
    uint64_t end = RoundUp(tableAt + tableSize, kSector);
    for (cByteView entry(table); !entry.IsEmpty(); entry = entry.Sub(4)) {
        if (entry.U32Be(0) != kNoBlock)
            end = std::max(end, entry.U32Be(0) * kSector + bitmapSize + blockSize);
    }
    // The file may be filled up so that it ends with a page.
    const std::vector<uint8_t> behind = ReadUpTo(stream, end, 4096);
    for (uint64_t at = 0; at < behind.size(); at += kSector) {
        if (cByteView(behind).Sub(at).StartsWith("conectix"))
            return {end + at + kSector, end + at};
    }
    return {sFileLength::kEndIsMissing};
}

// One that was in use when the computer stopped does not tell: its log may have changes of the table.
sFileLength VhdxLength(cFileIOTarget &stream)
{
    constexpr uint64_t kMiB = 1 << 20, kFirstHeader = 64 << 10, kSecondHeader = 128 << 10,
                       kRegionsAt = 192 << 10, kMostBlocks = 1 << 27;
    constexpr uint32_t kTableRegion = 0x2DC27766, kMetadataRegion = 0x8B7CA206, kFileParameters = 0xCAA16737;
    // The GUIDs of its parts differ in their first four bytes.
    const auto find = [](cByteView entries, uint64_t count, uint32_t id) {
        while (!entries.IsEmpty() && count-- > 0 && entries.U32(0) != id)
            entries = entries.Sub(32);
        return entries.Sub(0, 32);
    };

    const std::vector<uint8_t> first = ReadAllOf(stream, kFirstHeader, 80);
    const std::vector<uint8_t> second = ReadAllOf(stream, kSecondHeader, 80);
    const cByteView header = cByteView(first).U64(8) > cByteView(second).U64(8) ? first : second;
    if (header.U64(48) != 0 || header.U64(56) != 0)
        return {};
    const std::vector<uint8_t> regionBytes = ReadAllOf(stream, kRegionsAt, 64 << 10);
    const cByteView regions(regionBytes), entries = regions.Sub(16);
    const cByteView tableRegion = find(entries, regions.U32(8), kTableRegion);
    const uint64_t metadataAt = find(entries, regions.U32(8), kMetadataRegion).U64(16);
    const std::vector<uint8_t> metadataBytes = ReadAllOf(stream, metadataAt, 64 << 10);
    const cByteView metadata(metadataBytes);
    const uint64_t parametersAt = find(metadata.Sub(32), metadata.U16(10), kFileParameters).U32(16);
    const std::vector<uint8_t> blockSize = ReadAllOf(stream, metadataAt + parametersAt, 4);
    if (!regions.StartsWith("regi") || !metadata.StartsWith("metadata") || tableRegion.IsEmpty() ||
        blockSize.empty() || tableRegion.U32(24) > 8 * kMostBlocks)
        return {sFileLength::kEndIsMissing};

    uint64_t end = header.U64(72) + header.U32(68); // of the log
    for (uint64_t i = 0; i < regions.U32(8) && entries.Has(32 * i, 32); ++i)
        end = std::max(end, entries.U64(32 * i + 16) + entries.U32(32 * i + 24));
    const uint64_t tableSize = tableRegion.U32(24);
    for (uint64_t at = 0; at < tableSize; at += kMiB) {
        const std::vector<uint8_t> table =
            ReadAllOf(stream, tableRegion.U64(16) + at, std::min(kMiB, tableSize - at));
        if (table.empty())
            return {sFileLength::kEndIsMissing, metadataAt};
        for (cByteView entry(table); !entry.IsEmpty(); entry = entry.Sub(8)) {
            constexpr uint64_t kPresent = 6;
            if ((entry.U64(0) & 7) >= kPresent)
                end = std::max(end, entry.U64(0) / kMiB * kMiB + cByteView(blockSize).U32(0));
        }
    }
    return {end, metadataAt};
}

} // namespace tessaro
