//   at 60       4   where the header stands       section, 40 bytes     0  8  name
//   header   0  4   "PE\0\0"                                           12  4  address in memory
//            6  2   sections                                           16  4  bytes in the file
//            8  4   time                                               20  4  where they stand
//           20  2   size of the optional header                        36  4  characteristics
//           24      that, then the sections
//
// Resources are a tree of three levels: type, name, language. A directory has its two counts at 12 and its
// entries at 16: an id and an offset in the section, whose top bit says that a directory stands there.

#include "rawdetect/metadata/pe_image.h"

#include "base/rounding.h"

#include <algorithm>
#include <map>

namespace tessaro {
namespace {

constexpr size_t kSectionSize = 40;
constexpr uint32_t kIsDirectory = 0x80000000;
constexpr uint64_t kMostVersionBytes = 0x10000;
constexpr size_t kMostLanguages = 64;

struct sSection {
    _guardchar<char> name;
    uint32_t address;
    uint32_t size;
    uint32_t start;
    uint32_t characteristics;

    bool IsInFile() const { return start != 0 && size != 0 && start != UINT32_MAX && size != UINT32_MAX; }
};

struct sHeaders {
    uint32_t time;
    uint64_t certificatesEnd;
    std::vector<sSection> sections;
};

std::optional<sHeaders> ReadHeaders(cFileIOTarget &stream)
{
    const std::vector<uint8_t> stub = ReadAllOf(stream, 0, 64);
    const uint64_t at = cByteView(stub).U32(60);
    const std::vector<uint8_t> bytes = ReadUpTo(stream, at, 24 + 240);
    const cByteView header(bytes);
    const uint16_t optionalSize = header.U16(20);
    const bool isWide = header.U16(24) == 0x20B;
    if (!cByteView(stub).StartsWith("MZ") || at < 64 || header.U32Be(0) != 0x50450000 || optionalSize == 0 ||
        (!isWide && header.U16(24) != 0x10B))
        return std::nullopt;

    sHeaders headers{header.U32(8) & 0x7FFFFFFF, 0, {}};
    if (optionalSize >= (isWide ? 240 : 224)) {
        const cByteView certificates = header.Sub(24 + (isWide ? 144 : 128));
        headers.certificatesEnd = uint64_t{certificates.U32(0)} + certificates.U32(4);
    }
    const std::vector<uint8_t> table =
        ReadAllOf(stream, at + 24 + optionalSize, kSectionSize * header.U16(6));
    for (cByteView one(table); !one.IsEmpty(); one = one.Sub(kSectionSize)) {
        headers.sections.push_back({_guardchar<char>(UpToZero(one.Sub(0, 8).Text())), one.U32(12),
                                    one.U32(16), one.U32(20), one.U32(36)});
    }
    return table.empty() ? std::nullopt : std::optional(std::move(headers));
}

struct sResourceEntry {
    uint32_t id;
    uint32_t offset;
};

std::vector<sResourceEntry> ReadResourceDirectory(cFileIOTarget &stream, const sSection &section, uint64_t at)
{
    const std::vector<uint8_t> head = ReadAllOf(stream, section.start + at, 16);
    const uint64_t length = 8 * (uint64_t{cByteView(head).U16(12)} + cByteView(head).U16(14));
    if (at + 16 + length > section.size)
        return {};
    std::vector<sResourceEntry> entries;
    const std::vector<uint8_t> table = ReadAllOf(stream, section.start + at + 16, length);
    for (cByteView one(table); !one.IsEmpty(); one = one.Sub(8))
        entries.push_back({one.U32(0), one.U32(4)});
    return entries;
}

// The version resource, once for each language.
std::vector<sResourceEntry> FindVersions(cFileIOTarget &stream, const sSection &section)
{
    constexpr uint32_t kVersionType = 16, kVersionName = 1;

    std::vector<sResourceEntry> entries = ReadResourceDirectory(stream, section, 0);
    for (const uint32_t id : {kVersionType, kVersionName}) {
        const auto found = std::ranges::find_if(
            entries, [id](sResourceEntry entry) { return entry.id == id && entry.offset >= kIsDirectory; });
        if (found == entries.end())
            return {};
        entries = ReadResourceDirectory(stream, section, found->offset - kIsDirectory);
    }
    entries.resize(std::min(entries.size(), kMostLanguages));
    return entries;
}

using cVersionTexts = std::map<_guardchar<char16_t>, _guardchar<char16_t>>;

// A block is its length, that of its value, 1 when that is a text, a key, and the value or further blocks.
// Key and value begin at multiples of 4.
void ReadVersionBlocks(cByteView blocks, cVersionTexts &texts)
{
    for (std::vector<cByteView> ahead = {blocks}; !ahead.empty();) {
        const cByteView rest = ahead.back();
        ahead.pop_back();
        const uint16_t length = rest.U16(0);
        if (length < 6 || length > rest.Size())
            continue;
        const cByteView block = rest.Sub(0, length);
        ahead.push_back(rest.Sub(RoundUp(length, 4)));

        uint64_t keyEnd = 6;
        while (block.U16(keyEnd) != 0)
            keyEnd += 2;
        const cByteView content = block.Sub(RoundUp(keyEnd + 2, 4));
        if (block.U16(2) == 0)
            ahead.push_back(content);
        else if (block.U16(4) == 1)
            texts[block.Sub(6, keyEnd - 6).WideText()] = TrimEnd(UpToZero(content.WideText()));
    }
}

cVersionTexts ReadVersionTexts(cFileIOTarget &stream, const sSection &section)
{
    constexpr uint64_t kFixedPart = 92;

    cVersionTexts texts;
    for (const sResourceEntry language : FindVersions(stream, section)) {
        const std::vector<uint8_t> bytes = ReadAllOf(stream, uint64_t{section.start} + language.offset, 8);
        const cByteView place(bytes);
        if (language.offset >= kIsDirectory || place.U32(0) < section.address)
            continue;
        const std::vector<uint8_t> version =
            ReadUpTo(stream, uint64_t{section.start} + (place.U32(0) - section.address),
                     std::min<uint64_t>(place.U32(4), kMostVersionBytes));
        if (cByteView(version).U32(40) == 0xFEEF04BD)
            ReadVersionBlocks(cByteView(version).Sub(kFixedPart), texts);
    }
    return texts;
}

} // namespace

std::optional<uint64_t> PeImageSize(cFileIOTarget &stream)
{
    constexpr uint32_t kReservedCharacteristics = 0x16417;
    constexpr std::string_view kUsualNames[] = {".text", ".rdata", ".data", ".bss", ".rsrc"};

    const std::optional<sHeaders> headers = ReadHeaders(stream);
    if (!headers)
        return std::nullopt;
    uint64_t size = headers->certificatesEnd;
    bool hasUsualName = false;
    for (const sSection &section : headers->sections) {
        if (!section.name.starts_with('.') || (section.characteristics & kReservedCharacteristics) != 0)
            return std::nullopt;
        hasUsualName |= std::ranges::count(kUsualNames, section.name) > 0;
        if (section.IsInFile())
            size = std::max(size, uint64_t{section.start} + section.size);
    }
    return hasUsualName && size > 0 ? std::optional(size) : std::nullopt;
}

sContentName ReadPeVersionName(cFileIOTarget &stream)
{
    const std::optional<sHeaders> headers = ReadHeaders(stream);
    if (!headers)
        return {};
    const auto resources =
        std::find_if(headers->sections.rbegin(), headers->sections.rend(),
                     [](const sSection &one) { return one.name == ".rsrc" && one.IsInFile(); });
    if (resources == headers->sections.rend())
        return {u"", headers->time};
    cVersionTexts texts = ReadVersionTexts(stream, *resources);
    const auto &name =
        texts[u"OriginalFilename"].empty() ? texts[u"InternalName"] : texts[u"OriginalFilename"];
    return {name.substr(0, kLongestContentName), headers->time};
}

} // namespace tessaro
