#include "fs/ntfs/mft.h"

#include "fs/ntfs/file_records.h"

#include <algorithm>

namespace tessaro {

cNtfsMft::cNtfsMft(std::shared_ptr<cBaseIO> volume, uint32_t clusterSize, uint32_t recordSize)
    : volume_(volume), clusterSize_(clusterSize), recordSize_(recordSize),
      data_(std::move(volume), eBadSectors::Zeros), buffer_(recordSize)
{
}

bool cNtfsMft::Open(uint64_t firstRecord, uint64_t volumeEnd, uint64_t mirror)
{
    mirror_ = mirror;
    if (OpenByRecord(firstRecord))
        return true;
    if (cNtfsMft copy(volume_, clusterSize_, recordSize_); mirror != 0 && copy.OpenByRecord(mirror)) {
        data_ = std::move(copy.data_);
        isAssumed_ = false;
        return usedMirror_ = true;
    }
    if (isAssumed_ && data_.GetExtents().empty() && firstRecord < volumeEnd) {
        cExtentMap rest;
        rest.AppendRun(static_cast<int64_t>(firstRecord), volumeEnd - firstRecord);
        data_ = cNTFSObj(volume_, eBadSectors::Zeros, rest, rest.GetEnd());
    }
    return isAssumed_;
}

bool cNtfsMft::OpenByRecord(uint64_t place)
{
    if (ReadBytesTolerant(*volume_, place, buffer_, eBadSectors::Zeros) < recordSize_)
        return false;
    const cByteView bytes = buffer_;
    const bool isFirst = (bytes.StartsWith("FILE") || bytes.StartsWith("BAAD")) && bytes.U32(44) == 0;

    cNtfsMftRecord record;
    record.Load(buffer_);
    cNtfsFileRecords file(*this, 0, record);
    const bool isWhole = data_.OpenAttribute(file, eNtfsAttribute::Data);
    isAssumed_ = isFirst && !isWhole;
    return isWhole;
}

void cNtfsMft::SetSource(std::shared_ptr<cBaseIO> volume)
{
    volume_ = volume;
    data_.SetSource(std::move(volume));
}

int64_t cNtfsMft::MapRecord(uint64_t number) const
{
    return number < CountRecords() ? data_.MapToDevice(number * recordSize_) : -1;
}

cExtentMap cNtfsMft::MapPieces(uint64_t volumeSize) const
{
    cExtentMap pieces;
    uint64_t room = volumeSize;
    for (const sExtent &piece : data_.GetExtents()) {
        const auto place = static_cast<uint64_t>(piece.volumeOffset);
        if (piece.IsSparse() || place >= volumeSize || piece.fileOffset >= data_.GetSize() || room == 0)
            continue;
        const uint64_t length =
            std::min({piece.length, data_.GetSize() - piece.fileOffset, volumeSize - place, room});
        pieces.InsertRun(piece.fileOffset, piece.volumeOffset, length);
        room -= length;
    }
    return pieces;
}

bool cNtfsMft::ReadRecord(uint64_t number, cNtfsMftRecord &record)
{
    if (number >= CountRecords())
        return false;
    const bool isThere = data_.ReadAt(number * recordSize_, buffer_) == recordSize_ && record.Load(buffer_);
    if (isThere && record.CountWhole(record.GetBytes()) == record.GetBytes().Size())
        return true;
    cNtfsMftRecord mirrored;
    if (!ReadMirroredRecord(number, mirrored))
        return isThere;
    record = std::move(mirrored);
    return true;
}

bool cNtfsMft::ReadMirroredRecord(uint64_t number, cNtfsMftRecord &record)
{
    const uint64_t mirrored = std::max(4 * recordSize_, clusterSize_) / recordSize_;
    return mirror_ != 0 && number < mirrored &&
           ReadBytesTolerant(*volume_, mirror_ + number * recordSize_, buffer_) == recordSize_ &&
           record.Load(buffer_);
}

const cNtfsMftRecord *cNtfsMft::GetRecord(uint64_t number)
{
    if (number == lastNumber_)
        return &lastRecord_;
    lastNumber_ = ReadRecord(number, lastRecord_) ? number : UINT64_MAX;
    return number == lastNumber_ ? &lastRecord_ : nullptr;
}

} // namespace tessaro
