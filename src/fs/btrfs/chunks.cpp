#include "fs/btrfs/chunks.h"

#include "fs/core/reading/requests.h"
#include "fs/core/reading/tolerant_read.h"
#include "io/raid/raid6_io.h"
#include "io/raid/stripe_io.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr size_t kChunkHeader = 48;
constexpr size_t kStripeSize = 32;
constexpr uint64_t kLongestStripe = 1 << 20; // Linux writes 64 KiB
constexpr uint64_t kFarthest = uint64_t{1} << 61;
constexpr size_t kMostOpenArrays = 8; // and all copies of one chunk, which are asked for in turn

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

bool IsOnEarlierDevice(const sBtrfsChunk::sStripe &a, const sBtrfsChunk::sStripe &b)
{
    return a.device.value_or(SIZE_MAX) < b.device.value_or(SIZE_MAX);
}

// Answers whether enough of the stripes are there. With parity, each lies on another one of the devices.
bool ApplyProfile(uint64_t profile, size_t devices, sBtrfsChunk &chunk)
{
    const size_t count = chunk.stripes.size();
    const auto missing = static_cast<size_t>(std::ranges::count_if(chunk.stripes, IsMissing));
    switch (profile) {
    case Single:
    case Dup: // both stripes lie on one device
        chunk.mirrors = count;
        return missing == 0;
    case Raid0:
        return missing == 0;
    case Raid1:
        chunk.mirrors = count;
        return missing < count;
    case Raid10: // Linux makes them of two stripes while one of four disks is missing
        chunk.mirrors = 2;
        return count % 2 == 0 && missing <= 1;
    case Raid5:
    case Raid6: {
        const size_t parities = profile == Raid5 ? 1 : 2;
        if (count > parities + 1)
            chunk.parity = profile == Raid5 ? eRaidLevel::Raid5 : eRaidLevel::Raid6;
        else // the parity of a single stripe is a copy of it
            chunk.mirrors = count;
        return missing <= parities && missing < count && count - missing <= devices;
    }
    default:
        return false;
    }
}

template <class Array, class... Layout>
std::unique_ptr<cBaseIO> OpenWithLayout(const cNestedIOResourceChain &members, const Layout &...layout)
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
    if (!ApplyProfile(item.U64(24) & ~uint64_t{7}, disks_->devices.size(), chunk))
        return std::nullopt;
    for (auto mirror = chunk.stripes.begin(); mirror != chunk.stripes.end(); mirror += chunk.mirrors)
        std::stable_sort(mirror, mirror + chunk.mirrors, IsOnEarlierDevice);
    if (chunk.mirrors == count) {
        std::erase_if(chunk.stripes, IsMissing);
        chunk.mirrors = chunk.stripes.size();
        return chunk;
    }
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
    for (const auto &[device, offset] : chunk->second.stripes)
        copies.push_back(
            static_cast<int64_t>(disks_->devices[*device].jbodBase + offset + address - chunk->first));
    return copies;
}

size_t cBtrfsLogicalIO::CountCopies(uint64_t address) const
{
    const auto *chunk = FindChunk(address);
    if (!chunk)
        return 0;
    return chunk->second.parity == eRaidLevel::None ? chunk->second.mirrors
                                                    : 1 + chunk->second.stripes.size();
}

cBtrfsLogicalIO::sPlace cBtrfsLogicalIO::FindCopy(uint64_t address, size_t copy)
{
    const auto *found = FindChunk(address);
    if (!found || copy >= CountCopies(address))
        return {};
    const auto &[start, chunk] = *found;
    const uint64_t place = address - start;
    const uint64_t rest = chunk.length - place;
    if (chunk.parity != eRaidLevel::None)
        return {GetArray(*found, copy), std::nullopt, place, rest};

    const uint64_t stripe =
        chunk.stripeBlocks == 0 ? chunk.length : uint64_t{chunk.stripeBlocks} * kBlockSize;
    const uint64_t columns = chunk.stripes.size() / chunk.mirrors;
    const uint64_t row = place / stripe;
    const auto first = chunk.stripes.begin() + row % columns * chunk.mirrors;
    std::vector<sBtrfsChunk::sStripe> mirrors(first, first + chunk.mirrors);
    std::ranges::stable_partition(mirrors, [this](const sBtrfsChunk::sStripe &mirror) {
        return !mirror.device || !outOfDate_.contains(*mirror.device);
    });
    const auto &[device, offset] = mirrors[copy];
    return {device ? views_[*device].get() : nullptr, device,
            offset + row / columns * stripe + place % stripe, std::min(stripe - place % stripe, rest)};
}

