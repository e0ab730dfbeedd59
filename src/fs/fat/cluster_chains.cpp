#include "fs/fat/cluster_chains.h"

#include "base/zeros.h"
#include "fs/core/reading/tolerant_read.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace tessaro {
namespace {

bool HasEmptySector(cByteView piece)
{
    for (size_t at = 0; at < piece.Size(); at += kBlockSize) {
        if (IsZeroFilled(piece.Sub(at, kBlockSize)))
            return true;
    }
    return false;
}

// A piece of FAT12 has three sectors, of which one may be lost.
void FillLostSectors(std::span<uint8_t> piece, std::span<const uint8_t> copy)
{
    for (size_t at = 0; at < piece.size(); at += kBlockSize) {
        if (IsZeroFilled(piece.subspan(at, kBlockSize)))
            std::ranges::copy(copy.subspan(at, kBlockSize), piece.begin() + static_cast<ptrdiff_t>(at));
    }
}

} // namespace

uint32_t FatEntryAt(cByteView pieces, int entryBits, uint32_t index)
{
    const uint64_t at = index;
    switch (entryBits) {
    case 12:
        return index % 2 == 0 ? pieces.U16(at * 3 / 2) & 0xFFF : pieces.U16(at * 3 / 2) >> 4;
    case 16:
        return pieces.U16(at * 2);
    case 28:
        return pieces.U32(at * 4) & 0x0FFFFFFF;
    default:
        return pieces.U32(at * 4);
    }
}

cClusterChains::cClusterChains(std::shared_ptr<cBaseIO> volume, const sClusterLayout &layout)
    : volume_(std::move(volume)), layout_(layout)
{
    visited_.Create(uint64_t{layout.clusterCount} + kFirstCluster, false);
}

uint32_t cClusterChains::ReadFatEntry(uint32_t cluster)
{
    if (!layout_.HasCluster(cluster))
        return 0;
    const uint32_t piece = cluster / layout_.GetEntriesPerPiece();
    if (piece != loadedPiece_ && !LoadPiece(piece))
        return 0;
    return FatEntryAt(piece_, layout_.entryBits, cluster % layout_.GetEntriesPerPiece());
}

// The first copy counts, as for every system: when a disk was pulled out, the second may be older. But what
// the first has lost, the second may still have.
bool cClusterChains::LoadPiece(uint32_t number)
{
    const uint64_t offset = uint64_t{number} * layout_.GetPieceSize();
    if (offset >= layout_.fatSize)
        return false;

    const uint64_t size = std::min<uint64_t>(layout_.GetPieceSize(), layout_.fatSize - offset);
    loadedPiece_ = kNone;
    piece_ = {};
    eWorth best = eWorth::Empty;
    // A further copy can only help out where something is missing.
    for (uint32_t i = 0; i < layout_.fatCount && (best != eWorth::Sound || HasEmptySector(piece_)); ++i) {
        cPiece copy{}; // keeps zeros where a sector cannot be read
        const uint64_t start =
            layout_.fatStart + (layout_.firstFat + i) % layout_.fatCount * layout_.fatSize + offset;
        for (uint64_t at = 0; at < size; at += kBlockSize) {
            const auto sector = std::span(copy).subspan(at, kBlockSize);
            if (lostSectors_.contains(start + at))
                continue;
            if (ReadBytesTolerant(*volume_, start + at, sector, eBadSectors::Short) == kBlockSize)
                loadedPiece_ = number;
            else if (!volume_->IsGone())
                lostSectors_.insert(start + at);
        }
        const eWorth worth = Judge(copy, number);
        if (worth > best) {
            piece_ = copy;
            best = worth;
        } else if (worth == eWorth::Sound) {
            FillLostSectors(piece_, copy);
        }
    }
    return loadedPiece_ == number;
}

// A sector that was lost may read as zeros or as anything.
cClusterChains::eWorth cClusterChains::Judge(const cPiece &piece, uint32_t number) const
{
    constexpr uint32_t kReservedMarks = 8; // below the end marks, among them that of a bad cluster
    eWorth worth = eWorth::Empty;
    for (uint32_t i = 0; i < layout_.GetEntriesPerPiece(); ++i) {
        const uint32_t entry = FatEntryAt(piece, layout_.entryBits, i);
        if (entry == 0 || !layout_.HasCluster(number * layout_.GetEntriesPerPiece() + i))
            continue;
        if (!layout_.HasCluster(entry) && entry < layout_.GetEndMark() - kReservedMarks)
            return eWorth::Nonsense;
        worth = eWorth::Sound;
    }
    return worth;
}

sClusterChain cClusterChains::Follow(uint32_t first, uint64_t length)
{
    if (std::exchange(isMarking_, true))
        visited_.Fill(false); // a job was thrown out of the last call

    sClusterChain chain{.isWhole = length == 0};
    uint32_t runStart = first;
    uint32_t runLength = 0;
    const auto endRun = [&] {
        visited_.SetRange(runStart, runLength, true);
        chain.extents.AppendRun(static_cast<int64_t>(layout_.PositionOf(runStart)),
                                uint64_t{runLength} * layout_.clusterSize);
        runLength = 0;
    };

    uint64_t covered = 0;
    for (uint32_t cluster = first; !chain.isWhole;) {
        if (cluster != runStart + runLength) {
            endRun();
            runStart = cluster;
        }
        const uint32_t next = ReadFatEntry(cluster);
        if (next == 0 || visited_.TestBit(cluster)) {
            chain.unlisted = next == 0 ? cluster : 0;
            break;
        }
        ++runLength;
        covered += layout_.clusterSize;
        chain.isWhole = next >= layout_.GetEndMark() || covered >= length;
        cluster = next;
    }
    endRun();

    for (const sExtent &run : chain.extents.GetExtents()) {
        const uint64_t firstOfRun =
            (static_cast<uint64_t>(run.volumeOffset) - layout_.dataStart) / layout_.clusterSize +
            kFirstCluster;
        visited_.SetRange(firstOfRun, run.length / layout_.clusterSize, false);
    }
    isMarking_ = false;
    chain.extents.TruncateAt(length);
    return chain;
}

} // namespace tessaro
