#include "io/raid/raidz_io.h"

#include "base/text/format.h"
#include "io/raid/galois_field.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint32_t kMebibyte = 2048; // blocks

bool IsShort(const sIORequest &request) { return request.done < request.count; }

// What a parity says of the lost columns: a factor for each of them, then the bytes of their weighted sum.
using cEquation = std::vector<uint8_t>;

const cGaloisField &Field() { return cGaloisField::Get(ePolynomial::X11D); }

// Gauss-Jordan elimination, which leaves lost column k alone in equation k.
bool Solve(std::vector<cEquation> &equations)
{
    for (size_t k = 0; k < equations.size(); ++k) {
        cEquation &pivot = equations[k];
        const uint8_t divisor = pivot[k];
        if (divisor == 0)
            return false;
        if (divisor != 1) { // it is 1 where the first parity alone does it
            const cGaloisField &field = Field();
            for (uint8_t &byte : pivot)
                byte = field.Divide(byte, divisor);
        }
        for (cEquation &other : equations) {
            if (&other != &pivot)
                Field().AddMultiple(other.data(), pivot.data(), pivot.size(), other[k]);
        }
    }
    return true;
}

} // namespace

bool cRaidZIO::OpenWithLayout(const cBaseIoResource &members, uint32_t unitBlocks, uint32_t parityColumns)
{
    stripe_ = unitBlocks;
    parity_ = parityColumns;
    return OpenArray(members, false, true);
}

_guardchar<char16_t> cRaidZIO::Describe() const
{
    return FormatWideText(u"RAID-Z (%d drives)", GetMemberCount());
}

std::optional<int64_t> cRaidZIO::Measure()
{
    if (!GetShortestMember() || stripe_ > kMebibyte || parity_ == 0 || GetMemberCount() <= int64_t{parity_})
        return std::nullopt;
    return cRaid0IO::Measure();
}

bool cRaidZIO::HasSameParameters(const cRaidIO &other) const
{
    return cRaid0IO::HasSameParameters(other) && parity_ == static_cast<const cRaidZIO &>(other).parity_;
}

// The parities, then the data; without buffers.
std::vector<sIORequest> cRaidZIO::LayOutColumns(int64_t first, uint32_t count) const
{
    const uint32_t units = (count + stripe_ - 1) / stripe_;
    const uint32_t dataColumns = static_cast<uint32_t>(GetMemberCount()) - parity_;
    const uint32_t rest = units % dataColumns;
    std::vector<sIORequest> columns;
    for (uint32_t column = 0; column < parity_ + std::min(units, dataColumns); ++column) {
        const sPlace place = Locate(first + int64_t{column} * stripe_);
        const uint32_t height = units / dataColumns + (rest > 0 && column < parity_ + rest);
        columns.push_back({place.member, place.block, height * stripe_, nullptr});
    }
    // So that a single parity does not always fall on the same members.
    if (parity_ == 1 && (first & kMebibyte))
        std::swap(columns[0], columns[1]);
    return columns;
}

bool cRaidZIO::ReadRaidZData(uint8_t *buffer, uint32_t count, int64_t block)
{
    if (!buffer || count == 0 || count > kMebibyte || block < kLabelBlocks ||
        block - kLabelBlocks >= GetBlockCount() || block % stripe_ != 0)
        return false;

    std::vector<sIORequest> columns = LayOutColumns(block - kLabelBlocks, count);
    const std::span<sIORequest> data = std::span(columns).subspan(parity_);
    std::vector<uint8_t> joined(size_t{count + stripe_} * kBlockSize);
    uint8_t *next = joined.data();
    for (sIORequest &column : data) {
        column.buffer = next;
        next += size_t{column.count} * kBlockSize;
    }
    ReadRequests(data);
    if (!RebuildLostColumns(std::span(columns).first(parity_), data))
        return false;
    std::copy_n(joined.data(), size_t{count} * kBlockSize, buffer);
    return true;
}

// Parity p is the sum of the data columns, each times 2^(p * the number of columns behind it). The shorter
// columns count as ending in zeros.
bool cRaidZIO::RebuildLostColumns(std::span<const sIORequest> parities, std::span<const sIORequest> data)
{
    const auto lost = static_cast<size_t>(std::ranges::count_if(data, IsShort));
    std::vector<cEquation> equations;
    for (uint32_t p = 0; p < parities.size() && equations.size() < lost; ++p) {
        const sIORequest &parity = parities[p];
        cEquation equation(lost + size_t{parity.count} * kBlockSize);
        uint8_t *factors = equation.data();
        uint8_t *const sum = factors + lost;
        if (ReadMember(parity.member, parity.first, sum, parity.count) < parity.count)
            continue;
        auto behind = static_cast<uint32_t>(data.size());
        for (const sIORequest &column : data) {
            const uint8_t factor = Field().PowerOfTwo(p * --behind);
            if (IsShort(column))
                *factors++ = factor;
            else
                Field().AddMultiple(sum, column.buffer, size_t{column.count} * kBlockSize, factor);
        }
        equations.push_back(std::move(equation));
    }
    if (equations.size() < lost || !Solve(equations))
        return false;

    auto solved = equations.begin();
    for (const sIORequest &column : data) {
        if (IsShort(column))
            std::copy_n(solved++->data() + lost, size_t{column.count} * kBlockSize, column.buffer);
    }
    return true;
}

} // namespace tessaro
