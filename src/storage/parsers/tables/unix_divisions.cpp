// The division table of a Unix partition, in its block 42. It counts in KiB.
//
//    0  u16    0x1234
//    2  6 x 8  divisions: start u32, size u32
//   50  u32    and  54  u32  two sizes, whose sum is the room for divisions
//   58  u32    0
//   62  u32    the size of the partition
//
// The divisions count from a track boundary, near the place that leaves this room up to the partition's end.

#include "storage/parsers/tables/unix_divisions.h"

#include <algorithm>
#include <optional>

namespace tessaro {
namespace {

struct sDivision {
    uint64_t first;
    uint64_t count;
};

struct sDivisionTable {
    uint64_t blocksBefore; // the room for divisions
    std::vector<sDivision> divisions = {};
};

// The magic number is short, so a table is believed only when all of it makes sense.
std::optional<sDivisionTable> ReadDivisionTable(const sPartStart &start)
{
    const std::vector<uint8_t> bytes = start.ReadBlocks(42);
    const cByteView block = bytes;
    const auto blocksAt = [block](uint64_t at) { return 2 * uint64_t{block.U32(at)}; };
    const uint64_t total = blocksAt(62);
    const uint64_t room = blocksAt(50) + blocksAt(54);
    if (block.U16(0) != 0x1234 || block.U32(50) == 0 || block.U32(54) == 0 || block.U32(58) != 0 ||
        total > start.item.record.GetBlockCount() || room + 64 > total)
        return std::nullopt;

    sDivisionTable table{total - room};
    for (uint64_t i = 0; i < 6; ++i) {
        const sDivision division{blocksAt(2 + 8 * i), blocksAt(6 + 8 * i)};
        if (division.count == 0 && division.first != 0)
            return std::nullopt;
        if (division.count <= 2)
            continue;
        if (std::ranges::any_of(table.divisions, [&](const sDivision &other) {
                return other.first < division.first + division.count &&
                       division.first < other.first + other.count;
            }))
            return std::nullopt;
        table.divisions.push_back(division);
    }
    return table.divisions.empty() ? std::nullopt : std::optional(table);
}

bool UnixDivisionRecognise(const sPartStart &start) { return ReadDivisionTable(start).has_value(); }

bool ParseUnixDivisions(const sPartStart &start, cPartTreeBuilder &builder)
{
    const auto table = ReadDivisionTable(start);
    if (!table)
        return false;
    constexpr uint32_t kUsualTrack = 63;
    const uint32_t reportedTrack = start.GetIO().GetGeometry().sectorsPerTrack;
    const uint64_t track = reportedTrack != 0 ? reportedTrack : kUsualTrack;
    const uint64_t lastBefore = table->blocksBefore - 1;
    uint64_t tracks = lastBefore / track;
    if (tracks % 2 == 0 && lastBefore % kUsualTrack != 0)
        ++tracks;

    const uint64_t origin = start.item.record.GetFirstBlock() + tracks * track;
    for (const sDivision &division : table->divisions)
        builder.AddChild(start.item, origin + division.first, division.count, 0);
    return true;
}

} // namespace

constinit const sPartFormat kUnixDivisionFormat = {ePartParser::Unix, UnixDivisionRecognise,
                                                   ParseUnixDivisions};

} // namespace tessaro
