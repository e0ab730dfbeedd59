// The master file table of a volume: a file of records, one for each file, of which the first describes the
// table itself.

#pragma once

#include "fs/ntfs/mft_record.h"
#include "fs/ntfs/ntfs_obj.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace tessaro {

class cNtfsMft {
public:
    cNtfsMft(std::shared_ptr<cBaseIO> volume, uint32_t clusterSize, uint32_t recordSize);

    // Finds the table by its first record, or by the copy of that in the mirror. When neither tells where the
    // others are, they are taken to lie behind it, up to the end of the volume.
    bool Open(uint64_t firstRecord, uint64_t volumeEnd, uint64_t mirror = 0);
    bool IsAssumed() const { return isAssumed_; }
    bool UsedMirror() const { return usedMirror_; }
    // Reads through another view of the same volume from now on.
    void SetSource(std::shared_ptr<cBaseIO> volume);

    uint32_t GetClusterSize() const { return clusterSize_; }
    uint32_t GetRecordSize() const { return recordSize_; }
    uint64_t CountRecords() const { return data_.GetSize() / recordSize_; }
    // Where a record stands, counted from the volume's first byte; -1 when there is none.
    int64_t MapRecord(uint64_t number) const;
    // The pieces of the table that lie on a volume of that size, and no more of them than it has room for:
    // one with holes, or with the same clusters again and again, may claim to be of any length.
    cExtentMap MapPieces(uint64_t volumeSize) const;
    // The records as one long file.
    cNTFSObj &GetData() { return data_; }
    const std::shared_ptr<cBaseIO> &GetVolume() const { return volume_; }

    // False when the record cannot be read or is none. The mirror has the first ones, too.
    bool ReadRecord(uint64_t number, cNtfsMftRecord &record);
    // The same, or null. Valid until the next call; the last record is cached.
    const cNtfsMftRecord *GetRecord(uint64_t number);

private:
    // False when the record does not tell where all of the table is.
    bool OpenByRecord(uint64_t place);
    bool ReadMirroredRecord(uint64_t number, cNtfsMftRecord &record);

    std::shared_ptr<cBaseIO> volume_;
    uint32_t clusterSize_;
    uint32_t recordSize_;
    uint64_t mirror_ = 0; // where it begins; 0 when that is not known
    cNTFSObj data_;
    bool isAssumed_ = false;
    bool usedMirror_ = false;

    std::vector<uint8_t> buffer_;
    cNtfsMftRecord lastRecord_;
    uint64_t lastNumber_ = UINT64_MAX;
};

} // namespace tessaro
