// All is little-endian, and counted in sectors.
//
//   directory of u32 -> tables of u32 -> grains
//
//   hosted   0   "KDMV", u32 version, u32 flags     44  u32  entries of a table
//            12  u64  size of the disk              48  u64  the redundant directory
//            20  u64  size of a grain               56  u64  the directory; all ones: see the footer
//            28  u64  the descriptor, u64 its size  64  u64  the first grain
//   ESX      0   "COWD"                             20  u32  the directory, u32 its entries
//            12  u32  size of the disk, of a grain  36  u32  heads, u32 sectors
//
// A compressed grain begins with u64 its sector on the disk and u32 the bytes of zlib data that follow.

#include "io/images/vmdk_io.h"

#include "base/codecs/decompress.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "io/images/record_builder.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr std::string_view kHostedMagic = "KDMV";
constexpr std::string_view kEsxMagic = "COWD";
constexpr uint32_t kNewestVersion = 3;
constexpr std::string_view kLineEnds = "\n \r\n"; // at 73; a transfer as text changes them
constexpr uint32_t kHasLineEnds = 1;
constexpr uint32_t kHasRedundantTables = 2;
constexpr uint32_t kIsCompressed = 1 << 16;
constexpr uint32_t kHasMarkers = 1 << 17;
constexpr uint64_t kGrainOfZeros = 1; // as an entry
constexpr uint64_t kLargestGrain = 1 << 16;
constexpr uint64_t kEsxTableEntries = 4096;
constexpr uint32_t kMarkerBytes = 12;

// Of new images.
constexpr uint64_t kGrainSectors = 128;
constexpr uint64_t kTableEntries = 512;
constexpr uint64_t kTableSectors = kTableEntries * 4 / kBlockSize;
constexpr uint32_t kDescriptorSectors = 20;

constexpr std::string_view kDescriptor = "# Disk DescriptorFile\n"
                                         "version=1\n"
                                         "CID=%x\n"
                                         "parentCID=ffffffff\n"
                                         "createType=\"monolithicSparse\"\n"
                                         "\n"
                                         "# Extent description\n"
                                         "RW %lu SPARSE \"%s\"\n"
                                         "\n"
                                         "# The Disk Data Base \n"
                                         "#DDB\n"
                                         "\n"
                                         "ddb.virtualHWVersion = \"3\"\n"
                                         "ddb.geometry.cylinders = \"%d\"\n"
                                         "ddb.geometry.heads = \"16\"\n"
                                         "ddb.geometry.sectors = \"63\"\n"
                                         "ddb.adapterType = \"ide\"\n";

std::string MakeDescriptor(std::u16string_view path, uint64_t sectorCount, uint32_t contentId)
{
    std::string name = WideToHostText(path.substr(path.rfind(u'/') + 1));
    std::ranges::replace_if(
        name, [](char c) { return c == '"' || c == '\n' || c == '\r'; }, '_');
    return FormatText(kDescriptor, contentId, sectorCount, name,
                      std::min<uint64_t>(sectorCount / (16 * 63), 16383));
}

bool NamesParent(std::string_view descriptor)
{
    const auto has = [&](std::string_view text) { return descriptor.find(text) != descriptor.npos; };
    return has("parentFileNameHint") || (has("parentCID=") && !has("parentCID=ffffffff"));
}

bool IsReadableHostedHeader(cByteView header)
{
    const uint32_t flags = header.U32(8);
    return header.StartsWith(kHostedMagic) && header.U32(4) <= kNewestVersion &&
           ((flags & kHasLineEnds) == 0 || header.Sub(73).StartsWith(kLineEnds)) &&
           ((flags & kIsCompressed) == 0 || (flags & kHasMarkers) != 0);
}

} // namespace

