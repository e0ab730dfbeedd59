#include "fs/ntfs/folder_index.h"

#include "fs/ntfs/sector_ends.h"

#include <algorithm>
#include <bit>

namespace tessaro {
namespace {

// A bit for each block.
constexpr uint64_t kLongestBitmap = 1 << 20;

std::optional<std::vector<uint8_t>> ReadIndexAttribute(cNtfsFileRecords &folder, eNtfsAttribute type,
                                                       uint64_t most)
{
    cNTFSObj value(folder.GetMft().GetVolume());
    return value.OpenAttribute(folder, type, kFolderIndexName) ? value.ReadAll(most) : std::nullopt;
}

// Whether the entries end with their mark, and not where a sector was lost.
bool IsWhole(const cNtfsIndexEntries &entries)
{
    auto entry = entries.begin();
    while (entry != entries.end())
        ++entry;
    return (*entry).IsEnd();
}

// The blocks of an index that are in use, one after the other.
class cIndexBlocks {
public:
    cIndexBlocks(cNTFSObj &allocation, const std::vector<uint8_t> &usedBlocks, uint32_t blockSize)
        : allocation_(allocation), used_(usedBlocks), blockSize_(blockSize)
    {
    }

    // The entries of the next block, valid until the next call. Damaged blocks give what is left of them.
    std::optional<cNtfsIndexEntries> Next();
    // Where the first damaged block lies on the volume.
    std::optional<int64_t> GetDamage() const { return damage_; }

private:
    // So much of $INDEX_ALLOCATION is read at once.
    static constexpr uint64_t kPieceSize = 1 << 20;
    // Behind so many bytes without a block there is none: the index only claims to go on.
    static constexpr uint64_t kMostLost = 16 << 20;

    std::span<uint8_t> ReadBlock(uint64_t at);

    cNTFSObj &allocation_;
    cByteView used_;
    uint32_t blockSize_;
    uint64_t next_ = 0;
    uint64_t lost_ = 0; // in a row
    std::vector<uint8_t> piece_;
    uint64_t pieceStart_ = 0;
    std::optional<int64_t> damage_;
};

std::optional<cNtfsIndexEntries> cIndexBlocks::Next()
{
    for (; next_ / 8 < used_.Size(); ++next_) {
        if ((used_.U8(next_ / 8) >> next_ % 8 & 1) == 0)
            continue;
        const uint64_t at = next_ * blockSize_;
        const auto entries = OpenIndexBlock(ReadBlock(at));
        if (!damage_ && (!entries || !IsWhole(*entries)))
            damage_ = allocation_.MapToDevice(at);
        if (entries) {
            ++next_;
            lost_ = 0;
            return entries;
        }
        lost_ += blockSize_;
        if (at >= allocation_.GetSize() || lost_ > kMostLost)
            break;
    }
    return std::nullopt;
}

// The index block at this offset of $INDEX_ALLOCATION, as far as it can be read.
std::span<uint8_t> cIndexBlocks::ReadBlock(uint64_t at)
{
    if (at < pieceStart_ || at + blockSize_ > pieceStart_ + piece_.size()) {
        const uint64_t size = allocation_.GetSize();
        piece_.resize(std::min(kPieceSize, size - std::min(size, at)));
        size_t came = allocation_.ReadAt(at, piece_);
        if (came < blockSize_) // a block with a bad sector comes alone
            came =
                allocation_.ReadAt(at, std::span(piece_).first(std::min<size_t>(piece_.size(), blockSize_)));
        piece_.resize(came);
        pieceStart_ = at;
    }
    const auto rest = std::span(piece_).subspan(at - pieceStart_);
    return rest.first(std::min<size_t>(rest.size(), blockSize_));
}

} // namespace

std::optional<cNtfsIndexEntries> GetIndexRootEntries(cByteView value)
{
    const cByteView node = value.Sub(16);
    const uint32_t start = node.U32(0);
    const uint32_t end = node.U32(4);
    if (start > end || !node.Has(0, end))
        return std::nullopt;
    return cNtfsIndexEntries(node.Sub(start, end - start));
}

std::optional<cNtfsIndexEntries> OpenIndexBlock(std::span<uint8_t> block)
{
    const cByteView bytes = block;
    if (!bytes.StartsWith("INDX") || !RestoreSectorEnds(block))
        return std::nullopt;
    return cNtfsIndexEntries(bytes.Sub(uint64_t{24} + bytes.U32(24)));
}

std::optional<int64_t> VisitFolderIndex(cNtfsFileRecords &folder,
                                        const std::function<bool(const cNtfsIndexEntries &)> &visit)
{
    const int64_t place = folder.GetMft().MapRecord(folder.GetNumber());
    // The root always stands in a record. Where that has lost a sector, the names before it count.
    const auto attribute = folder.Find(eNtfsAttribute::IndexRoot, kFolderIndexName);
    const cByteView value = attribute ? attribute->GetValue() : cByteView();
    const bool hasLostSector = folder.CountWhole(value) < value.Size();
    const std::vector<uint8_t> root(value.begin(), value.end());
    const auto entries = root.empty() ? std::nullopt : GetIndexRootEntries(root);
    if (!entries)
        return place;
    const std::optional<int64_t> damage =
        hasLostSector || !IsWhole(*entries) ? std::optional(place) : std::nullopt;
    if (!visit(*entries) || !folder.Find(eNtfsAttribute::IndexAllocation, kFolderIndexName))
        return damage;

    cNTFSObj allocation(folder.GetMft().GetVolume(), eBadSectors::Zeros);
    const uint32_t blockSize = cByteView(root).U32(8);
    const auto usedBlocks = ReadIndexAttribute(folder, eNtfsAttribute::Bitmap, kLongestBitmap);
    // An index larger than its volume would only repeat itself.
    if (!allocation.OpenAttribute(folder, eNtfsAttribute::IndexAllocation, kFolderIndexName) ||
        allocation.GetSize() > static_cast<uint64_t>(folder.GetMft().GetVolume()->GetByteSize()) ||
        !usedBlocks || !std::has_single_bit(blockSize))
        return place;
    cIndexBlocks blocks(allocation, *usedBlocks, blockSize);
    while (const auto block = blocks.Next()) {
        if (!visit(*block))
            return std::nullopt;
    }
    return damage ? damage : blocks.GetDamage();
}

} // namespace tessaro
