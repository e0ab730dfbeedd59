#include "rawdetect/metadata/tiff.h"

#include "base/rounding.h"
#include "base/text/letter_case.h"

#include <algorithm>
#include <array>
#include <set>

namespace tessaro {
namespace {

enum eTag : uint16_t {
    kMake = 271,
    kModel = 272,
    kStripOffsets = 273,
    kStripLengths = 279,
    kDate = 306,
    kTileOffsets = 324,
    kTileLengths = 325,
    kSubDirectories = 330,
    kLeafData = 34310,
    kGpsDirectory = 34853,
    kDateTaken = 36867,
    kInteroperabilityDirectory = 40965,
    kDngVersion = 50706,
};

constexpr std::array<uint8_t, 18> kValueSizes = {0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8, 4, 0, 0, 8, 8};
constexpr uint64_t kLongestText = 256;
// A file with more than these is not measured.
constexpr size_t kMostDirectories = 10'000;
constexpr uint64_t kMostBytesRead = 16 << 20;

constexpr std::pair<std::string_view, eRawKind> kMakers[] = {
    {"Mamiya", eRawKind::Mef},        {"Hasselblad", eRawKind::Hasselblad},
    {"Phase One", eRawKind::Iiq},     {"Canon", eRawKind::Cr2},
    {"Eastman Kodak", eRawKind::Kdc}, {"EASTMAN KODAK", eRawKind::Kdc},
    {"NIKON", eRawKind::Nef},         {"PENTAX", eRawKind::Pef},
    {"SAMSUNG", eRawKind::Srw},       {"SONY", eRawKind::Arw},
};

class cTiffWalk {
public:
    cTiffWalk(cFileIOTarget &stream, bool isBigEndian, eRawKind kind)
        : stream_(stream), isBigEndian_(isBigEndian)
    {
        info_.kind = kind;
    }

    std::optional<sTiffInfo> From(uint32_t firstDirectory);

private:
    struct sLink {
        uint64_t directory;
        bool isVital; // the file is no TIFF when this is no directory
    };
    // What the entries of one directory say.
    struct sDirectory {
        uint64_t at;
        std::vector<sLink> links = {};
        std::vector<uint32_t> offsets = {}, lengths = {};
    };

    bool WalkTiffIfd(sDirectory &directory);
    bool TakeEntry(cOrderedView bytes, sDirectory &directory);
    void TakeMakerNote(uint64_t at, sDirectory &directory);
    void TakeAppendedPage();
    std::vector<uint8_t> ReadValues(cOrderedView bytes, uint64_t most);
    std::vector<uint32_t> ReadTiffLongArray(cOrderedView bytes);
    std::vector<uint8_t> Read(uint64_t at, uint64_t length);
    void Reach(uint64_t end) { info_.end = std::max(info_.end, end); }

