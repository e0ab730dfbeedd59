// Making files: what they hold, and which of several versions of a file is which.

#include "scan/workers/ntfs/tree/volume_builder.h"

#include "base/rounding.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "fs/dedup/dedup_obj.h"
#include "fs/ntfs/ntfs_obj.h"
#include "fs/ntfs/reparse_point.h"
#include "fs/ntfs/vntfs.h"

#include <algorithm>
#include <bit>

namespace tessaro::ntfs_scan {
namespace {

// "name.001.txt", with the extension that the name had, or another one.
cVRFSName NumberedName(std::string_view name, uint64_t number, std::string_view extension)
{
    return {FormatText("%s.%03llu%s%s", name, number, extension.empty() ? "" : ".", extension), false};
}

// Content that is listed with its size and does not open.
cVolumeBuilder::sContent Undecodable(uint64_t size)
{
    return {.isInMemory = true, .size = size, .transform = {eVRFSTransform::Undecodable}};
}

// What is kept outside the volume, and does not open either.
cVolumeBuilder::sContent DataElsewhere(uint64_t size)
{
    cVolumeBuilder::sContent content{.isInMemory = size == 0,
                                     .size = std::min(size, cExtentMap::kLongest),
                                     .flags = vrfs_flag::kPlaceholder};
    content.runs.AppendRun(kSparse, content.size);
    return content;
}

// Whether the file is so small that its data stands in its record.
bool IsInRecord(std::span<const sFoundPart> parts)
{
    const auto data = PartsOfKind(parts, sFoundPart::Data);
    return !data.empty() && data.front().name.empty() && data.front().isResident;
}

// Of a file whose data is not in its runs. The size in $FILE_NAME is often outdated, so $DATA comes first.
uint64_t StatedSizeOf(std::span<const sFoundPart> parts)
{
    const auto data = PartsOfKind(parts, sFoundPart::Data);
    const bool hasSize = !data.empty() && data.front().name.empty() && data.front().size != 0;
    return hasSize ? data.front().size : parts.front().size;
}

} // namespace

void cVolumeBuilder::PutFile(const sFoundRecord &record)
{
    const std::span<const sFoundPart> parts = files_.Collect(record);
    const auto names = PartsOfKind(parts, sFoundPart::Name);
    if (names.empty() && record.number < kFirstUserNumber)
        return;
    std::optional<sContent> content = ContentOf(record, parts);
    // Without a name only what it holds is of any use.
    if (!content || (names.empty() && content->isInMemory && content->bytes.IsEmpty()))
        return;
    sVRFSEntry entry = EntryOf(record, names.empty() ? sFoundPart() : names.front());
    content->flags |= FlagsOf(record, entry);
    const std::optional<uint64_t> id = ChooseId(record, entry, *content);
    if (!id || !PutContent(*id, entry, *content))
        return;
    // The chunks of a deduplicated file always lie in files that exist.
    if (!content->isInMemory && !IsInRecord(parts) && content->transform.id != eVRFSTransform::WindowsDedup)
        filesInClusters_.push_back({*id, record.changed});
    for (const sFoundPart &name : names.subspan(std::min<size_t>(names.size(), 1)))
        store_.AddDirEntry(*id, FolderIdOf(name.folder), cVRFSName(_guardchar<char>(name.name), false),
                           eDirEntry::Primary);
    PutStreams(*id, record, PartsOfKind(parts, sFoundPart::Data));
}

bool cVolumeBuilder::PutContent(uint64_t id, const sVRFSEntry &entry, const sContent &content)
{
    cVRFSObjPtr *file = content.isInMemory
                            ? store_.PutDataFile(id, entry, content.bytes, content.transform, content.size)
                            : store_.PutFile(id, entry, content.runs, content.transform);
    if (!file)
        return false;
    if (!content.isInMemory)
        store_.SetSize(*file, content.size);
    file->flags |= content.flags;
    return true;
}

void cVolumeBuilder::PutStreams(uint64_t id, const sFoundRecord &record, std::span<const sFoundPart> parts)
{
    while (!parts.empty()) {
        const std::span<const sFoundPart> pieces = TakeStream(parts);
        const std::string_view name = pieces.front().name;
        if (name.empty())
            continue;
        sContent stream = StreamOf(record, pieces);
        if (IsLive(record))
            KeepPlaces(stream.runs);
        if (stream.transform.id != eVRFSTransform::None || stream.runs.GetGaps() == eGaps::Lost) {
            // The store keeps transforms and lost runs only for files, so a hidden file holds such a stream.
            // The flag keeps it from counting as a user file.
            const uint64_t holder = store_.NewObjectId();
            stream.flags = vrfs_flag::kSystem;
            if (PutContent(holder, {.times = {record.modified}}, stream))
                store_.PutExtAttrObject(id, name, holder);
        } else if (stream.isInMemory) {
            store_.PutExtAttrData(id, name, stream.bytes);
        } else {
            store_.PutExtAttrRuns(id, name, stream.runs);
        }
    }
}

// --- Versions

// The first id of the record's number that is free; none when the same file is there already. Of several
// versions the newest has the name. An older one is kept when it lies elsewhere and a file of a known type
// still begins there.
std::optional<uint64_t> cVolumeBuilder::ChooseId(const sFoundRecord &record, sVRFSEntry &entry,
                                                 sContent &content)
{
    const int64_t start = content.isInMemory ? kSparse : content.runs.MapOffset(0);
    uint64_t id = record.number;
    uint32_t typeOfOldVersion = 0;
    for (int tries = 0; cVRFSObjPtr *known = store_.FindObject(id); id += kNextVersion) {
        if (++tries == kMostVersions)
            return std::nullopt;
        if (!known->IsFile() || known->parent != entry.parent || known->GetName() != entry.name.Bytes())
            continue;
        if (record.Is(sFoundRecord::kIsMisplaced))
            return std::nullopt;
        const uint64_t version = VersionOf(id);
        const bool isSameData = content.isInMemory && known->GetKind().data == eVRFSData::Memory &&
                                known->GetData() == content.bytes;
        if (isSameData || record.version == version)
            return std::nullopt;
        const bool isSamePlace = start == kSparse || start == known->GetFirstRunStart();
        const bool isNewer = record.version > version && !IsImportedLive(*known);
        if (isNewer && isSamePlace) {
            store_.EraseObject(id);
            break;
        }
        if (isNewer) {
            GiveWay(*known);
        } else {
            typeOfOldVersion = isSamePlace ? 0 : TypeAt(start);
            if (typeOfOldVersion == 0)
                return std::nullopt;
        }
    }
    if (typeOfOldVersion != 0) {
        const std::string_view name = entry.name.Bytes();
        const _guardchar<char> extension =
            WideToUtf8Text(context_.fileTypes->GetExtensionById(typeOfOldVersion));
        entry.name = NumberedName(name.substr(0, name.rfind('.')), id / kNextVersion, extension);
        content.flags |= vrfs_flag::kIncomplete | vrfs_flag::kDeleted;
    }
    if (!record.Is(sFoundRecord::kIsInTable))
        volume_.versions[id] = record.version;
    return id;
}

// Whether the file exists on a mounted volume, which knows better than a record that the scan found.
bool cVolumeBuilder::IsImportedLive(const cVRFSObjPtr &file) const
{
    return volume_.origin == eOrigin::Mounted && (file.flags & vrfs_flag::kDeleted) == 0;
}

uint32_t cVolumeBuilder::TypeAt(int64_t place) const
{
    return context_.fileTypes ? context_.fileTypes->GetTypeAt(static_cast<uint64_t>(place) / kBlockSize) : 0;
}

uint64_t cVolumeBuilder::VersionOf(uint64_t id)
{
    if (const auto known = volume_.versions.find(id); known != volume_.versions.end())
        return known->second;
    KeepVersions();
    const auto found = std::ranges::lower_bound(volume_.tableVersions, id, {}, &sVersion::id);
    return found != volume_.tableVersions.end() && found->id == id ? found->version : 0;
}

// Renames an older version of a file to "name.001.txt", so that the newer one can have the name.
void cVolumeBuilder::GiveWay(cVRFSObjPtr &older)
{
    if ((older.flags & vrfs_flag::kIncomplete) != 0)
        return;
    const std::string name(older.GetName());
    const size_t dot = name.rfind('.');
    const std::string_view extension = dot == std::string::npos ? "" : std::string_view(name).substr(dot + 1);
    store_.SetName(
        older, NumberedName(std::string_view(name).substr(0, dot), older.GetId() / kNextVersion, extension));
    older.flags |= vrfs_flag::kIncomplete | vrfs_flag::kDeleted;
}

bool cVolumeBuilder::PutLoggedFile(uint64_t reference, const sVRFSEntry &entry, sContent content,
                                   uint64_t lastChange)
{
    uint64_t id = RecordNumberOf(reference);
    for (int tries = 0; const cVRFSObjPtr *known = store_.FindObject(id); id += kNextVersion) {
        const bool isSame = content.isInMemory
                                ? known->GetName() == entry.name.Bytes() && known->GetData() == content.bytes
                                : known->IsFile() && known->GetFirstRunStart() == content.runs.MapOffset(0);
        if (isSame || ++tries == kMostVersions)
            return false;
    }
    content.flags |= vrfs_flag::kIncomplete | vrfs_flag::kDeleted;
    if (!PutContent(id, entry, content))
        return false;
    if (!content.isInMemory)
        filesInClusters_.push_back({id, lastChange});
    return true;
}

// --- What a file holds

std::optional<cVolumeBuilder::sContent> cVolumeBuilder::ContentOf(const sFoundRecord &record,
                                                                  std::span<const sFoundPart> parts)
{
    const std::vector<uint8_t> reparse = ReparsePointOf(parts);
    if (auto content = ContentOfReparsePoint(reparse, parts, false))
        return content;
    std::span<const sFoundPart> streams = PartsOfKind(parts, sFoundPart::Data);
    if (streams.empty() || !streams.front().name.empty())
        return std::nullopt;
    sContent data = StreamOf(record, TakeStream(streams));
    if (IsInRecord(parts))
        return data;

    if (!cNtfsReparsePoint(reparse).LoseDataElsewhere(record.Is(sFoundRecord::kIsFetchedWhenRead),
                                                      data.transform.id != eVRFSTransform::None, data.runs))
        return DataElsewhere(data.size);

    // A file that exists may be empty, or have holes larger than the disk. Of a deleted one it means that its
    // data was given up before the record was.
    const bool isLive = IsLive(record);
    if (!isLive && (data.size == 0 || data.size > static_cast<uint64_t>(context_.disk->GetByteSize())))
        return std::nullopt;
    if (data.size == 0)
        return sContent{.isInMemory = true};
    if (data.isInMemory)
        return data;

    const auto keys = PartsOfKind(parts, sFoundPart::EfsKeys);
    return keys.empty() ? data : JoinEncrypted(keys, data);
}

std::vector<uint8_t> cVolumeBuilder::ReparsePointOf(std::span<const sFoundPart> parts)
{
    const auto points = PartsOfKind(parts, sFoundPart::ReparsePoint);
    if (points.empty())
        return {};
    const sContent stored = Assemble(points);
    return stored.isInMemory ? std::vector<uint8_t>(stored.bytes.begin(), stored.bytes.end())
                             : ReadContent(stored);
}

// A link, or a file whose data is in a cloud, shared with others or packed by Windows; nothing when $DATA has
// it.
std::optional<cVolumeBuilder::sContent>
cVolumeBuilder::ContentOfReparsePoint(cByteView reparse, std::span<const sFoundPart> parts,
                                      bool isFolder) const
{
    const cNtfsReparsePoint point(reparse);
    sContent content{.isInMemory = true};
    if (point.IsLink()) {
        const _guardchar<char> target = WideToUtf8Text(point.GetLinkTarget());
        content.ownBytes.assign(target.begin(), target.end());
        content.transform = {eVRFSTransform::SymbolicLink,
                             static_cast<uint64_t>(isFolder ? eFsTarget::Folder : eFsTarget::File)};
        content.size = target.size();
    } else if (!isFolder && point.IsCloudFile() && !point.HasDataHere()) {
        return DataElsewhere(StatedSizeOf(parts));
    } else if (!isFolder && point.GetTag() == cNtfsReparsePoint::Deduplicated) {
        return DeduplicatedContent(reparse, parts.front().size);
    } else if (!isFolder && point.GetTag() == cNtfsReparsePoint::Overlaid) {
        return Undecodable(StatedSizeOf(parts));
    } else {
        return std::nullopt;
    }
    content.bytes = content.ownBytes;
    return content;
}

// Runs in the containers where the chunk store is at hand. Else the descriptor, by which the result finds
// them.
cVolumeBuilder::sContent cVolumeBuilder::DeduplicatedContent(cByteView reparsePoint,
                                                             uint64_t sizeInName) const
{
    std::optional<sDedupDescriptor> descriptor = ParseNtfsDedupReparsePoint(reparsePoint);
    if (!descriptor)
        return Undecodable(sizeInName);
    if (descriptor->GetFileSize() == 0)
        return {.isInMemory = true};
    sContent content{.size = descriptor->GetFileSize(), .transform = {eVRFSTransform::WindowsDedup, 0}};
    const auto data = context_.mounted ? context_.mounted->OpenDedupData(*descriptor) : nullptr;
    if (const auto *chunks = dynamic_cast<const cMSDeduplicationObj *>(data.get())) {
        content.runs = chunks->GetRunsWithMarkers();
    } else {
        content.isInMemory = true;
        content.ownBytes = std::move(descriptor->bytes);
        content.bytes = content.ownBytes;
    }
    return content;
}

// An encrypted file is stored as a whole that can be opened elsewhere: its keys, a byte for the border, and
// its data.
cVolumeBuilder::sContent cVolumeBuilder::JoinEncrypted(std::span<const sFoundPart> parts,
                                                       const sContent &data)
{
    sContent keys = Assemble(parts);
    keys.runs.TruncateAt(keys.size);
    keys.runs.InsertRun(keys.size, 0, 1);
    const uint64_t start = keys.size + 1;
    for (const sExtent &run : data.runs.GetExtents())
        keys.runs.InsertRun(start + run.fileOffset, run.volumeOffset, run.length);
    if (data.runs.GetGaps() == eGaps::Lost)
        keys.runs.SetGaps(eGaps::Lost);
    keys.size = start + data.size;
    keys.flags = vrfs_flag::kEncrypted;
    return keys;
}

cVolumeBuilder::sContent cVolumeBuilder::StreamOf(const sFoundRecord &record,
                                                  std::span<const sFoundPart> pieces)
{
    sContent content = Assemble(pieces);
    const bool isKnown = pieces.front().isResident || !record.Is(sFoundRecord::kIsMisplaced);
    return isKnown ? std::move(content) : Undecodable(content.size);
}

// Joins the pieces of one stream.
cVolumeBuilder::sContent cVolumeBuilder::Assemble(std::span<const sFoundPart> pieces)
{
    if (pieces.empty())
        return {};
    const sFoundPart &first = pieces.front();
    if (first.hasPlaces) {
        const cExtentMap places = first.MapPlaces();
        return places.GetExtents().empty() ? Undecodable(first.size)
                                           : sContent{.runs = places, .size = first.size};
    }
    if (first.isResident)
        return {.isInMemory = true, .bytes = first.value, .size = first.value.Size()};

    sContent content;
    const uint64_t clusterSize = volume_.clusterSize;
    for (const sFoundPart &piece : pieces) {
        if (piece.isResident || !DecodeNtfsRunList(piece.value, piece.firstVcn, runs_))
            continue;
        for (const sNtfsRun &run : runs_)
            content.runs.InsertRun(run.vcn * clusterSize, volume_.PlaceOf(run.cluster),
                                   run.length * clusterSize);
    }
    // Only the first piece knows the size.
    const bool hasSize = first.firstVcn == 0;
    content.size = std::min(hasSize ? first.size : content.runs.GetEnd(), cExtentMap::kLongest);
    const uint64_t written = hasSize ? first.written : content.size;

    const uint64_t unitSize = first.unit == 0 || first.unit > 4 ? 0 : clusterSize << first.unit;
    if (unitSize != 0 && unitSize <= cNTFSObj::kLargestUnit)
        content.transform = {eVRFSTransform::NtfsCompressed, unitSize};
    CutNtfsRunsAtWritten(0, written, content.size, content.transform.parameter, content.runs);
    // NTFS writes its holes down, so what no run covers stood in a record that is lost.
    if (content.runs.CountMapped() < content.size) {
        if (content.runs.GetExtents().empty())
            return Undecodable(content.size);
        content.runs.SetGaps(eGaps::Lost);
    }
    return content;
}

// Reads a small attribute that is not resident.
std::vector<uint8_t> cVolumeBuilder::ReadContent(const sContent &content) const
{
    constexpr uint64_t kMost = uint64_t{1} << 20;
    const bool isCompressed = content.transform.id == eVRFSTransform::NtfsCompressed;
    cNTFSObj data(context_.disk, eBadSectors::Short, content.runs, content.size,
                  isCompressed ? static_cast<uint32_t>(content.transform.parameter) : 0);
    return data.ReadAll(kMost).value_or(std::vector<uint8_t>());
}

} // namespace tessaro::ntfs_scan
