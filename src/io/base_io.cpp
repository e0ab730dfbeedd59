#include "io/base_io.h"

#include "base/job.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace tessaro {
namespace {

constexpr std::pair<eIOKind, std::u16string_view> kKindNames[] = {
    {eIOKind::NoDevice, u"No device"},
    {eIOKind::WindowsDisk, u"Windows disk"},
    {eIOKind::DiskImage, u"Disk image"},
    {eIOKind::VirtualRaid, u"Virtual RAID"},
    {eIOKind::Vmdk, u"VMware VMDK"},
    {eIOKind::Vhd, u"VirtualPC VHD"},
    {eIOKind::StorageComponent, u"Storage component"},
    {eIOKind::NamedDevice, u"Windows named device"},
    {eIOKind::LogicalVolume, u"Logical volume"},
    {eIOKind::ModifiedData, u"Modified data I/O"},
    {eIOKind::Cached, u"Cached"},
    {eIOKind::MappedStorage, u"Mapped storage"},
    {eIOKind::Vhdx, u"Hyper-V VHDX"},
    {eIOKind::Inaccessible, u"Inaccessible storage"},
    {eIOKind::SparseImage, u"VYM Sparse image"},
};

// The part of a byte range that lies in the block where it begins.
struct sPiece {
    int64_t block;
    uint32_t skip; // bytes of the block before the range
    uint32_t length;

    sPiece(uint64_t offset, uint32_t wanted)
        : block(static_cast<int64_t>(offset / kBlockSize)), skip(offset % kBlockSize),
          length(std::min(wanted, kBlockSize - skip))
    {
    }
    bool IsWhole() const { return length == kBlockSize; }
};

} // namespace

std::u16string_view GetIOKindName(eIOKind kind)
{
    for (const auto &[known, name] : kKindNames)
        if (known == kind)
            return name;
    return u"Unknown";
}

int64_t cBaseIO::SeekBlock(int64_t block)
{
    const int64_t size = GetBlockCount();
    currentBlock_ = std::max<int64_t>(0, size == kEndless ? block : std::min(block, size));
    return currentBlock_;
}

uint32_t cBaseIO::ReadBlocks(uint8_t *buffer, uint32_t count, cBitMap *readMap)
{
    const uint32_t got = ReadBlocksAt(currentBlock_, buffer, count, readMap);
    currentBlock_ += got;
    return got;
}

uint32_t cBaseIO::ReadBlocksAt(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap)
{
    cJob::IsCurrentStopRequested(); // throws a job out that was asked and did not stop

    if (readMap)
        readMap->SetRange(0, count, true);
    const uint32_t inside = CountInside(first, count);
    const uint32_t got = inside == 0 ? 0 : ReadRange(first, buffer, inside, readMap);
    if (readMap)
        readMap->SetRange(got, count - got, false);
    return got;
}

uint32_t cBaseIO::WriteBlocks(int64_t first, const uint8_t *data, uint32_t count)
{
    const uint32_t inside = isReadOnly_ ? 0 : CountInside(first, count);
    return inside == 0 ? 0 : WriteRange(first, data, inside);
}

uint32_t cBaseIO::WriteBlocksMasked(int64_t first, const uint8_t *data, uint32_t count, const cBitMap *mask)
{
    if (!mask)
        return WriteBlocks(first, data, count);

    uint32_t run = 0;
    for (uint32_t i = 0; mask->AnySet(i, count - i); i += run) {
        i += static_cast<uint32_t>(mask->CountClearRun(i, count));
        run = static_cast<uint32_t>(mask->CountSetRun(i, count));
        if (WriteBlocks(first + i, data + size_t{i} * kBlockSize, run) != run)
            return i;
    }
    return count;
}

uint32_t cBaseIO::ReadBytes(uint8_t *buffer, uint64_t offset, uint32_t length)
{
    uint32_t done = 0;
    while (done < length) {
        const sPiece piece(offset + done, length - done);
        if (piece.IsWhole()) {
            const uint32_t blocks = (length - done) / kBlockSize;
            const uint32_t got = ReadBlocksAt(piece.block, buffer + done, blocks);
            done += got * kBlockSize;
            if (got != blocks)
                break;
        } else {
            std::array<uint8_t, kBlockSize> block;
            if (ReadBlocksAt(piece.block, block.data(), 1) != 1)
                break;
            std::memcpy(buffer + done, block.data() + piece.skip, piece.length);
            done += piece.length;
        }
    }
    return done;
}

bool cBaseIO::WriteBytes(const uint8_t *data, uint64_t offset, uint32_t length)
{
    uint32_t done = 0;
    while (done < length) {
        const sPiece piece(offset + done, length - done);
        if (piece.IsWhole()) {
            const uint32_t blocks = (length - done) / kBlockSize;
            if (WriteBlocks(piece.block, data + done, blocks) != blocks)
                return false;
            done += blocks * kBlockSize;
        } else {
            std::array<uint8_t, kBlockSize> block;
            if (ReadBlocksAt(piece.block, block.data(), 1) != 1)
                return false;
            std::memcpy(block.data() + piece.skip, data + done, piece.length);
            if (WriteBlocks(piece.block, block.data(), 1) != 1)
                return false;
            done += piece.length;
        }
    }
    return true;
}

// How many blocks of the request lie inside the device.
uint32_t cBaseIO::CountInside(int64_t first, uint32_t count) const
{
    const int64_t size = GetBlockCount();
    if (first < 0 || (size != kEndless && first >= size))
        return 0;
    return size == kEndless ? count : static_cast<uint32_t>(std::min<int64_t>(count, size - first));
}

} // namespace tessaro
