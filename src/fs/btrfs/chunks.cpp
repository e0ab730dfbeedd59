#include "fs/btrfs/chunks.h"

#include "fs/core/reading/decoding_handle.h"
#include "io/raid/raid6_io.h"
#include "io/raid/stripe_io.h"

#include <algorithm>
#include <numeric>

namespace tessaro {
namespace {

constexpr size_t kChunkHeader = 48;
constexpr size_t kStripeSize = 32;
constexpr uint64_t kLongestStripe = 1 << 20; // Linux writes 64 KiB
constexpr uint64_t kFarthest = uint64_t{1} << 61;
constexpr size_t kMostOpenArrays = 8;

enum eProfile : uint64_t {
    Single = 0,
    Raid0 = 8,
    Raid1 = 16,
    Dup = 32,
    Raid10 = 64,
    Raid5 = 128,
    Raid6 = 256
};

bool IsMissing(const sBtrfsChunk::sStripe &stripe) { return !stripe.device; }

// Answers whether enough of the stripes are there.
bool ApplyProfile(uint64_t profile, sBtrfsChunk &chunk)
{
    const auto count = std::ssize(chunk.stripes);
    const auto missing = std::ranges::count_if(chunk.stripes, IsMissing);
    switch (profile) {
    case Single:
    case Dup: // both stripes lie on one device
        chunk.copies = chunk.stripes.size();
        return missing == 0;
    case Raid0:
        return missing == 0;
    case Raid1:
        chunk.copies = chunk.stripes.size();
        return missing < count;
    case Raid10: // neighbours are copies of each other
        chunk.copies = 2;
        return count >= 2 && count % 2 == 0 && missing <= 1;
    case Raid5: // the parity of a single stripe is a copy of it
        chunk.level = count < 3 ? eRaidLevel::None : eRaidLevel::Raid5;
        chunk.copies = count < 3 ? chunk.stripes.size() : 1;
        return missing <= 1 && missing < count;
    case Raid6:
        chunk.level = count < 4 ? eRaidLevel::None : eRaidLevel::Raid6;
        chunk.copies = count < 4 ? chunk.stripes.size() : 1;
        return missing <= 2 && missing < count;
    default:
        return false;
    }
}

template <class Array, class... Layout>
std::unique_ptr<cBaseIO> OpenArray(const cNestedIOResourceChain &members, const Layout &...layout)
{
    auto array = std::make_unique<Array>();
    return array->OpenWithLayout(members, layout...) ? std::move(array) : nullptr;
}

} // namespace

bool cBtrfsLogicalIO::AddDevice(sBtrfsDevice device, std::shared_ptr<cBaseIO> view)
{
    if (std::ranges::count(disks_->devices, device.id, &sBtrfsDevice::id) > 0)
        return false;
    disks_->devices.push_back(std::move(device));
    views_.push_back(std::move(view));
    return true;
}

std::optional<size_t> cBtrfsLogicalIO::AddChunk(uint64_t address, cByteView item)
{
    std::optional<sBtrfsChunk> chunk = ParseChunk(item);
    if (!chunk || address > kFarthest || address % kBlockSize != 0 ||
        !disks_->chunks.emplace(address, std::move(*chunk)).second)
        return std::nullopt;
    return kChunkHeader + kStripeSize * item.U16(44);
}

std::optional<sBtrfsChunk> cBtrfsLogicalIO::ParseChunk(cByteView item) const
{
    const size_t count = item.U16(44);
    if (count == 0 || !item.Has(kChunkHeader, count * kStripeSize) || item.U64(0) > kFarthest)
        return std::nullopt;

    sBtrfsChunk chunk;
    chunk.length = item.U64(0) / kBlockSize * kBlockSize;
    for (size_t i = 0; i < count; ++i) {
        const cByteView stripe = item.Sub(kChunkHeader + i * kStripeSize, kStripeSize);
        const auto device = std::ranges::find(disks_->devices, stripe.U64(0), &sBtrfsDevice::id);
        if (stripe.U64(8) > kFarthest)
            return std::nullopt;
        chunk.stripes.push_back({std::nullopt, stripe.U64(8)});
        if (device != disks_->devices.end() && device->uuid == stripe.Sub(16).Text())
            chunk.stripes.back().device = device - disks_->devices.begin();
    }
    if (!ApplyProfile(item.U64(24) & ~uint64_t{7}, chunk))
        return std::nullopt;
    if (chunk.copies == count)
        return chunk;
    if (item.U64(16) < kBlockSize || item.U64(16) > kLongestStripe)
        return std::nullopt;
    chunk.stripeBlocks = item.U32(16) / kBlockSize;
    return chunk;
}

std::unique_ptr<cBtrfsLogicalIO> cBtrfsLogicalIO::CopyDevices() const
{
    auto copy = std::make_unique<cBtrfsLogicalIO>();
    copy->disks_->devices = disks_->devices;
    copy->views_ = views_;
    return copy;
}

const cBtrfsLogicalIO::cChunks::value_type *cBtrfsLogicalIO::FindChunk(uint64_t address) const
{
    auto chunk = disks_->chunks.upper_bound(address);
    if (chunk == disks_->chunks.begin())
        return nullptr;
    --chunk;
    return address - chunk->first < chunk->second.length ? &*chunk : nullptr;
}

int64_t cBtrfsLogicalIO::MapToVolume(uint64_t address) const
{
    const std::vector<int64_t> copies = MapCopiesToVolume(address);
    return copies.empty() ? kSparse : copies.front();
}

std::vector<int64_t> cBtrfsLogicalIO::MapCopiesToVolume(uint64_t address) const
{
    std::vector<int64_t> copies;
    const auto *chunk = FindChunk(address);
    if (!chunk || chunk->second.stripeBlocks != 0)
        return copies;
    for (const sBtrfsChunk::sStripe &stripe : chunk->second.stripes) {
        if (!IsMissing(stripe))
            copies.push_back(static_cast<int64_t>(disks_->devices[*stripe.device].jbodBase + stripe.offset +
                                                  address - chunk->first));
    }
    return copies;
}

size_t cBtrfsLogicalIO::CountCopies(uint64_t address) const
{
    const auto *chunk = FindChunk(address);
    return chunk ? chunk->second.copies : 0;
}

cBtrfsLogicalIO::sPlace cBtrfsLogicalIO::FindCopy(const cChunks::value_type &found, uint64_t address,
                                                  size_t copy)
{
    const auto &[start, chunk] = found;
    const uint64_t place = address - start;
    if (chunk.stripeBlocks == 0)
        return {chunk.stripes[copy].device, chunk.stripes[copy].offset + place, chunk.length - place};
    const uint64_t stripe = uint64_t{chunk.stripeBlocks} * kBlockSize;
    const uint64_t columns = chunk.stripes.size() / chunk.copies;
    const uint64_t row = place / stripe;
    const sBtrfsChunk::sStripe &column = chunk.stripes[row % columns * chunk.copies + copy];
    return {column.device, column.offset + row / columns * stripe + place % stripe,
            std::min(stripe - place % stripe, chunk.length - place)};
}

void cBtrfsLogicalIO::Doubt(uint64_t address, size_t copy)
{
    const auto *chunk = FindChunk(address);
    const auto device = chunk && chunk->second.level == eRaidLevel::None
                            ? FindCopy(*chunk, address, copy).device
                            : std::nullopt;
    if (device && *device < disks_->doubts.size())
        ++disks_->doubts[*device];
}

std::vector<size_t> cBtrfsLogicalIO::OrderCopies(uint64_t address) const
{
    std::vector<size_t> copies(CountCopies(address));
    std::iota(copies.begin(), copies.end(), 0);
    const auto *chunk = FindChunk(address);
    if (copies.size() > 1)
        std::ranges::stable_sort(copies, {}, [&](size_t copy) {
            const auto device = FindCopy(*chunk, address, copy).device;
            return !device                           ? UINT32_MAX
                   : *device < disks_->doubts.size() ? disks_->doubts[*device].load()
                                                     : 0;
        });
    return copies;
}

std::vector<uint8_t> cBtrfsLogicalIO::ReadCopy(uint64_t address, size_t copy, size_t length)
{
    const auto *chunk = FindChunk(address);
    if (!chunk || chunk->second.level != eRaidLevel::None)
        return ReadStoredBytes(*this, address, length);
    const sPlace place = FindCopy(*chunk, address, copy);
    return place.device && length <= place.length
               ? ReadStoredBytes(*views_[*place.device], place.offset, length)
               : std::vector<uint8_t>();
}

std::unique_ptr<cBaseIO> cBtrfsLogicalIO::OpenChunk(const sBtrfsChunk &chunk) const
{
    cNestedIOResourceChain members;
    for (const sBtrfsChunk::sStripe &stripe : chunk.stripes) {
        const auto first = static_cast<int64_t>(stripe.offset / kBlockSize);
        if (!stripe.device || first >= views_[*stripe.device]->GetBlockCount() ||
            !members.AddMember(*views_[*stripe.device], first))
            members.AddPlaceholder();
    }

    // The first row has its data on the first members, and each further row moves on by one.
    const auto rotated = [&](int32_t parities) {
        return sParityLayout{eParityLayout::RightSymmetric, chunk.stripeBlocks, 1,
                             members.GetMemberCount() - parities};
    };
    constexpr bool kParallel = false, kReadOnly = true;
    switch (chunk.level) {
    case eRaidLevel::Raid5:
        return OpenArray<cRaid5IO>(members, rotated(1), kParallel, kReadOnly);
    default:
        return OpenArray<cRaid6IO>(members, rotated(2), sRaid6Coding(), kParallel, kReadOnly);
    }
}

uint32_t cBtrfsLogicalIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap * /*readMap*/)
{
    uint32_t done = 0;
    while (done < count) {
        const uint64_t address = static_cast<uint64_t>(first + done) * kBlockSize;
        const auto *found = FindChunk(address);
        if (!found)
            break;
        const auto &[start, chunk] = *found;
        const bool isDirect = chunk.level == eRaidLevel::None;
        const uint64_t rest =
            isDirect ? FindCopy(*found, address, 0).length : chunk.length - (address - start);
        const auto wanted = static_cast<uint32_t>(std::min<uint64_t>(count - done, rest / kBlockSize));

        uint32_t came = 0;
        const auto readFrom = [&](cBaseIO &source, uint64_t offset) {
            came += source.ReadBlocksAt(static_cast<int64_t>(offset / kBlockSize) + came,
                                        buffer + size_t{done + came} * kBlockSize, wanted - came);
        };
        if (cBaseIO *array = isDirect ? nullptr : GetArray(*found))
            readFrom(*array, address - start);
        for (const size_t copy : isDirect ? OrderCopies(address) : std::vector<size_t>()) {
            const sPlace place = FindCopy(*found, address, copy);
            if (came < wanted && place.device)
                readFrom(*views_[*place.device], place.offset);
        }
        done += came;
        if (came < wanted)
            break;
    }
    return done;
}

