// The data of an opened object: bytes that can be read from any place.
//
// A handle keeps alive what it reads through, so it may outlive its file system. But it shares that with the
// file system and with the other handles, and so belongs to the same thread. A Clone reads through a view of
// its own and may go to another thread.

#pragma once

#include "fs/core/reading/extent_map.h"
#include "fs/core/reading/tolerant_read.h"
#include "io/base_io.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace tessaro {

// Bytes of an object that read as zeros and lie nowhere.
struct sHole {
    uint64_t first = 0;
    uint64_t end = 0;

    friend bool operator==(const sHole &, const sHole &) = default;
};

class cObjectHandle {
public:
    virtual ~cObjectHandle() = default;

    virtual uint64_t GetSize() const = 0;
    // Reads from `offset` on, across holes, up to the size. The answer is short only at the end or before a
    // place that cannot be read; the rest of the buffer is undefined then.
    virtual size_t ReadAt(uint64_t offset, std::span<uint8_t> buffer) = 0;

    // Whether a read so far gave a filler in place of data that does not decode, and counted it as read.
    virtual bool HasGivenFiller() const { return false; }

    // All of it; nothing when it is longer than `most`, or any of it cannot be read. For metadata whose
    // format says how long it may be.
    std::optional<std::vector<uint8_t>> ReadAll(uint64_t most);

    // Whether the data lies in runs on the volume, decoded or not.
    virtual bool IsDirectlyMapped() const { return false; }
    // Where a byte of the object lies, counted from the volume's first byte; kSparse when it does not lie
    // there as it reads (a hole, compressed data).
    virtual int64_t MapToDevice(uint64_t /*offset*/) const { return kSparse; }
    // What the object's data takes on the volume, compressed or not; nothing for data inside a record.
    virtual std::span<const sExtent> GetExtents() const { return {}; }

    // Runs that read exactly as this handle does; null when its data lies elsewhere or has to be decoded.
    virtual const cExtentMap *GetPlainRuns() const { return nullptr; }
    // The first hole from the offset on; an empty one at the object's end when none is known.
    virtual sHole FindHole(uint64_t /*offset*/) const { return {GetSize(), GetSize()}; }

    // Whether the other one is of the same kind and has the same data from the same place.
    virtual bool IsSameAs(const cObjectHandle & /*other*/) const { return false; }
    // The same data for another thread; null when there is no second view to be had.
    virtual std::unique_ptr<cObjectHandle> Clone() const = 0;

protected:
    cObjectHandle() = default;
    cObjectHandle(const cObjectHandle &) = default;
    cObjectHandle &operator=(const cObjectHandle &) = default;
};

// Data that lies in runs on the volume; their map says whether a gap reads as zeros or ends the read. Handles
// that decode what they read derive from it, and have neither plain runs nor holes unless they say so.
class cDirectlyMappedObjectHandle : public cObjectHandle {
public:
    // The volume is a view whose first byte is the volume's.
    cDirectlyMappedObjectHandle(std::shared_ptr<cBaseIO> volume, cExtentMap extents, uint64_t size,
                                eBadSectors badSectors = eBadSectors::AsSet);

    uint64_t GetSize() const override { return size_; }
    size_t ReadAt(uint64_t offset, std::span<uint8_t> buffer) override;
    bool IsDirectlyMapped() const override { return true; }
    int64_t MapToDevice(uint64_t offset) const override { return extents_.MapOffset(offset); }
    std::span<const sExtent> GetExtents() const override { return extents_.GetExtents(); }
    const cExtentMap *GetPlainRuns() const override;
    sHole FindHole(uint64_t offset) const override;
    bool IsSameAs(const cObjectHandle &other) const override;
    std::unique_ptr<cObjectHandle> Clone() const override { return CloneOf(*this); }

    // Reads through another view of the same volume from now on.
    void SetSource(std::shared_ptr<cBaseIO> volume) { volume_ = std::move(volume); }

protected:
    // A Clone for derived classes, which must be copyable.
    template <class Handle> static std::unique_ptr<cObjectHandle> CloneOf(const Handle &handle)
    {
        std::shared_ptr<cBaseIO> ownView = handle.volume_->Clone();
        if (!ownView)
            return nullptr;
        auto clone = std::make_unique<Handle>(handle);
        clone->SetSource(std::move(ownView));
        return clone;
    }

    sHole FindHoleInRuns(uint64_t offset) const;

    std::shared_ptr<cBaseIO> volume_;
    cExtentMap extents_;
    uint64_t size_;
    eBadSectors badSectors_;
};

// Data that the file system holds in memory: small files inside their records, attributes, nothing at all.
class cStoredObjectHandle : public cObjectHandle {
public:
    explicit cStoredObjectHandle(std::vector<uint8_t> data = {}) : data_(std::move(data)) {}
    explicit cStoredObjectHandle(cByteView data) : data_(data.begin(), data.end()) {}

    uint64_t GetSize() const override { return data_.size(); }
    size_t ReadAt(uint64_t offset, std::span<uint8_t> buffer) override;
    bool IsSameAs(const cObjectHandle &other) const override;
    std::unique_ptr<cObjectHandle> Clone() const override
    {
        return std::make_unique<cStoredObjectHandle>(data_);
    }

private:
    std::vector<uint8_t> data_;
};

} // namespace tessaro