uint64_t cVMWareIO::WriteEmptyImage(cBaseIO &file, uint64_t sectorCount) const
{
    const uint64_t tables = DivideUp(sectorCount, kGrainSectors * kTableEntries);
    const uint64_t directorySectors = DivideUp(tables * 4, kBlockSize);
    const uint64_t withTables = directorySectors + tables * kTableSectors;
    const uint64_t directories[] = {1 + kDescriptorSectors, 1 + kDescriptorSectors + withTables};
    const uint64_t firstGrain = RoundUp(directories[1] + withTables, kGrainSectors);
    // An entry has 32 bits, also that of the last grain of a full disk.
    if (firstGrain + sectorCount - 1 > UINT32_MAX || !file.Resize(static_cast<int64_t>(firstGrain)))
        return 0;

    cRecordBuilder head((1 + kDescriptorSectors) * kBlockSize);
    head.Text(0, kHostedMagic).U32(4, 1).U32(8, kHasLineEnds | kHasRedundantTables);
    head.U64(12, sectorCount).U64(20, kGrainSectors);
    head.U64(28, 1).U64(36, kDescriptorSectors).U32(44, kTableEntries);
    head.U64(48, directories[0]).U64(56, directories[1]).U64(64, firstGrain).Text(73, kLineEnds);
    head.Text(kBlockSize, MakeDescriptor(file.GetPath(), sectorCount, cByteView(MakeRandomId()).U32(0)));
    if (!WriteExactly(file, 0, head.View()))
        return 0;

    for (const uint64_t directory : directories) {
        cRecordBuilder entries(tables * 4);
        for (uint64_t i = 0; i < tables; ++i)
            entries.U32(4 * i, directory + directorySectors + i * kTableSectors);
        if (!WriteExactly(file, directory * kBlockSize, entries.View()))
            return 0;
    }
    return sectorCount;
}

// --- Opening

std::optional<cSparseIO::sLayout> cVMWareIO::ReadLayout(cBaseIO &file, bool readOnly)
{
    const std::vector<uint8_t> header = ReadExactly(file, 0, kBlockSize);
    isCompressed_ = false;
    inflatedFirst_.reset();
    dueEntry_.reset();
    const std::optional<sLayout> layout =
        cByteView(header).StartsWith(kEsxMagic) ? ReadEsxHeader(header) : ReadHostedHeader(file, header);
    if (!layout || (!readOnly && file.IsReadOnly()) || grainSectors_ == 0 || grainSectors_ > kLargestGrain ||
        tableEntries_ == 0 || directories_.empty())
        return {};

    const uint64_t directorySectors =
        DivideUp(DivideUp(layout->sectorCount, grainSectors_ * tableEntries_), kBlockSize / 4);
    for (const uint64_t directory : directories_)
        if (!LiesInFile(file, directory, directorySectors))
            return {};
    return layout;
}

std::optional<cSparseIO::sLayout> cVMWareIO::ReadHostedHeader(cBaseIO &file, std::vector<uint8_t> bytes)
{
    const auto findDirectories = [&] {
        directories_ = {cByteView(bytes).U64(48), cByteView(bytes).U64(56)};
        std::erase_if(directories_, [](uint64_t sector) { return sector == 0 || sector == UINT64_MAX; });
    };
    findDirectories();
    if (directories_.empty() && cByteView(bytes).StartsWith(kHostedMagic)) {
        bytes = ReadExactly(file, static_cast<uint64_t>(file.GetBlockCount() - 2) * kBlockSize, kBlockSize);
        findDirectories();
    }
    const cByteView header(bytes);
    isCompressed_ = (header.U32(8) & kHasMarkers) != 0;
    grainSectors_ = header.U64(20);
    tableEntries_ = header.U32(44);
    if (directories_.size() == 2 && (header.U32(8) & kHasRedundantTables) == 0)
        directories_.erase(directories_.begin());

    const auto length =
        static_cast<uint32_t>(std::min<uint64_t>(header.U64(36), kDescriptorSectors) * kBlockSize);
    const std::vector<uint8_t> descriptorBytes = ReadExactly(file, header.U64(28) * kBlockSize, length);
    if (!IsReadableHostedHeader(header) || descriptorBytes.size() < length)
        return {};
    const std::string descriptor(UpToZero(cByteView(descriptorBytes).Text()));
    return sLayout{.sectorCount = header.U64(12),
                   .identity = std::string(header.Text()) + descriptor,
                   .needsParent = NamesParent(descriptor),
                   .canBeWritten = !isCompressed_};
}

