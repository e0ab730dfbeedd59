// All is big-endian.
//
//   copy of the footer | header | table | block | block | ... | footer
//
//   footer   0   "conectix"                  48  u64  size of the disk
//            16  u64  offset of the header   56  u16  cylinders, u8 heads, u8 sectors
//            24  u32  seconds since 2000     60  u32  3 growing, 4 differencing
//            28  who made it                 64  u32  checksum; at 68 the identity
//   header   0   "cxsparse"                  28  u32  entries of the table
//            16  u64  offset of the table    32  u32  size of a block; at 36 the checksum
//   table    u32 for each block: its sector, or all ones; 0 where a copy of the file has lost a sector
//   block    a bit for each sector that was written, in whole sectors; then the sectors

#include "io/images/vhd_io.h"

#include "io/images/record_builder.h"
#include "platform/machine.h"

#include <algorithm>
#include <numeric>

namespace tessaro {
namespace {

constexpr std::string_view kFooterMagic = "conectix";
constexpr std::string_view kHeaderMagic = "cxsparse";
constexpr uint32_t kHeaderBytes = 1024;
constexpr uint64_t kNoBlock = 0xFFFFFFFF;
constexpr uint64_t kLostEntry = 0;              // no block lies there, but the copy of the footer
constexpr uint64_t kMostTableEntries = 1 << 22; // 2 TiB in the smallest blocks in use, of 512 KiB
constexpr uint32_t kGrowing = 3;
constexpr uint32_t kDifferencing = 4;
constexpr uint32_t kVersion = 0x00010000;
constexpr int64_t kYear2000 = 946'684'800;

// Of new images.
constexpr uint64_t kHeaderOffset = 512;
constexpr uint64_t kTableOffset = 1536;
constexpr uint64_t kBlockSectors = 4096;

struct sChs {
    uint64_t cylinders;
    uint64_t heads;
    uint64_t sectors;
};

// Rounds up, for some programs take the size of the disk from its geometry.
sChs ChooseGeometry(uint64_t sectorCount)
{
    constexpr uint64_t kMostCylinders = 65535;
    const auto with = [&](uint64_t heads, uint64_t sectors) {
        return sChs{std::min(DivideUp(sectorCount, heads * sectors), kMostCylinders), heads, sectors};
    };
    if (sectorCount >= kMostCylinders * 16 * 63)
        return with(16, 255);
    const uint64_t heads = std::max<uint64_t>(4, DivideUp(sectorCount / 17, 1024));
    if (heads <= 16 && sectorCount / 17 < heads * 1024)
        return with(heads, 17);
    return with(16, sectorCount / 31 < 16 * 1024 ? 31 : 63);
}

uint32_t ChecksumOf(cByteView record, size_t checksumAt)
{
    const auto sum = [](cByteView bytes) { return std::accumulate(bytes.begin(), bytes.end(), uint32_t{0}); };
    return ~(sum(record) - sum(record.Sub(checksumAt, 4)));
}

void Seal(cRecordBuilder &record, size_t checksumAt)
{
    record.U32Be(checksumAt, ChecksumOf(record.View(), checksumAt));
}

bool IsSealed(cByteView record, size_t checksumAt)
{
    return record.U32Be(checksumAt) == ChecksumOf(record, checksumAt);
}

} // namespace

uint64_t cMSVpcIO::WriteEmptyImage(cBaseIO &file, uint64_t sectorCount) const
{
    const sChs chs = ChooseGeometry(sectorCount);
    const uint64_t blocks = DivideUp(chs.cylinders * chs.heads * chs.sectors, kBlockSectors);
    const uint64_t byteSize = blocks * kBlockSectors * kBlockSize;

    cRecordBuilder footer(kBlockSize);
    footer.Text(0, kFooterMagic).U32Be(8, 2).U32Be(12, kVersion).U64Be(16, kHeaderOffset);
    footer.U32Be(24, static_cast<uint64_t>(platform::UnixTimeNow() - kYear2000));
    footer.Text(28, "vpc ").U32Be(32, 0x00050003).Text(36, "Wi2k").U64Be(40, byteSize).U64Be(48, byteSize);
    footer.U16Be(56, chs.cylinders).U8(58, chs.heads).U8(59, chs.sectors);
    footer.U32Be(60, kGrowing).Put(68, MakeRandomId());
    Seal(footer, 64);

    cRecordBuilder header(kHeaderBytes);
    header.Text(0, kHeaderMagic).U64Be(8, UINT64_MAX).U64Be(16, kTableOffset).U32Be(24, kVersion);
    header.U32Be(28, blocks).U32Be(32, kBlockSectors * kBlockSize);
    Seal(header, 36);

    const uint64_t footerOffset = kTableOffset + RoundUp(blocks * 4 + 1, kBlockSize);
    const bool isWritten = file.Resize(static_cast<int64_t>(footerOffset / kBlockSize + 1)) &&
                           WriteExactly(file, 0, footer.View()) &&
                           WriteExactly(file, kHeaderOffset, header.View()) &&
                           WriteExactly(file, kTableOffset, std::vector<uint8_t>(blocks * 4, 0xFF)) &&
                           WriteExactly(file, footerOffset, footer.View());
    return isWritten ? blocks * kBlockSectors : 0;
}

std::optional<cSparseIO::sLayout> cMSVpcIO::ReadLayout(cBaseIO &file, bool readOnly)
{
    const std::vector<uint8_t> footerBytes = ReadExactly(file, 0, kBlockSize);
    const cByteView footer(footerBytes);
    if (!footer.StartsWith(kFooterMagic) || !IsSealed(footer, 64) || (!readOnly && file.IsReadOnly()))
        return {};
    headerOffset_ = footer.U64Be(16);
    const std::vector<uint8_t> headerBytes = ReadExactly(file, headerOffset_, kHeaderBytes);
    const cByteView header(headerBytes);
    tableOffset_ = header.U64Be(16);
    tableEntries_ = header.U32Be(28);
    blockSectors_ = header.U32Be(32) / kBlockSize;
    if (!header.StartsWith(kHeaderMagic) || !IsSealed(header, 36) || blockSectors_ == 0 ||
        tableOffset_ % 4 != 0 || tableEntries_ == 0 || tableEntries_ > kMostTableEntries ||
        !LiesInFile(file, tableOffset_ / kBlockSize, DivideUp(tableEntries_ * 4, kBlockSize)))
        return {};
    std::vector<sFileRange> parts = ListParts(file);
    const uint64_t lastSector = static_cast<uint64_t>(file.GetBlockCount() - 1) * kBlockSize;
    if (cByteView(ReadExactly(file, lastSector, kBlockSize)).StartsWith(kFooterMagic))
        parts.push_back({lastSector, kBlockSize});
    if (!AreApart(std::move(parts)))
        return {};
    return sLayout{.sectorCount = footer.U64Be(48) / kBlockSize,
                   .identity = std::string(footer.Text()),
                   .geometry = {.sectorsPerTrack = footer.U8(59), .heads = footer.U8(58)},
                   .needsParent = footer.U32Be(60) == kDifferencing};
}

std::vector<sFileRange> cMSVpcIO::ListParts(cBaseIO &file) const
{
    const std::vector<uint8_t> table =
        ReadWhatComes(file, tableOffset_, static_cast<uint32_t>(tableEntries_ * 4));
    std::vector<sFileRange> parts{{headerOffset_, kHeaderBytes}, {tableOffset_, table.size()}};
    for (size_t at = 0; at < table.size(); at += 4)
        if (const uint64_t block = cByteView(table).U32Be(at); block != kNoBlock && block != kLostEntry)
            parts.push_back({block * kBlockSize, (GetBitmapSectors() + blockSectors_) * kBlockSize});
    return parts;
}

// The footer follows the last block, or stands at the end of that page.
std::optional<cSparseIO::sFileEnd> cMSVpcIO::FindFileEnd()
{
    constexpr uint64_t kPage = 4096;

    const uint64_t end = RoundUp(EndOf(ListParts(GetFile())), kBlockSize);
    for (uint64_t at = end; at < end + kPage; at += kBlockSize) {
        if (cByteView(ReadExactly(GetFile(), at, kBlockSize)).StartsWith(kFooterMagic))
            return sFileEnd{at + kBlockSize, at};
    }
    return {};
}

std::optional<uint64_t> cMSVpcIO::ReadEntry(uint64_t sector)
{
    if (sector / blockSectors_ >= tableEntries_)
        return {};
    const cByteView entry = GetTables().Read(GetFile(), GetEntryOffset(sector));
    return entry.U32Be(0) != kLostEntry ? std::optional<uint64_t>(entry.U32Be(0)) : std::nullopt;
}

std::optional<cSparseIO::sRun> cMSVpcIO::Locate(uint64_t sector, uint64_t wanted)
{
    const std::optional<uint64_t> block = ReadEntry(sector);
    const uint64_t inBlock = sector % blockSectors_;
    if (!block)
        return {};
    if (block == kNoBlock)
        return sRun{ePlace::Absent, blockSectors_ - inBlock};

    // The bitmap tells what the parent has. Without one it says nothing, and may be lost.
    const sRun stored{ePlace::Stored, blockSectors_ - inBlock, *block + GetBitmapSectors() + inBlock};
    if (!IsOverlay())
        return stored;
    const auto written =
        GetTables().ReadBits(GetFile(), *block * kBlockSize, inBlock, std::min(wanted, stored.count),
                             cImageTables::eBitOrder::HighestFirst);
    if (!written)
        return {};
    return sRun{written->value ? ePlace::Stored : ePlace::Absent, written->count, stored.fileSector};
}

// The block begins where the footer was. That is overwritten only when it stands at the new end too, so a
// full disk leaves a sound image.
std::optional<uint64_t> cMSVpcIO::AppendBlock()
{
    cBaseIO &file = GetFile();
    const auto block = static_cast<uint64_t>(file.GetBlockCount() - 1);
    const uint64_t length = GetBitmapSectors() + blockSectors_;
    const std::vector<uint8_t> footer = ReadExactly(file, block * kBlockSize, kBlockSize);
    if (block >= kNoBlock || !cByteView(footer).StartsWith(kFooterMagic) || !Append(length))
        return {};
    if (!WriteExactly(file, (block + length) * kBlockSize, footer)) {
        file.Resize(static_cast<int64_t>(block + 1));
        return {};
    }
    const bool hasBitmap = GetTables().Write(file, block * kBlockSize, std::array<uint8_t, kBlockSize>());
    return hasBitmap ? std::optional(block) : std::nullopt;
}

std::optional<cSparseIO::sRun> cMSVpcIO::Allocate(uint64_t sector)
{
    std::optional<uint64_t> block = ReadEntry(sector);
    if (block == kNoBlock) {
        block = AppendBlock();
        if (block &&
            !GetTables().Write(GetFile(), GetEntryOffset(sector), cRecordBuilder(4).U32Be(0, *block).View()))
            return {};
    }
    if (!block)
        return {};
    const uint64_t inBlock = sector % blockSectors_;
    return sRun{ePlace::Stored, blockSectors_ - inBlock, *block + GetBitmapSectors() + inBlock};
}

bool cMSVpcIO::MarkWritten(uint64_t first, uint32_t count)
{
    const std::optional<uint64_t> block = ReadEntry(first);
    const auto length = static_cast<uint32_t>(GetBitmapSectors() * kBlockSize);
    std::vector<uint8_t> bitmap =
        block ? ReadExactly(GetFile(), *block * kBlockSize, length) : std::vector<uint8_t>();
    if (bitmap.empty())
        return false;
    for (uint64_t bit = first % blockSectors_, end = bit + count; bit < end; ++bit)
        bitmap[bit / 8] |= static_cast<uint8_t>(0x80 >> bit % 8);
    return GetTables().Write(GetFile(), *block * kBlockSize, bitmap);
}

} // namespace tessaro
