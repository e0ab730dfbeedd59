// The data of an opened object as a stream, for whatever reads file formats. The handle must live longer;
// closing the stream leaves it open.

#pragma once

#include "fs/core/object_handle.h"
#include "io/streams/file_io_target.h"

namespace tessaro {

class cObjHandleIOTarget : public cFileIOTarget {
public:
    explicit cObjHandleIOTarget(cObjectHandle &handle) : handle_(&handle) {}

    bool IsOpen() const override { return handle_ != nullptr; }
    uint64_t GetSize() const override { return handle_ ? handle_->GetSize() : 0; }
    size_t Read(std::span<uint8_t> buffer) override;
    // Beyond the end it stays at the end, and answers false.
    bool Seek(uint64_t position) override;
    bool Close() override;

private:
    cObjectHandle *handle_;
    uint64_t position_ = 0;
};

} // namespace tessaro
