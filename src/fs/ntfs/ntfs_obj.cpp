#include "fs/ntfs/ntfs_obj.h"

#include "base/codecs/lznt1.h"
#include "base/rounding.h"
#include "fs/core/reading/requests.h"
#include "fs/ntfs/file_records.h"
#include "fs/ntfs/run_list.h"

#include <algorithm>
#include <bit>

namespace tessaro {
namespace {

bool IsUnitSize(uint64_t size)
{
    return std::has_single_bit(size) && size >= kBlockSize && size <= cNTFSObj::kLargestUnit;
}

// 0 for data that is not compressed, nothing for units that no volume has.
std::optional<uint32_t> UnitSizeOf(const cNtfsFileRecords &file, const cNtfsAttribute &attribute)
{
    const uint8_t exponent = attribute.GetCompressionUnit(file.GetBase().GetStandardInformation().U32(32));
    if (exponent == 0)
        return 0;
    const uint64_t size = exponent > 4 ? 0 : uint64_t{file.GetMft().GetClusterSize()} << exponent;
    return IsUnitSize(size) ? std::optional(static_cast<uint32_t>(size)) : std::nullopt;
}

// Fills the place of data that cannot be unpacked, so that it is seen in the copied file.
void MarkAsDamaged(std::span<uint8_t> data)
{
    constexpr std::string_view kMark = "bad_ntfs_decompr";
    for (size_t i = 0; i < data.size(); ++i)
        data[i] = static_cast<uint8_t>(kMark[i % kMark.size()]);
}

} // namespace

cNTFSObj::cNTFSObj(std::shared_ptr<cBaseIO> volume, eBadSectors badSectors, cExtentMap extents, uint64_t size,
                   uint32_t unitSize)
    : cDirectlyMappedObjectHandle(std::move(volume), std::move(extents), size, badSectors),
      unitSize_(unitSize)
{
}

// --- Opening

bool cNTFSObj::OpenAttribute(cNtfsFileRecords &file, eNtfsAttribute type, std::u16string_view name)
{
    std::optional<cNtfsAttribute> attribute = file.Find(type, name);
    if (!attribute) // its beginning may be lost
        attribute = file.GetBase().Find(type, name, cNtfsMftRecord::kAnyVcn);
    if (!attribute)
        return false;
    return attribute->IsResident() ? AddValue(file, attribute->GetValue()) : AddRuns(file, *attribute);
}

bool cNTFSObj::OpenEncrypted(cNtfsFileRecords &file)
{
    if (!OpenAttribute(file, eNtfsAttribute::LoggedStream, u"$EFS"))
        return false;
    efsLength_ = size_;
    return OpenAttribute(file, eNtfsAttribute::Data);
}

bool cNTFSObj::LoseDataElsewhere(const cNtfsReparsePoint &reparse, bool isFetchedWhenRead)
{
    return reparse.LoseDataElsewhere(isFetchedWhenRead, unitSize_ != 0, extents_);
}

bool cNTFSObj::AddValue(const cNtfsFileRecords &file, cByteView value)
{
    if (value.IsEmpty())
        return true;
    if (size_ != 0) // encrypted data is never so small
        return false;
    resident_.assign(value.begin(), value.end());
    residentPlace_ = file.MapToDevice(value);
    // Who wants bad sectors marked takes what there is.
    wholeResident_ = badSectors_ == eBadSectors::Mark ? value.Size() : file.CountWhole(value);
    size_ = value.Size();
    return true;
}

bool cNTFSObj::AddRuns(cNtfsFileRecords &file, const cNtfsAttribute &first)
{
    const uint64_t start = size_;
    const uint64_t length = first.GetSize();
    const uint64_t written = first.GetWrittenSize(file.GetBase().GetStandardInformation().U32(32));
    const std::optional<uint32_t> unitSize = UnitSizeOf(file, first);
    if (length > cExtentMap::kLongest || !unitSize)
        return false;
    size_ += length;
    unitSize_ = *unitSize;

    const bool isWhole = AddFragments(file, first, start, length);
    extents_.SetGaps(isWhole ? eGaps::Holes : eGaps::Lost);
    CutNtfsRunsAtWritten(start, written, length, unitSize_, extents_);
    written_ = start + written;
    return isWhole;
}

bool cNTFSObj::AddFragments(cNtfsFileRecords &file, cNtfsAttribute fragment, uint64_t start, uint64_t length)
{
    const eNtfsAttribute type = fragment.GetType();
    const _guardchar<char16_t> name = fragment.GetName();
    const uint32_t clusterSize = file.GetMft().GetClusterSize();
    while (true) {
        const uint64_t next = fragment.GetLastVcn() + 1;
        // Holes are written down, too. Where a fragment has fewer runs, the rest of them is lost.
        if (!AppendNtfsRuns(fragment, clusterSize, start, extents_) ||
            (std::max(extents_.GetEnd(), start) - start) / clusterSize < next)
            return false;
        if (next >= DivideUp(length, clusterSize))
            return true;
        const auto found = next > fragment.GetFirstVcn() ? file.Find(type, name, next) : std::nullopt;
        if (!found || found->IsResident())
            return false;
        fragment = *found;
    }
}

// --- Reading

size_t cNTFSObj::ReadAt(uint64_t offset, std::span<uint8_t> buffer)
{
    if (offset < resident_.size()) {
        if (offset >= wholeResident_)
            return 0;
        const auto here = AtMost(buffer, wholeResident_ - offset);
        std::copy_n(resident_.begin() + static_cast<ptrdiff_t>(offset), here.size(), here.begin());
        return here.size() + ReadAt(offset + here.size(), buffer.subspan(here.size()));
    }
    return unitSize_ == 0 ? cDirectlyMappedObjectHandle::ReadAt(offset, buffer) : ReadUnits(offset, buffer);
}

int64_t cNTFSObj::MapToDevice(uint64_t offset) const
{
    if (offset < resident_.size())
        return residentPlace_ == kSparse ? kSparse : residentPlace_ + static_cast<int64_t>(offset);
    const bool isPacked = unitSize_ != 0 && GetPackedSize(offset - offset % unitSize_) != 0;
    return isPacked ? kSparse : cDirectlyMappedObjectHandle::MapToDevice(offset);
}

const cExtentMap *cNTFSObj::GetPlainRuns() const
{
    return unitSize_ == 0 && resident_.empty() ? &extents_ : nullptr;
}

sHole cNTFSObj::FindHole(uint64_t offset) const
{
    sHole hole = FindHoleInRuns(offset);
    // The sparse clusters behind compressed data stand for the rest of their unit, not for zeros.
    while (unitSize_ != 0 && hole.first < hole.end) {
        hole.first += (unitSize_ - hole.first % unitSize_) % unitSize_;
        if (hole.first < hole.end)
            break;
        hole = FindHoleInRuns(hole.end);
    }
    return hole;
}

bool cNTFSObj::IsSameAs(const cObjectHandle &other) const
{
    return cDirectlyMappedObjectHandle::IsSameAs(other) &&
           resident_ == static_cast<const cNTFSObj &>(other).resident_;
}

size_t cNTFSObj::ReadUnits(uint64_t offset, std::span<uint8_t> buffer)
{
    buffer = CutAtSize(buffer, offset, size_);
    size_t done = 0;
    while (done < buffer.size()) {
        const uint64_t at = offset + done;
        if (at >= written_) {
            std::ranges::fill(buffer.subspan(done), uint8_t{0});
            return buffer.size();
        }
        const uint64_t start = at - at % unitSize_;
        const auto piece =
            buffer.subspan(done, std::min({buffer.size() - done, start + unitSize_ - at, written_ - at}));
        const uint64_t packedSize = GetPackedSize(start);
        if (packedSize == 0) {
            const size_t came = cDirectlyMappedObjectHandle::ReadAt(at, piece);
            if (came < piece.size())
                return done + came;
        } else if (piece.size() == unitSize_) {
            if (!Unpack(start, packedSize, piece))
                return done;
        } else {
            if (start != unitStart_) {
                unitStart_ = UINT64_MAX;
                unit_.resize(unitSize_);
                if (!Unpack(start, packedSize, unit_))
                    return done;
                unitStart_ = start;
            }
            std::copy_n(unit_.begin() + static_cast<ptrdiff_t>(at - start), piece.size(), piece.begin());
        }
        done += piece.size();
    }
    return done;
}

// How much of the unit's place on the volume is in use when it is compressed: its data ends before the unit.
// 0 when it reads as it is stored.
uint64_t cNTFSObj::GetPackedSize(uint64_t start) const
{
    const std::span<const sExtent> runs = extents_.GetExtents();
    uint64_t end = start;
    for (const sExtent *run = extents_.FindFloor(start); run && run != runs.data() + runs.size(); ++run) {
        if (run->IsSparse() || run->fileOffset > end || run->End() <= end)
            return end - start;
        end = run->End();
        if (end - start >= unitSize_)
            return 0;
    }
    return 0;
}

bool cNTFSObj::Unpack(uint64_t start, uint64_t packedSize, std::span<uint8_t> unit)
{
    if (start == badUnitStart_)
        return false;
    packed_.resize(packedSize);
    std::span<uint8_t> rest = packed_;
    for (const sExtent *run = extents_.FindFloor(start); !rest.empty(); ++run) {
        const uint64_t skip = start + (packedSize - rest.size()) - run->fileOffset;
        const auto piece = rest.first(std::min(rest.size(), run->length - skip));
        const uint64_t place = static_cast<uint64_t>(run->volumeOffset) + skip;
        if (ReadBytesTolerant(*volume_, place, piece, eBadSectors::Short) < piece.size()) {
            badUnitStart_ = start;
            return false;
        }
        rest = rest.subspan(piece.size());
    }
    const size_t unpacked = DecompressLznt1(packed_, unit);
    MarkAsDamaged(unit.subspan(unpacked));
    hasGivenFiller_ |= unpacked < unit.size() && start + unpacked < std::min(size_, written_);
    return true;
}

std::unique_ptr<cNTFSObj> RestoreNtfsObjHandle(std::shared_ptr<cBaseIO> volume, cExtentMap extents,
                                               uint64_t size, uint64_t unitSize)
{
    if (unitSize != 0 && !IsUnitSize(unitSize))
        return nullptr;
    return std::make_unique<cNTFSObj>(std::move(volume), eBadSectors::AsSet, std::move(extents), size,
                                      static_cast<uint32_t>(unitSize));
}

} // namespace tessaro