    cFileIOTarget &stream_;
    const bool isBigEndian_;
    sTiffInfo info_;
    uint64_t bytesRead_ = 0;
    uint64_t lastPage_ = 0; // the furthest directory that follows another
    // On too much to read, or on a bad sector: the end that was seen is not the file's.
    bool isGivenUp_ = false;
};

uint64_t SizeOfValues(const sTiffEntry &entry) { return uint64_t{entry.count} * kValueSizes[entry.type]; }

std::optional<sTiffInfo> cTiffWalk::From(uint32_t firstDirectory)
{
    std::set<uint64_t> visited;
    std::vector<sLink> ahead = {{firstDirectory, true}};
    while (!ahead.empty()) {
        const sLink link = ahead.back();
        ahead.pop_back();
        if (!visited.insert(link.directory).second)
            continue;
        sDirectory directory{link.directory};
        if (WalkTiffIfd(directory))
            ahead.insert(ahead.end(), directory.links.rbegin(), directory.links.rend());
        else if (link.isVital)
            return std::nullopt;
        if (visited.size() + ahead.size() > kMostDirectories || isGivenUp_)
            return std::nullopt;
    }
    TakeAppendedPage();
    for (const auto &[make, kind] : kMakers) {
        if (info_.kind == eRawKind::Tiff && info_.names.make.starts_with(make))
            info_.kind = kind;
    }
    return info_;
}

bool cTiffWalk::WalkTiffIfd(sDirectory &directory)
{
    Reach(directory.at + 2);
    const std::vector<uint8_t> count = Read(directory.at, 2);
    const uint64_t length = sTiffEntry::kSize * cOrderedView{count, isBigEndian_}.U16(0);
    Reach(directory.at + 2 + length + 4);
    const std::vector<uint8_t> bytes = Read(directory.at + 2, length + 4);
    if (count.size() < 2 || bytes.size() < length)
        return false;

    const cOrderedView entries{bytes, isBigEndian_};
    for (uint64_t at = 0; at < length; at += sTiffEntry::kSize) {
        if (!TakeEntry(entries.Sub(at), directory))
            return false;
    }
    if (directory.offsets.size() == directory.lengths.size()) {
        for (size_t i = 0; i < directory.offsets.size(); ++i)
            Reach(uint64_t{directory.offsets[i]} + directory.lengths[i]);
    }
    if (const uint32_t next = entries.U32(length); next > directory.at) {
        directory.links.push_back({next, false});
        lastPage_ = std::max<uint64_t>(lastPage_, next);
    }
    return true;
}

// Some writers add a page as a whole file, header and all, and pad each to 16 bytes.
void cTiffWalk::TakeAppendedPage()
{
    constexpr uint64_t kHeaderSize = 8, kPadding = 16;
    if (lastPage_ <= kHeaderSize || lastPage_ % kPadding != kHeaderSize)
        return;
    const uint64_t page = lastPage_ - kHeaderSize;
    const bool hasHeader = Read(page, 4) == Read(0, 4);
    if (hasHeader)
        Reach(RoundUp(info_.end, kPadding));
    if (hasHeader || page == stream_.GetSize())
        info_.appendedPage = page;
}

bool cTiffWalk::TakeEntry(cOrderedView bytes, sDirectory &directory)
{
    const sTiffEntry entry(bytes);
    if (!entry.HasKnownType() || (entry.type == 0 && entry.tag != 0))
        return false;
    if (SizeOfValues(entry) > 4)
        Reach(entry.value + SizeOfValues(entry));

    const auto takeText = [&](_guardchar<char> &text) {
        if (entry.type == sTiffEntry::kAscii && entry.count > 0)
            text = UpToZero(cByteView(ReadValues(bytes, kLongestText)).Text());
    };
    switch (entry.tag) {
    case kMake:
        takeText(info_.names.make);
        break;
    case kModel:
        takeText(info_.names.model);
        break;
    case kDate:
    case kDateTaken:
        takeText(info_.names.date);
        break;
    case kStripOffsets:
    case kTileOffsets:
        directory.offsets = ReadTiffLongArray(bytes);
        break;
    case kStripLengths:
    case kTileLengths:
        directory.lengths = ReadTiffLongArray(bytes);
        break;
    case kSubDirectories:
        for (const uint32_t at : ReadTiffLongArray(bytes))
            directory.links.push_back({at, false});
        break;
    case sTiffEntry::kExifDirectory:
    case kGpsDirectory:
    case kInteroperabilityDirectory:
        if (entry.value > directory.at)
            directory.links.push_back({entry.value, true});
        return entry.type == sTiffEntry::kLong;
    case sTiffEntry::kMakerNote:
        TakeMakerNote(entry.value, directory);
        break;
    case kLeafData:
        info_.kind = eRawKind::Mos;
        break;
    case kDngVersion:
        if (info_.kind == eRawKind::Tiff)
            info_.kind = eRawKind::Dng;
        break;
    }
    return true;
}

void cTiffWalk::TakeMakerNote(uint64_t at, sDirectory &directory)
{
    const std::vector<uint8_t> bytes = Read(at, 7);
    const cByteView note(bytes);
    if (note.Size() < 7 || CompareTextNoCase(UpToZero(note.Text()), "nikon") != 0)
        return;
    if (info_.kind != eRawKind::Mos)
        info_.kind = eRawKind::Nef;
    if (note.U8(6) == 1)
        directory.links.push_back({at + 12, false});
}

std::vector<uint8_t> cTiffWalk::ReadValues(cOrderedView bytes, uint64_t most)
{
    const sTiffEntry entry(bytes);
    if (SizeOfValues(entry) > 4)
        return Read(entry.value, std::min(SizeOfValues(entry), most));
    const cByteView inside = bytes.bytes.Sub(8, SizeOfValues(entry));
    return {inside.begin(), inside.end()};
}

std::vector<uint32_t> cTiffWalk::ReadTiffLongArray(cOrderedView bytes)
{
    const uint16_t type = sTiffEntry(bytes).type;
    if (type != sTiffEntry::kShort && type != sTiffEntry::kLong)
        return {};
    const std::vector<uint8_t> stored = ReadValues(bytes, UINT64_MAX);
    const cOrderedView values{stored, isBigEndian_};
    std::vector<uint32_t> numbers(stored.size() / kValueSizes[type]);
    for (size_t i = 0; i < numbers.size(); ++i)
        numbers[i] = type == sTiffEntry::kShort ? values.U16(2 * i) : values.U32(4 * i);
    return numbers;
}

std::vector<uint8_t> cTiffWalk::Read(uint64_t at, uint64_t length)
{
    bytesRead_ += length;
    isGivenUp_ |= bytesRead_ > kMostBytesRead;
    if (isGivenUp_ || at >= stream_.GetSize())
        return {};
    std::vector<uint8_t> bytes = ReadUpTo(stream_, at, length);
    isGivenUp_ = bytes.size() < std::min(length, stream_.GetSize() - at);
    return bytes;
}

} // namespace

std::optional<sTiffInfo> ReadTiffInfo(cFileIOTarget &stream)
{
    const std::vector<uint8_t> bytes = ReadAllOf(stream, 0, 8);
    const cOrderedView header{bytes, cByteView(bytes).StartsWith("MM")};
    const uint16_t magic = header.U16(2);
    const bool isOlympus = magic == 0x4F52 || magic == 0x5352;
    if (!(header.isBigEndian || header.bytes.StartsWith("II")) || !(magic == 42 || isOlympus) ||
        header.U32(4) < 8)
        return std::nullopt;
    return cTiffWalk(stream, header.isBigEndian, isOlympus ? eRawKind::Orf : eRawKind::Tiff)
        .From(header.U32(4));
}

std::u16string_view RawKindExtension(eRawKind kind)
{
    constexpr std::array<std::u16string_view, 13> kExtensions = {u"tiff", u"orf", u"dng", u"cr2", u"kdc",
                                                                 u"nef",  u"pef", u"srw", u"arw", u"iiq",
                                                                 u"3fr",  u"mos", u"mef"};
    return kExtensions[static_cast<size_t>(kind) - 1];
}

} // namespace tessaro
