// An archive is its entries, each behind a local header; a directory of them; and an end record.
//
//   local header, 30 bytes     directory entry, 46 bytes       end record, 22 bytes
//    6  2  flags               20  4  packed size              12  4  size of the directory
//   18  4  packed size         24  4  size                     16  4  where it stands
//   22  4  size                28  3 x 2  lengths of name,     20  2  length of the comment
//   26  2 x 2  lengths of             extra field, comment
//          name, extra field   42  4  its local header
//
// Whoever wrote to a pipe knew the sizes only afterwards, and left them out of the local headers.

#include "rawdetect/metadata/zip.h"

#include <algorithm>
#include <array>

namespace tessaro {
namespace {

constexpr uint32_t kLocalHeader = 0x04034B50;
constexpr uint32_t kDataDescriptor = 0x08074B50;
constexpr uint32_t kDirectoryEntry = 0x02014B50;
constexpr uint32_t kEndRecord = 0x06054B50;
constexpr uint32_t kEndRecord64 = 0x06064B50;
constexpr uint32_t kEndLocator64 = 0x07064B50;
constexpr uint64_t kEndRecordSize = 22;
constexpr uint64_t kMostDirectoryBytes = 16 << 20;
constexpr uint64_t kSearchedTail = 131072;

bool IsStreamed(cByteView record) { return record.U32(0) == kLocalHeader && (record.U16(6) & 8) != 0; }
uint64_t LocalHeaderLength(cByteView header) { return uint64_t{30} + header.U16(26) + header.U16(28); }
uint64_t EntryLength(cByteView entry) { return uint64_t{46} + entry.U16(28) + entry.U16(30) + entry.U16(32); }

// A size that needs more than 32 bits stands in the extra field with the id 1, behind the unpacked one.
uint64_t PackedSizeOf(cFileIOTarget &stream, uint64_t at, cByteView header)
{
    if (header.U32(18) != UINT32_MAX)
        return header.U32(18);
    const std::vector<uint8_t> extra = ReadAllOf(stream, at + 30 + header.U16(26), header.U16(28));
    for (cByteView field(extra); field.Size() >= 4; field = field.Sub(4u + field.U16(2))) {
        if (field.U16(0) == 1)
            return field.U64(field.U16(2) >= 16 ? 12 : 4);
    }
    return UINT32_MAX;
}

// Of the record that stands there, with its data; 0 when that is none or does not fit into the stream.
uint64_t LengthOfRecord(cFileIOTarget &stream, uint64_t at, cByteView record)
{
    const uint64_t left = stream.GetSize() - at;
    const auto sum = [left](uint64_t head, uint64_t data) {
        return head <= left && data <= left - head ? head + data : 0;
    };
    switch (record.U32(0)) {
    case kLocalHeader:
        return sum(LocalHeaderLength(record), PackedSizeOf(stream, at, record));
    case kDataDescriptor:
        return sum(16, 0);
    case kDirectoryEntry:
        return sum(EntryLength(record), 0);
    case kEndRecord64:
        return sum(12, record.U64(4));
    case kEndLocator64:
        return sum(20, 0);
    case kEndRecord:
        return sum(kEndRecordSize, record.U16(20));
    default:
        return 0;
    }
}

std::optional<uint64_t> FindEndInTail(cFileIOTarget &stream)
{
    const uint64_t start = stream.GetSize() - std::min(stream.GetSize(), kSearchedTail);
    const std::vector<uint8_t> bytes = ReadUpTo(stream, start, kSearchedTail);
    const cByteView tail(bytes);
    const size_t at = tail.Text().rfind("PK\5\6");
    if (at == std::string_view::npos)
        return std::nullopt;
    const uint64_t length = LengthOfRecord(stream, start + at, tail.Sub(at));
    return length == 0 ? std::nullopt : std::optional(start + at + length);
}

// Empty when the archive has a comment, or does not end with the stream.
std::vector<uint8_t> ReadDirectory(cFileIOTarget &stream)
{
    const std::vector<uint8_t> bytes = ReadAllOf(stream, stream.GetSize() - kEndRecordSize, kEndRecordSize);
    const cByteView end(bytes);
    if (end.U32(0) != kEndRecord || end.U32(12) > kMostDirectoryBytes)
        return {};
    return ReadAllOf(stream, end.U32(16), end.U32(12));
}

std::optional<sZipEntry> FindInDirectory(cFileIOTarget &stream, cByteView entry, std::string_view name)
{
    for (; entry.U32(0) == kDirectoryEntry; entry = entry.Sub(EntryLength(entry))) {
        if (entry.Sub(46, entry.U16(28)).Text() != name)
            continue;
        const std::vector<uint8_t> header = ReadAllOf(stream, entry.U32(42), 30);
        if (cByteView(header).U32(0) == kLocalHeader)
            return sZipEntry{entry.U32(42) + LocalHeaderLength(header), entry.U32(20), entry.U32(24)};
    }
    return std::nullopt;
}

std::optional<sZipEntry> FindByLocalHeaders(cFileIOTarget &stream, std::string_view name)
{
    for (uint64_t at = 0;;) {
        const std::vector<uint8_t> bytes = ReadUpTo(stream, at, 30 + name.size());
        const cByteView record(bytes);
        if (IsStreamed(record) || (record.U32(0) != kLocalHeader && record.U32(0) != kDataDescriptor))
            return std::nullopt;
        if (record.U32(0) == kLocalHeader && record.U16(26) == name.size() && record.Sub(30).Text() == name)
            return sZipEntry{at + LocalHeaderLength(record), record.U32(18), record.U32(22)};
        const uint64_t length = LengthOfRecord(stream, at, record);
        if (length == 0)
            return std::nullopt;
        at += length;
    }
}

} // namespace

int ZipFamilyKind(std::u16string_view extension)
{
    constexpr std::array<std::u16string_view, 19> kFamily = {
        u"zip",  u"jar",  u"dotx", u"xlsx", u"ppsx", u"pptx", u"docm", u"ppsm", u"docx", u"xps",
        u"xlsm", u"xltm", u"xlsb", u"potx", u"potm", u"odt",  u"ods",  u"odp",  u"pages"};
    const auto found = std::ranges::find(kFamily, extension);
    return found == kFamily.end() ? 0 : static_cast<int>(found - kFamily.begin()) + 1;
}

std::optional<sZipEntry> ZipFindEntry(cFileIOTarget &stream, std::string_view name)
{
    const std::vector<uint8_t> directory = ReadDirectory(stream);
    return cByteView(directory).U32(0) == kDirectoryEntry ? FindInDirectory(stream, directory, name)
                                                          : FindByLocalHeaders(stream, name);
}

sZipWalk WalkZipRecords(cFileIOTarget &stream)
{
    sZipWalk walk;
    for (uint64_t at = 0; !walk.isWhole;) {
        const std::vector<uint8_t> bytes = ReadUpTo(stream, at, 46);
        const cByteView record(bytes);
        const uint64_t length = LengthOfRecord(stream, at, record);
        walk.isStreamed = IsStreamed(record);
        if (walk.isStreamed || length == 0)
            break;
        if (record.U32(0) == kLocalHeader && at % 512 == 0)
            walk.sectorHeaders.push_back(at);
        walk.isWhole = record.U32(0) == kEndRecord;
        walk.end = walk.isWhole ? at + length : at;
        at += length;
    }
    return walk;
}

// Those of ZIP64 are 8 bytes longer.
bool EndsWithZipDescriptor(cFileIOTarget &stream)
{
    const std::vector<uint8_t> tail = ReadAllOf(stream, stream.GetSize() - 24, 24);
    return cByteView(tail).U32(8) == kDataDescriptor || cByteView(tail).U32(0) == kDataDescriptor;
}

std::optional<uint64_t> ZipArchiveSize(cFileIOTarget &stream)
{
    const sZipWalk walk = WalkZipRecords(stream);
    if (walk.isStreamed)
        return FindEndInTail(stream);
    return walk.isWhole ? std::optional(walk.end) : std::nullopt;
}

} // namespace tessaro
