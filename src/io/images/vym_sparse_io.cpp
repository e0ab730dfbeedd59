// All is little-endian, and counted in sectors of the file.
//
//   sector 0   0   "VYMSpar3"               32  u32  1
//              8   16 bytes of identity     36  u32  size of the disk's sectors, in 512 bytes
//              24  u64  sectors of the disk
//   then the upper table of the data and that of the states, each in whole sectors of u64 entries
//
// All else has 512 sectors and is appended when it is first needed. An entry of 0 stands for what is not
// there.
//
//   upper table -> lower table of 32768 entries -> block: the data of 512 sectors, or the states of 262144

#include "io/images/vym_sparse_io.h"

#include "io/images/record_builder.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr std::string_view kMagic = "VYMSpar3";
constexpr uint64_t kDataTable = 1;
constexpr uint64_t kBlockSectors = 512;
constexpr uint64_t kStatesInBlock = kBlockSectors * kBlockSize;
constexpr uint64_t kEntriesInTable = 32768;
constexpr uint32_t kLargestSectorFactor = 65536;

uint64_t SectorsOfUpperTable(uint64_t sectorCount, uint64_t coveredByBlock)
{
    return DivideUp(sectorCount, coveredByBlock * kEntriesInTable * (kBlockSize / 8));
}

uint64_t SectorsOfEmptyImage(uint64_t sectorCount)
{
    return kDataTable + SectorsOfUpperTable(sectorCount, kBlockSectors) +
           SectorsOfUpperTable(sectorCount, kStatesInBlock);
}

} // namespace

cXInterface *cVYMSparse3IO::QueryInterface(eInterface wanted)
{
    return wanted == eInterface::DefectsWriter ? static_cast<cIODefectsWriter *>(this) : nullptr;
}

uint64_t cVYMSparse3IO::WriteEmptyImage(cBaseIO &file, uint64_t sectorCount) const
{
    cRecordBuilder header(kBlockSize);
    header.Text(0, kMagic).Put(8, MakeRandomId()).U64(24, sectorCount).U32(32, 1).U32(36, 1);
    const bool isWritten = file.Resize(static_cast<int64_t>(SectorsOfEmptyImage(sectorCount))) &&
                           WriteExactly(file, 0, header.View());
    return isWritten ? sectorCount : 0;
}

std::optional<cSparseIO::sLayout> cVYMSparse3IO::ReadLayout(cBaseIO &file, bool /*readOnly*/)
{
    const std::vector<uint8_t> bytes = ReadExactly(file, 0, kBlockSize);
    const cByteView header(bytes);
    const uint64_t sectorCount = header.U64(24);
    const uint32_t factor = std::max(header.U32(36), 1u);
    if (!header.StartsWith(kMagic) || factor > kLargestSectorFactor ||
        !LiesInFile(file, 0, SectorsOfEmptyImage(sectorCount)))
        return {};
    stateTable_ = kDataTable + SectorsOfUpperTable(sectorCount, kBlockSectors);
    return sLayout{sectorCount,
                   std::string(header.Sub(8, 24).Text()),
                   {.bytesPerBlock = factor * kBlockSize, .bytesPerSector = factor * kBlockSize}};
}

std::optional<uint64_t> cVYMSparse3IO::Follow(uint64_t entryOffset, eMissing missing)
{
    const cByteView entry = GetTables().Read(GetFile(), entryOffset);
    if (entry.IsEmpty() || entry.U64(0) > kMostSectors)
        return {};
    if (entry.U64(0) != 0 || missing == eMissing::Leave)
        return entry.U64(0);

    const std::optional<uint64_t> appended = Append(kBlockSectors);
    if (!appended || !GetTables().Write(GetFile(), entryOffset, cRecordBuilder(8).U64(0, *appended).View()))
        return {};
    return appended;
}

std::optional<uint64_t> cVYMSparse3IO::FindBlock(uint64_t topTable, uint64_t block, eMissing missing)
{
    const std::optional<uint64_t> table =
        Follow(topTable * kBlockSize + block / kEntriesInTable * 8, missing);
    return table.value_or(0) == 0 ? table
                                  : Follow(*table * kBlockSize + block % kEntriesInTable * 8, missing);
}

