// A disk in memory: small ones that a test builds by hand, and images that it unpacked. All clones share the
// bytes; read-only until asked otherwise.

#pragma once

#include "io/base_io.h"

#include <memory>
#include <span>
#include <vector>

namespace tessaro {

class cMemoryIO : public cBaseIO {
public:
    // What is no whole block at the end is not there.
    explicit cMemoryIO(std::vector<uint8_t> bytes)
        : bytes_(std::make_shared<std::vector<uint8_t>>(std::move(bytes)))
    {
    }

    // A disk of zeros, gigabytes if need be, that takes memory only where it is written to.
    static std::unique_ptr<cMemoryIO> MakeSparse(uint64_t size);

    // Not of a sparse disk.
    std::vector<uint8_t> &Bytes();
    std::span<uint8_t> Span() const { return sparse_ ? std::span(sparse_.get(), sparseSize_) : *bytes_; }

    std::unique_ptr<cBaseIO> Clone() const override { return std::make_unique<cMemoryIO>(*this); }
    bool IsSameSource(const cBaseIO &other) const override;
    bool SetReadOnly(bool readOnly) override;
    int64_t GetBlockCount() const override { return static_cast<int64_t>(Span().size() / kBlockSize); }
    eIOKind GetIOKind() const override { return eIOKind::Unknown; }

protected:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;
    uint32_t WriteRange(int64_t first, const uint8_t *data, uint32_t count) override;

private:
    std::shared_ptr<std::vector<uint8_t>> bytes_;
    std::shared_ptr<uint8_t> sparse_;
    size_t sparseSize_ = 0;
};

} // namespace tessaro
