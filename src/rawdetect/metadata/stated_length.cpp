// Files whose header states the length.
//
//   CAB       8  u32  all of it        30  u16  flags: 4 when a signature may follow
//   7z       12  u64  the packed data  20  u64  the directory behind it; 32 bytes of header come first
//   SQLite   16  u16  size of a page   28  u32  their number, in big-endian

#include "rawdetect/metadata/file_length.h"

#include "base/zeros.h"

namespace tessaro {
namespace {

// Pages of a tree begin with their kind and the sizes of what they hold, nearly all others with the number of
// a page. One that begins with zeros may as well be free space.
bool IsSqlitePage(cByteView page, uint64_t pageSize, uint32_t count)
{
    constexpr std::string_view kKinds = "\2\5\x0A\x0D";

    const uint64_t cells = page.U16Be(3), content = page.U16Be(5) == 0 ? 65536 : page.U16Be(5);
    const bool isOfTree = kKinds.find(static_cast<char>(page.U8(0))) != kKinds.npos &&
                          page.U16Be(1) < pageSize && 8 + 2 * cells <= content && content <= pageSize;
    return !IsZeroFilled(page) && (isOfTree || page.U32Be(0) <= count);
}

} // namespace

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
    const uint32_t count = header.U32Be(28);
    if (count == 0)
        return {};
    const uint64_t last = pageSize * (count - 1);
    const bool isThere = IsSqlitePage(ReadAllOf(stream, last, 8), pageSize, count);
    return {pageSize * count, isThere ? last : 0};
}

} // namespace tessaro
