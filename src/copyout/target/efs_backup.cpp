// All numbers are little-endian, all texts UTF-16:
//
//     0    4   0x100                              the stream of the keys:
//     4    8   "ROBS"                              20    4   30, the length of this header
//    12    8   0                                   24    8   "NTFS"
//                                                  32   12   0
//                                                  44    4   2, the length of the name
//                                                  48    2   0x1910, the name
//                                                  50    4   the length of the keys K + 16
//                                                  54    8   "GURE"
//                                                  62    4   0
//                                                  66    K   the keys
//
//   Then, for the stream of the data, 42 and the same with the name "::$DATA" of 14 bytes; and the data in
//   blocks of 65536 bytes, the last one filled up to a whole sector, each behind a header of 512 bytes:
//
//     0    4   length of the block with its header    24    4   496
//     4    8   "GURE"                                 28    8   length of its data, twice
//    12    4   0                                      36    4   0x10100000
//    16    8   its place in the file                  40    4   0x1010C
//                                                     44    4   length of the data, filled up

#include "copyout/target/efs_backup.h"

#include "base/rounding.h"
#include "fs/core/reading/requests.h"
#include "fs/core/reading/tolerant_read.h"
#include "fs/ntfs/ntfs_obj.h"
#include "io/views/subrange_io.h"
#include "scan/store/virtual_rfs.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace tessaro {
namespace {

constexpr uint64_t kBlockData = 65536;
constexpr uint64_t kBlockHead = 512;
constexpr size_t kHead = 66;
constexpr size_t kDataHead = 42;

// Writes numbers and texts one after the other.
template <size_t Size> class cHead {
public:
    cHead &Number(uint64_t value, size_t bytes)
    {
        for (size_t i = 0; i < bytes; ++i)
            bytes_[at_++] = static_cast<uint8_t>(value >> 8 * i);
        return *this;
    }
    cHead &Text(std::u16string_view text)
    {
        for (const char16_t unit : text)
            Number(unit, 2);
        return *this;
    }
    cHead &Zeros(size_t count)
    {
        at_ += count;
        return *this;
    }
    // Answers how much of the buffer it filled.
    size_t Read(uint64_t offset, std::span<uint8_t> buffer) const
    {
        const cByteView part = cByteView(bytes_).Sub(offset, buffer.size());
        std::ranges::copy(part, buffer.begin());
        return part.Size();
    }

private:
    std::array<uint8_t, Size> bytes_ = {};
    size_t at_ = 0;
};

cHead<kHead> MakeHead(uint64_t keysLength)
{
    cHead<kHead> head;
    head.Number(0x100, 4).Text(u"ROBS").Zeros(8);
    head.Number(30, 4).Text(u"NTFS").Zeros(12).Number(2, 4).Number(0x1910, 2);
    head.Number(keysLength + 16, 4).Text(u"GURE");
    return head;
}

cHead<kDataHead> MakeDataHead()
{
    cHead<kDataHead> head;
    head.Number(42, 4).Text(u"NTFS").Zeros(12).Number(14, 4).Text(u"::$DATA");
    return head;
}

cHead<kBlockHead> MakeBlockHead(uint64_t place, uint64_t length, uint64_t paddedLength)
{
    cHead<kBlockHead> head;
    head.Number(paddedLength + kBlockHead, 4).Text(u"GURE").Zeros(4).Number(place, 8);
    head.Number(496, 4).Number(length, 4).Number(length, 4).Number(0x10100000, 4).Number(0x0001010C, 4);
    head.Number(paddedLength, 4);
    return head;
}

} // namespace

std::optional<sEfsLayout> GetEfsLayout(const cFSObject &object, const cObjectHandle &data)
{
    if (const auto *file = dynamic_cast<const cNTFSObj *>(&data))
        return sEfsLayout{file->GetEfsLength(), file->GetEfsLength()};
    const auto *found = dynamic_cast<const cVirtualRFS *>(object.fileSystem);
    if (!found || found->GetScannedType() != eFsType::Ntfs ||
        (found->GetObjectFlags(object) & vrfs_flag::kEncrypted) == 0)
        return sEfsLayout();

    // A scan puts one byte between the keys and the data.
    for (const sExtent &run : data.GetExtents())
        if (run.volumeOffset == 0 && run.length == 1 && run.fileOffset > 0 && run.End() < data.GetSize())
            return sEfsLayout{run.fileOffset, run.End()};
    return std::nullopt;
}

