// All is little-endian. Headers, region tables and log entries have their CRC-32C at 4.
//
//   0              "vhdxfile", and who made it
//   64, 128 KiB    headers: "head", at 8 u64 which is newer, at 16 and 32 identities, at 48 that of the log,
//                  or zeros once that is played; at 68 u32 length and u64 offset of the log
//   192, 256 KiB   region tables: "regi", at 8 u32 count; from 16, 32 bytes each: GUID, u64 offset, u32 size
//   metadata       "metadata", at 10 u16 count; from 32, 32 bytes each: GUID, u32 offset, size and flags
//   block table    u64 entries: the offset in whole MiB, and a state in the lowest three bits. The blocks of
//                  each chunk of 2^23 logical sectors are followed by the entry of the chunk's bitmap.
//
// In our images the log stands at 1 MiB, the metadata at 2 and the block table at 3.

#include "io/images/vhdx_io.h"

#include "io/images/record_builder.h"
#include "io/images/vhdx_log.h"

#include <algorithm>

namespace tessaro {
namespace {

using cGuid = std::array<uint8_t, 16>;

// From the groups in which it is written.
constexpr cGuid Guid(uint64_t first, uint64_t second, uint64_t third, uint64_t rest)
{
    return std::bit_cast<cGuid>(std::array{first | second << 32 | third << 48, __builtin_bswap64(rest)});
}

constexpr cGuid kTableRegion = Guid(0x2DC27766, 0xF623, 0x4200, 0x9D64'115E9BFD4A08);
constexpr cGuid kMetadataRegion = Guid(0x8B7CA206, 0x4790, 0x4B9A, 0xB8FE'575F050F886E);
constexpr cGuid kFileParameters = Guid(0xCAA16737, 0xFA36, 0x4D43, 0xB3B6'33F0AA44E76B);
constexpr cGuid kDiskSize = Guid(0x2FA54224, 0xCD1B, 0x4876, 0xB211'5DBED83BF4B8);
constexpr cGuid kLogicalSectorSize = Guid(0x8141BF1D, 0xA96F, 0x4709, 0xBA47'F233A8FAAB5F);
constexpr cGuid kPhysicalSectorSize = Guid(0xCDA348C7, 0x445D, 0x4471, 0x9CC9'E9885251C556);
constexpr cGuid kPage83Data = Guid(0xBECA12AB, 0xB2E6, 0x4523, 0x93EF'C309E000C746);

constexpr uint32_t k4KiB = 4 << 10;
constexpr uint32_t k64KiB = 64 << 10;
constexpr uint32_t kMiB = 1 << 20;
constexpr uint64_t kHeaderOffsets[] = {k64KiB, 2 * k64KiB};
constexpr uint64_t kRegionTableOffsets[] = {3 * k64KiB, 4 * k64KiB};
constexpr uint64_t kLogicalSectorsInChunk = 1 << 23;
constexpr uint32_t kHasParent = 2;
constexpr uint32_t kMostTableBytes = 32 * kMiB; // of the largest disk, in blocks of the usual size

enum eState : uint64_t { kNotPresent = 0, kZero = 2, kUnmapped = 3, kPresent = 6, kPartlyPresent = 7 };
uint64_t StateOf(uint64_t entry) { return entry & 7; }
uint64_t SectorOf(uint64_t entry) { return entry / kMiB * (kMiB / kBlockSize); }

// Of new images.
constexpr uint64_t kLogOffset = kMiB;
constexpr uint64_t kMetadataOffset = 2 * kMiB;
constexpr uint64_t kTableOffset = 3 * kMiB;
constexpr uint64_t kBlockBytes = 32 * kMiB;
constexpr uint64_t kLargestDisk = uint64_t{64} << 40;

cRecordBuilder Sealed(cRecordBuilder record) { return record.U32(4, VhdxChecksumOf(record.View())); }

cRecordBuilder MakeFileType()
{
    constexpr std::string_view kCreator = "QRNLIOLib";
    cRecordBuilder record(kBlockSize);
    record.Text(0, "vhdxfile");
    for (size_t i = 0; i < kCreator.size(); ++i)
        record.Text(8 + 2 * i, kCreator.substr(i, 1));
    return record;
}

cRecordBuilder MakeHeader(uint64_t sequence, const cGuid &fileId, const cGuid &dataId)
{
    cRecordBuilder header(k4KiB);
    header.Text(0, "head").U64(8, sequence).Put(16, fileId).Put(32, dataId);
    return Sealed(header.U16(66, 1).U32(68, kMiB).U64(72, kLogOffset));
}

cRecordBuilder MakeRegionTable(uint64_t tableLength)
{
    cRecordBuilder table(k64KiB);
    table.Text(0, "regi").U32(8, 2);
    table.Put(16, kTableRegion).U64(32, kTableOffset).U32(40, tableLength).U32(44, 1);
    return Sealed(table.Put(48, kMetadataRegion).U64(64, kMetadataOffset).U32(72, kMiB).U32(76, 1));
}

// Two entries that were played long ago: an empty one, and one that wrote the first entry of the block table.
cRecordBuilder MakeLog(uint64_t fileSize, const cGuid &firstId, const cGuid &secondId)
{
    constexpr uint64_t kSequence = 0x1122334455667788;
    const auto entry = [&](uint64_t index, const cGuid &id) {
        cRecordBuilder made((index + 1) * k4KiB);
        made.Text(0, "loge").U32(8, made.View().Size()).U32(12, index * k4KiB).U64(16, kSequence + index);
        return made.U32(24, index).Put(32, id).U64(48, fileSize).U64(56, fileSize);
    };
    cRecordBuilder second = entry(1, secondId);
    second.Text(64, "desc").U64(72, kZero).U64(80, kTableOffset).U64(88, kSequence + 1);
    second.Text(k4KiB, "data").U32(k4KiB + 4, kSequence >> 32).U32(2 * k4KiB - 4, kSequence + 1);
    return cRecordBuilder(3 * k4KiB)
        .Put(0, Sealed(entry(0, firstId)).View())
        .Put(k4KiB, Sealed(second).View());
}

cRecordBuilder MakeMetadata(uint64_t diskSize, const cGuid &diskId)
{
    constexpr uint32_t kOfTheDisk = 2;
    constexpr uint32_t kRequired = 4;
    cRecordBuilder metadata(k64KiB + kBlockSize);
    size_t count = 0;
    size_t offset = k64KiB;
    const auto add = [&](const cGuid &id, uint32_t flags, const cRecordBuilder &value) {
        const size_t entry = 32 * ++count;
        metadata.Put(entry, id)
            .U32(entry + 16, offset)
            .U32(entry + 20, value.View().Size())
            .U32(entry + 24, flags);
        metadata.Put(offset, value.View());
        offset += value.View().Size();
    };
    add(kFileParameters, kRequired, cRecordBuilder(8).U32(0, kBlockBytes));
    add(kDiskSize, kOfTheDisk | kRequired, cRecordBuilder(8).U64(0, diskSize));
    add(kLogicalSectorSize, kOfTheDisk | kRequired, cRecordBuilder(4).U32(0, kBlockSize));
    add(kPhysicalSectorSize, kOfTheDisk | kRequired, cRecordBuilder(4).U32(0, k4KiB));
    add(kPage83Data, kOfTheDisk | kRequired, cRecordBuilder(16).Put(0, diskId));
    return metadata.Text(0, "metadata").U16(10, count);
}

// Empty when none has that GUID.
cByteView FindEntry(cByteView entries, uint64_t count, const cGuid &id)
{
    for (uint64_t i = 0; i < count && entries.Has(32 * i, 32); ++i)
        if (entries.Sub(32 * i, 16) == cByteView(id))
            return entries.Sub(32 * i, 32);
    return {};
}

bool HasLogToPlay(cByteView header) { return header.U64(48) != 0 || header.U64(56) != 0; }

bool IsPowerOfTwoWithin(uint32_t number, uint32_t least, uint32_t most)
{
    return std::has_single_bit(number) && number >= least && number <= most;
}

} // namespace

uint64_t cVHDXIO::WriteEmptyImage(cBaseIO &file, uint64_t sectorCount) const
{
    const uint64_t diskSize = sectorCount * kBlockSize;
    const uint64_t blocks = DivideUp(diskSize, kBlockBytes);
    const uint64_t tableLength = RoundUp((blocks + DivideUp(blocks, 64)) * 8, kMiB);
    const uint64_t fileSize = kTableOffset + tableLength;
    if (diskSize > kLargestDisk || !file.Resize(static_cast<int64_t>(fileSize / kBlockSize)))
        return 0;

    const cGuid fileId = MakeRandomId();
    const cGuid dataId = MakeRandomId();
    const cRecordBuilder regions = MakeRegionTable(tableLength);
    const std::pair<uint64_t, cRecordBuilder> records[] = {
        {0, MakeFileType()},
        {kHeaderOffsets[0], MakeHeader(8, fileId, dataId)},
        {kHeaderOffsets[1], MakeHeader(9, fileId, dataId)},
        {kRegionTableOffsets[0], regions},
        {kRegionTableOffsets[1], regions},
        {kLogOffset, MakeLog(fileSize, MakeRandomId(), MakeRandomId())},
        {kMetadataOffset, MakeMetadata(diskSize, MakeRandomId())},
        {kTableOffset, cRecordBuilder(8).U64(0, kZero)},
    };
    for (const auto &[offset, record] : records)
        if (!WriteExactly(file, offset, record.View()))
            return 0;
    return sectorCount;
}

// --- Opening

bool cVHDXIO::IsVhdx(cBaseIO &file)
{
    return cByteView(ReadExactly(file, 0, kBlockSize)).StartsWith("vhdxfile");
}

// Empty when both are damaged.
std::vector<uint8_t> cVHDXIO::ReadCurrentHeader(cBaseIO &file)
{
    std::vector<uint8_t> current;
    for (const uint64_t offset : kHeaderOffsets) {
        const std::vector<uint8_t> bytes = ReadExactly(file, offset, k4KiB);
        const cByteView header(bytes);
        if (header.StartsWith("head") && header.U32(4) == VhdxChecksumOf(header) &&
            header.U64(8) >= cByteView(current).U64(8))
            current = bytes;
    }
    return current;
}

std::vector<uint8_t> cVHDXIO::ReadRegionTable(cBaseIO &file)
{
    constexpr uint32_t kUnchecked = 0xFFFFFFFF;
    for (const uint64_t offset : kRegionTableOffsets) {
        const std::vector<uint8_t> bytes = ReadExactly(file, offset, k64KiB);
        const cByteView table(bytes);
        if (table.StartsWith("regi") && (table.U32(4) == kUnchecked || table.U32(4) == VhdxChecksumOf(table)))
            return bytes;
    }
    return {};
}

std::unique_ptr<cBaseIO> cVHDXIO::PlayLog(std::unique_ptr<cBaseIO> file)
{
    constexpr uint32_t kLongestLog = 64 * kMiB;

    const std::vector<uint8_t> bytes = IsVhdx(*file) ? ReadCurrentHeader(*file) : std::vector<uint8_t>();
    const cByteView header(bytes);
    const uint32_t length = header.U32(68);
    if (!HasLogToPlay(header) || length > kLongestLog || length % k4KiB != 0)
        return file;
    const std::vector<uint8_t> log = ReadWhatComes(*file, header.U64(72), length);
    return PlayVhdxLog(std::move(file), log, header.Sub(48, 16));
}

bool cVHDXIO::Open(const cBaseIoResource &resource, bool readOnly)
{
    std::unique_ptr<cBaseIO> file = readOnly ? CloneNestedDevice(resource) : nullptr;
    return file ? cSparseIO::Open(cNestedIOResource(PlayLog(std::move(file))), true)
                : cSparseIO::Open(resource, readOnly);
}

std::optional<cSparseIO::sLayout> cVHDXIO::ReadLayout(cBaseIO &file, bool readOnly)
{
    if (!IsVhdx(file))
        return {};
    const std::vector<uint8_t> headerBytes = ReadCurrentHeader(file);
    const cByteView header(headerBytes);
    log_ = {header.U64(72), header.U32(68)};

    const std::vector<uint8_t> regionBytes = ReadRegionTable(file);
    const cByteView regions(regionBytes);
    const auto findRegion = [&](const cGuid &id) {
        const cByteView entry = FindEntry(regions.Sub(16), regions.U32(8), id);
        const sRegion region{entry.U64(16), entry.U32(24)};
        const bool isSound =
            region.offset % kBlockSize == 0 && LiesInFile(file, region.offset / kBlockSize, 1);
        return isSound ? region : sRegion();
    };
    table_ = findRegion(kTableRegion);
    metadata_ = findRegion(kMetadataRegion);
    if (header.IsEmpty() || (HasLogToPlay(header) && !readOnly) || regions.U32(8) >= 2048 ||
        table_.length == 0)
        return {};

    std::optional<sLayout> layout = ReadMetadata(file);
    if (!layout || !AreApart(ListParts(file)))
        return {};
    layout->identity = header.Sub(16, 32).Text();
    layout->canBeWritten = !HasLogToPlay(header);
    return layout;
}

std::vector<sFileRange> cVHDXIO::ListParts(cBaseIO &file) const
{
    const std::vector<uint8_t> table =
        ReadWhatComes(file, table_.offset, std::min(table_.length, kMostTableBytes));
    std::vector<sFileRange> parts{{0, kMiB}};
    for (const sRegion &region : {log_, metadata_, table_})
        if (region.length > 0)
            parts.push_back({region.offset, region.length});
    for (uint64_t index = 0; index < table.size() / 8; ++index) {
        const uint64_t entry = cByteView(table).U64(8 * index);
        if (StateOf(entry) < kPresent)
            continue;
        const bool isBitmap = (index + 1) % (GetBlocksInChunk() + 1) == 0;
        parts.push_back({SectorOf(entry) * kBlockSize, isBitmap ? kMiB : blockSectors_ * kBlockSize});
    }
    return parts;
}

std::optional<cSparseIO::sFileEnd> cVHDXIO::FindFileEnd()
{
    if (table_.length > kMostTableBytes)
        return sFileEnd();
    return sFileEnd{EndOf(ListParts(GetFile())), metadata_.offset};
}

std::optional<cSparseIO::sLayout> cVHDXIO::ReadMetadata(cBaseIO &file)
{
    const std::vector<uint8_t> bytes = ReadExactly(file, metadata_.offset, k64KiB);
    const cByteView table(bytes);
    // Its first eight bytes; 0 for one that is missing.
    const auto readItem = [&](const cGuid &id) {
        const uint64_t offset = FindEntry(table.Sub(32), table.U16(10), id).U32(16);
        const bool isInRegion = offset >= k64KiB && offset + 8 <= metadata_.length;
        return isInRegion ? cByteView(ReadExactly(file, metadata_.offset + offset, 8)).U64(0) : 0;
    };
    const uint64_t parameters = readItem(kFileParameters);
    const auto blockSize = static_cast<uint32_t>(parameters);
    const auto sectorSize = static_cast<uint32_t>(readItem(kLogicalSectorSize));
    if (!table.StartsWith("metadata") || !IsPowerOfTwoWithin(blockSize, kMiB, 256 * kMiB) ||
        !IsPowerOfTwoWithin(sectorSize, kBlockSize, k64KiB))
        return {};

    blockSectors_ = blockSize / kBlockSize;
    sectorsInLogical_ = sectorSize / kBlockSize;
    return sLayout{.sectorCount = readItem(kDiskSize) / kBlockSize,
                   .geometry = {.bytesPerBlock = sectorSize, .bytesPerSector = sectorSize},
                   .needsParent = (parameters >> 32 & kHasParent) != 0};
}

// --- The block table

uint64_t cVHDXIO::GetBlocksInChunk() const
{
    return kLogicalSectorsInChunk * sectorsInLogical_ / blockSectors_;
}

uint64_t cVHDXIO::GetEntryIndex(uint64_t sector) const
{
    const uint64_t block = sector / blockSectors_;
    return block + block / GetBlocksInChunk();
}

std::optional<uint64_t> cVHDXIO::ReadEntry(uint64_t index)
{
    if (index >= table_.length / 8)
        return {};
    const cByteView bytes = GetTables().Read(GetFile(), table_.offset + 8 * index);
    const uint64_t entry = bytes.U64(0);
    const bool isSound = StateOf(entry) >= kPresent ? SectorOf(entry) != 0 && SectorOf(entry) <= kMostSectors
                                                    : StateOf(entry) <= kUnmapped;
    return isSound && !bytes.IsEmpty() ? std::optional(entry) : std::nullopt;
}

std::optional<cSparseIO::sRun> cVHDXIO::Locate(uint64_t sector, uint64_t wanted)
{
    const std::optional<uint64_t> entry = ReadEntry(GetEntryIndex(sector));
    if (!entry)
        return {};
    const uint64_t state = StateOf(*entry);
    const uint64_t inBlock = sector % blockSectors_;
    const sRun stored{ePlace::Stored, std::min(wanted, blockSectors_ - inBlock), SectorOf(*entry) + inBlock};
    if (state == kPresent)
        return stored;
    if (state == kPartlyPresent)
        return LocateByBitmap(sector, stored);
    // Only a differencing image means these to hide its parent; ours begin with such a block.
    const bool isZeros = NeedsParent() && (state == kZero || state == kUnmapped);
    return sRun{isZeros ? ePlace::Zeros : ePlace::Absent, stored.count};
}

std::optional<cSparseIO::sRun> cVHDXIO::LocateByBitmap(uint64_t sector, sRun stored)
{
    const uint64_t logical = sector / sectorsInLogical_;
    const uint64_t chunk = logical / kLogicalSectorsInChunk;
    const std::optional<uint64_t> bitmap = ReadEntry((chunk + 1) * (GetBlocksInChunk() + 1) - 1);
    if (!bitmap || StateOf(*bitmap) != kPresent)
        return {};
    const auto present =
        GetTables().ReadBits(GetFile(), SectorOf(*bitmap) * kBlockSize, logical % kLogicalSectorsInChunk,
                             stored.count, cImageTables::eBitOrder::LowestFirst);
    if (!present)
        return {};
    stored.place = present->value ? ePlace::Stored : ePlace::Absent;
    stored.count = std::min(stored.count, present->count * sectorsInLogical_ - sector % sectorsInLogical_);
    return stored;
}

std::optional<cSparseIO::sRun> cVHDXIO::Allocate(uint64_t sector)
{
    const uint64_t index = GetEntryIndex(sector);
    const std::optional<uint64_t> entry = ReadEntry(index);
    if (!entry)
        return {};
    const uint64_t state = StateOf(*entry);
    const uint64_t inBlock = sector % blockSectors_;

    std::optional<uint64_t> block;
    if (state == kPresent || state == kPartlyPresent)
        block = SectorOf(*entry);
    else if (state == kNotPresent || state == kZero)
        block = Append(blockSectors_, kMiB / kBlockSize);
    if (!block)
        return {};

    if (state != kPresent) {
        if ((IsOverlay() || state == kPartlyPresent) &&
            !CopyIntoFile(sector - inBlock, blockSectors_, *block))
            return {};
        if (!GetTables().Write(GetFile(), table_.offset + 8 * index,
                               cRecordBuilder(8).U64(0, *block * kBlockSize | kPresent).View()))
            return {};
    }
    return sRun{ePlace::Stored, blockSectors_ - inBlock, *block + inBlock};
}

} // namespace tessaro
