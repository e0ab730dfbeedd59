// The data of a file on NTFS, or of any of its attributes: small data lies in the file's record, other data
// in runs of clusters, and that may be compressed.
//
// Compressed data is kept in units of a few clusters. A unit has all its clusters when it did not become
// smaller; else its first clusters hold the compressed data and the others lie nowhere; all of a unit of
// zeros lies nowhere.
//
// An encrypted file is read as it is stored: first the keys that come with it, then the data. Nothing is
// decrypted.

#pragma once

#include "base/byte_view.h"
#include "fs/core/object_handle.h"
#include "fs/ntfs/mft_record.h"
#include "fs/ntfs/reparse_point.h"

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

namespace tessaro {

class cNtfsFileRecords;

class cNTFSObj : public cDirectlyMappedObjectHandle {
public:
    static constexpr uint64_t kLargestUnit = 1 << 20;

    // Runs that are known already; compressed when there is a unit size.
    explicit cNTFSObj(std::shared_ptr<cBaseIO> volume, eBadSectors badSectors = eBadSectors::AsSet,
                      cExtentMap extents = {}, uint64_t size = 0, uint32_t unitSize = 0);

    // Adds the data of an attribute behind what is there. False when not all of it was found; its size and
    // what was found of it stay.
    bool OpenAttribute(cNtfsFileRecords &file, eNtfsAttribute type, std::u16string_view name = {});
    // The same for an encrypted file: its keys, then its data.
    bool OpenEncrypted(cNtfsFileRecords &file);
    // Reads no zeros for data that is kept elsewhere. False when that is all of it.
    bool LoseDataElsewhere(const cNtfsReparsePoint &reparse, bool isFetchedWhenRead);

    size_t ReadAt(uint64_t offset, std::span<uint8_t> buffer) override;
    bool HasGivenFiller() const override { return hasGivenFiller_; }
    int64_t MapToDevice(uint64_t offset) const override;
    const cExtentMap *GetPlainRuns() const override;
    sHole FindHole(uint64_t offset) const override;
    bool IsSameAs(const cObjectHandle &other) const override;
    std::unique_ptr<cObjectHandle> Clone() const override { return CloneOf(*this); }

    // 0 when the data is not compressed.
    uint32_t GetUnitSize() const { return unitSize_; }
    // How much of an encrypted file are its keys.
    uint64_t GetEfsLength() const { return efsLength_; }

private:
    bool AddValue(const cNtfsFileRecords &file, cByteView value);
    bool AddRuns(cNtfsFileRecords &file, const cNtfsAttribute &first);
    bool AddFragments(cNtfsFileRecords &file, cNtfsAttribute fragment, uint64_t start, uint64_t length);

    size_t ReadUnits(uint64_t offset, std::span<uint8_t> buffer);
    bool Unpack(uint64_t start, uint64_t packedSize, std::span<uint8_t> unit);
    uint64_t GetPackedSize(uint64_t start) const;

    std::vector<uint8_t> resident_; // stands before the runs
    int64_t residentPlace_ = kSparse;
    uint64_t wholeResident_ = 0; // of them; behind those a sector of the record was lost
    uint64_t efsLength_ = 0;

    uint32_t unitSize_ = 0;
    uint64_t written_ = UINT64_MAX; // behind it compressed data is zeros, whatever the clusters hold
    std::vector<uint8_t> unit_;     // the one that was unpacked last, for reads of less
    std::vector<uint8_t> packed_;
    uint64_t unitStart_ = UINT64_MAX;
    uint64_t badUnitStart_ = UINT64_MAX; // is not read again and again
    bool hasGivenFiller_ = false;
};

// The compressed data of a file that a scan found; null for a unit size that no volume has.
std::unique_ptr<cNTFSObj> RestoreNtfsObjHandle(std::shared_ptr<cBaseIO> volume, cExtentMap extents,
                                               uint64_t size, uint64_t unitSize);

} // namespace tessaro