cEFSFileDataFeed::cEFSFileDataFeed(std::unique_ptr<cObjectHandle> file, const sEfsLayout &layout,
                                   std::shared_ptr<cBaseIO> volume)
    : file_(std::move(file)), layout_(layout), volume_(std::move(volume)),
      dataSize_(file_->GetSize() - std::min(file_->GetSize(), layout.dataOffset)),
      paddedSize_(RoundUp(dataSize_, kBlockSize))
{
}

std::unique_ptr<cObjectHandle> cEFSFileDataFeed::Clone() const
{
    std::unique_ptr<cObjectHandle> file = file_->Clone();
    std::shared_ptr<cBaseIO> volume = volume_->Clone();
    if (!file || !volume)
        return nullptr;
    return std::make_unique<cEFSFileDataFeed>(std::move(file), layout_, std::move(volume));
}

uint64_t cEFSFileDataFeed::GetSize() const
{
    const uint64_t blocks = DivideUp(paddedSize_, kBlockData);
    return kHead + layout_.keysLength + kDataHead + paddedSize_ + blocks * kBlockHead;
}

size_t cEFSFileDataFeed::ReadAt(uint64_t offset, std::span<uint8_t> buffer)
{
    buffer = CutAtSize(buffer, offset, GetSize());
    size_t done = 0;
    while (done < buffer.size()) {
        const size_t came = ReadPart(offset + done, buffer.subspan(done));
        if (came == 0)
            break;
        done += came;
    }
    return done;
}

// Up to the end of the header, the keys or the data that the place belongs to.
size_t cEFSFileDataFeed::ReadPart(uint64_t offset, std::span<uint8_t> buffer)
{
    if (offset < kHead)
        return MakeHead(layout_.keysLength).Read(offset, buffer);
    offset -= kHead;
    if (offset < layout_.keysLength)
        return file_->ReadAt(offset, AtMost(buffer, layout_.keysLength - offset));
    offset -= layout_.keysLength;
    if (offset < kDataHead)
        return MakeDataHead().Read(offset, buffer);
    offset -= kDataHead;

    const uint64_t place = offset / (kBlockHead + kBlockData) * kBlockData;
    const uint64_t inBlock = offset % (kBlockHead + kBlockData);
    const uint64_t paddedLength = std::min(paddedSize_ - place, kBlockData);
    if (inBlock < kBlockHead)
        return MakeBlockHead(place, std::min(dataSize_ - place, kBlockData), paddedLength)
            .Read(inBlock, buffer);
    const uint64_t inData = inBlock - kBlockHead;
    return ReadData(place + inData, AtMost(buffer, paddedLength - inData));
}

size_t cEFSFileDataFeed::ReadData(uint64_t offset, std::span<uint8_t> buffer)
{
    if (offset < dataSize_)
        return file_->ReadAt(layout_.dataOffset + offset, AtMost(buffer, dataSize_ - offset));
    // The rest of the last sector.
    const int64_t last = file_->MapToDevice(layout_.dataOffset + dataSize_ - 1);
    if (last == kSparse) {
        std::ranges::fill(buffer, uint8_t{0});
        return buffer.size();
    }
    return ReadBytesTolerant(*volume_, static_cast<uint64_t>(last) + 1 + (offset - dataSize_), buffer);
}

std::unique_ptr<cObjectHandle> MakeEfsBackup(const cFSObject &object, std::unique_ptr<cObjectHandle> data,
                                             const sEfsLayout &layout)
{
    const sPartRecord &record = object.fileSystem->GetRecord();
    auto volume =
        std::make_shared<cSubrangeIO>(record.GetIO()->Clone(), static_cast<int64_t>(record.GetFirstBlock()));
    return std::make_unique<cEFSFileDataFeed>(std::move(data), layout, std::move(volume));
}

} // namespace tessaro
