#include "fs/btrfs/btrfs_handle.h"

#include "base/codecs/block_codecs.h"
#include "fs/btrfs/data_io.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr size_t kHeaderSize = 21;
constexpr size_t kRecordSize = 32;
constexpr uint64_t kLongestDecoded = 16 << 20; // Linux compresses 128 KiB at a time
constexpr uint32_t kUsualSectorSize = 4096;

enum eExtentType : uint8_t { Inline = 0, Regular = 1, Preallocated = 2 };

// The total length u32, then segments: a length u32 and a stream. No length lies across two sectors.
sDecoded DecodeLzoSegments(cByteView stored, std::span<uint8_t> output, uint32_t sectorSize)
{
    const uint64_t total = stored.U32(0);
    size_t size = 0;
    for (uint64_t at = 4; at < total;) {
        const uint32_t length = stored.U32(at);
        const sDecoded segment = DecodeLzo1x(stored.Sub(at + 4, length), output.subspan(size));
        size += segment.size;
        at += 4 + uint64_t{length};
        if (!segment.isWhole || at > total)
            return {size, false};
        if (const uint64_t left = sectorSize - at % sectorSize; left < 4)
            at += left;
    }
    return {size, size > 0};
}

eBtrfsCodec CodecOf(cByteView item)
{
    return item.U8(17) != 0 || item.U16(18) != 0 ? eBtrfsCodec::Unknown : eBtrfsCodec{item.U8(16)};
}

std::optional<sBtrfsExtent> ParseInline(uint64_t fileOffset, cByteView item, uint32_t nodeSize)
{
    const cByteView data = item.Sub(kHeaderSize);
    const sBtrfsExtent extent{.fileOffset = fileOffset,
                              .length = item.U64(8),
                              .codec = CodecOf(item),
                              .decodedLength = nodeSize, // the stream may go on to the end of the sector
                              .inlineData = {data.begin(), data.end()}};
    // An empty file may have an item without data. One with data and no length was overwritten by zeros.
    if (data.IsEmpty() != (extent.length == 0) ||
        extent.length > (extent.codec == eBtrfsCodec::None ? data.Size() : nodeSize))
        return std::nullopt;
    return extent;
}

std::optional<sBtrfsExtent> ParseRecord(uint64_t fileOffset, cByteView item, cByteView record)
{
    sBtrfsExtent extent{fileOffset, record.U64(24), item.U8(20) == Preallocated ? 0 : record.U64(0),
                        CodecOf(item)};
    const uint64_t decodedLength = item.U64(8);
    const uint64_t skipped = record.U64(16);
    // A wiped sector that ends or begins in the item takes one of its lengths. What is left of it would pass
    // for a hole, or its stream for plain data.
    if (extent.length == 0 || (decodedLength == 0 && extent.address != 0) ||
        std::max({extent.address, extent.length, skipped}) >= cExtentMap::kLongest)
        return std::nullopt;
    if (extent.codec != eBtrfsCodec::None) {
        extent.storedLength = record.U64(8);
        extent.decodedLength = decodedLength;
        extent.skipped = skipped;
    } else if (extent.address != 0) {
        extent.address += skipped;
    }
    return extent;
}

bool IsPlain(const sBtrfsExtent &extent)
{
    return extent.codec == eBtrfsCodec::None && extent.inlineData.empty();
}

} // namespace

bool AddBtrfsExtent(std::vector<sBtrfsExtent> &extents, uint64_t fileOffset, cByteView item,
                    uint32_t nodeSize)
{
    const auto add = [&](std::optional<sBtrfsExtent> extent) {
        if (!extent || fileOffset >= cExtentMap::kLongest * 2 ||
            (!extents.empty() && fileOffset < extents.back().End()))
            return false;
        fileOffset = extent->End();
        if (extent->address != 0 || !extent->inlineData.empty())
            extents.push_back(std::move(*extent));
        return true;
    };
    if (item.U8(20) == Inline)
        return item.Has(0, kHeaderSize) && add(ParseInline(fileOffset, item, nodeSize));
    if (item.U8(20) > Preallocated || !item.Has(kHeaderSize, kRecordSize))
        return false;
    for (size_t at = kHeaderSize; item.Has(at, kRecordSize); at += kRecordSize) {
        if (!add(ParseRecord(fileOffset, item, item.Sub(at))))
            return false;
    }
    return true;
}

sDecoded DecodeBtrfsExtent(eBtrfsCodec codec, cByteView stored, std::span<uint8_t> output,
                           uint32_t sectorSize)
{
    switch (codec) {
    case eBtrfsCodec::None:
        std::ranges::copy(stored.Sub(0, output.size()), output.begin());
        return {std::min(stored.Size(), output.size()), true};
    case eBtrfsCodec::Zlib:
        return DecodeZlib(stored, output);
    case eBtrfsCodec::Lzo:
        return DecodeLzoSegments(stored, output, sectorSize);
    case eBtrfsCodec::Zstd:
        return DecodeZstdFrame(stored, output);
    default:
        return {};
    }
}

