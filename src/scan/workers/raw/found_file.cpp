#include "scan/workers/raw/found_file.h"

#include "fs/core/obj_handle_io_target.h"
#include "fs/core/reading/requests.h"
#include "io/streams/mem_buffered_io.h"

#include <algorithm>
#include <ranges>
#include <utility>

namespace tessaro::raw_scan {
namespace {

uint64_t TextFrom(const cRunMap &runs, uint64_t offset)
{
    const auto run = FindRunAt(runs, offset);
    return run == runs.end() ? 0 : run->second - (offset - run->first);
}

} // namespace

void cReadAllowance::BeginFile(uint64_t place, uint64_t room)
{
    // A short file is read in windows that overlap, and all of it again for each scan of a picture.
    constexpr uint64_t kLeastOfFile = 1 << 15, kMostPasses = 16;
    own_ = kMostPasses * room + kLeastOfFile;
    place_ = place;
}

bool cReadAllowance::Take(uint64_t place, uint64_t length)
{
    constexpr uint64_t kLongestJump = 1 << 20;
    const uint64_t distance = std::max(place, place_) - std::min(place, place_);
    const uint64_t cost = length + std::min(distance, kLongestJump);
    if (cost > own_ + shared_)
        return false;
    const uint64_t ownCost = std::min(cost, own_);
    own_ -= ownCost;
    shared_ -= cost - ownCost;
    place_ = place + length;
    return true;
}

class cFoundFile::cReader : private cDirectlyMappedObjectHandle {
public:
    cReader(const sScannedRange &range, const cExtentMap &extents)
        : cDirectlyMappedObjectHandle(range.view, extents, extents.GetEnd(), eBadSectors::Short),
          range_(range)
    {
    }

    cFileIOTarget &GetStream() { return buffered_; }

private:
    // A file may be searched for its end over gigabytes.
    size_t ReadAt(uint64_t offset, std::span<uint8_t> buffer) override
    {
        buffer = CutAtSize(buffer, offset, GetSize());
        const auto place = static_cast<uint64_t>(extents_.MapOffset(offset));
        return !buffer.empty() && range_.goesOn() && range_.allowance.Take(place, buffer.size())
                   ? cDirectlyMappedObjectHandle::ReadAt(offset, buffer)
                   : 0;
    }

