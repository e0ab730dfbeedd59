// All numbers are big-endian; offsets count from the start of the file.
//
//     0    4   00 05 16 07                        38   4   2: the resource fork
//     4    4   00 02 00 00                        42   4   its offset R
//     8   16   "Mac OS X        "                 46   4   its length
//    24    2   2 entries                          50  32   the Finder's information
//    26    4   9: the Finder's information        84   4   "ATTR"
//    30    4   its offset, 50                     88   4   1
//    34    4   its length, up to R                92   4   R, the end of the attributes
//                                                 96   4   offset of the first value
//                                                100   4   length of all values
//                                                118   2   number of attributes
//   120        an entry for each attribute, the values in the same order, zeros up to R
//
// An entry: u32 offset of the value, u32 its length, u16 flags 0, u8 length of the name with its zero, the
// name; filled up to a multiple of 4.

#include "copyout/target/apple_double.h"

#include <algorithm>
#include <string_view>

namespace tessaro {
namespace {

constexpr size_t kEntries = 120;
constexpr size_t kUsualHead = 3810; // a head that needs more grows by whole pages
constexpr size_t kPage = 4096;

void PutBe(std::span<uint8_t> place, size_t at, uint64_t value, size_t bytes)
{
    for (size_t i = 0; i < bytes; ++i)
        place[at + i] = static_cast<uint8_t>(value >> 8 * (bytes - 1 - i));
}

void PutText(std::span<uint8_t> place, size_t at, std::string_view text)
{
    std::ranges::copy(text, place.begin() + static_cast<std::ptrdiff_t>(at));
}

// Information of two bytes has the flags alone, which stand at 8.
bool PutFinderInfo(std::span<uint8_t> place, size_t at, cByteView info)
{
    PutText(place, info.Size() == 2 ? at + 8 : at, info.Text().substr(0, 32));
    return info.IsEmpty() || info.Size() == 2 || info.Size() == 16 || info.Size() == 32;
}

size_t EntrySize(const sAppleAttribute &attribute) { return (11 + attribute.name.size() + 1 + 3) / 4 * 4; }

} // namespace

std::optional<std::vector<uint8_t>> MakeAppleDoubleHead(cByteView finderInfo,
                                                        std::span<const sAppleAttribute> attributes,
                                                        uint64_t resourceForkSize)
{
    constexpr size_t kLongestName = 254;
    size_t entries = 0;
    size_t values = 0;
    for (const sAppleAttribute &attribute : attributes) {
        if (attribute.name.size() > kLongestName)
            return std::nullopt;
        entries += EntrySize(attribute);
        values += attribute.value.size();
    }
    const size_t used = kEntries + entries + values;
    const size_t more = used <= kUsualHead ? 0 : (used - kUsualHead + kPage - 1) / kPage * kPage;
    const size_t headSize = kUsualHead + more;
    if (attributes.size() > UINT16_MAX || headSize + resourceForkSize > UINT32_MAX)
        return std::nullopt;

    std::vector<uint8_t> head(headSize);
    if (!PutFinderInfo(head, 50, finderInfo))
        return std::nullopt;
    PutBe(head, 0, 0x00051607, 4);
    PutBe(head, 4, 0x00020000, 4);
    PutText(head, 8, "Mac OS X        ");
    PutBe(head, 24, 2, 2);
    PutBe(head, 26, 9, 4);
    PutBe(head, 30, 50, 4);
    PutBe(head, 34, headSize - 50, 4);
    PutBe(head, 38, 2, 4);
    PutBe(head, 42, headSize, 4);
    PutBe(head, 46, resourceForkSize, 4);
    PutText(head, 84, "ATTR");
    PutBe(head, 88, 1, 4);
    PutBe(head, 92, headSize, 4);
    PutBe(head, 96, kEntries + entries, 4);
    PutBe(head, 100, values, 4);
    PutBe(head, 118, attributes.size(), 2);

    size_t entry = kEntries;
    size_t value = kEntries + entries;
    for (const sAppleAttribute &attribute : attributes) {
        PutBe(head, entry, value, 4);
        PutBe(head, entry + 4, attribute.value.size(), 4);
        PutBe(head, entry + 10, attribute.name.size() + 1, 1);
        PutText(head, entry + 11, attribute.name);
        std::ranges::copy(attribute.value, head.begin() + static_cast<std::ptrdiff_t>(value));
        entry += EntrySize(attribute);
        value += attribute.value.size();
    }
    return head;
}

std::optional<std::vector<uint8_t>> MakeAfpInfo(cByteView finderInfo)
{
    std::vector<uint8_t> info(60);
    PutText(info, 0, "AFP");
    PutBe(info, 6, 1, 1); // the version, little-endian
    return PutFinderInfo(info, 16, finderInfo) ? std::optional(info) : std::nullopt;
}

std::vector<uint8_t> MakeEmptyResourceFork()
{
    constexpr size_t kMap = 256;
    std::vector<uint8_t> fork(kMap + 30);
    for (const size_t header : {size_t{0}, kMap}) { // the map begins with a copy of it
        PutBe(fork, header, kMap, 4);
        PutBe(fork, header + 4, kMap, 4);
        PutBe(fork, header + 12, 30, 4);
    }
    PutText(fork, 16, "This resource fork intentionally left blank   ");
    PutBe(fork, kMap + 24, 28, 2);
    PutBe(fork, kMap + 26, 30, 2);
    PutBe(fork, kMap + 28, 0xFFFF, 2);
    return fork;
}

} // namespace tessaro
