#include "fs/ntfs/run_list.h"

#include "base/rounding.h"

#include <algorithm>
#include <optional>

namespace tessaro {
namespace {

constexpr auto kMost = static_cast<int64_t>(kMostNtfsClusters);

// Nothing when no volume is large enough for it.
std::optional<int64_t> SignedNumber(cByteView bytes)
{
    if (bytes.IsEmpty() || bytes.Size() > 8)
        return std::nullopt;
    uint64_t value = 0;
    for (size_t i = bytes.Size(); i-- > 0;)
        value = value << 8 | bytes.U8(i);
    const auto unusedBits = 64 - 8 * bytes.Size();
    const int64_t number = static_cast<int64_t>(value << unusedBits) >> unusedBits;
    return number >= -kMost && number <= kMost ? std::optional(number) : std::nullopt;
}

bool Decode(cByteView list, std::vector<sNtfsRun> &runs, uint64_t vcn)
{
    int64_t cluster = 0;
    while (list.U8(0) != 0) {
        const size_t lengthSize = list.U8(0) & 15;
        const size_t offsetSize = list.U8(0) >> 4;
        const auto length = SignedNumber(list.Sub(1, lengthSize));
        const auto offset = offsetSize == 0 ? 0 : SignedNumber(list.Sub(1 + lengthSize, offsetSize));
        if (!length || !offset || !list.Has(1 + lengthSize, offsetSize))
            return false;
        cluster += *offset;
        if (*length < 0 || cluster < 0 || cluster > kMost || vcn > kMostNtfsClusters)
            return false;
        runs.push_back({vcn, static_cast<uint64_t>(*length), offsetSize == 0 ? kSparse : cluster});
        vcn += static_cast<uint64_t>(*length);
        list = list.Sub(1 + lengthSize + offsetSize);
    }
    return true;
}

} // namespace

bool DecodeNtfsRunList(cByteView list, uint64_t firstVcn, std::vector<sNtfsRun> &runs)
{
    runs.clear();
    if (Decode(list, runs, firstVcn))
        return true;
    runs.clear();
    return false;
}

bool AppendNtfsRuns(const cNtfsAttribute &fragment, uint32_t clusterSize, uint64_t start, cExtentMap &file)
{
    std::vector<sNtfsRun> runs;
    return DecodeNtfsRunList(fragment, runs) && std::ranges::all_of(runs, [&](const sNtfsRun &run) {
               const int64_t place = run.cluster == kSparse ? kSparse : run.cluster * int64_t{clusterSize};
               return file.AppendRunAt(start + run.vcn * clusterSize, place, run.length * clusterSize);
           });
}

void CutNtfsRunsAtWritten(uint64_t start, uint64_t written, uint64_t size, uint64_t unitSize,
                          cExtentMap &file)
{
    const uint64_t end = unitSize == 0 ? written : RoundUp(written, unitSize);
    file.TruncateAt(start + end);
    if (end < size)
        file.InsertRun(start + end, kSparse, size - end);
}

} // namespace tessaro