    const sScannedRange &range_;
    cObjHandleIOTarget unbuffered_{*this};
    cMemBufferedIO buffered_{unbuffered_};
};

cFoundFile::cFoundFile(const sScannedRange &range, const cClaimedRanges &claimed, uint64_t headerSector)
    : range_(range), claimed_(claimed)
{
    const sRawFindings &findings = range.detector.GetFindings();
    const eRawContent content = ContentOfType(findings.GetTypeAt(headerSector));
    const cRunMap *const textRuns = content == eRawContent::Binary ? nullptr
                                    : content == eRawContent::Text ? &findings.textRuns
                                                                   : &findings.wideTextRuns;
    const uint64_t size = findings.GetSizeAt(headerSector);
    nextHeader_ = FindHeaderBehind(headerSector);
    range.allowance.BeginFile(headerSector * kBlockSize, (nextHeader_ - headerSector) * kBlockSize);
    isMeasured_ = size != 0 || textRuns != nullptr;
    Append(headerSector, nextHeader_, size == 0 ? UINT64_MAX : size, textRuns);
}

cFoundFile::~cFoundFile() = default;

uint64_t cFoundFile::FindHeaderBehind(uint64_t sector) const
{
    return std::min(range_.detector.NextHeaderAfter(sector).value_or(UINT64_MAX), range_.sectorCount);
}

void cFoundFile::Append(uint64_t sector, uint64_t endSector, uint64_t length, const cRunMap *textRuns)
{
    reader_.reset();
    while (sector < endSector && length > 0) {
        const sSectorRun claimed = claimed_.FindFrom(sector);
        const uint64_t offset = sector * kBlockSize;
        const uint64_t room = (std::clamp(claimed.first, sector, endSector) - sector) * kBlockSize;
        const uint64_t taken = std::min({room, length, textRuns ? TextFrom(*textRuns, offset) : UINT64_MAX});
        if (taken > 0)
            extents_.AppendRun(static_cast<int64_t>(offset), taken);
        if (taken < room)
            return;
        length -= taken;
        sector = claimed.End();
    }
}

uint64_t cFoundFile::GetSectorOf(uint64_t offset) const
{
    return static_cast<uint64_t>(extents_.MapOffset(offset)) / kBlockSize;
}

cFileIOTarget &cFoundFile::Read()
{
    if (!reader_)
        reader_ = std::make_unique<cReader>(range_, extents_);
    return reader_->GetStream();
}

void cFoundFile::CutTo(uint64_t size)
{
    isMeasured_ |= size <= GetSize();
    Truncate(size);
}

void cFoundFile::Truncate(uint64_t size)
{
    if (size >= GetSize())
        return;
    reader_.reset();
    extents_.TruncateAt(size);
}

void cFoundFile::DropZerosBeforeHeader()
{
    const uint64_t dataEnd = range_.detector.GetFindings().GetDataEndBefore(nextHeader_);
    if (isMeasured_ || GetSize() == 0 || GetEndSector() != nextHeader_ || dataEnd == nextHeader_)
        return;
    const auto blocks = std::views::iota(uint64_t{0}, GetSize() / kBlockSize);
    const auto isData = [&](uint64_t block) { return GetSectorOf(block * kBlockSize) < dataEnd; };
    const uint64_t end = *std::ranges::partition_point(blocks, isData) * kBlockSize;
    Truncate(end + std::min(keptZeros_, GetSize() - end));
}

void cFoundFile::ExtendAroundClaims(uint64_t size)
{
    if (size > GetSize())
        Append(GetEndSector(), range_.sectorCount, size - GetSize());
}

void cFoundFile::ExtendOverClaims(uint64_t size)
{
    const uint64_t room = (range_.sectorCount - GetEndSector()) * kBlockSize;
    if (size <= GetSize() || room == 0)
        return;
    reader_.reset();
    extents_.AppendRun(static_cast<int64_t>(GetEndSector() * kBlockSize), std::min(size - GetSize(), room));
}

void cFoundFile::ExtendUpToHeader(uint64_t size)
{
    const uint64_t sector = GetEndSector();
    if (size > GetSize())
        Append(sector, std::min(claimed_.FindFrom(sector).first, nextHeader_), size - GetSize());
}

void cFoundFile::ExtendOverHeaders()
{
    const uint64_t sector = GetEndSector();
    if (const uint64_t ownBytes = GetSize() % kBlockSize; ownBytes != 0) {
        reader_.reset();
        extents_.AppendRun(extents_.MapOffset(GetSize() - 1) + 1, kBlockSize - ownBytes);
    }
    Append(sector, std::min(claimed_.FindFrom(sector).first, range_.sectorCount), UINT64_MAX);
}

void cFoundFile::ReturnToHeaderBehind(uint64_t offset)
{
    const uint64_t sector = GetSectorOf(offset);
    nextHeader_ = FindHeaderBehind(sector);
    Truncate((offset / kBlockSize + nextHeader_ - sector) * kBlockSize);
    Append(GetEndSector(), nextHeader_, UINT64_MAX);
}

uint32_t cFoundFile::GetNextType() const
{
    const bool isFree = nextHeader_ < range_.sectorCount && !claimed_.Contains(nextHeader_);
    return isFree ? range_.detector.GetFindings().GetTypeAt(nextHeader_) : 0;
}

void cFoundFile::JoinNext()
{
    const uint64_t header = std::exchange(nextHeader_, FindHeaderBehind(nextHeader_));
    Append(header, nextHeader_, UINT64_MAX);
}

} // namespace tessaro::raw_scan