std::optional<cSparseIO::sLayout> cVMWareIO::ReadEsxHeader(cByteView header)
{
    const uint64_t sectorCount = header.U32(12);
    const uint64_t tables = header.U32(24);
    grainSectors_ = header.U32(16);
    directories_ = {header.U32(20)};
    if (grainSectors_ == 0 || tables == 0)
        return {};

    // ESX makes tables of one size, of which the last may not be full. Any others have to share the grains
    // evenly.
    const uint64_t grains = DivideUp(sectorCount, grainSectors_);
    if (tables == DivideUp(grains, kEsxTableEntries))
        tableEntries_ = kEsxTableEntries;
    else
        tableEntries_ = grains % tables == 0 ? grains / tables : 0;

    sLayout layout{.sectorCount = sectorCount, .identity = std::string(header.Text())};
    if (header.U32(36) != 0)
        layout.geometry.heads = header.U32(36);
    if (header.U32(40) != 0)
        layout.geometry.sectorsPerTrack = header.U32(40);
    return layout;
}

// --- The grains

std::optional<uint64_t> cVMWareIO::FindEntryOffset(uint64_t directory, uint64_t sector)
{
    const uint64_t grain = sector / grainSectors_;
    const cByteView entry = GetTables().Read(GetFile(), directory * kBlockSize + grain / tableEntries_ * 4);
    if (entry.IsEmpty())
        return {};
    return entry.U32(0) == 0 ? 0 : uint64_t{entry.U32(0)} * kBlockSize + grain % tableEntries_ * 4;
}

std::optional<uint64_t> cVMWareIO::ReadEntry(uint64_t directory, uint64_t sector)
{
    const std::optional<uint64_t> offset = FindEntryOffset(directory, sector);
    if (!offset || *offset == 0)
        return offset;
    const cByteView entry = GetTables().Read(GetFile(), *offset);
    return entry.IsEmpty() ? std::nullopt : std::optional<uint64_t>(entry.U32(0));
}

// Where one table has lost a sector, which may read as zeros, the other still has it. Tables have no
// checksum: where both name a grain, and not the same, nothing tells which is right.
std::optional<uint64_t> cVMWareIO::FindGrain(uint64_t sector)
{
    std::optional<uint64_t> grain;
    for (const uint64_t directory : directories_) {
        const std::optional<uint64_t> entry = ReadEntry(directory, sector);
        if (grain > 0u && entry > 0u && grain != entry)
            return {};
        grain = std::max(grain, entry); // nothing is the least
    }
    return grain;
}

// Compressed ones do not tell, for only their end leads to the tables.
std::optional<cSparseIO::sFileEnd> cVMWareIO::FindFileEnd()
{
    constexpr uint64_t kMostTables = 1 << 20;

    const uint64_t tables = DivideUp(static_cast<uint64_t>(GetBlockCount()), grainSectors_ * tableEntries_);
    if (isCompressed_ || tables > kMostTables || tableEntries_ > kEsxTableEntries)
        return sFileEnd();
    const uint64_t directoryOffset = directories_.back() * kBlockSize;
    const std::vector<uint8_t> directory =
        ReadExactly(GetFile(), directoryOffset, static_cast<uint32_t>(4 * tables));
    uint64_t lastGrain = 0;
    for (cByteView table(directory); !table.IsEmpty(); table = table.Sub(4)) {
        if (table.U32(0) == 0)
            continue;
        const std::vector<uint8_t> grains = ReadExactly(GetFile(), table.U32(0) * uint64_t{kBlockSize},
                                                        static_cast<uint32_t>(4 * tableEntries_));
        if (grains.empty())
            return {};
        for (cByteView entry(grains); !entry.IsEmpty(); entry = entry.Sub(4))
            lastGrain = std::max<uint64_t>(lastGrain, entry.U32(0));
    }
    return lastGrain > kGrainOfZeros ? sFileEnd{(lastGrain + grainSectors_) * kBlockSize, directoryOffset}
                                     : sFileEnd();
}

