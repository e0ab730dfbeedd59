#include "scan/workers/ntfs/tree/log_evidence.h"

#include "base/rounding.h"
#include "base/text/utf8.h"
#include "fs/core/fs_time.h"
#include "fs/ntfs/sector_ends.h"
#include "io/base_io.h"

#include <algorithm>
#include <iterator>

namespace tessaro::ntfs_scan {
namespace {

constexpr size_t kPageSize = 4096;
constexpr size_t kPieceSize = 256 * kPageSize; // of a read
constexpr uint64_t kLongestLog = uint64_t{1} << 32;

// How an operation on one cluster begins, but for the length in the upper 16 bits: what it does, and what
// undoes it.
constexpr uint64_t kWriteData = 0x0028'0000'0008;     // to a file without a record of its own
constexpr uint64_t kUpdateRuns = 0x0028'0009'0009;    // of an attribute
constexpr uint64_t kSetSizes = 0x0018'0028'000B'000B; // of an attribute, length included
constexpr uint64_t kAddRootEntry = 0x0028'000D'000C;  // to the index of a folder
constexpr uint64_t kRecordImage = 0x0030'454C'4946;   // "FILE", and where a record's head ends
constexpr uint64_t kLength = 0xFFFF'0000'0000'0000;

constexpr uint32_t kFolderName = 0x1000'0000; // in a copy of $FILE_NAME
constexpr uint32_t kFolder = 0x10;            // in other places

// What looks like a time but is none of these years is something else.
bool IsTime(uint64_t time)
{
    constexpr uint64_t kYear2000 = 125'911'584'000'000'000;
    constexpr uint64_t kYear2101 = 157'784'543'990'000'000;
    return time >= kYear2000 && time <= kYear2101;
}

uint64_t Distance(uint64_t a, uint64_t b) { return a < b ? b - a : a - b; }

// How many bytes the numbers of the clusters take that an operation changes, but for the first one. Where
// clusters are small, a file record or an index block lies in several.
uint64_t GetFurtherClusters(cByteView operation)
{
    constexpr uint64_t kMostClusters = 8;
    const uint64_t clusters = operation.U16(14);
    const bool hasSeveral =
        clusters > 1 && clusters <= kMostClusters && operation.U16(4) == 32 + 8 * clusters;
    return hasSeveral ? 8 * (clusters - 1) : 0;
}

// The data to repeat the operation.
cByteView RedoOf(cByteView operation) { return operation.Sub(operation.U16(4), operation.U16(6)); }

bool IsFolder(uint32_t attributes) { return (attributes & (kFolderName | kFolder)) != 0; }

} // namespace

cLogEvidence::cLogEvidence(cVolumeBuilder &builder, const sVolumeCandidate &volume,
                           const std::vector<sFoundIndex> &indexes)
    : builder_(builder), volume_(volume), indexes_(indexes)
{
}

// --- Reading

bool cLogEvidence::Read(cObjectHandle &log, cProgressNotifyTarget &progress)
{
    const uint64_t size = std::min(log.GetSize(), kLongestLog);
    // A record may go on behind its page, where nothing is known of it.
    std::vector<uint8_t> page(kPageSize + volume_.recordSize, 0xFF);
    const auto bytes = std::span(page).first(kPageSize);
    std::vector<uint8_t> piece(kPieceSize);
    size_t came = 0;
    for (uint64_t at = 0; at < size; at += kPageSize) {
        if (!progress.ReportPercent(100.0 * static_cast<double>(at) / static_cast<double>(size)))
            return false;
        const size_t inPiece = at % kPieceSize;
        if (inPiece == 0)
            came = log.ReadAt(at, piece);
        const bool isThere = inPiece + kPageSize <= came;
        if (isThere)
            std::copy_n(&piece[inPiece], kPageSize, bytes.begin());
        // Behind a bad sector the pages are read one by one.
        const uint64_t array = isThere || log.ReadAt(at, bytes) == kPageSize ? cByteView(bytes).U16(4) : 0;
        if (cByteView(bytes).StartsWith("RCRD") && array > 16 && array < kBlockSize &&
            RestoreSectorEnds(bytes))
            ReadPage(page);
    }
    return true;
}

void cLogEvidence::ReadPage(cByteView page)
{
    for (uint64_t at = page.U16(4) + uint64_t{16}; at + 8 <= kPageSize; at += 8) {
        const cByteView rest = page.Sub(at, kPageSize - at);
        const uint64_t number = page.U64(at - 48); // of the log record, when an operation begins here
        const uint64_t operation = rest.U64(0) - (GetFurtherClusters(rest) << 32);
        if (operation == kSetSizes)
            at += TakeSize(rest, number);
        else if ((operation & ~kLength) == kWriteData)
            at += TakeJournalEntry(rest, number);
        else if ((operation & ~kLength) == kUpdateRuns)
            at += TakeRuns(rest, number);
        else if ((operation & ~kLength) == kAddRootEntry)
            at += TakeRootEntry(rest, number);
        else if ((operation & ~kLength) == kRecordImage)
            at += TakeRecord(page.Sub(at, volume_.recordSize));
        else
            at += TakeIndexEntry(rest);
    }
}

// An entry of the change journal ($UsnJrnl):
//
//   8    u64  reference to the file, at 16 to its folder     52   u32  attributes
//   32   u64  when it was changed                            56   u16  length of the name, which stands at 60
size_t cLogEvidence::TakeJournalEntry(cByteView operation, uint64_t number)
{
    const uint64_t length = operation.U16(6);
    const cByteView entry = RedoOf(operation);
    const uint64_t nameLength = entry.U16(56);
    if (length < 64 || entry.Size() < length / 8 * 8 || !IsTime(entry.U64(32)) || nameLength == 0 ||
        length < nameLength + 60 || RecordNumberOf(entry.U64(8)) == 0)
        return 0;
    AddName({.reference = entry.U64(8),
             .number = number,
             .modified = entry.U64(32),
             .changed = entry.U64(32),
             .parent = entry.U64(16),
             .name = entry.Sub(60, nameLength).WideText(),
             .attributes = entry.U32(52),
             .nameSpace = cNtfsFileName::Win32});
    return length / 8 * 8 + 32;
}

// The data is a run list, or its changed end. Both what it became and what it was are of interest.
size_t cLogEvidence::TakeRuns(cByteView operation, uint64_t number)
{
    constexpr uint16_t kRunListAt = 64; // then it is the whole list
    const uint64_t length = operation.U16(6);
    const std::optional<uint64_t> record = RecordOf(operation);
    if (length < 8 || !operation.Has(0, length / 8 * 8) || operation.U16(18) != kRunListAt || !record)
        return 0;
    cExtentMap runs = RunsOf(RedoOf(operation));
    const bool isUndone = runs.GetEnd() == 0;
    if (isUndone)
        runs = RunsOf(operation.Sub(operation.U16(8), operation.U16(10)));
    const uint64_t size = runs.GetEnd();
    return AddData(*record, {.number = number, .size = size, .runs = std::move(runs)}, isUndone) ? 40 : 0;
}

size_t cLogEvidence::TakeSize(cByteView operation, uint64_t number)
{
    const uint64_t allocatedSize = RedoOf(operation).U64(0);
    const uint64_t size = RedoOf(operation).U64(8);
    const std::optional<uint64_t> record = RecordOf(operation);
    if (!operation.Has(0, 64) || operation.U16(18) != 0 || size == 0 || allocatedSize < size || !record)
        return 0;
    sizes_[{*record, number}] = size;
    return 56;
}

size_t cLogEvidence::TakeRootEntry(cByteView operation, uint64_t number)
{
    constexpr uint16_t kEntriesAt = 64;
    const uint64_t length = operation.U16(6);
    const cByteView entry = RedoOf(operation);
    const cNtfsFileName name(entry.Sub(16));
    if (length < 88 || entry.Size() < length / 8 * 8 || operation.U16(18) != kEntriesAt || !name.IsWhole() ||
        name.GetNameBytes().IsEmpty() || !IsTime(name.GetBytes().U64(16)) ||
        RecordNumberOf(entry.U64(0)) == 0)
        return 0;
    AddIndexName(number, entry.U64(0), name);
    return length / 8 * 8 + 32;
}

// A record as it was written to the table.
size_t cLogEvidence::TakeRecord(cByteView bytes)
{
    cNtfsMftRecord record;
    const auto name = record.Load(bytes) ? record.FindFileName() : std::nullopt;
    if (!name)
        return 0;
    const uint64_t reference = MakeReference(bytes.U32(44), bytes.U16(16));
    const auto data = name->IsFolder() ? std::nullopt : record.Find(eNtfsAttribute::Data);
    sLogName &known = AddIndexName(bytes.U64(8), reference, *name);
    if (data && data->IsResident()) {
        known.size = data->GetValue().Size();
        if (known.size != 0)
            builder_.PutLoggedFile(reference, EntryOf(known),
                                   {.isInMemory = true, .bytes = data->GetValue(), .size = known.size},
                                   known.changed);
    } else if (data) {
        cExtentMap runs = RunsOf(data->GetRunList());
        // A new record may be logged before its file has any data, so the size is taken from whichever field
        // has one.
        uint64_t size = data->GetSize();
        for (const uint64_t other : {name->GetSize(), data->GetAllocatedSize(), runs.GetEnd()})
            size = size == 0 ? other : size;
        AddData(bytes.U32(44), {.number = bytes.U64(8), .size = size, .runs = std::move(runs)}, false);
    }
    const uint64_t end = record.GetOffsetOf(name->GetBytes()) + name->GetBytes().Size();
    return RoundUp(end, 8);
}

// An entry for a folder index in an operation of another kind. Nothing marks it but that everything fits.
size_t cLogEvidence::TakeIndexEntry(cByteView logRecord)
{
    const uint64_t further = GetFurtherClusters(logRecord.Sub(48));
    const uint64_t length = logRecord.U32(24) - further;
    if (length < 128 || length > 640 || logRecord.U32(32) != 1)
        return 0;
    const cNtfsFileName name(logRecord.Sub(104 + further));
    const cByteView bytes = name.GetBytes();
    const uint64_t nameLength = bytes.U8(64) / 4 * 8;
    if (!logRecord.Has(0, 178 + further + 2 * bytes.U8(64)) || length != 128 + nameLength ||
        !IsTime(bytes.U64(8)) || !IsTime(bytes.U64(16)) || !IsTime(bytes.U64(24)) || !IsTime(bytes.U64(32)))
        return 0;
    AddIndexName(logRecord.U64(0), logRecord.U64(88 + further), name);
    return nameLength + 168;
}

// --- What was read

cLogEvidence::sLogName &cLogEvidence::AddName(sLogName name)
{
    if (IsFolder(name.attributes)) {
        folderNames_.push_back(WideToUtf8Text(name.name));
        folders_.push_back({.folder = name.reference,
                            .parent = name.parent,
                            .sector = volume_.start,
                            .changed = std::max(volume_.formatted, name.modified),
                            .name = folderNames_.back()});
    }
    return names_.emplace(RecordNumberOf(name.reference), std::move(name))->second;
}

cLogEvidence::sLogName &cLogEvidence::AddIndexName(uint64_t number, uint64_t reference,
                                                   const cNtfsFileName &name)
{
    const cByteView bytes = name.GetBytes();
    return AddName({.reference = reference,
                    .number = number,
                    .modified = bytes.U64(16),
                    .accessed = bytes.U64(32),
                    .created = bytes.U64(8),
                    .changed = bytes.U64(24),
                    .parent = bytes.U64(0),
                    .size = name.GetSize(),
                    .name = name.GetName(),
                    .attributes = bytes.U32(56),
                    .nameSpace = name.GetNameSpace()});
}

// False when the data is an index, lies nowhere, or is longer than the volume.
bool cLogEvidence::AddData(uint64_t record, sLogData data, bool isUndone)
{
    const int64_t start = data.runs.MapOffset(0);
    const auto index = std::ranges::lower_bound(indexes_, static_cast<uint64_t>(start) / kBlockSize, {},
                                                &sFoundIndex::sector);
    const bool isIndex = index != indexes_.end() && index->isFirst &&
                         index->sector == static_cast<uint64_t>(start) / kBlockSize;
    if (start == kSparse || isIndex || data.size / kBlockSize >= volume_.sectorCount)
        return false;
    sLogData &known = data_[{record, start}];
    if (known.number < data.number || (known.number == data.number && !isUndone && known.size < data.size))
        known = std::move(data);
    return true;
}

// The number of the MFT record that the operation changes.
std::optional<uint64_t> cLogEvidence::RecordOf(cByteView operation) const
{
    const uint64_t offset = operation.U16(20) * uint64_t{kBlockSize};
    const uint64_t cluster = operation.U64(24);
    if (offset >= volume_.clusterSize || cluster > kMostNtfsClusters)
        return std::nullopt;
    return (offset + cluster * volume_.clusterSize) / volume_.recordSize;
}

cExtentMap cLogEvidence::RunsOf(cByteView list) const
{
    std::vector<sNtfsRun> runs;
    cExtentMap places;
    if (DecodeNtfsRunList(list, 0, runs)) {
        for (const sNtfsRun &run : runs)
            places.AppendRun(volume_.PlaceOf(run.cluster), run.length * volume_.clusterSize);
    }
    return places;
}

// --- Making files

void cLogEvidence::MakeFiles()
{
    std::vector<std::pair<uint64_t, sLogData>> byAge; // record, data
    for (auto &[place, data] : data_)
        byAge.emplace_back(place.first, std::move(data));
    data_.clear();
    std::ranges::stable_sort(byAge, {}, [](const auto &file) { return file.second.number; });
    for (auto &[record, data] : byAge) {
        sLogName *name = FindName(record, data.number);
        const uint64_t known = name ? FindSize(record, data, *name) : 0;
        const uint64_t size = known != 0 && known < data.size ? known : data.size;
        data.runs.TruncateAt(size);
        if (builder_.PutLoggedFile(name ? name->reference : record, name ? EntryOf(*name) : sVRFSEntry(),
                                   {.runs = std::move(data.runs), .size = size}, name ? name->changed : 0) &&
            name)
            name->isUsed = true;
    }
}

// The unused name that was logged closest in time. A DOS name wins only when it is much closer than a long
// one.
cLogEvidence::sLogName *cLogEvidence::FindName(uint64_t record, uint64_t number)
{
    constexpr uint64_t kMuch = 512;
    sLogName *longName = nullptr;
    sLogName *shortName = nullptr;
    const auto [first, last] = names_.equal_range(record);
    for (auto entry = first; entry != last; ++entry) {
        sLogName &name = entry->second;
        sLogName *&best = name.nameSpace < cNtfsFileName::Dos ? longName : shortName;
        if (!name.isUsed && !IsFolder(name.attributes) &&
            (!best || Distance(name.number, number) < Distance(best->number, number)))
            best = &name;
    }
    const bool isLong = longName && (!shortName || Distance(longName->number, number) <=
                                                       Distance(shortName->number, number) + kMuch);
    return isLong ? longName : shortName;
}

// How long the file was that had the name; 0 when nothing tells.
uint64_t cLogEvidence::FindSize(uint64_t record, const sLogData &data, const sLogName &name) const
{
    constexpr uint64_t kNear = 0x8000;
    // A copy sets the size of the new file step by step. Where it ended in the last cluster it was whole.
    const uint64_t end = data.runs.GetEnd();
    const auto isFinal = [&](uint64_t size) { return size <= end && end - size < volume_.clusterSize; };
    const auto near =
        std::ranges::subrange(sizes_.lower_bound({record, data.number - std::min(data.number, kNear)}),
                              sizes_.lower_bound({record, std::max(data.number, data.number + kNear)}));
    uint64_t best = name.size;
    for (const auto &[key, size] : near) {
        if (isFinal(size))
            best = size;
    }
    if (best != 0)
        return best;
    // The last one before, or else the next.
    auto size = sizes_.upper_bound({record, data.number});
    if (size != near.begin())
        --size;
    if (size != near.end())
        return size->second;
    const auto [first, last] = names_.equal_range(record);
    const auto other = std::find_if(first, last, [&](const auto &entry) {
        const sLogName &known = entry.second;
        return !known.isUsed && known.parent == name.parent && known.size != 0 && known.size < data.size;
    });
    return other != last ? other->second.size : 0;
}

sVRFSEntry cLogEvidence::EntryOf(const sLogName &name)
{
    const auto times = name.created == 0
                           ? sVRFSTimes(TimeFromWindows(name.modified))
                           : sVRFSTimes(TimeFromWindows(name.modified), TimeFromWindows(name.accessed),
                                        TimeFromWindows(name.created));
    return {.parent = builder_.FolderIdOf(name.parent), .name = name.name, .times = times};
}

} // namespace tessaro::ntfs_scan
