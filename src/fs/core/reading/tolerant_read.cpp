#include "fs/core/reading/tolerant_read.h"

#include "io/defects.h"
#include "io/views/cached_io.h"
#include "io/views/subrange_io.h"

#include <algorithm>
#include <atomic>

namespace tessaro {
namespace {

std::atomic<eBadSectors> policyAsSet = eBadSectors::Short;
constexpr size_t kLargestNode = 65536; // of any format
thread_local int t_endsAtBadSectors = 0;

// Reads as far as it goes. A single request of a device is at most 4 GiB long.
size_t ReadPlainly(cBaseIO &io, uint64_t offset, std::span<uint8_t> buffer)
{
    constexpr size_t kMost = size_t{1} << 30;
    size_t done = 0;
    while (done < buffer.size()) {
        const auto length = static_cast<uint32_t>(std::min(buffer.size() - done, kMost));
        const uint32_t came = io.ReadBytes(buffer.data() + done, offset + done, length);
        done += came;
        if (came < length)
            break;
    }
    return done;
}

struct sDefectMap {
    cIODefectsProvider *states = nullptr;
    uint64_t firstSector = 0; // of the view that is read, in the map
};

// File systems read their device through a window and a cache, so the map is looked for behind those.
sDefectMap FindDefectMap(cBaseIO &io)
{
    sDefectMap map;
    for (cBaseIO *view = &io; view; view = static_cast<cNestedIO *>(view)->GetNestedIO()) {
        map.states = static_cast<cIODefectsProvider *>(view->QueryInterface(eInterface::DefectsProvider));
        if (const auto *window = dynamic_cast<const cSubrangeIO *>(view))
            map.firstSector += static_cast<uint64_t>(window->GetFirstBlock());
        else if (!dynamic_cast<const cCachedIO *>(view))
            break;
    }
    return map;
}

// Gives content to (a part of) the sector at which a read ended. False when the read ends there for good.
bool FillSector(cBaseIO &io, uint64_t offset, std::span<uint8_t> sector, const sDefectMap &map)
{
    const bool hasMap = map.states && map.states->HasStateMap();
    const uint8_t state =
        hasMap ? map.states->GetSectorState(map.firstSector + offset / kBlockSize) : uint8_t{kSectorWritten};
    if (state == kSectorUnknown || state == kSectorUnreadable) {
        std::ranges::fill(sector, state == kSectorUnknown ? uint8_t{0} : kBadSectorMarker);
        return true;
    }

    // One sector alone, because a device may fail a whole request for it.
    if (ReadPlainly(io, offset, sector) == sector.size())
        return true;
    std::ranges::fill(sector, kBadSectorMarker);
    return !hasMap;
}

// Reads the rest of a node or table, which begins with a bad sector. Answers how many bytes are zeros in
// place of what is lost.
size_t ReadAroundBadSectors(cBaseIO &io, uint64_t offset, std::span<uint8_t> rest)
{
    size_t lost = 0;
    for (size_t at = 0; at < rest.size();) {
        const std::span<uint8_t> sector = rest.subspan(at, std::min<size_t>(rest.size() - at, kBlockSize));
        std::ranges::fill(sector, uint8_t{0});
        lost += sector.size();
        at += sector.size();
        at += ReadPlainly(io, offset + at, rest.subspan(at));
    }
    return lost;
}

} // namespace

void SetBadSectorReadPolicy(eBadSectors policy) { policyAsSet = policy; }

cEndAtBadSectors::cEndAtBadSectors() { ++t_endsAtBadSectors; }

cEndAtBadSectors::~cEndAtBadSectors() { --t_endsAtBadSectors; }

size_t ReadBytesTolerant(cBaseIO &io, uint64_t offset, std::span<uint8_t> buffer, eBadSectors policy,
                         size_t *lost)
{
    if (lost)
        *lost = 0;
    if (policy == eBadSectors::AsSet)
        policy = t_endsAtBadSectors > 0 ? eBadSectors::Short : policyAsSet.load();

    size_t done = ReadPlainly(io, offset, buffer);
    const auto deviceSize = static_cast<uint64_t>(io.GetByteSize());
    if (done == buffer.size() || offset + done >= deviceSize || io.IsGone())
        return done;
    // In a large bad area a node costs one failing read, and many nodes that are read at once end there.
    if (policy == eBadSectors::Zeros && (done == 0 || buffer.size() > kLargestNode))
        return done;
    if (policy == eBadSectors::Zeros || policy == eBadSectors::TableZeros) {
        buffer = buffer.first(std::min<uint64_t>(buffer.size(), deviceSize - offset));
        const size_t zeros = ReadAroundBadSectors(io, offset + done, buffer.subspan(done));
        if (lost)
            *lost = zeros;
        return io.IsGone() ? done : buffer.size();
    }
    const sDefectMap map = policy == eBadSectors::ByDefectMap ? FindDefectMap(io) : sDefectMap();
    if (policy != eBadSectors::Mark && !map.states)
        return done;

    while (done < buffer.size() && offset + done < deviceSize && !io.IsGone()) {
        const uint64_t at = offset + done;
        const size_t piece = std::min<size_t>(buffer.size() - done, kBlockSize - at % kBlockSize);
        if (!FillSector(io, at, buffer.subspan(done, piece), map))
            break;
        done += piece;
        done += ReadPlainly(io, offset + done, buffer.subspan(done));
    }
    return done;
}

} // namespace tessaro
