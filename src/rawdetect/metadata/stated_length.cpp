// Files whose header states the length.
//
//   CAB       8  u32  all of it        30  u16  flags: 4 when a signature may follow
//   7z       12  u64  the packed data  20  u64  the directory behind it; 32 bytes of header come first
//   SQLite   16  u16  size of a page   28  u32  their number, in big-endian

#include "rawdetect/metadata/file_length.h"

namespace tessaro {

sFileLength CabinetLength(cFileIOTarget &stream)
{
    constexpr uint16_t kMayBeSigned = 4;

    const std::vector<uint8_t> bytes = ReadAllOf(stream, 0, 36);
    const cByteView header(bytes);
    return {(header.U16(30) & kMayBeSigned) != 0 ? 0 : header.U32(8)};
}

sFileLength SevenZipLength(cFileIOTarget &stream)
{
    constexpr uint64_t kLongest = uint64_t{1} << 60;

    const std::vector<uint8_t> bytes = ReadAllOf(stream, 0, 32);
    const uint64_t packed = cByteView(bytes).U64(12), directory = cByteView(bytes).U64(20);
    if (directory == 0 || packed > kLongest || directory > kLongest)
        return {};
    return {bytes.size() + packed + directory};
}

// The number of pages counts when the program that changed the file last has written it: then 24 and 92 are
// the same.
sFileLength SqliteLength(cFileIOTarget &stream)
{
    const std::vector<uint8_t> bytes = ReadAllOf(stream, 0, 100);
    const cByteView header(bytes);
    if (!header.StartsWith("SQLite") || header.U32Be(24) != header.U32Be(92))
        return {};
    const uint64_t pageSize = header.U16Be(16) == 1 ? 65536 : header.U16Be(16);
    return {pageSize * header.U32Be(28)};
}

} // namespace tessaro