void cBtrfsLogicalIO::PutFirstCopyLast(uint64_t address)
{
    if (const std::optional<size_t> device = FindCopy(address, 0).device)
        outOfDate_.insert(*device);
}

size_t cBtrfsLogicalIO::ReadCopy(uint64_t address, size_t copy, std::span<uint8_t> buffer)
{
    size_t done = 0;
    while (done < buffer.size()) {
        const sPlace place = FindCopy(address + done, copy);
        const std::span<uint8_t> piece = AtMost(buffer.subspan(done), place.length);
        const size_t came =
            place.source ? ReadBytesTolerant(*place.source, place.offset, piece, eBadSectors::Short) : 0;
        done += came;
        if (came == 0 || came < piece.size())
            break;
    }
    return done;
}

// Opens what makes a copy of a chunk with parity.
std::unique_ptr<cBaseIO> cBtrfsLogicalIO::OpenArray(const sBtrfsChunk &chunk, size_t copy) const
{
    cNestedIOResourceChain members;
    for (size_t i = 0; i < chunk.stripes.size(); ++i) {
        const auto &[device, offset] = chunk.stripes[i];
        const auto first = static_cast<int64_t>(offset / kBlockSize);
        if (i + 1 == copy || !device || first >= views_[*device]->GetBlockCount() ||
            !members.AddMember(*views_[*device], first))
            members.AddPlaceholder();
    }

    // The first row has its data on the first members, and each further row moves on by one.
    const auto rotated = [&](int32_t parities) {
        return sParityLayout{eParityLayout::RightSymmetric, chunk.stripeBlocks, 1,
                             members.GetMemberCount() - parities};
    };
    constexpr bool kParallel = false, kReadOnly = true;
    if (chunk.parity == eRaidLevel::Raid5)
        return OpenWithLayout<cRaid5IO>(members, rotated(1), kParallel, kReadOnly);
    return OpenWithLayout<cRaid6IO>(members, rotated(2), sRaid6Coding(), kParallel, kReadOnly);
}

cBaseIO *cBtrfsLogicalIO::GetArray(const cChunks::value_type &chunk, size_t copy)
{
    const std::pair key(chunk.first, copy);
    if (!arrays_.contains(key)) {
        if (arrays_.size() >= kMostOpenArrays + chunk.second.stripes.size())
            arrays_.clear();
        arrays_.emplace(key, OpenArray(chunk.second, copy));
    }
    return arrays_[key].get();
}

uint32_t cBtrfsLogicalIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap * /*readMap*/)
{
    const uint64_t address = static_cast<uint64_t>(first) * kBlockSize;
    const std::span<uint8_t> wanted(buffer, size_t{count} * kBlockSize);
    size_t done = 0;
    size_t failed = 0; // the copies that end at this place
    for (size_t copy = 0; done < wanted.size() && failed < CountCopies(address + done); ++copy) {
        copy %= CountCopies(address + done);
        const size_t came = ReadCopy(address + done, copy, wanted.subspan(done)) / kBlockSize * kBlockSize;
        done += came;
        failed = came > 0 ? 1 : failed + 1;
    }
    return static_cast<uint32_t>(done / kBlockSize);
}

std::unique_ptr<cBaseIO> cBtrfsLogicalIO::Clone() const
{
    auto clone = std::make_unique<cBtrfsLogicalIO>();
    clone->disks_ = disks_;
    clone->outOfDate_ = outOfDate_;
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
