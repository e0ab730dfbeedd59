// Bytes that came from outside: a pointer and a length whose reads never leave the buffer.
//
// Whatever lies outside reads as zero or as an empty view, so a damaged length or offset costs a wrong value
// and never a crash; Has tells the difference where it matters. Numbers may stand at any address. Offsets are
// 64 bits wide and are never added to before they are compared, so they can come straight from the disk.

#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

namespace tessaro {

class cByteView {
public:
    constexpr cByteView() = default;
    constexpr cByteView(const uint8_t *data, size_t size) : data_(data), size_(size) {}
    constexpr cByteView(std::span<const uint8_t> bytes) : data_(bytes.data()), size_(bytes.size()) {}
    // Any array of bytes that knows its size.
    template <class Bytes>
    requires std::is_convertible_v<const Bytes &, std::span<const uint8_t>>
    constexpr cByteView(const Bytes &bytes) : cByteView(std::span<const uint8_t>(bytes)) {}
    cByteView(std::string_view text)
        : data_(reinterpret_cast<const uint8_t *>(text.data())), size_(text.size())
    {
    }
    cByteView(const std::string &text) : cByteView(std::string_view(text)) {}

    constexpr const uint8_t *Data() const { return data_; }
    constexpr size_t Size() const { return size_; }
    constexpr bool IsEmpty() const { return size_ == 0; }
    constexpr const uint8_t *begin() const { return data_; }
    constexpr const uint8_t *end() const { return data_ + size_; }

    // Whether all of [at, at + length) lies inside.
    constexpr bool Has(uint64_t at, uint64_t length) const { return at <= size_ && length <= size_ - at; }

    constexpr uint8_t U8(uint64_t at) const { return at < size_ ? data_[at] : uint8_t{0}; }
    uint16_t U16(uint64_t at) const { return Number<uint16_t>(at); }
    uint32_t U32(uint64_t at) const { return Number<uint32_t>(at); }
    uint64_t U64(uint64_t at) const { return Number<uint64_t>(at); }
    uint16_t U16Be(uint64_t at) const { return __builtin_bswap16(U16(at)); }
    uint32_t U32Be(uint64_t at) const { return __builtin_bswap32(U32(at)); }
    uint64_t U64Be(uint64_t at) const { return __builtin_bswap64(U64(at)); }

    // The part of [at, at + length) that lies inside.
    constexpr cByteView Sub(uint64_t at, uint64_t length = UINT64_MAX) const
    {
        if (at >= size_)
            return {};
        return {data_ + at, static_cast<size_t>(length < size_ - at ? length : size_ - at)};
    }

    // The bytes as little-endian UTF-16, zeros included.
    std::u16string WideText() const
    {
        std::u16string text(size_ / 2, u'\0');
        if (!text.empty())
            std::memcpy(text.data(), data_, text.size() * 2);
        return text;
    }
    // The bytes as 8-bit text, zeros included.
    std::string_view Text() const { return {reinterpret_cast<const char *>(data_), size_}; }

    bool StartsWith(std::string_view text) const { return Text().starts_with(text); }
    friend bool operator==(cByteView a, cByteView b) { return a.Text() == b.Text(); }

private:
    static_assert(std::endian::native == std::endian::little);

    template <class T> T Number(uint64_t at) const
    {
        T value = 0;
        if (Has(at, sizeof(T)))
            std::memcpy(&value, data_ + at, sizeof(T));
        return value;
    }

    const uint8_t *data_ = nullptr;
    size_t size_ = 0;
};

} // namespace tessaro