std::optional<cSparseIO::sRun> cVMWareIO::Locate(uint64_t sector, uint64_t /*wanted*/)
{
    const std::optional<uint64_t> found = FindGrain(sector);
    if (!found)
        return {};
    const uint64_t grain = *found;
    const uint64_t inGrain = sector % grainSectors_;
    const uint64_t count = grainSectors_ - inGrain;
    if (grain == 0)
        return sRun{ePlace::Absent, count};
    if (grain == kGrainOfZeros)
        return sRun{ePlace::Zeros, count};
    return isCompressed_ ? sRun{ePlace::Compressed, count, grain}
                         : sRun{ePlace::Stored, count, grain + inGrain};
}

bool cVMWareIO::WriteEntry(sEntry entry)
{
    return GetTables().Write(GetFile(), entry.offset, cRecordBuilder(4).U32(0, entry.grain).View());
}

bool cVMWareIO::WriteDueEntry()
{
    if (dueEntry_ && WriteEntry(*dueEntry_))
        dueEntry_.reset();
    return !dueEntry_;
}

std::optional<cSparseIO::sRun> cVMWareIO::Allocate(uint64_t sector)
{
    const std::optional<sRun> run = WriteDueEntry() ? Locate(sector, 1) : std::nullopt;
    if (!run || run->place == ePlace::Stored)
        return run;

    std::vector<uint64_t> entryOffsets;
    for (const uint64_t directory : directories_)
        entryOffsets.push_back(FindEntryOffset(directory, sector).value_or(0));
    if (std::ranges::count(entryOffsets, 0u) > 0)
        return {};
    const uint64_t inGrain = sector % grainSectors_;
    const std::optional<uint64_t> grain = Append(grainSectors_);
    if (!grain || *grain > UINT32_MAX ||
        (IsOverlay() && !CopyIntoFile(sector - inGrain, grainSectors_, *grain)))
        return {};

    if (!WriteEntry({entryOffsets.back(), *grain}))
        return {};
    if (entryOffsets.size() > 1)
        dueEntry_ = {entryOffsets.front(), *grain};
    if (!WriteDueEntry())
        return {};
    return sRun{ePlace::Stored, run->count, *grain + inGrain};
}

// Empty when its checksum is wrong, or its marker names another place on the disk.
std::vector<uint8_t> cVMWareIO::InflateGrain(uint64_t firstSector, uint64_t fileSector) const
{
    const uint64_t offset = fileSector * kBlockSize;
    const std::vector<uint8_t> marker = ReadExactly(GetFile(), offset, kMarkerBytes);
    const uint32_t length = cByteView(marker).U32(8);
    std::vector<uint8_t> grain(grainSectors_ * kBlockSize);
    if (cByteView(marker).U64(0) != firstSector || length == 0 || length > grain.size() + grain.size() / 4)
        return {};
    grain.resize(InflateVerified(ReadExactly(GetFile(), offset + kMarkerBytes, length), grain));
    return grain;
}

uint32_t cVMWareIO::ReadCompressed(uint64_t sector, const sRun &run, uint8_t *buffer)
{
    if (const uint64_t first = sector - sector % grainSectors_; inflatedFirst_ != first) {
        grain_ = InflateGrain(first, run.fileSector);
        inflatedFirst_ = grain_.empty() ? std::nullopt : std::optional(first);
    }
    const cByteView piece =
        cByteView(grain_).Sub(sector % grainSectors_ * kBlockSize, run.count * kBlockSize);
    std::ranges::copy(piece, buffer);
    return static_cast<uint32_t>(piece.Size() / kBlockSize);
}

} // namespace tessaro
