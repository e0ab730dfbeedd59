// Bits over blocks or sectors: what a file system uses, what a scan has claimed, which blocks of a read came.
//
// Bit i is bit i % 8 of byte i / 8. What lies outside the map reads as clear and cannot be set; any 64-bit
// number is a fair argument.

#pragma once

#include "base/byte_view.h"

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <span>
#include <utility>

namespace tessaro {

class cBitMap {
public:
    // No map is made larger; a size from a disk that asks for more is damaged.
    static constexpr uint64_t kMostBits = uint64_t{1} << 40;

    static constexpr uint64_t kToTheEnd = UINT64_MAX;

    cBitMap() = default;
    // Leaves an empty map behind.
    cBitMap(cBitMap &&other) noexcept
        : words_(std::move(other.words_)), bitCount_(std::exchange(other.bitCount_, 0))
    {
    }
    cBitMap &operator=(cBitMap &&other) noexcept
    {
        words_ = std::move(other.words_);
        bitCount_ = std::exchange(other.bitCount_, 0);
        return *this;
    }
    virtual ~cBitMap() = default;

    // A map of that many bits, all of the same value. False, and an empty map, when it would be too large.
    // Clear bits cost no memory until one of their neighbours is set.
    virtual bool Create(uint64_t bitCount, bool value);

    virtual uint64_t GetSize() const { return bitCount_; }
    virtual bool TestBit(uint64_t index) const;
    virtual void SetBit(uint64_t index, bool value);
    virtual void SetRange(uint64_t first, uint64_t count, bool value);
    virtual bool AnySet(uint64_t first, uint64_t count) const;
    // How many bits in a row are set (clear) from `first` on, up to the bit `limit`.
    virtual uint64_t CountSetRun(uint64_t first, uint64_t limit = kToTheEnd) const;
    virtual uint64_t CountClearRun(uint64_t first, uint64_t limit = kToTheEnd) const;
    void Fill(bool value) { SetRange(0, GetSize(), value); }

    // The bytes themselves, for readers that get a whole allocation map from the disk.
    std::span<uint8_t> Bytes();

private:
    struct sFree {
        void operator()(uint64_t *words) const { std::free(words); }
    };

    uint64_t CountRun(uint64_t first, uint64_t limit, uint64_t wordOfRun) const;

    std::unique_ptr<uint64_t[], sFree> words_;
    uint64_t bitCount_ = 0;
};

// A window of another map, which must outlive it.
class cSubBitMap : public cBitMap {
public:
    // A window that reaches beyond its parent ends with it.
    cSubBitMap(cBitMap &parent, uint64_t first, uint64_t count = kToTheEnd);

    bool Create(uint64_t, bool) override { return false; }
    uint64_t GetSize() const override { return count_; }
    bool TestBit(uint64_t index) const override;
    void SetBit(uint64_t index, bool value) override;
    void SetRange(uint64_t first, uint64_t count, bool value) override;
    bool AnySet(uint64_t first, uint64_t count) const override;
    uint64_t CountSetRun(uint64_t first, uint64_t limit = kToTheEnd) const override;
    uint64_t CountClearRun(uint64_t first, uint64_t limit = kToTheEnd) const override;

private:
    cBitMap &parent_;
    uint64_t first_;
    uint64_t count_;
};

} // namespace tessaro
