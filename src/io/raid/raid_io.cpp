#include "io/raid/raid_io.h"

#include "io/disk_wait.h"
#include "io/dummy_io.h"
#include "io/raid/node_pool.h"

#include <algorithm>
#include <cstring>

namespace tessaro {
namespace {

constexpr std::string_view kFiller = "BAD DATA HERE!!!";

// Places and lengths come from the disks. Within these limits no byte of an array lies beyond 63 bits.
constexpr int64_t kLatestStart = int64_t{1} << 53;
constexpr int64_t kLongestMember = int64_t{1} << 41;

void FillWithFiller(uint8_t *block)
{
    for (size_t at = 0; at < kBlockSize; at += kFiller.size())
        std::memcpy(block + at, kFiller.data(), kFiller.size());
}

bool IsPlaceholder(const cNestedIOResourceChain::sMember &member)
{
    const eIOKind kind = member.io->GetIOKind();
    return kind == eIOKind::NoDevice || kind == eIOKind::Inaccessible;
}

} // namespace

cRaidIO::cRaidIO() = default;
cRaidIO::~cRaidIO() = default;

cRaidIO::cRaidIO(const cRaidIO &other)
    : cBaseIO(other), isParallel_(other.isParallel_), transferLimit_(other.transferLimit_),
      blockCount_(other.blockCount_)
{
    members_.Assign(other.members_);
    ListSlots();
}

bool cRaidIO::Open(const cBaseIoResource &members, bool readOnly)
{
    return OpenArray(members, false, readOnly);
}

bool cRaidIO::OpenArray(const cBaseIoResource &members, bool parallel, bool readOnly)
{
    Close();
    const auto *chain = ResourceAs<cNestedIOResourceChain>(members);
    if (!chain || chain->GetMemberCount() == 0 || chain->GetMemberCount() > kMostMembers ||
        std::ssize(chain->GetMembers()) != chain->GetMemberCount() || !members_.Assign(*chain))
        return false;

    isReadOnly_ = readOnly;
    isParallel_ = parallel;
    transferLimit_ = 128;
    ListSlots();
    if (!TakeMembers()) {
        Close();
        return false;
    }
    SetPath(u"Basic RAID");
    SetName(Describe());
    SeekBlock(0);
    return true;
}

void cRaidIO::Close()
{
    pool_.reset();
    slots_.clear();
    members_.Clear();
    blockCount_ = 0;
}

void cRaidIO::ListSlots()
{
    for (int32_t i = 0; i < members_.GetMemberCount(); ++i)
        slots_.push_back(&members_.GetOrAddSlot(i));
}

bool cRaidIO::TakeMembers()
{
    const bool areUsable = std::ranges::all_of(slots_, [this](const auto *member) {
        return (isReadOnly_ || !member->io->IsReadOnly()) && member->firstBlock >= 0 &&
               member->firstBlock <= kLatestStart && member->blockCount <= kLongestMember &&
               (member->blockCount >= 0 || IsPlaceholder(*member));
    });
    const std::optional<int64_t> blocks = areUsable ? Measure() : std::nullopt;
    blockCount_ = blocks.value_or(blockCount_);
    return blocks.has_value();
}

bool cRaidIO::SetMember(int32_t member, const cBaseIO *io, int64_t firstBlock, int64_t blockCount)
{
    if (member < 0 || member >= GetMemberCount())
        return false;
    cNestedIOResourceChain::sMember before = std::move(GetMember(member));
    const bool isSet =
        io ? members_.SetMember(member, *io, firstBlock, blockCount) : members_.SetMember(member, cDummyIO());
    if (isSet && TakeMembers())
        return true;
    GetMember(member) = std::move(before);
    return false;
}

bool cRaidIO::IsMissing(int32_t member) const { return IsPlaceholder(GetMember(member)); }

std::optional<int64_t> cRaidIO::GetShortestMember() const
{
    std::optional<int64_t> shortest;
    for (const auto *member : slots_)
        if (!IsPlaceholder(*member))
            shortest = std::min(shortest.value_or(INT64_MAX), member->blockCount);
    return members_.CountMissingMembers() <= GetMostMissing() ? shortest : std::nullopt;
}

bool cRaidIO::IsSameSource(const cBaseIO &other) const
{
    const auto *array = dynamic_cast<const cRaidIO *>(&other);
    return array && HasSameLayout(*array) && members_.Equals(array->members_);
}

bool cRaidIO::HasSameLayout(const cRaidIO &other) const
{
    return GetRaidLevel() == other.GetRaidLevel() && GetMemberCount() == other.GetMemberCount() &&
           HasSameParameters(other);
}

bool cRaidIO::IsGone() const
{
    const auto gone = std::ranges::count_if(slots_, [](const auto *member) { return member->io->IsGone(); });
    return gone > 0 && gone + members_.CountMissingMembers() > GetMostMissing();
}

std::optional<cBaseIO::sMapping> cRaidIO::MapToUnderlying(uint64_t offset)
{
    const auto block = static_cast<int64_t>(offset / kBlockSize);
    if (block >= blockCount_)
        return {};
    const sPlace place = Locate(block);
    return sMapping{static_cast<uint64_t>(place.block) * kBlockSize + offset % kBlockSize,
                    GetMember(place.member).io.get(), place.member};
}

cRaidIO::sArrayOffset cRaidIO::MemberToArrayOffset(int32_t member, uint64_t offset) const
{
    return member >= 0 && member < GetMemberCount() ? FindInArray(member, offset) : sArrayOffset{};
}

// Any member may be needed to rebuild any block.
std::vector<cBaseIO::sPart> cRaidIO::GetPartsOf(int64_t /*first*/, int64_t /*count*/) const
{
    std::vector<sPart> parts;
    for (const auto *member : slots_)
        if (!IsPlaceholder(*member))
            parts.push_back({member->io.get(), member->firstBlock, member->blockCount});
    return parts;
}

uint32_t cRaidIO::SetTransferLimit(uint32_t blocks) { return transferLimit_ = std::clamp(blocks, 1u, 2048u); }

void cRaidIO::DisableParallelReads()
{
    isParallel_ = false;
    pool_.reset();
    for (const auto *member : slots_)
        if (auto *array = dynamic_cast<cRaidIO *>(member->io.get()))
            array->DisableParallelReads();
}

uint32_t cRaidIO::ReadMember(int32_t member, int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap)
{
    const cNestedIOResourceChain::sMember &source = GetMember(member);
    if (IsPlaceholder(source))
        return readMap ? source.io->ReadBlocksAt(first, buffer, count, readMap) : 0;
    const auto inside = static_cast<uint32_t>(std::clamp<int64_t>(source.blockCount - first, 0, count));
    const cDiskWait::cDoWithout doesNotWait; // the array itself waits, when it has to
    return source.io->ReadBlocksAt(source.firstBlock + first, buffer, inside, readMap);
}

void cRaidIO::ReadRequests(std::span<sIORequest> requests)
{
    const auto read = [this](sIORequest &request) {
        request.done = ReadMember(request.member, request.first, request.buffer, request.count);
    };
    if (!isParallel_ || requests.size() < 2) {
        std::ranges::for_each(requests, read);
        return;
    }
    if (!pool_)
        pool_ = std::make_unique<cIONodePool>();
    pool_->ReadRequests(requests, read);
}

bool cRaidIO::IsMemberOver(int32_t member, int64_t block) const
{
    const cNestedIOResourceChain::sMember &source = GetMember(member);
    return IsPlaceholder(source) || source.io->IsGone() || block >= source.blockCount ||
           source.firstBlock + block >= source.io->GetBlockCount();
}

uint32_t cRaidIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap)
{
    uint32_t done = 0;
    while (done < count) {
        const sPlace place = Locate(first + done);
        const uint32_t wanted = place.Limit(count - done);
        std::optional<cSubBitMap> map;
        if (readMap)
            map.emplace(*readMap, done, wanted);
        const uint32_t got = ReadMember(place.member, place.block, buffer + size_t{done} * kBlockSize, wanted,
                                        map ? &*map : nullptr);
        done += got;
        if (got < wanted)
            break;
    }
    return done;
}

bool cRaidIO::PassLostBlock(uint8_t *buffer, uint32_t index, cBitMap *readMap) const
{
    FillWithFiller(buffer + size_t{index} * kBlockSize);
    if (readMap)
        readMap->SetBit(index, false);
    return readMap && !IsGone();
}

} // namespace tessaro