cBaseIO *cBtrfsLogicalIO::GetArray(const cChunks::value_type &chunk)
{
    if (!arrays_.contains(chunk.first)) {
        if (arrays_.size() == kMostOpenArrays)
            arrays_.clear();
        arrays_.emplace(chunk.first, OpenChunk(chunk.second));
    }
    return arrays_[chunk.first].get();
}

std::unique_ptr<cBaseIO> cBtrfsLogicalIO::Clone() const
{
    auto clone = std::make_unique<cBtrfsLogicalIO>();
    clone->disks_ = disks_;
    for (const auto &view : views_) {
        if (!clone->views_.emplace_back(view->Clone()))
            return nullptr;
    }
    return clone;
}

bool cBtrfsLogicalIO::IsSameSource(const cBaseIO &other) const
{
    const auto *logical = dynamic_cast<const cBtrfsLogicalIO *>(&other);
    return logical && std::ranges::equal(views_, logical->views_,
                                         [](const auto &a, const auto &b) { return a->IsSameSource(*b); });
}

bool cBtrfsLogicalIO::IsGone() const { return std::ranges::all_of(views_, &cBaseIO::IsGone); }

int64_t cBtrfsLogicalIO::GetBlockCount() const
{
    const auto last = disks_->chunks.rbegin();
    return disks_->chunks.empty() ? 0
                                  : static_cast<int64_t>((last->first + last->second.length) / kBlockSize);
}

} // namespace tessaro
