// Data for the tests of the hex viewer.

#pragma once

#include "fs/core/object_handle.h"
#include "support/failing_io.h"
#include "support/memory_io.h"
#include "viewers/hex/data/data_source.h"

#include <numeric>

namespace tessaro {

// 00 01 02 ... FF 00 ...
inline std::vector<uint8_t> CountingBytes(size_t count)
{
    // The byte at position p is p modulo 256, so a test can work out what it must find: 0x201
    // holds 01.
    std::vector<uint8_t> bytes(count);
    std::iota(bytes.begin(), bytes.end(), uint8_t{0});
    return bytes;
}

inline std::unique_ptr<cRawVFSGridDataProvider> FileOf(std::unique_ptr<cObjectHandle> handle)
{
    // The source takes over the handle, and with it the data behind it.
    auto source = std::make_unique<cRawVFSGridDataProvider>();
    source->AttachHandle(std::move(handle));
    return source;
}

inline std::unique_ptr<cRawVFSGridDataProvider> FileOf(cByteView bytes)
{
    // The bytes are copied, so a temporary such as CountingBytes(500) may go once the call is
    // over.
    return FileOf(std::make_unique<cStoredObjectHandle>(std::vector(bytes.begin(), bytes.end())));
}

// One that fills the disk.
inline std::unique_ptr<cRawVFSGridDataProvider> FileOn(const cBaseIO &disk)
{
    const auto size = uint64_t(disk.GetByteSize());
    cExtentMap runs;
    // One run from 0 makes file positions equal to disk positions, so bad sector n fails the
    // file's bytes from 512 * n on.
    runs.AppendRun(0, size);
    return FileOf(std::make_unique<cDirectlyMappedObjectHandle>(disk.Clone(), std::move(runs), size));
}

// Sevens on a disk that does not answer until it is signalled.
class cHangingHandle : public cObjectHandle {
public:
    cHangingHandle(uint64_t size, std::shared_ptr<cSignal> disk) : size_(size), disk_(std::move(disk)) {}

    uint64_t GetSize() const override { return size_; }
    size_t ReadAt(uint64_t /*offset*/, std::span<uint8_t> buffer) override
    {
        // Blocks the thread that reads. GetSize answers without waiting, so the size can be shown
        // while the data is still due.
        disk_->Wait();
        std::ranges::fill(buffer, 7);
        return buffer.size();
    }
    // The copy shares the signal, so its reads wait for the same disk.
    std::unique_ptr<cObjectHandle> Clone() const override { return std::make_unique<cHangingHandle>(*this); }

private:
    const uint64_t size_;
    const std::shared_ptr<cSignal> disk_;
};

class cEditableSource : public cRawGridDataProvider {
public:
    explicit cEditableSource(std::vector<uint8_t> bytes, bool grows = false)
        : bytes_(std::move(bytes)), grows_(grows)
    {
        // Has to wait until bytes_ is set, and until virtual calls reach the overrides below,
        // which they don't from the base constructor.
        Reset();
    }

    bool IsEditable() const override { return true; }
    bool CanGrow() const override { return grows_; }

private:
    std::unique_ptr<cRawGridDataProvider> CloneSource() const override
    {
        // The clone starts from the original bytes. Changes are not part of them, since bytes_ is
        // const and typing can't land there.
        return std::make_unique<cEditableSource>(bytes_, grows_);
    }
    uint64_t GetSourceSize() const override { return bytes_.size(); }
    size_t ReadSource(uint64_t position, std::span<uint8_t> buffer) override
    {
        // Has no check of its own: the caller must keep position and buffer within GetSourceSize.
        std::copy_n(bytes_.begin() + int64_t(position), buffer.size(), buffer.begin());
        return buffer.size();
    }

    const std::vector<uint8_t> bytes_;
    const bool grows_;
};

} // namespace tessaro
