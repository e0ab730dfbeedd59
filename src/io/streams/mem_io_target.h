// A stream in memory that grows as it is written. What was never written reads as zeros and takes no memory.

#pragma once

#include "base/buffers.h"
#include "base/containers/tree_map.h"
#include "io/streams/file_io_target.h"

#include <vector>

namespace tessaro {

class cMemIOTarget : public cFileIOTarget {
public:
    static constexpr size_t kChunkSize = 65536;

    bool IsOpen() const override { return true; }
    uint64_t GetSize() const override { return size_; }
    size_t Read(std::span<uint8_t> buffer) override;
    size_t Write(cByteView data) override;
    // Beyond the end it stays at the end, and answers false.
    bool Seek(uint64_t position) override;
    bool SetSize(uint64_t size) override;
    // Empties it.
    bool Close() override { return SetSize(0); }

    // Everything that it holds.
    _typebuf<uint8_t> CopyToBuffer() const;

private:
    // Bytes of [at, at + length) that lie in one chunk.
    static size_t LengthInChunk(uint64_t at, size_t length);

    uint64_t position_ = 0;
    uint64_t size_ = 0;
    cTreeMap<uint64_t, std::vector<uint8_t>> chunks_; // by position / kChunkSize
};

} // namespace tessaro
