#include "scan/workers/fat/family/saved_parts.h"

#include "fs/fat/dir_entry.h"

#include <algorithm>
#include <bit>
#include <set>

namespace tessaro::fat_scan {

void WriteRuns(const cExtentMap &runs, cScanStateWriter &out)
{
    out.Records(runs.GetExtents(),
                [&out](const sExtent &run) { out.Fields(run.fileOffset, run.volumeOffset, run.length); });
}

bool ReadRuns(cScanStateReader &in, cExtentMap &runs)
{
    return in.Records(24, [&runs](cByteView run) {
        return runs.AppendRunAt(run.U64(0), static_cast<int64_t>(run.U64(8)), run.U64(16));
    });
}

bool SkipDataStarts(cScanStateReader &in)
{
    std::set<uint64_t> sectors;
    const auto skipSector = [&] {
        return sectors.insert(in.Number(8)).second && in.Records(16, [](cByteView) { return true; });
    };
    return in.Records(skipSector, 4);
}

bool IsPossibleVolume(const sVolumeRec &volume)
{
    constexpr uint32_t kLargestCluster = 1 << 25;
    const uint32_t size = volume.geometry.clusterSize;
    return std::has_single_bit(size) && size >= kBlockSize && size <= kLargestCluster &&
           volume.origin <= eOrigin::Subfolders;
}

std::vector<cSectorRun> GetSectorRuns(const cFolderSectors &sectors, const cFolderFormat &format)
{
    std::vector<cSectorRun> runs;
    for (auto at = sectors.GetAll().begin(); at != sectors.GetAll().end(); ++at) {
        if (runs.empty() || runs.back().back().sector + 1 != at->sector || format.GetHead(at->GetBytes()))
            runs.emplace_back(at, at);
        runs.back() = {runs.back().begin(), std::next(at)};
    }
    return runs;
}

void WriteSectorRun(const cSectorRun &run, cScanStateWriter &out,
                    const std::function<void(cByteView entry)> &write)
{
    out.Number(run.size(), 4);
    out.Number(run.size(), 4);
    for (const sDirSectorRec &record : run) {
        for (uint32_t at = 0; at < kBlockSize; at += kFatEntrySize)
            write(record.GetBytes().Sub(at, kFatEntrySize));
    }
}

void cEntryBytes::Number(size_t at, uint64_t value, size_t width)
{
    for (size_t i = 0; i < width; ++i)
        bytes_[at + i] = static_cast<uint8_t>(value >> 8 * i);
}

void cEntryBytes::Bytes(size_t at, cByteView bytes)
{
    std::ranges::copy(bytes.Sub(0, bytes_.size() - at), bytes_.subspan(at).begin());
}

bool ReadSectorRun(cScanStateReader &in, const std::function<bool(cEntryBytes entry)> &read,
                   const std::function<bool(uint32_t index, cSectorBytes &sector)> &take)
{
    in.Number(4);
    const uint64_t count = in.Number(4);
    for (uint32_t i = 0; i < count; ++i) {
        cSectorBytes sector{};
        for (uint32_t at = 0; at < kBlockSize; at += kFatEntrySize) {
            if (!read(cEntryBytes(std::span(sector).subspan(at, kFatEntrySize))))
                return false;
        }
        // The state does not tell entries without content from the end of the folder.
        for (auto last = sector.end();
             last != sector.begin() && std::count(last - kFatEntrySize + 1, last, 0) == kFatEntrySize - 1;
             last -= kFatEntrySize)
            *(last - kFatEntrySize) = 0;
        if (in.HasFailed() || !take(i, sector))
            return false;
    }
    return !in.HasFailed();
}

} // namespace tessaro::fat_scan
