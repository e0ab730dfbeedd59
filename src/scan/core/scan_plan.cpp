#include "scan/core/scan_plan.h"

#include "base/rounding.h"

namespace tessaro {
namespace {

// The sectors that a disk reads in the time of one seek.
constexpr uint64_t kShortGap = 2048;

} // namespace

cScanPlan::cScanPlan(uint64_t sectorCount, sFreeSpaceHolder volume)
    : sectorCount_(sectorCount), volume_(std::move(volume))
{
    if (volume_.sectorsPerUnit == 0)
        volume_ = {};
    volume_.sectorsPerUnit = std::clamp<uint64_t>(volume_.sectorsPerUnit, 1, sectorCount + 1);
    if (volume_.firstSector < sectorCount)
        unitCount_ = std::min(volume_.used.GetSize(),
                              DivideUp(sectorCount - volume_.firstSector, volume_.sectorsPerUnit));
}

sSectorRun cScanPlan::NextRun(uint64_t from, uint64_t limit) const
{
    const uint64_t end = std::min(sectorCount_, limit);
    const auto sectorOf = [this](uint64_t unit) {
        return volume_.firstSector + unit * volume_.sectorsPerUnit;
    };

    from = std::max(from, volume_.firstSector);
    if (from >= end)
        return {};
    uint64_t unit = std::min(unitCount_, (from - volume_.firstSector) / volume_.sectorsPerUnit);
    if (const uint64_t used = volume_.used.CountSetRun(unit, unitCount_); used > 0) {
        unit += used;
        from = sectorOf(unit);
        if (from >= end)
            return {};
    }
    unit += volume_.used.CountClearRun(unit, unitCount_);
    const uint64_t runEnd = unit == unitCount_ ? end : std::min(end, sectorOf(unit));
    return {from, runEnd - from};
}

sSectorRun cScanPlan::NextStretch(uint64_t from) const
{
    sSectorRun stretch = NextRun(from);
    while (stretch.count > 0) {
        const sSectorRun next = NextRun(stretch.End());
        if (next.count == 0 || next.first - stretch.End() > kShortGap)
            break;
        stretch.count = next.End() - stretch.first;
    }
    return stretch;
}

} // namespace tessaro
