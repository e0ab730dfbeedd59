/*
 * Presents a row of blocks put together from pieces of one or more devices. extents_ maps
 * stretches of it to a target on a device, named by its index in devices_; index 0 is kept for the
 * base, and what no extent covers is looked up there from baseFirst_ on. PutExtent keeps the
 * extents free of overlaps, and FindRun relies on that to tell where a block lies and how far the
 * same answer holds. Reading, mapping and listing parts all go through FindRun.
 */
#include "io/views/remap_io.h"

#include "io/io_resource.h"

#include <algorithm>

namespace tessaro {
namespace {

// Whether [first, first + count) lies inside the device.
bool Holds(const cBaseIO &device, int64_t first, int64_t count)
{
    const int64_t size = device.GetBlockCount();
    // Subtracts instead of adding first and count, which could overflow: with 100 blocks, 90 and
    // 10 pass, 90 and 11 do not.
    return first >= 0 && count >= 0 && first <= size && count <= size - first;
}

} // namespace

bool cIORemapIO::Attach(std::unique_ptr<cBaseIO> base, int64_t firstBlock, int64_t blockCount)
{
    // Drops everything mapped before, also when the new base is then refused, and lets the base
    // land at index 0.
    Close();
    if (!base || firstBlock < 0 || firstBlock >= base->GetBlockCount())
        return false;
    baseFirst_ = firstBlock;
    blockCount_ = std::clamp<int64_t>(blockCount, 0, base->GetBlockCount() - firstBlock);
    devices_.push_back(std::move(base));
    SetName(Describe());
    SetPath(u"*mapped");
    return true;
}

bool cIORemapIO::AddMapping(int64_t block, int64_t count, int64_t target)
{
    if (devices_.empty() || !devices_[0] || (target != kNoData && !Holds(*devices_[0], target, count)))
        return false;
    return PutExtent(block, {target, count, 0});
}

bool cIORemapIO::AddMappingToIO(int64_t block, int64_t count, std::unique_ptr<cBaseIO> device, int64_t target)
{
    if (!device || !Holds(*device, target, count))
        return false;
    if (devices_.empty())
        devices_.emplace_back(); // there is no base
    // devices_.size() is the index that the device gets below. Mapping first means that a refused
    // extent leaves no unused device behind.
    if (!PutExtent(block, {target, count, devices_.size()}))
        return false;
    devices_.push_back(std::move(device));
    return true;
}

void cIORemapIO::Close()
{
    devices_.clear();
    extents_.clear();
    baseFirst_ = 0;
    blockCount_ = 0;
}

std::unique_ptr<cBaseIO> cIORemapIO::Clone() const
{
    auto clone = std::make_unique<cIORemapIO>();
    for (const auto &device : devices_) {
        // An absent base is kept as null, so that the indexes in the extents still fit.
        clone->devices_.push_back(device ? device->Clone() : nullptr);
        if (device && !clone->devices_.back())
            return nullptr;
    }
    clone->extents_ = extents_;
    clone->baseFirst_ = baseFirst_;
    clone->blockCount_ = blockCount_;
    clone->SetName(GetName());
    clone->SetPath(GetPath());
    return clone;
}

bool cIORemapIO::IsSameSource(const cBaseIO &other) const
{
    const auto *view = dynamic_cast<const cIORemapIO *>(&other);
    return view && view->blockCount_ == blockCount_ && view->baseFirst_ == baseFirst_ &&
           view->extents_ == extents_ &&
           std::ranges::equal(devices_, view->devices_, [](const auto &one, const auto &another) {
               return AreSameSource(one.get(), another.get());
           });
}

bool cIORemapIO::IsGone() const
{
    return !devices_.empty() &&
           std::ranges::all_of(devices_, [](const auto &device) { return !device || device->IsGone(); });
}

std::optional<cBaseIO::sMapping> cIORemapIO::MapToUnderlying(uint64_t offset)
{
    const sRun run = FindRun(static_cast<int64_t>(offset / kBlockSize));
    if (!run.device)
        return sMapping();
    return sMapping{static_cast<uint64_t>(run.first) * kBlockSize + offset % kBlockSize, run.device};
}

std::vector<cBaseIO::sPart> cIORemapIO::GetPartsOf(int64_t first, int64_t count) const
{
    std::vector<sPart> parts;
    // Clipped by blockCount_ before the addition, so a huge count cannot overflow.
    const int64_t end = first + std::min(count, blockCount_ - first);
    while (first < end) {
        const sRun run = FindRun(first);
        const int64_t length = std::min(run.count, end - first);
        if (run.device)
            parts.push_back({run.device, run.first, length});
        first += length;
    }
    return parts;
}

_guardchar<char16_t> cIORemapIO::Describe() const
{
    return devices_.empty() || !devices_[0] ? u"" : u"*" + devices_[0]->GetName();
}

uint32_t cIORemapIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap)
{
    uint32_t done = 0;
    while (done < count) {
        const sRun run = FindRun(first + done);
        // A stretch without data ends the read; it is not passed off as zeros.
        if (!run.device)
            break;
        const auto wanted = static_cast<uint32_t>(std::min<int64_t>(count - done, run.count));
        uint8_t *target = buffer + size_t{done} * kBlockSize;
        uint32_t got = 0;
        if (readMap) {
            // The device numbers its map bits from its own first block, so it gets a view that
            // begins at this run's place in the request.
            cSubBitMap map(*readMap, done, wanted);
            got = run.device->ReadBlocksAt(run.first, target, wanted, &map);
        } else {
            got = run.device->ReadBlocksAt(run.first, target, wanted);
        }
        done += got;
        if (got != wanted)
            break;
    }
    return done;
}

