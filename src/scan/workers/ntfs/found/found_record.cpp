#include "scan/workers/ntfs/found/found_record.h"

#include "base/text/utf8.h"
#include "fs/core/fs_time.h"
#include "fs/ntfs/folder_index.h"
#include "fs/ntfs/run_list.h"
#include "io/base_io.h"

#include <algorithm>
#include <bit>

namespace tessaro::ntfs_scan {
namespace {

// Beside the kind of a part.
constexpr uint8_t kLiesInClusters = 0x80;
constexpr uint8_t kHasPlaces = 0x40; // those of keys always do

// In place of the place of bytes that were lost.
constexpr uint16_t kLostPlace = UINT16_MAX;

// Flags of $STANDARD_INFORMATION.
constexpr uint32_t kHiddenFile = 0x2;
constexpr uint32_t kSystemFile = 0x4;

class cPacker {
public:
    explicit cPacker(std::vector<uint8_t> &bytes) : bytes_(bytes) { bytes_.clear(); }

    void Byte(unsigned value) { bytes_.push_back(static_cast<uint8_t>(value)); }
    void Number(uint64_t value)
    {
        for (; value >= 0x80; value >>= 7)
            Byte(0x80 | (value & 0x7F));
        Byte(static_cast<unsigned>(value));
    }
    void Bytes(cByteView value)
    {
        Number(value.Size());
        bytes_.insert(bytes_.end(), value.begin(), value.end());
    }

private:
    std::vector<uint8_t> &bytes_;
};

sFoundPart::eKind KindOf(const cNtfsAttribute &attribute)
{
    switch (attribute.GetType()) {
    case eNtfsAttribute::Data:
        return sFoundPart::Data;
    case eNtfsAttribute::LoggedStream:
        return attribute.GetName() == u"$EFS" ? sFoundPart::EfsKeys : sFoundPart::End;
    case eNtfsAttribute::IndexAllocation:
        return attribute.GetName() == kFolderIndexName ? sFoundPart::Index : sFoundPart::End;
    case eNtfsAttribute::ReparsePoint:
        return sFoundPart::ReparsePoint;
    case eNtfsAttribute::VolumeName:
        return sFoundPart::Label;
    default:
        return sFoundPart::End;
    }
}

// Without the bytes that fill the attribute up.
cByteView WithoutPadding(cByteView runs)
{
    uint64_t end = 0;
    while (runs.U8(end) != 0)
        end += uint64_t{1} + (runs.U8(end) & 15) + (runs.U8(end) >> 4);
    return runs.Sub(0, end);
}

// Where the bytes of a resident value are in the record on the disk. The last two of each sector stand in the
// update sequence array.
std::vector<uint8_t> PlacesOf(const cNtfsMftRecord &record, cByteView value)
{
    constexpr uint64_t kEnd = kBlockSize - 2;
    std::vector<uint8_t> places;
    const auto add = [&places](uint64_t place, uint64_t length) {
        for (const uint64_t number : {place, length}) {
            places.push_back(static_cast<uint8_t>(number));
            places.push_back(static_cast<uint8_t>(number >> 8));
        }
    };
    uint64_t at = record.GetOffsetOf(value);
    const uint64_t whole = record.CountWhole(value);
    for (uint64_t left = whole; left > 0;) {
        const uint64_t inSector = at % kBlockSize;
        const bool isAtEnd = inSector >= kEnd;
        const uint64_t array = record.GetBytes().U16(4) + 2 * (at / kBlockSize + 1);
        const uint64_t place = isAtEnd ? array + inSector - kEnd : at;
        const uint64_t length = std::min(left, (isAtEnd ? kBlockSize : kEnd) - inSector);
        add(place, length);
        at += length;
        left -= length;
    }
    if (whole < value.Size())
        add(kLostPlace, value.Size() - whole);
    return places;
}

void PackValue(cPacker &packer, sFoundPart::eKind kind, const cNtfsMftRecord &record,
               const cNtfsAttribute &attribute, uint32_t fileFlags)
{
    const cByteView value = attribute.GetValue();
    const bool hasPlaces =
        kind == sFoundPart::EfsKeys || (kind == sFoundPart::Data && record.CountWhole(value) < value.Size());
    packer.Byte(kind | (!attribute.IsResident() ? kLiesInClusters : hasPlaces ? kHasPlaces : 0u));
    packer.Bytes(kind == sFoundPart::Data ? WideToUtf8Text(attribute.GetName()) : _guardchar<char>());
    if (attribute.IsResident()) {
        if (hasPlaces)
            packer.Bytes(PlacesOf(record, value));
        else
            packer.Bytes(value);
        return;
    }
    packer.Number(attribute.GetFirstVcn());
    packer.Number(attribute.GetSize());
    packer.Number(attribute.GetSize() - attribute.GetWrittenSize(fileFlags));
    packer.Byte(attribute.GetCompressionUnit(fileFlags));
    packer.Bytes(WithoutPadding(attribute.GetRunList()));
}

} // namespace

// --- Parts

std::optional<sFoundPart> cFoundParts::Next()
{
    if (packed_.IsEmpty())
        return std::nullopt;
    sFoundPart part;
    part.record = record_.sector * kBlockSize;
    part.kind = static_cast<sFoundPart::eKind>(packed_.U8(0) & ~(kLiesInClusters | kHasPlaces));
    part.isResident = (packed_.U8(0) & kLiesInClusters) == 0;
    part.hasPlaces =
        part.isResident && (part.kind == sFoundPart::EfsKeys || (packed_.U8(0) & kHasPlaces) != 0);
    packed_ = packed_.Sub(1);
    if (part.kind == sFoundPart::Name) {
        part.folder = std::rotr(Number(), 16);
        if (part.folder == 0)
            part.folder = record_.owner;
        part.size = Number();
        part.flags = std::rotr(static_cast<uint32_t>(Number()), 4);
        part.name = Bytes().Text();
        return part;
    }
    part.name = Bytes().Text();
    if (!part.isResident) {
        part.firstVcn = Number();
        part.size = Number();
        part.written = part.size - Number();
        part.unit = packed_.U8(0);
        packed_ = packed_.Sub(1);
    }
    part.value = Bytes();
    if (part.isResident && !part.hasPlaces)
        part.size = part.value.Size();
    for (cByteView places = part.hasPlaces ? part.value : cByteView(); !places.IsEmpty();
         places = places.Sub(4))
        part.size += places.U16(2);
    if (part.isResident)
        part.written = part.size;
    return part;
}

uint64_t cFoundParts::Number()
{
    uint64_t value = 0;
    uint64_t at = 0;
    do
        value |= uint64_t{packed_.U8(at)} % 0x80 << 7 * at;
    while ((packed_.U8(at++) & 0x80) != 0 && 7 * at < 64);
    packed_ = packed_.Sub(at);
    return value;
}

cByteView cFoundParts::Bytes()
{
    const uint64_t length = Number();
    const cByteView bytes = packed_.Sub(0, length);
    packed_ = packed_.Sub(length);
    return bytes;
}

cExtentMap sFoundPart::MapPlaces() const
{
    cExtentMap places;
    for (cByteView rest = value; !rest.IsEmpty(); rest = rest.Sub(4)) {
        if (rest.U16(0) == kLostPlace) // which comes last
            places.SetGaps(eGaps::Lost);
        else
            places.AppendRun(static_cast<int64_t>(record + rest.U16(0)), rest.U16(2));
    }
    return places;
}

// --- Records

sFoundRecord *cFoundRecords::Add(uint64_t sector, cByteView bytes)
{
    constexpr uint16_t kWithoutNumber = 0x2A; // where the head ends
    constexpr uint16_t kWithNumber = 0x30;
    const uint16_t headSize = bytes.U16(4);
    const uint32_t size = bytes.U32(28);
    const bool isRecord =
        (headSize == kWithoutNumber || headSize == kWithNumber) && bytes.U16(20) >= headSize &&
        bytes.U32(24) > bytes.U16(20) && std::has_single_bit(size) && size >= kBlockSize &&
        size <= cNtfsMftRecord::kLargest && bytes.Has(0, size) && last_.Load(bytes.Sub(0, size));
    if (!isRecord)
        return nullptr;
    CollectNames();
    const uint64_t base = bytes.U64(32);
    const bool hasExtensions = last_.Find(eNtfsAttribute::AttributeList).has_value();
    const bool isAllocated = (bytes.U16(22) & 1) != 0;
    // When Linux deletes a file whose name stands in an extension record, the name goes and the data stays.
    const bool isNamelessFile =
        names_.empty() && !isAllocated && last_.Find(eNtfsAttribute::Data).has_value();
    if (names_.empty() && base == 0 && !hasExtensions && !isNamelessFile)
        return nullptr;

    sFoundRecord &record = records_.emplace_back();
    record.sector = sector;
    record.sectors = static_cast<uint8_t>(size / kBlockSize);
    record.number = headSize == kWithNumber ? bytes.U32(44) : kNoNumber;
    record.owner = base != 0 || names_.empty() ? base : names_.front().GetBytes().U64(0);
    record.flags =
        (base != 0 ? sFoundRecord::kIsExtension : 0) | (hasExtensions ? sFoundRecord::kHasExtensions : 0);
    // When a file is deleted, its record gets the sequence number of the next one.
    record.sequence = static_cast<uint16_t>(bytes.U16(16) - (isAllocated ? 0 : 1));
    if (isAllocated && !bytes.StartsWith("BAAD") && (base != 0 || bytes.U16(18) != 0))
        record.flags |= sFoundRecord::kInUse;
    if (names_.empty() ? (bytes.U16(22) & 2) != 0 : names_.front().IsFolder())
        record.flags |= sFoundRecord::kIsFolder;
    ReadTimes(record);
    record.version = bytes.U64(8) != 0 ? bytes.U64(8) : record.changed; // some drivers keep no journal
    PackParts(record);
    return &record;
}

void cFoundRecords::Add(sFoundRecord record, cByteView packedParts)
{
    record.parts = pages_[record.Is(sFoundRecord::kIsExtension)].Keep(packedParts);
    records_.push_back(record);
}

// The names that people see, the best first.
void cFoundRecords::CollectNames()
{
    names_.clear();
    for (const cNtfsAttribute &attribute : last_.GetAttributes()) {
        const cNtfsFileName name(attribute.GetValue());
        if (attribute.GetType() == eNtfsAttribute::FileName && name.IsWhole())
            names_.push_back(name);
    }
    if (names_.size() < 2)
        return;
    const auto best = std::ranges::min_element(names_, {}, &cNtfsFileName::GetNameSpace);
    std::rotate(names_.begin(), best, best + 1);
    const auto isShort = [](const cNtfsFileName &name) { return name.GetNameSpace() == cNtfsFileName::Dos; };
    names_.erase(std::remove_if(names_.begin() + 1, names_.end(), isShort), names_.end());
}

void cFoundRecords::ReadTimes(sFoundRecord &record) const
{
    const cByteView known = last_.GetStandardInformation();
    const cByteView times = known.IsEmpty() && !names_.empty() ? names_.front().GetBytes().Sub(8) : known;
    record.created = TimeFromWindows(times.U64(0));
    record.modified = TimeFromWindows(times.U64(8));
    record.changed = times.U64(16);
    record.accessed = TimeFromWindows(times.U64(24));
    if ((known.U32(32) & kHiddenFile) != 0)
        record.flags |= sFoundRecord::kHidden;
    if ((known.U32(32) & kSystemFile) != 0)
        record.flags |= sFoundRecord::kSystem;
    if (last_.IsFetchedWhenRead())
        record.flags |= sFoundRecord::kIsFetchedWhenRead;
}

void cFoundRecords::PackParts(sFoundRecord &record)
{
    cPacker packer(packed_);
    const uint32_t fileFlags = last_.GetStandardInformation().U32(32);
    for (const cNtfsAttribute &attribute : last_.GetAttributes()) {
        if (attribute.GetType() == eNtfsAttribute::ReparsePoint)
            record.flags |= sFoundRecord::kHasReparsePoint;
    }
    for (const cNtfsFileName &name : names_) {
        const uint64_t folder = name.GetBytes().U64(0);
        packer.Byte(sFoundPart::Name);
        packer.Number(folder == record.owner ? 0 : std::rotl(folder, 16)); // short for small numbers
        packer.Number(record.Is(sFoundRecord::kHasReparsePoint) ? name.GetSize() : 0);
        packer.Number(std::rotl(name.GetBytes().U32(56), 4)); // the bit of folders is a high one
        packer.Bytes(WideToUtf8Text(name.GetName()));
    }
    for (const cNtfsAttribute &attribute : last_.GetAttributes()) {
        const sFoundPart::eKind kind = KindOf(attribute);
        if (kind == sFoundPart::End)
            continue;
        PackValue(packer, kind, last_, attribute, fileFlags);
        const uint32_t clusterSize = record.Is(sFoundRecord::kHasExtensions) ? 0 : attribute.GetClusterSize();
        if (clusterSize != 0)
            record.clusterShift = static_cast<uint8_t>(std::countr_zero(clusterSize));
    }
    record.parts = pages_[record.Is(sFoundRecord::kIsExtension)].Keep(packed_);
}

uint32_t cFoundRecords::FindFrom(uint64_t sector) const
{
    const auto found =
        std::ranges::partition_point(records_, [sector](const sFoundRecord &r) { return r.sector < sector; });
    return static_cast<uint32_t>(found - records_.begin());
}

cByteView cFoundRecords::GetPackedParts(const sFoundRecord &record) const
{
    return pages_[record.Is(sFoundRecord::kIsExtension)].Get(record.parts);
}

cFoundParts cFoundRecords::PartsOf(const sFoundRecord &record) const
{
    return {record, GetPackedParts(record)};
}

std::optional<sFoundPart> cFoundRecords::FindPart(const sFoundRecord &record, sFoundPart::eKind kind,
                                                  std::string_view name) const
{
    cFoundParts parts = PartsOf(record);
    while (const std::optional<sFoundPart> part = parts.Next()) {
        if (part->kind == kind && (kind == sFoundPart::Name || part->name == name))
            return part;
    }
    return std::nullopt;
}

uint64_t cFoundRecords::FirstClusterOf(const sFoundRecord &record) const
{
    std::vector<sNtfsRun> runs;
    const auto part =
        FindPart(record, record.Is(sFoundRecord::kIsFolder) ? sFoundPart::Index : sFoundPart::Data);
    if (!part || part->isResident || part->firstVcn != 0 || !DecodeNtfsRunList(part->value, 0, runs) ||
        runs.empty() || runs[0].cluster == kSparse)
        return 0;
    return static_cast<uint64_t>(runs[0].cluster);
}

} // namespace tessaro::ntfs_scan
