// The data of an opened object as a stream, for whatever reads file formats. The handle must live longer;
// closing the stream leaves it open.

#pragma once

#include "fs/core/object_handle.h"
#include "io/streams/file_io_target.h"

#include <functional>

namespace tessaro {

// What a copy would hold: a sector that cannot be read arrives full of kBadSectorMarker, and reading goes on
// behind it. The answer is short only at the object's end, and when the job is asked to stop.
size_t ReadMarked(cObjectHandle &handle, uint64_t offset, std::span<uint8_t> buffer);
// The same for any reader that is short before what it cannot read. The buffer must not reach beyond its end.
using cReadAt = std::function<size_t(uint64_t offset, std::span<uint8_t> buffer)>;
size_t ReadMarked(const cReadAt &readAt, uint64_t offset, std::span<uint8_t> buffer);

class cObjHandleIOTarget : public cFileIOTarget {
public:
    explicit cObjHandleIOTarget(cObjectHandle &handle) : handle_(&handle) {}
    // For viewers: keeps the handle alive, and reads with ReadMarked.
    static std::unique_ptr<cObjHandleIOTarget> Marking(std::unique_ptr<cObjectHandle> handle);

    bool IsOpen() const override { return handle_ != nullptr; }
    uint64_t GetSize() const override { return handle_ ? handle_->GetSize() : 0; }
    size_t Read(std::span<uint8_t> buffer) override;
    // Beyond the end it stays at the end, and answers false.
    bool Seek(uint64_t position) override;
    bool Close() override;

private:
    cObjectHandle *handle_;
    std::unique_ptr<cObjectHandle> marking_;
    uint64_t position_ = 0;
};

} // namespace tessaro
