// Data that lies in pieces of different kinds: holes, plain runs, and blocks that are each compressed on
// their own. A reader says how the piece at an offset is read; this class goes from piece to piece, keeps the
// block that was decoded last, and ends a read at the first piece that fails.

#pragma once

#include "base/codecs/decompress.h"
#include "fs/core/object_handle.h"

#include <functional>

namespace tessaro {

class cDecodingHandle : public cObjectHandle {
public:
    uint64_t GetSize() const final { return size_; }
    size_t ReadAt(uint64_t offset, std::span<uint8_t> buffer) final;
    bool IsDirectlyMapped() const final { return true; }

protected:
    struct sRead {
        size_t bytes = 0;
        bool goesOn = false; // all of the piece came that was asked for
    };
    // The bytes [first, first + length) of the object are those of a decoded block from `skipped` on.
    struct sBlock {
        uint64_t first;
        uint64_t length;
        size_t decodedSize;
        size_t skipped = 0;
    };
    // Gets a buffer of the decoded size. Zeros follow a stream that is whole and ends sooner.
    using cDecode = std::function<sDecoded(std::span<uint8_t>)>;

    explicit cDecodingHandle(uint64_t size) : size_(size) {}

    // Reads from the offset to the end of its piece or of the buffer, which is not empty and ends within the
    // size.
    virtual sRead ReadPiece(uint64_t offset, std::span<uint8_t> buffer) = 0;

    // The three ways to do that, for a piece of which `length` bytes are left or for a block.
    static sRead ReadHole(uint64_t length, std::span<uint8_t> buffer);
    static sRead ReadPlain(cBaseIO &device, uint64_t place, uint64_t length, std::span<uint8_t> buffer);
    sRead ReadDecoded(const sBlock &block, uint64_t offset, std::span<uint8_t> buffer, const cDecode &decode);

private:
    uint64_t size_;
    std::vector<uint8_t> decoded_;
    std::optional<uint64_t> decodedFirst_;
    uint64_t goodBytes_ = 0; // of that block, from its first byte in the object
};

// For ReadDecoded: the bytes at a place of the device, up to the first that cannot be read.
std::vector<uint8_t> ReadStoredBytes(cBaseIO &device, uint64_t place, size_t length);

} // namespace tessaro
