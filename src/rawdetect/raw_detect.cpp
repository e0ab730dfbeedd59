#include "rawdetect/raw_detect.h"

#include "base/text/letter_case.h"
#include "io/base_io.h"
#include "rawdetect/sector_text.h"
#include "rawdetect/types/type_table.h"

#include <utility>

namespace tessaro {
namespace {

constexpr uint64_t kSizeMask = (uint64_t{1} << sRawFindings::kSizeBits) - 1;

bool LeadsToZeros(uint64_t size) { return size >> sRawFindings::kSizeBits == sRawFindings::kUpToZeros; }

// The run whose last place lies right before this one, or the map's end. A scan goes forward, so it is nearly
// always the last run that has to be asked.
cRunMap::iterator FindRunEndingAt(cRunMap &runs, uint64_t place)
{
    auto run = runs.empty() || runs.rbegin()->first < place ? runs.end() : runs.lower_bound(place);
    if (run == runs.begin())
        return runs.end();
    --run;
    return place - run->first == run->second ? run : runs.end();
}

uint32_t FirstCustomType(eRawContent content)
{
    return kFirstCustomType + kRawIdsPerRange * static_cast<uint32_t>(content);
}

} // namespace

uint32_t sRawFindings::GetTypeAt(uint64_t sector) const
{
    const auto header = headers.find(sector);
    return header == headers.end() ? 0 : header->second;
}

uint64_t sRawFindings::GetSizeAt(uint64_t sector) const
{
    const auto size = sizes.find(sector);
    return size == sizes.end() || LeadsToZeros(size->second) ? 0 : size->second & kSizeMask;
}

uint64_t sRawFindings::GetDataEndBefore(uint64_t sector) const
{
    const auto next = headers.lower_bound(sector);
    const auto size = next == headers.begin() ? sizes.end() : sizes.find(std::prev(next)->first);
    const bool isKnown = size != sizes.end() && LeadsToZeros(size->second);
    return isKnown ? size->first + (size->second & kSizeMask) / kBlockSize : sector;
}

// --- The kinds

void cIRawDetect::NumberTypes()
{
    ClearCustomSignatures();
    findings_ = {};
    recordsScannedRuns_ = false;
    isWideRunBigEndian_ = false;
    zeroSectors_ = 0;
    search_ = {};
}

void cIRawDetect::ClearCustomSignatures()
{
    customSets_ = {};
    typesByExtension_.clear();
    for (const cIRawDetectType &type : GetRawTypes()) {
        RegisterExtension(type.GetExtension(), type.GetId());
        RegisterExtension(type.GetExtraExtension(), type.GetId());
    }
}

void cIRawDetect::SetCustomSignatures(const cScanSignatures &definitions)
{
    ClearCustomSignatures();
    for (const auto &definition : definitions.GetItems())
        CopyCustomSignature(*definition, nullptr, definition->GetContent());
}

void cIRawDetect::CopyCustomSignature(const cScanSignature &definition, cScanSignature *parent,
                                      eRawContent content)
{
    sCustomSet &set = customSets_[static_cast<size_t>(content)];
    if (set.byId.size() == kRawIdsPerRange)
        return;
    const uint32_t type = FirstCustomType(content) + static_cast<uint32_t>(set.byId.size());
    cScanSignature &copy = set.forest.InsertItem(parent, definition.CopyAs(type));
    set.byId.push_back(&copy);
    if (copy.level > 0)
        RegisterExtension(copy.GetExtension(), type);
    for (const auto &child : definition.GetChildren())
        CopyCustomSignature(*child, &copy, content);
}

void cIRawDetect::RegisterExtension(std::u16string_view extension, uint32_t type)
{
    if (!extension.empty())
        typesByExtension_.emplace(FoldWideText(extension), type);
}

const cScanSignature *cIRawDetect::FindCustom(uint32_t type) const
{
    const eRawContent content = ContentOfType(type);
    const auto &byId = customSets_[static_cast<size_t>(content)].byId;
    const uint32_t index = type - FirstCustomType(content);
    return index < byId.size() ? byId[index] : nullptr;
}

std::u16string_view cIRawDetect::GetDescriptionById(uint32_t type) const
{
    if (const cIRawDetectType *builtIn = FindRawType(type))
        return builtIn->GetDescription();
    if (const cScanSignature *custom = FindCustom(type))
        return custom->GetDescription();
    return type == kCustomFolderType ? u"$Custom" : u"";
}

std::u16string_view cIRawDetect::GetExtensionById(uint32_t type) const
{
    if (const cIRawDetectType *builtIn = FindRawType(type))
        return builtIn->GetExtension();
    const cScanSignature *custom = FindCustom(type);
    return custom ? custom->GetExtension() : u"";
}

uint32_t cIRawDetect::GetCustomParentId(uint32_t type) const
{
    const cScanSignature *custom = FindCustom(type);
    if (custom == nullptr)
        return 0;
    return custom->GetParent() ? custom->GetParent()->GetId() : kCustomFolderType;
}

uint32_t cIRawDetect::TypeIdByExtension(std::u16string_view extension) const
{
    const auto found = typesByExtension_.find(FoldWideText(extension));
    return found == typesByExtension_.end() ? 0 : found->second;
}

// --- Detection

struct cIRawDetect::sSector {
    cByteView data;
    uint64_t offset;
    sRawDetectOptions options;
    cChunkSearch &search;
};

// A sector that reads as text.
struct cIRawDetect::sText {
    sRawMatch match;
    size_t length; // in bytes
    bool isBigEndian = false;
};

sRawMatch cIRawDetect::Match(eRawContent content, const sSector &sector)
{
    const auto builtIn = [&] {
        return sector.options.builtInsEnabled ? DetectRawType(content, sector.data, sector.search)
                                              : sRawMatch();
    };
    const auto &signatures = customSets_[static_cast<size_t>(content)].forest.GetItems();
    if (signatures.empty())
        return builtIn();
    const auto custom = [&] {
        return MatchCustomSignatures(signatures, sector.data, kBlockSize, sector.offset);
    };
    const sRawMatch first = sector.options.builtInFirst ? builtIn() : custom();
    if (first.type != 0)
        return first;
    return sector.options.builtInFirst ? custom() : builtIn();
}

std::optional<cIRawDetect::sText> cIRawDetect::ExamineWideText(const sSector &sector)
{
    const uint16_t mark = sector.data.U16(0);
    const bool hasMark = mark == 0xFEFF || mark == 0xFFFE;
    if (!hasMark && FindRunEndingAt(findings_.wideTextRuns, sector.offset) == findings_.wideTextRuns.end())
        return std::nullopt;

    sSector littleEndian = sector;
    std::array<uint8_t, kBlockSize> swapped;
    const bool isBigEndian = hasMark ? mark == 0xFFFE : isWideRunBigEndian_;
    if (isBigEndian) {
        for (size_t i = 0; i < swapped.size(); ++i)
            swapped[i] = sector.data.U8(i ^ 1);
        littleEndian.data = swapped;
    }
    const size_t length = MeasureWideText(littleEndian.data.Sub(0, kBlockSize));
    if (length == 0)
        return std::nullopt;
    return sText{Match(eRawContent::WideText, littleEndian), length, isBigEndian};
}

std::optional<cIRawDetect::sText> cIRawDetect::ExamineText(const sSector &sector)
{
    // Signatures look at a few bytes and the test for text at all of them, so that comes last.
    const sRawMatch match = Match(eRawContent::Text, sector);
    if (match.type == 0 && FindRunEndingAt(findings_.textRuns, sector.offset) == findings_.textRuns.end())
        return std::nullopt;
    const cByteView own = sector.data.Sub(0, kBlockSize);
    const size_t length = match.type != 0 ? MeasureText(own) : MeasureNextText(own);
    return length == 0 ? std::nullopt : std::optional(sText{match, length});
}

uint32_t cIRawDetect::ReportAtSector(cByteView data, uint64_t sector, sRawDetectOptions options)
{
    cChunkSearch search;
    const sSector examined{data, sector * kBlockSize, options, search};
    if (const uint32_t type = Match(eRawContent::Binary, examined).type)
        return type;
    if (const auto text = ExamineWideText(examined); text && text->match.type != 0)
        return text->match.type;
    const auto text = ExamineText(examined);
    return text ? text->match.type : 0;
}

void cIRawDetect::DetectAtSector(cByteView data, uint64_t sector, sRawDetectOptions options)
{
    if (recordsScannedRuns_)
        RecordScanned(sector);
    const sSector examined{data, sector * kBlockSize, options, search_};
    search_.MoveTo(examined.offset, data);

    if (const sRawMatch match = Match(eRawContent::Binary, examined); match.type != 0)
        return RecordHeader(match.type, sector, match.size);
    if (const auto text = ExamineWideText(examined)) {
        RecordText(*text, sector, findings_.wideTextRuns);
        if (findings_.wideTextRuns.contains(examined.offset))
            isWideRunBigEndian_ = text->isBigEndian;
    }
    if (const auto text = ExamineText(examined))
        RecordText(*text, sector, findings_.textRuns);
}

void cIRawDetect::RecordText(const sText &text, uint64_t sector, cRunMap &runs)
{
    if (text.match.type != 0)
        RecordHeader(text.match.type, sector, text.match.size);
    if (const auto run = FindRunEndingAt(runs, sector * kBlockSize); run != runs.end())
        run->second += text.length;
    else if (text.match.type != 0)
        runs[sector * kBlockSize] = text.length;
}

void cIRawDetect::RecordScanned(uint64_t sector)
{
    cRunMap &runs = findings_.scannedRuns;
    if (FindRunAt(runs, sector) != runs.end())
        return;
    if (const auto run = FindRunEndingAt(runs, sector); run != runs.end())
        ++run->second;
    else
        runs[sector] = 1;
}

void cIRawDetect::FollowZeros(uint64_t sector, bool isZeros)
{
    constexpr uint64_t kWorthNoting = 8; // a change of the map for each shorter run would slow the scan down

    const uint64_t before = std::exchange(zeroSectors_, isZeros ? zeroSectors_ + 1 : 0);
    const bool begins = zeroSectors_ == kWorthNoting, ends = before >= kWorthNoting && !isZeros;
    if ((!begins && !ends) || findings_.headers.empty())
        return;
    const uint64_t header = findings_.headers.rbegin()->first, first = sector + 1 - kWorthNoting;
    if (begins && header < first) {
        findings_.sizes.emplace(header, uint64_t{sRawFindings::kUpToZeros} << sRawFindings::kSizeBits |
                                            (first - header) * kBlockSize);
    } else if (ends && header < sector) {
        const auto size = findings_.sizes.find(header);
        if (size != findings_.sizes.end() && LeadsToZeros(size->second))
            findings_.sizes.erase(size);
    }
}

void cIRawDetect::RecordHeader(uint32_t type, uint64_t sector, uint64_t size, uint8_t sizeFlags)
{
    findings_.headers.insert_or_assign(findings_.headers.end(), sector, type);
    if (size != 0)
        findings_.sizes[sector] = uint64_t{sizeFlags} << sRawFindings::kSizeBits | (size & kSizeMask);
}

// --- What was found

std::optional<uint64_t> cIRawDetect::NextHeaderAfter(uint64_t sector) const
{
    const auto next = findings_.headers.upper_bound(sector);
    return next == findings_.headers.end() ? std::nullopt : std::optional(next->first);
}

void cIRawDetect::ExportTypeTables(cIRawUniStorage &storage)
{
    storage.headers_ = std::exchange(findings_.headers, {});
    storage.scannedRuns_ = std::exchange(findings_.scannedRuns, {});
    for (const auto &[extension, type] : typesByExtension_)
        storage.typesByExtension_[extension] = type;

    // Not from the map above, which knows only the first of the kinds that share an extension.
    const auto tell = [&](uint32_t type) {
        if (const std::u16string_view extension = GetExtensionById(type); !extension.empty())
            storage.extensionsByType_[type] = FoldWideText(extension);
    };
    for (const cIRawDetectType &type : GetRawTypes())
        tell(type.GetId());
    for (const sCustomSet &set : customSets_) {
        for (const cScanSignature *custom : set.byId)
            tell(custom->GetId());
    }
}

} // namespace tessaro
