#include "scan/workers/fat/table_runs.h"

#include "fs/fat/cluster_chains.h"

#include <algorithm>
#include <vector>

namespace tessaro::fat_scan {

// The bits that are left out say whether the volume was unmounted cleanly.
bool BeginsLikeFat(cByteView sector, int entryBits)
{
    if (sector.U8(0) != 0xF0 && sector.U8(0) < 0xF8)
        return false;
    if (entryBits == 12)
        return sector.U16(1) == 0xFFFF;
    if (entryBits == 16)
        return (sector.U32(0) & 0x3FF87F00) == 0x3FF87F00;
    return (sector.U64(0) & 0x03FFFFF8'07FFFF00) == 0x03FFFFF8'07FFFF00;
}

void cTableRuns::Examine(cByteView sector, uint64_t position)
{
    if (!runs_.empty() && position <= runs_.rbegin()->first)
        return;
    if (IsStart(sector)) {
        values_ = {};
        runs_[position] = 0;
    } else if (position != next_) {
        return;
    }
    uint32_t &count = runs_.rbegin()->second;
    // No FAT has more entries than their width can count.
    const bool goesOn =
        count < GetEndMark() / (kBlockSize / GetEntryBytes()) + 1 && (AddValues(sector) || count == 0);
    count += goesOn;
    next_ = goesOn ? position + 1 : UINT64_MAX;
    if (!goesOn)
        values_ = {};
}

bool cTableRuns::IsStart(cByteView sector) const
{
    if (!BeginsLikeFat(sector, entryBits_) || (sector.U8(0) != 0xF0 && sector.U8(0) != 0xF8))
        return false;
    std::vector<uint32_t> values;
    bool isSequential = false;
    for (uint32_t i = kFirstCluster; i < kBlockSize / GetEntryBytes(); ++i) {
        values.push_back(FatEntryAt(sector, entryBits_, i));
        isSequential = isSequential || values.back() == i + 1;
    }
    std::erase(values, 0);
    const size_t ends = std::erase_if(values, [this](uint32_t value) { return value >= GetEndMark() - 1; });
    std::ranges::sort(values);
    // The 8 bytes with which FAT32 begins tell enough, the 4 of FAT16 do not.
    return (entryBits_ == 28 || ends != 0 || isSequential) &&
           (values.empty() || values.front() > kFirstCluster) &&
           std::ranges::adjacent_find(values) == values.end();
}

bool cTableRuns::AddValues(cByteView sector)
{
    static constexpr std::array<uint8_t, kBlockSize> kFree{};
    if (sector == cByteView(kFree))
        return true;
    for (uint32_t i = 0; i < kBlockSize / GetEntryBytes(); ++i) {
        const uint32_t value = FatEntryAt(sector, entryBits_, i);
        if (value != 0 && value < GetEndMark() - 1 && !AddValue(value))
            return false;
    }
    return true;
}

bool cTableRuns::AddValue(uint32_t value)
{
    if (values_.GetSize() == 0)
        values_.Create(GetEndMark(), false);
    if (value <= kFirstCluster || values_.TestBit(value))
        return false;
    values_.SetBit(value, true);
    return true;
}

void cTableRuns::SaveValues(cScanStateWriter &out) const
{
    std::vector<uint32_t> values;
    for (uint64_t at = 0; (at += values_.CountClearRun(at)) < values_.GetSize(); ++at)
        values.push_back(static_cast<uint32_t>(at));
    out.Records(values, [&](uint32_t value) { out.Number(value, static_cast<int>(GetEntryBytes())); });
}

bool cTableRuns::LoadValues(cScanStateReader &in)
{
    values_ = {};
    return in.Records(GetEntryBytes(),
                      [this](cByteView value) { return AddValue(FatEntryAt(value, entryBits_, 0)); });
}

void cTableRuns::SaveRuns(cScanStateWriter &out) const
{
    out.Records(runs_, [&out](const auto &run) {
        out.Number(run.first, 8);
        out.Number(run.second, 4);
    });
}

bool cTableRuns::LoadRuns(cScanStateReader &in)
{
    runs_.clear();
    const bool isWhole =
        in.Records(12, [this](cByteView run) { return runs_.emplace(run.U64(0), run.U32(8)).second; });
    next_ = runs_.empty() ? UINT64_MAX : runs_.rbegin()->first + runs_.rbegin()->second;
    return isWhole;
}

} // namespace tessaro::fat_scan
