// The data of an opened object: bytes that can be read from any place.
//
// A handle reads through the I/O object of its file system's partition, so it serves the thread that opened
// it and must not outlive the partition tree. OpenSourceView gives it a view of its own, and then it may go
// anywhere.

#pragma once

#include "fs/core/extent_map.h"
#include "fs/core/tolerant_read.h"
#include "io/base_io.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace tessaro {

class cObjectHandle {
public:
    virtual ~cObjectHandle() = default;

    virtual uint64_t GetSize() const = 0;
    // Reads from `offset` on, across holes, up to the size. The answer is short only at the end or before a
    // place that cannot be read.
    virtual size_t ReadAt(uint64_t offset, uint8_t *buffer, size_t length) = 0;

    // The same with a position that moves along.
    size_t Read(uint8_t *buffer, size_t length);
    uint64_t Seek(uint64_t offset); // the new position, at most the size
    uint64_t Tell() const { return position_; }

    // Where a byte of the object lies, counted from the volume's first byte; kSparse when it lies nowhere as
    // it is (a hole, small data inside a record, compressed data).
    virtual int64_t MapToDevice(uint64_t /*offset*/) const { return kSparse; }
    // The runs, when the data lies on the volume as it is read; empty otherwise.
    virtual std::span<const sExtent> GetExtents() const { return {}; }

    virtual std::unique_ptr<cObjectHandle> Clone() const = 0;
    virtual bool OpenSourceView() { return true; }

private:
    uint64_t position_ = 0;
};

// Data that lies in runs on the volume. Handles that decode what they read derive from it.
class cDirectlyMappedObjectHandle : public cObjectHandle {
public:
    // Bytes behind the last run, up to `size`, read as zeros.
    cDirectlyMappedObjectHandle(cBaseIO &volume, cExtentMap extents, uint64_t size, eBadSectors badSectors);

    uint64_t GetSize() const override { return size_; }
    size_t ReadAt(uint64_t offset, uint8_t *buffer, size_t length) override;
    int64_t MapToDevice(uint64_t offset) const override { return extents_.MapOffset(offset); }
    std::span<const sExtent> GetExtents() const override { return extents_.GetExtents(); }
    std::unique_ptr<cObjectHandle> Clone() const override;
    bool OpenSourceView() override;

protected:
    cDirectlyMappedObjectHandle(const cDirectlyMappedObjectHandle &other);

    cExtentMap extents_;
    uint64_t size_ = 0;
    eBadSectors badSectors_ = eBadSectors::Short;

private:
    cBaseIO *volume_; // a view whose first byte is the volume's
    std::shared_ptr<cBaseIO> ownView_;
};

// Data that the file system holds in memory: small files inside their records, attributes, nothing at all.
class cStoredObjectHandle : public cObjectHandle {
public:
    explicit cStoredObjectHandle(std::vector<uint8_t> data = {}) : data_(std::move(data)) {}

    uint64_t GetSize() const override { return data_.size(); }
    size_t ReadAt(uint64_t offset, uint8_t *buffer, size_t length) override;
    std::unique_ptr<cObjectHandle> Clone() const override
    {
        return std::make_unique<cStoredObjectHandle>(data_);
    }

private:
    std::vector<uint8_t> data_;
};

} // namespace tessaro
