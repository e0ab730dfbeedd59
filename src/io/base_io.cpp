/*
 * Turns requests for blocks or bytes into the calls that a device class answers. A request is
 * first cut to the blocks inside the device, so ReadRange and WriteRange get a range that exists
 * and is not empty. ReadBytes and WriteBytes split a byte range into whole blocks and parts of
 * blocks and go through ReadBlocksAt and WriteBlocks, so the same cut holds for them. Only
 * SeekBlock and ReadBlocks move the current block.
 */
#include "io/base_io.h"

#include "base/job.h"
#include "io/disk_wait.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace tessaro {
namespace {

// The name of each kind, by its code. Many are known by name only.
constexpr std::u16string_view kKindNames[] = {
    u"Unknown",
    u"No device",
    u"Windows disk",
    u"CD/DVD",
    u"Local Drive",
    u"WinCE storage",
    u"WinCE system storage",
    u"Disk image",
    u"Virtual RAID",
    u"Block device",
    u"VMware VMDK",
    u"VirtualPC VHD",
    u"Parallels HDD",
    u"MacOS DMG",
    u"Quarnel UCI",
    u"VYM Sparse image",
    u"VFS Virtual image",
    u"Remote storage",
    u"Storage component",
    u"Unknown",
    u"Unknown",
    u"Unknown",
    u"Read-once Imager",
    u"Windows named device",
    u"Logical volume",
    u"Externally-defined",
    u"Modified data I/O",
    u"Bad blocks map",
    u"Cached",
    u"Expert Witness Format",
    u"Chunked virtual disk",
    u"StorNext SAN backup",
    u"Synthetic",
    u"Mutated/Raw disk image",
    u"Mapped storage",
    u"Storage Spaces VDisk",
    u"Unknown",
    u"Hyper-V VHDX",
    u"SymphonySAN volume",
    u"HP LeftHand volume",
    u"HP EVA volume",
    u"Synology thin iSCSI",
    u"LVM2 Thin-provisioned",
    u"Expert Witness Format (v2)",
    u"vLUN",
    u"IBM StorWize5000 RAID",
    u"QCOW",
    u"QCOW2",
    u"VirtualBox VDI",
    u"macOS X DMG",
    u"R-Studio image",
    u"Inaccessible storage",
    u"Bad blocks pattern",
    u"Bad blocks mask",
    u"Sector Resize",
    u"Pattern filler",
    u"DeepSpar DDI/IP",
    u"VMware SeSparse",
    u"Transported",
    u"Quarnel UDP/IP",
    u"MRT DE Task",
    u"Device on QRNL KEXT",
    u"iSCSI",
    u"Disk image (chunks)",
    u"Expert Witness Format",
    u"Mapped storage",
    u"AFF4",
    u"VYM Sparse image",
    u"Storage imager",
    u"Disk image (sparse chunks)",
    u"Unknown",
    u"Apple SparseBundle",
    u"Sector Resize",
};
// A name is found by its position alone, so a row added or dropped further up shifts the names
// behind it; then the build stops here.
static_assert(kKindNames[static_cast<size_t>(eIOKind::SparseImage)] == u"VYM Sparse image");

// The part of a byte range that lies in the block where it begins.
struct sPiece {
    int64_t block;
    uint32_t skip; // bytes of the block before the range
    uint32_t length;

    // Offset 1000 with 100 bytes wanted gives block 1, skip 488 and length 24. The length is
    // computed from skip, so skip has to stay declared before it.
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
    const auto code = static_cast<size_t>(kind);
    // A code outside the table, a negative one too once it is cast, gets the name of code 0.
    return kKindNames[code < std::size(kKindNames) ? code : 0];
}

int64_t cBaseIO::SeekBlock(int64_t block)
{
    const int64_t size = GetBlockCount();
    // The position may stand at size itself, just behind the last block, where a read delivers
    // nothing.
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
    uint32_t got = inside == 0 ? 0 : ReadRange(first, buffer, inside, readMap);
    // Only a device that is gone is waited for; a bad block is answered at once with the shorter
    // count.
    if (got < inside && IsGone())
        cDiskWait::Until([&] {
            std::optional<cSubBitMap> map;
            if (readMap) {
                // The failed attempt may have cleared bits of blocks that are now asked for again,
                // and ReadRange expects them set. The sub-map begins at got, so that its bit 0
                // belongs to the first block of the rest.
                readMap->SetRange(got, inside - got, true);
                map.emplace(*readMap, got);
            }
            got += ReadRange(first + got, buffer + size_t{got} * kBlockSize, inside - got,
                             map ? &*map : nullptr);
            // A device that is back but has a bad block ends the wait as well.
            return got == inside || !IsGone();
        });
    // This also covers what the cut took away: 8 blocks asked where 5 remain leave bits 5 to 7
    // clear.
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
        // The answer is an index into the request, not a block of the device. Some blocks of the
        // failed run may have been written already.
        if (WriteBlocks(first + i, data + size_t{i} * kBlockSize, run) != run)
            return i;
    }
    return count;
}

uint32_t cBaseIO::ReadBytes(uint8_t *buffer, uint64_t offset, uint32_t length)
{
    uint32_t done = 0;
    while (done < length) {
        // From offset 500, 1100 bytes are read as 12 bytes of block 0, then blocks 1 and 2 in one
        // request, then 64 bytes of block 3.
        const sPiece piece(offset + done, length - done);
        if (piece.IsWhole()) {
            const uint32_t blocks = (length - done) / kBlockSize;
            const uint32_t got = ReadBlocksAt(piece.block, buffer + done, blocks);
            done += got * kBlockSize;
            if (got != blocks)
                break;
        } else {
            // A read delivers whole blocks, for which the caller's buffer may have no room at
            // either end of the range.
            std::array<uint8_t, kBlockSize> block;
            if (ReadBlocksAt(piece.block, block.data(), 1) != 1)
                break;
            std::memcpy(buffer + done, block.data() + piece.skip, piece.length);
            done += piece.length;
        }
    }
    return done;
}

// On false, the pieces before the failed one stay written.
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
            // The block is read first so that its bytes outside the range keep their values; if it
            // cannot be read, it is not written either.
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
    // Compared with what is left rather than by adding first and count, which could overflow.
    return size == kEndless ? count : static_cast<uint32_t>(std::min<int64_t>(count, size - first));
}

} // namespace tessaro
