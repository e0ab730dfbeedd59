// RAR archives are rows of blocks, and the last one says that it is.
//
//   up to version 4
//     2  u8   type, 7B for the last one
//     3  u16  flags: 8000 with data
//     5  u16  length
//     7  u32  length of the data, and its upper half at 32 (flag 100)
//
//   since version 5, in numbers of 7 bits to the byte, behind a u32 checksum
//     length of what follows, type, flags, length of the extra area (flag 1), length of the data (flag 2)

#include "rawdetect/metadata/file_length.h"

namespace tessaro {
namespace {

struct sBlock {
    uint64_t length = 0; // 0 when it is none
    bool isLast = false;
};

sBlock OldBlock(cByteView bytes)
{
    constexpr uint8_t kFirstType = 0x72, kFile = 0x74, kService = 0x7A, kLastType = 0x7B;

    const uint8_t type = bytes.U8(2);
    const uint16_t flags = bytes.U16(3), head = bytes.U16(5);
    if (type < kFirstType || type > kLastType || head < 7)
        return {};
    const uint64_t data = (flags & 0x8000) != 0 ? bytes.U32(7) : 0;
    const bool isLarge = (type == kFile || type == kService) && (flags & 0x100) != 0;
    const uint64_t upper = isLarge ? bytes.U32(32) : 0;
    return {head + (upper << 32) + data, type == kLastType};
}

sBlock NewBlock(cByteView bytes)
{
    constexpr uint64_t kLastType = 5;

    uint64_t at = 4;
    const auto number = [&] {
        uint64_t value = 0;
        for (int shift = 0; shift < 63; shift += 7) {
            const uint8_t byte = bytes.U8(at++);
            value |= uint64_t{byte & 0x7Fu} << shift;
            if (byte < 0x80)
                break;
        }
        return value;
    };
    const uint64_t head = number(), end = at + head, type = number(), flags = number();
    if ((flags & 1) != 0)
        number();
    const uint64_t data = (flags & 2) != 0 ? number() : 0;
    constexpr uint64_t kLongestHead = 2 << 20, kLongestData = uint64_t{1} << 60;
    if (head < 2 || head > kLongestHead || type == 0 || type > kLastType || data > kLongestData)
        return {};
    return {end + data, type == kLastType};
}

} // namespace

// One whose names are encrypted does not tell, for so are its blocks behind the first.
sFileLength RarLength(cFileIOTarget &stream)
{
    const std::vector<uint8_t> bytes = ReadAllOf(stream, 0, 8);
    const cByteView mark(bytes);
    const bool isNew = mark.U8(6) == 1;
    const uint64_t first = isNew ? 8 : 7;
    for (uint64_t at = first, last = 0;;) {
        const std::vector<uint8_t> head = ReadUpTo(stream, at, 64);
        const sBlock block = isNew ? NewBlock(head) : OldBlock(head);
        if (block.length == 0 || block.length > stream.GetSize() - at)
            return {last <= first ? 0 : sFileLength::kEndIsMissing, last};
        last = at;
        at += block.length;
        if (block.isLast)
            return {at, last};
    }
}

} // namespace tessaro