std::optional<cSparseIO::sRun> cVYMSparse3IO::Locate(uint64_t sector, uint64_t /*wanted*/)
{
    const std::optional<uint64_t> block = FindBlock(kDataTable, sector / kBlockSectors, eMissing::Leave);
    const cByteView states = ReadStates(sector); // up to the end of that block
    if (!block || states.IsEmpty())
        return {};

    const uint8_t state = states.U8(0);
    const auto count = static_cast<uint64_t>(
        std::ranges::find_if(states, [state](uint8_t other) { return other != state; }) - states.begin());
    if (state == kSectorUnknown && HasParent())
        return sRun{ePlace::Absent, count};
    return sRun{*block == 0 ? ePlace::Zeros : ePlace::Stored, count, *block + sector % kBlockSectors,
                HasParent() || state == kSectorWritten || state == kSectorHoldsData};
}

std::optional<cSparseIO::sRun> cVYMSparse3IO::Allocate(uint64_t sector)
{
    const std::optional<uint64_t> block = FindBlock(kDataTable, sector / kBlockSectors, eMissing::Append);
    if (!block)
        return {};
    return sRun{ePlace::Stored, kBlockSectors - sector % kBlockSectors, *block + sector % kBlockSectors};
}

bool cVYMSparse3IO::MarkWritten(uint64_t first, uint32_t count)
{
    return SetSectorStates(first, count, kSectorWritten) == count;
}

// --- The states

size_t cVYMSparse3IO::CountInImage(uint64_t first, size_t count) const
{
    const auto size = static_cast<uint64_t>(GetBlockCount());
    return first < size ? std::min(count, size - first) : 0;
}

// As many as stand in one sector of the file; none after a failure.
cByteView cVYMSparse3IO::ReadStates(uint64_t first)
{
    static constexpr std::array<uint8_t, kBlockSize> kUnknown{};
    const std::optional<uint64_t> block = FindBlock(stateTable_, first / kStatesInBlock, eMissing::Leave);
    if (!block)
        return {};
    return *block == 0 ? cByteView(kUnknown).Sub(first % kBlockSize)
                       : GetTables().Read(GetFile(), *block * kBlockSize + first % kStatesInBlock);
}

size_t cVYMSparse3IO::GetSectorStates(uint64_t first, std::span<uint8_t> states)
{
    const size_t count = CountInImage(first, states.size());
    size_t done = 0;
    while (done < count) {
        const auto held = GetTables().Lock();
        const cByteView piece = ReadStates(first + done).Sub(0, count - done);
        if (piece.IsEmpty())
            break;
        std::ranges::copy(piece, states.subspan(done).begin());
        done += piece.Size();
    }
    return done;
}

size_t cVYMSparse3IO::SetSectorStates(uint64_t first, size_t count, uint8_t state)
{
    const std::vector<uint8_t> states(std::min(count, kStatesInBlock), state);
    size_t done = 0;
    while (const size_t written = WriteSectorStates(first + done, cByteView(states).Sub(0, count - done)))
        done += written;
    return done;
}

size_t cVYMSparse3IO::WriteSectorStates(uint64_t first, cByteView states)
{
    const size_t count = IsReadOnly() ? 0 : CountInImage(first, states.Size());
    size_t done = 0;
    while (done < count) {
        const auto held = GetTables().Lock();
        const uint64_t inBlock = (first + done) % kStatesInBlock;
        const cByteView piece = states.Sub(done, std::min(count - done, kStatesInBlock - inBlock));
        const std::optional<uint64_t> block =
            FindBlock(stateTable_, (first + done) / kStatesInBlock, eMissing::Append);
        if (!block || !GetTables().Write(GetFile(), *block * kBlockSize + inBlock, piece))
            break;
        done += piece.Size();
    }
    return done;
}

} // namespace tessaro
