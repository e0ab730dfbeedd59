#include "io/raid/raidz_io.h"

#include "base/text/format.h"

#include <algorithm>
#include <functional>

namespace tessaro {
namespace {

constexpr uint32_t kMebibyte = 2048; // blocks

bool IsShort(const sIORequest &request) { return request.done < request.count; }

} // namespace

bool cRaidZIO::OpenWithLayout(const cBaseIoResource &members, uint32_t unitBlocks, uint32_t parityColumns)
{
    unit_ = unitBlocks;
    parity_ = parityColumns;
    return OpenArray(members, false, true);
}

_guardchar<char16_t> cRaidZIO::Describe() const
{
    return FormatWideText(u"RAID-Z (%d drives)", GetMemberCount());
}

std::optional<int64_t> cRaidZIO::Measure()
{
    const std::optional<int64_t> shortest = GetShortestMember();
    if (!shortest || unit_ == 0 || unit_ > kMebibyte || parity_ == 0 || GetMemberCount() <= int64_t{parity_})
        return std::nullopt;
    return *shortest / unit_ * unit_ * GetMemberCount();
}

bool cRaidZIO::HasSameParameters(const cRaidIO &other) const
{
    const auto &set = static_cast<const cRaidZIO &>(other);
    return unit_ == set.unit_ && parity_ == set.parity_;
}

cRaidIO::sPlace cRaidZIO::Locate(int64_t block) const
{
    const int64_t unit = block / unit_;
    const int64_t into = block % unit_;
    return {static_cast<int32_t>(unit % GetMemberCount()), unit / GetMemberCount() * unit_ + into,
            unit_ - into};
}

cRaidIO::sArrayOffset cRaidZIO::FindInArray(int32_t member, uint64_t offset) const
{
    const uint64_t unitBytes = uint64_t{unit_} * kBlockSize;
    const uint64_t unit =
        offset / unitBytes * static_cast<uint64_t>(GetMemberCount()) + static_cast<uint64_t>(member);
    return {sArrayOffset::Data, unit * unitBytes + offset % unitBytes};
}

// The parities, then the data; without buffers.
std::vector<sIORequest> cRaidZIO::LayOutColumns(int64_t first, uint32_t count) const
{
    const uint32_t units = (count + unit_ - 1) / unit_;
    const uint32_t dataColumns = static_cast<uint32_t>(GetMemberCount()) - parity_;
    const uint32_t rest = units % dataColumns;
    std::vector<sIORequest> columns;
    for (uint32_t column = 0; column < parity_ + std::min(units, dataColumns); ++column) {
        const sPlace place = Locate(first + int64_t{column} * unit_);
        const uint32_t height = units / dataColumns + (rest > 0 && column < parity_ + rest);
        columns.push_back({place.member, place.block, height * unit_, nullptr});
    }
    // So that a single parity does not always fall on the same members.
    if (parity_ == 1 && (first & kMebibyte))
        std::swap(columns[0], columns[1]);
    return columns;
}

bool cRaidZIO::ReadRaidZData(uint8_t *buffer, uint32_t count, int64_t block)
{
    if (!buffer || count == 0 || count > kMebibyte || block < kLabelBlocks ||
        block - kLabelBlocks >= GetBlockCount() || block % unit_ != 0)
        return false;

    std::vector<sIORequest> columns = LayOutColumns(block - kLabelBlocks, count);
    const std::span<sIORequest> data = std::span(columns).subspan(parity_);
    std::vector<uint8_t> joined(size_t{count + unit_} * kBlockSize);
    uint8_t *next = joined.data();
    for (sIORequest &column : data) {
        column.buffer = next;
        next += size_t{column.count} * kBlockSize;
    }
    ReadRequests(data);

    const auto lost = std::ranges::find_if(data, IsShort);
    if (lost != data.end() && (std::ranges::count_if(data, IsShort) > 1 || !Rebuild(*lost, columns[0], data)))
        return false;
    std::copy_n(joined.data(), size_t{count} * kBlockSize, buffer);
    return true;
}

// The first parity is the XOR of the data columns, of which the shorter ones end in zeros.
bool cRaidZIO::Rebuild(const sIORequest &lost, const sIORequest &parity, std::span<const sIORequest> data)
{
    if (ReadMember(parity.member, parity.first, lost.buffer, lost.count) < lost.count)
        return false;
    for (const sIORequest &column : data) {
        const size_t length = &column == &lost ? 0 : size_t{std::min(column.count, lost.count)} * kBlockSize;
        std::transform(lost.buffer, lost.buffer + length, column.buffer, lost.buffer, std::bit_xor());
    }
    return true;
}

} // namespace tessaro
