// The members of arrays that Linux made, as pack_array.py keeps them: their metadata and their first rows.

#pragma once

#include "support/images.h"

#include <cstring>

namespace tessaro {

// One of several disks of the same size that lie in one piece of memory.
class cDiskWithSerial : public cBaseIO {
public:
    cDiskWithSerial(const cMemoryIO &all, std::u16string serial, size_t index = 0, size_t count = 1)
        : all_(all), bytes_(all.Span().subspan(all.Span().size() / count * index, all.Span().size() / count)),
          serial_(std::move(serial))
    {
        SetPath(u"disk");
    }

    std::span<uint8_t> Span() const { return bytes_; }

    std::unique_ptr<cBaseIO> Clone() const override { return std::make_unique<cDiskWithSerial>(*this); }
    bool IsSameSource(const cBaseIO &other) const override
    {
        const auto *disk = dynamic_cast<const cDiskWithSerial *>(&other);
        return disk && disk->bytes_.data() == bytes_.data();
    }
    int64_t GetBlockCount() const override { return static_cast<int64_t>(bytes_.size() / kBlockSize); }
    eIOKind GetIOKind() const override { return eIOKind::Unknown; }
    _guardchar<char16_t> GetSourceId() const override { return serial_; }

private:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap * /*readMap*/) override
    {
        std::memcpy(buffer, &bytes_[static_cast<size_t>(first) * kBlockSize], size_t{count} * kBlockSize);
        return count;
    }

    cMemoryIO all_;
    std::span<uint8_t> bytes_;
    std::u16string serial_;
};

// In their order, then the spare, then the one that was member 1 before it failed. Their serial numbers are
// the names that they had.
inline std::vector<cDiskWithSerial> OpenMembers(const std::string &image, size_t count)
{
    const std::unique_ptr<cMemoryIO> all = OpenImage(image);
    std::vector<cDiskWithSerial> disks;
    for (size_t i = 0; i < count; ++i)
        disks.emplace_back(*all, u"/dev/vd" + std::u16string(1, char16_t(u'a' + i)), i, count);
    return disks;
}

} // namespace tessaro