cBTRFSHandle::cBTRFSHandle(std::shared_ptr<cBaseIO> source, std::vector<sBtrfsExtent> extents, uint64_t size,
                           uint32_t sectorSize)
    : cDecodingHandle(size), source_(std::move(source)), extents_(std::move(extents)), sectorSize_(sectorSize)
{
    std::erase_if(extents_, [size](const sBtrfsExtent &extent) { return extent.fileOffset >= size; });
}

std::span<const sBtrfsExtent> cBTRFSHandle::GetExtentsFrom(uint64_t offset) const
{
    return {std::ranges::upper_bound(extents_, offset, {}, &sBtrfsExtent::End), extents_.end()};
}

cDecodingHandle::sRead cBTRFSHandle::ReadPiece(uint64_t offset, std::span<uint8_t> buffer)
{
    const auto extents = GetExtentsFrom(offset);
    if (extents.empty() || offset < extents.front().fileOffset)
        return ReadHole((extents.empty() ? GetSize() : extents.front().fileOffset) - offset, buffer);

    const sBtrfsExtent &extent = extents.front();
    if (IsPlain(extent))
        return ReadPlain(*source_, extent.address + (offset - extent.fileOffset), extent.End() - offset,
                         buffer);
    if (std::max(extent.storedLength, extent.decodedLength) > kLongestDecoded)
        return {};
    const sBlock block{extent.fileOffset, extent.length, extent.decodedLength, extent.skipped};
    return ReadDecoded(block, offset, buffer, [&](std::span<uint8_t> output) {
        const std::vector<uint8_t> stored =
            !extent.inlineData.empty() ? extent.inlineData
                                       : ReadStoredBytes(*source_, extent.address, extent.storedLength);
        return DecodeBtrfsExtent(extent.codec, stored, output, sectorSize_);
    });
}

int64_t cBTRFSHandle::MapToVolume(uint64_t address) const
{
    const auto *data = dynamic_cast<const cBtrfsDataIO *>(source_.get());
    return data ? data->GetLogical().MapToVolume(address) : static_cast<int64_t>(address);
}

int64_t cBTRFSHandle::MapToDevice(uint64_t offset) const
{
    const auto extents = GetExtentsFrom(offset);
    if (extents.empty() || offset < extents.front().fileOffset || !IsPlain(extents.front()))
        return kSparse;
    return MapToVolume(extents.front().address + (offset - extents.front().fileOffset));
}

std::span<const sExtent> cBTRFSHandle::GetExtents() const
{
    if (!runs_.empty())
        return runs_;
    for (const sBtrfsExtent &extent : extents_) {
        const int64_t place = extent.inlineData.empty() ? MapToVolume(extent.address) : kSparse;
        if (place != kSparse)
            runs_.push_back(
                {extent.fileOffset, place, IsPlain(extent) ? extent.length : extent.storedLength});
    }
    return runs_;
}

sHole cBTRFSHandle::FindHole(uint64_t offset) const
{
    for (const sBtrfsExtent &extent : GetExtentsFrom(offset)) {
        if (offset < extent.fileOffset)
            return {offset, extent.fileOffset};
        offset = extent.End();
    }
    return {std::min(offset, GetSize()), GetSize()};
}

bool cBTRFSHandle::IsSameAs(const cObjectHandle &other) const
{
    const auto *file = dynamic_cast<const cBTRFSHandle *>(&other);
    return file && GetSize() == file->GetSize() && extents_ == file->extents_ &&
           source_->IsSameSource(*file->source_);
}

std::unique_ptr<cObjectHandle> cBTRFSHandle::Clone() const
{
    std::shared_ptr<cBaseIO> source = source_->Clone();
    return source ? std::make_unique<cBTRFSHandle>(std::move(source), extents_, GetSize(), sectorSize_)
                  : nullptr;
}

std::unique_ptr<cObjectHandle> RestoreBtrfsHandle(std::shared_ptr<cBaseIO> volume, const cExtentMap &runs,
                                                  uint64_t size, uint32_t codec)
{
    if (!volume || runs.GetExtents().empty() || codec > static_cast<uint32_t>(eBtrfsCodec::Zstd))
        return nullptr;
    std::vector<sBtrfsExtent> extents;
    uint64_t end = 0;
    for (const sExtent &run : runs.GetExtents()) {
        if (run.fileOffset > end && runs.GetGaps() == eGaps::Lost)
            extents.push_back({end, run.fileOffset - end, 0, eBtrfsCodec::Unknown});
        if (!run.IsSparse()) {
            extents.push_back({run.fileOffset, run.length, static_cast<uint64_t>(run.volumeOffset)});
        } else if (codec != 0 && !extents.empty() && IsPlain(extents.back()) &&
                   extents.back().End() == run.fileOffset) {
            sBtrfsExtent &extent = extents.back();
            extent.codec = static_cast<eBtrfsCodec>(codec);
            extent.storedLength = extent.length;
            extent.decodedLength = extent.length += run.length;
        }
        end = run.End();
    }
    if (end < size && runs.GetGaps() == eGaps::Lost)
        extents.push_back({end, size - end, 0, eBtrfsCodec::Unknown});
    return std::make_unique<cBTRFSHandle>(std::move(volume), std::move(extents), size, kUsualSectorSize);
}

} // namespace tessaro
