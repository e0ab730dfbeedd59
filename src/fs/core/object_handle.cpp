/*
 * Reads an object's bytes through a map of runs on the volume or from a vector in memory. The
 * mapped ReadAt starts at the run that FindFloor gives and walks forward, reading stored runs and
 * filling sparse ones and permitted gaps with zeros. FindHole answers from the same map without
 * reading, but for the plain class alone, because derived handles may decode their data. ReadAll
 * builds on whichever ReadAt the object has.
 */
#include "fs/core/object_handle.h"

#include "fs/core/reading/requests.h"

#include <algorithm>
#include <typeinfo>

namespace tessaro {

std::optional<std::vector<uint8_t>> cObjectHandle::ReadAll(uint64_t most)
{
    // A size from a damaged disk costs no more memory than there is data.
    constexpr size_t kPiece = size_t{1} << 20;
    const uint64_t size = GetSize();
    if (size > most)
        return std::nullopt;
    std::vector<uint8_t> data;
    // 2.5 MiB is read as 1, 1 and 0.5 MiB; one short piece discards all that came before.
    while (data.size() < size) {
        const size_t done = data.size();
        data.resize(std::min<uint64_t>(size, done + kPiece));
        if (ReadAt(done, std::span(data).subspan(done)) < data.size() - done)
            return std::nullopt;
    }
    return data;
}

cDirectlyMappedObjectHandle::cDirectlyMappedObjectHandle(std::shared_ptr<cBaseIO> volume, cExtentMap extents,
                                                         uint64_t size, eBadSectors badSectors)
    : volume_(std::move(volume)), extents_(std::move(extents)), size_(size), badSectors_(badSectors)
{
}

size_t cDirectlyMappedObjectHandle::ReadAt(uint64_t offset, std::span<uint8_t> room)
{
    const std::span<uint8_t> buffer = CutAtSize(room, offset, size_);
    const auto runs = extents_.GetExtents();
    const sExtent *run = extents_.FindFloor(offset);
    if (!run)
        return 0;

    const sExtent *const end = runs.data() + runs.size();
    size_t done = 0;
    while (done < buffer.size()) {
        const uint64_t at = offset + done;
        const bool isInside = at < run->End();
        if (!isInside && extents_.GetGaps() == eGaps::Lost)
            break;
        const sExtent *const next = run + 1;
        // A gap reaches to the next run, or to the size behind the last one. With runs at 0 to
        // 4096 and from 8192 on, a read at 5000 fills at most 3192 bytes with zeros.
        const uint64_t pieceEnd = isInside ? run->End() : next != end ? next->fileOffset : size_;
        const auto piece = buffer.subspan(done, std::min<uint64_t>(buffer.size() - done, pieceEnd - at));
        if (isInside && !run->IsSparse()) {
            const uint64_t place = static_cast<uint64_t>(run->volumeOffset) + (at - run->fileOffset);
            // Where the buffer has room, the file's last sector is read whole: a partial one costs a second
            // request.
            const size_t rest = (kBlockSize - (place + piece.size()) % kBlockSize) % kBlockSize;
            // With 512-byte blocks, a piece that ends 100 bytes into a block asks for 412 more if
            // the caller's room holds them. They are not counted in the answer.
            const size_t wanted = piece.size() + (done + piece.size() + rest <= room.size() ? rest : 0);
            const size_t came = ReadBytesTolerant(*volume_, place, room.subspan(done, wanted), badSectors_);
            if (came < piece.size())
                return done + came;
        } else {
            std::fill(piece.begin(), piece.end(), uint8_t{0});
        }
        done += piece.size();
        // In a gap the run before it stays current until the offset reaches the next one.
        if (next != end && offset + done >= next->fileOffset)
            run = next;
    }
    return done;
}

const cExtentMap *cDirectlyMappedObjectHandle::GetPlainRuns() const
{
    return typeid(*this) == typeid(cDirectlyMappedObjectHandle) ? &extents_ : nullptr;
}

sHole cDirectlyMappedObjectHandle::FindHole(uint64_t offset) const
{
    return GetPlainRuns() ? FindHoleInRuns(offset) : cObjectHandle::FindHole(offset);
}

sHole cDirectlyMappedObjectHandle::FindHoleInRuns(uint64_t offset) const
{
    const auto runs = extents_.GetExtents();
    const sExtent *const end = runs.data() + runs.size();
    const sExtent *const floor = extents_.FindFloor(offset);
    for (const sExtent *run = floor ? floor : runs.data(); run != end; ++run) {
        const uint64_t gapEnd = run + 1 != end ? run[1].fileOffset : size_;
        // A stored run's hole begins at its end, a sparse run's at its start. A stored run from 0
        // to 4096 with the next at 8192 gives 4096 to 8192 where gaps are holes; where they are
        // lost the range is empty and the search goes on.
        const sHole hole{std::max(offset, run->IsSparse() ? run->fileOffset : run->End()),
                         std::min(size_, extents_.GetGaps() == eGaps::Holes ? gapEnd : run->End())};
        if (hole.first < hole.end)
            return hole;
    }
    return {size_, size_};
}

bool cDirectlyMappedObjectHandle::IsSameAs(const cObjectHandle &other) const
{
    // The static_cast below relies on this check.
    if (typeid(*this) != typeid(other))
        return false;
    const auto &mapped = static_cast<const cDirectlyMappedObjectHandle &>(other);
    return size_ == mapped.size_ && extents_ == mapped.extents_ && volume_->IsSameSource(*mapped.volume_);
}

size_t cStoredObjectHandle::ReadAt(uint64_t offset, std::span<uint8_t> buffer)
{
    buffer = CutAtSize(buffer, offset, data_.size());
    // An offset beyond the end must not reach the iterator arithmetic.
    if (!buffer.empty())
        std::copy_n(data_.begin() + static_cast<ptrdiff_t>(offset), buffer.size(), buffer.begin());
    return buffer.size();
}

bool cStoredObjectHandle::IsSameAs(const cObjectHandle &other) const
{
    const auto *stored = dynamic_cast<const cStoredObjectHandle *>(&other);
    return stored && stored->data_ == data_;
}

} // namespace tessaro
