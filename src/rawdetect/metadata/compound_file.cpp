// Sector n stands at (n + 1) * the sector size. The allocation table gives each sector its successor; the
// first 109 sectors of that table are listed in the header, and the others in a chain of sectors.
//
//   header      28  2  byte order: FFFE          entry of the directory, 128 bytes
//               30  2  log2 of the sector size        0  64  name, UTF-16
//               44  4  sectors of the table
//               48  4  first directory sector        64   2  its bytes, with the zero behind it
//               68  4  first sector of that chain
//               76  109 x 4

#include "rawdetect/metadata/compound_file.h"

#include "base/zeros.h"

#include <algorithm>
#include <array>
#include <set>
#include <span>

namespace tessaro {
namespace {

constexpr uint32_t kEndOfChain = 0xFFFFFFFE;
constexpr uint32_t kListedInHeader = 109;
constexpr size_t kEntrySize = 128;
constexpr size_t kMostDirectoryBytes = 4 << 20; // that are looked at

struct sTellingName {
    std::u16string_view begin;
    uint16_t length; // of the whole name; 0 for a hint, which holds unless a later entry says otherwise
    eOleKind kind;
};
constexpr sTellingName kTellingNames[] = {
    {u"WordDocument", 26, eOleKind::Word},
    {u"Book", 10, eOleKind::Excel},
    {u"Workbook", 18, eOleKind::Excel},
    {u"PP40", 10, eOleKind::PowerPoint},
    {u"PowerPoint Document", 40, eOleKind::PowerPoint},
    {u"\5HwpSumm", 46, eOleKind::Hancom},
    {u"JSCompDocument", 30, eOleKind::JustSystemCompressed},
    {u"__nameid_version1.0", 40, eOleKind::Message},
    {u"ProjInfoEx", 22, eOleKind::SolutionOptions},
    {u"\4JSRV_Su", 0, eOleKind::JustSystem},
    {u"256_", 0, eOleKind::Thumbnails},
    {u"\u4840", 0, eOleKind::Installer},
};

const sTellingName *FindTellingName(std::u16string_view name, uint16_t length)
{
    for (const sTellingName &telling : kTellingNames) {
        if ((telling.length == 0 || telling.length == length) && name.starts_with(telling.begin))
            return &telling;
    }
    return nullptr;
}

// Whatever cannot be read ends the chain.
uint32_t CompoundFileNextSector(cFileIOTarget &stream, cOrderedView header, uint64_t sectorSize,
                                uint32_t sector)
{
    const auto numberIn = [&](uint32_t holder, uint64_t index) {
        const auto bytes = ReadAllOf(stream, (holder + uint64_t{1}) * sectorSize + 4 * index, 4);
        return bytes.empty() ? kEndOfChain : cOrderedView{bytes, header.isBigEndian}.U32(0);
    };
    const uint64_t perSector = sectorSize / 4;
    uint64_t index = sector / perSector;
    if (index < kListedInHeader)
        return numberIn(header.U32(76 + 4 * index), sector % perSector);

    const uint64_t link = perSector - 1;
    uint32_t list = header.U32(68);
    for (index -= kListedInHeader; index >= link && list < kEndOfChain; index -= link)
        list = numberIn(list, link);
    return numberIn(numberIn(list, index), sector % perSector);
}

eOleKind ClassifyDirectory(cFileIOTarget &stream, cOrderedView header, uint64_t sectorSize)
{
    eOleKind kind = eOleKind::Unknown;
    std::set<uint32_t> visited;
    for (uint32_t sector = header.U32(48); sector < kEndOfChain;
         sector = CompoundFileNextSector(stream, header, sectorSize, sector)) {
        const auto entries = ReadAllOf(stream, (sector + uint64_t{1}) * sectorSize, sectorSize);
        if (entries.empty() || !visited.insert(sector).second ||
            visited.size() * sectorSize > kMostDirectoryBytes)
            break;
        for (size_t at = 0; at < entries.size(); at += kEntrySize) {
            const uint16_t length = cOrderedView{entries, header.isBigEndian}.U16(at + 64);
            if (length > 64)
                return kind;
            if (const sTellingName *telling =
                    FindTellingName(cByteView(entries).Sub(at, 64).WideText(), length)) {
                kind = telling->kind;
                if (telling->length != 0)
                    return kind;
            }
        }
    }
    return kind;
}

class cAllocationTable {
public:
    cAllocationTable(cFileIOTarget &stream, uint64_t sectorSize, bool isBigEndian)
        : stream_(stream), sectorSize_(sectorSize), isBigEndian_(isBigEndian)
    {
    }

