// The members of arrays that Linux made, as pack_array.py keeps them: their metadata and their first rows.

#pragma once

#include "support/images.h"

#include <cstring>

namespace tessaro {

class cDiskWithSerial : public cMemoryIO {
public:
    cDiskWithSerial(const cMemoryIO &content, std::u16string serial)
        : cMemoryIO(content), serial_(std::move(serial))
    {
        SetPath(u"disk");
    }

    std::unique_ptr<cBaseIO> Clone() const override { return std::make_unique<cDiskWithSerial>(*this); }
    _guardchar<char16_t> GetSourceId() const override { return serial_; }

private:
    std::u16string serial_;
};

// In their order, then the spare, then the one that was member 1 before it failed. Their serial numbers are
// the names that they had.
inline std::vector<cDiskWithSerial> OpenMembers(const std::string &image, size_t count)
{
    const std::unique_ptr<cMemoryIO> all = OpenImage(image);
    const size_t size = all->Span().size() / count;
    const std::vector<uint8_t> zeros(4096);
    std::vector<cDiskWithSerial> disks;
    for (size_t i = 0; i < count; ++i) {
        disks.emplace_back(*cMemoryIO::MakeSparse(size), u"/dev/vd" + std::u16string(1, char16_t(u'a' + i)));
        for (size_t at = 0; at < size; at += zeros.size())
            if (const uint8_t *page = &all->Span()[i * size + at];
                std::memcmp(page, zeros.data(), zeros.size()) != 0)
                std::memcpy(&disks.back().Span()[at], page, zeros.size());
    }
    return disks;
}

} // namespace tessaro
