// A window of blocks of another device as a device of its own: a partition, the part of a disk that an array
// uses, a file system's region. Nothing outside the window is read or written.

#pragma once

#include "io/base_io.h"

#include <cstdint>
#include <memory>

namespace tessaro {

class cSubrangeIO : public cNestedIO {
public:
    // A window that reaches beyond its parent ends with it.
    explicit cSubrangeIO(std::unique_ptr<cBaseIO> parent, int64_t firstBlock = 0,
                         int64_t blockCount = INT64_MAX);

    int64_t GetFirstBlock() const { return firstBlock_; }

    std::unique_ptr<cBaseIO> Clone() const override;
    // A window is the same source as the same window; any other device is compared with the parent.
    bool IsSameSource(const cBaseIO &other) const override;
    std::optional<sMapping> MapToUnderlying(uint64_t offset) override;
    std::vector<sPart> GetPartsOf(int64_t first, int64_t count) const override
    {
        return {{parent_.get(), firstBlock_ + first, count}};
    }
    // Opens the parent; the window stays where it is.
    bool Open(const cBaseIoResource &resource, bool readOnly) override;
    bool SetReadOnly(bool readOnly) override;

    int64_t GetBlockCount() const override { return blockCount_; }
    eIOKind GetIOKind() const override { return eIOKind::StorageComponent; }
    eResourceKind GetResourceKind() const override;

    // The parent takes the same name, for it is the one that tells the log of bad blocks.
    void SetName(std::u16string_view name) override;
    void SetPath(std::u16string_view path) override;
    _guardchar<char16_t> GetSourceId() const override;
    _guardchar<char16_t> Describe() const override;

protected:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;
    uint32_t WriteRange(int64_t first, const uint8_t *data, uint32_t count) override;

private:
    int64_t firstBlock_;
    int64_t blockCount_ = 0;
};

} // namespace tessaro