    // False when some of the list cannot be read, or it runs in a circle.
    bool FindSectors(cOrderedView header)
    {
        const uint64_t count = header.U32(44);
        for (uint64_t i = 0; i < std::min<uint64_t>(count, kListedInHeader); ++i)
            sectors_.push_back(header.U32(76 + 4 * i));
        std::set<uint32_t> lists;
        for (uint32_t list = header.U32(68); sectors_.size() < count;) {
            const std::vector<uint8_t> numbers = Read(list);
            if (numbers.empty() || !lists.insert(list).second)
                return false;
            const cOrderedView view{numbers, isBigEndian_};
            for (uint64_t i = 0; i + 1 < perSector_ && sectors_.size() < count; ++i)
                sectors_.push_back(view.U32(4 * i));
            list = view.U32(sectorSize_ - 4);
        }
        return true;
    }
    const std::vector<uint32_t> &GetSectors() const { return sectors_; }

    std::vector<uint8_t> Read(uint32_t sector) const
    {
        return ReadAllOf(stream_, (sector + uint64_t{1}) * sectorSize_, sectorSize_);
    }

    // Whether one of its sectors really stands there. The table says of them that they are its own, mostly of
    // the last one in itself, and they hold nothing but numbers of sectors and marks.
    bool IsSeenAt(uint32_t sector) const
    {
        constexpr uint32_t kOwn = 0xFFFFFFFD, kFirstMark = 0xFFFFFFFC;
        const uint64_t holder = sector / perSector_;
        const std::vector<uint8_t> naming =
            holder < sectors_.size() ? Read(sectors_[holder]) : std::vector<uint8_t>();
        if (cOrderedView{naming, isBigEndian_}.U32(4 * (sector % perSector_)) != kOwn)
            return false;
        const std::vector<uint8_t> numbers = Read(sector);
        const cOrderedView view{numbers, isBigEndian_};
        bool canBe = !IsZeroFilled(numbers);
        for (uint64_t at = 0; canBe && at < sectorSize_; at += 4)
            canBe = view.U32(at) < sectors_.size() * perSector_ || view.U32(at) >= kFirstMark;
        return canBe;
    }

private:
    cFileIOTarget &stream_;
    const uint64_t sectorSize_;
    const uint64_t perSector_ = sectorSize_ / 4; // numbers
    const bool isBigEndian_;
    std::vector<uint32_t> sectors_;
};

} // namespace

eOleKind ClassifyCompoundFile(cFileIOTarget &stream)
{
    const std::vector<uint8_t> bytes = ReadAllOf(stream, 0, 512);
    const cOrderedView header{bytes, cByteView(bytes).U8(28) == 0xFF};
    const int shift = header.U16(30) & 31;
    if (header.U16(28) != 0xFFFE || shift < 9 || shift > 16)
        return eOleKind::None;
    return ClassifyDirectory(stream, header, uint64_t{1} << shift);
}

sFileLength CompoundFileLength(cFileIOTarget &stream)
{
    constexpr uint32_t kFree = 0xFFFFFFFF;
    constexpr uint64_t kMostTableBytes = 64 << 20;
    constexpr size_t kMostAsked = 64; // or a made-up header in each sector would hold up the scan

    const std::vector<uint8_t> bytes = ReadAllOf(stream, 0, 512);
    const cOrderedView header{bytes, cByteView(bytes).U8(28) == 0xFF};
    const int shift = header.U16(30) & 31;
    if (header.U16(28) != 0xFFFE || shift < 9 || shift > 16)
        return {};
    const uint64_t sectorSize = uint64_t{1} << shift;
    if (header.U32(44) > kMostTableBytes / sectorSize)
        return {};
    cAllocationTable table(stream, sectorSize, header.isBigEndian);
    if (!table.FindSectors(header))
        return {sFileLength::kEndIsMissing};

    const std::span<const uint32_t> sectors = table.GetSectors();
    const auto asked = sectors.last(std::min(sectors.size(), kMostAsked));
    const auto last =
        std::find_if(asked.rbegin(), asked.rend(), [&](uint32_t sector) { return table.IsSeenAt(sector); });
    const uint64_t seen = last == asked.rend() ? 0 : (*last + uint64_t{1}) * sectorSize;

    for (uint64_t index = sectors.size(); index-- > sectors.size() - asked.size();) {
        const std::vector<uint8_t> numbers = table.Read(sectors[index]);
        const cOrderedView view{numbers, header.isBigEndian};
        uint64_t used = numbers.size() / 4;
        while (used > 0 && view.U32(4 * used - 4) == kFree)
            --used;
        if (numbers.empty())
            return {sFileLength::kEndIsMissing};
        if (used > 0)
            return {(index * sectorSize / 4 + used + 1) * sectorSize, seen};
    }
    return {};
}

std::u16string_view OleKindExtension(eOleKind kind)
{
    constexpr std::array<std::u16string_view, 11> kExtensions = {
        u"ole", u"doc", u"xls", u"ppt", u"tdb", u"msi", u"hwp", u"jtd", u"jtdc", u"msg", u"suo"};
    return kind == eOleKind::None ? u"" : kExtensions[static_cast<size_t>(kind)];
}

} // namespace tessaro