bool cIORemapIO::PutExtent(int64_t block, sExtent extent)
{
    if (block < 0 || extent.count <= 0 || extent.count > INT64_MAX - block)
        return false;
    blockCount_ = std::max(blockCount_, block + extent.count);

    // One that it continues becomes a part of it.
    const auto next = extents_.upper_bound(block);
    if (next != extents_.begin()) {
        const auto &[start, before] = *std::prev(next);
        const int64_t into = block - start;
        // An extent of 5 blocks at 10 with target 100 is continued by 3 blocks at 15 with target
        // 105: into is 5, and one extent of 8 blocks at 10 results. When the new one lies wholly
        // inside, max keeps the longer end.
        if (before.device == extent.device && into <= before.count &&
            before.TargetOf(into) == extent.target) {
            extent = {before.target, std::max(before.count, into + extent.count), extent.device};
            block = start;
        }
    }
    RemoveExtents(block, block + extent.count);
    extents_[block] = extent;
    return true;
}

// Forgets where [first, end) lies. What an extent has on either side of it stays.
void cIORemapIO::RemoveExtents(int64_t first, int64_t end)
{
    // The extent that starts at or before first may reach into the range, so the walk begins with
    // it.
    auto next = extents_.upper_bound(first);
    if (next != extents_.begin())
        --next;
    while (next != extents_.end() && next->first < end) {
        const auto [start, old] = *next;
        const int64_t oldEnd = start + old.count;
        if (oldEnd <= first) {
            ++next;
            continue;
        }
        next = extents_.erase(next);
        // Cutting [5, 8) out of 20 blocks at 0 with target 100 leaves 5 blocks at 0 with target
        // 100, and 12 blocks at 8 with target 108.
        if (start < first)
            extents_[start] = {old.target, first - start, old.device};
        if (oldEnd > end)
            extents_[end] = {old.TargetOf(end - start), oldEnd - end, old.device};
    }
}

// Where the block lies, and how many after it lie behind it there.
cIORemapIO::sRun cIORemapIO::FindRun(int64_t block) const
{
    const auto next = extents_.upper_bound(block);
    if (next != extents_.begin()) {
        const auto &[start, extent] = *std::prev(next);
        const int64_t into = block - start;
        if (into < extent.count) {
            // There is no device, but the length still counts: GetPartsOf uses it to step over the
            // stretch.
            if (extent.target == kNoData)
                return {nullptr, 0, extent.count - into};
            // Targets on the base count from baseFirst_, those on other devices from the device's
            // start.
            const int64_t unusedBefore = extent.device == 0 ? baseFirst_ : 0;
            return {devices_[extent.device].get(), unusedBefore + extent.target + into, extent.count - into};
        }
    }
    // A gap ends at the next extent or at the end of the view: with 100 blocks and one extent of
    // 10 at 40, block 30 has a run of 10 and block 50 a run of 50.
    const int64_t end = next == extents_.end() ? blockCount_ : next->first;
    return {devices_.empty() ? nullptr : devices_[0].get(), baseFirst_ + block, end - block};
}

} // namespace tessaro
