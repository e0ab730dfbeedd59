#include "scan/workers/raw/raw_worker.h"

#include "base/zeros.h"
#include "scan/core/uni_scan.h"
#include "scan/store/scan_state.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/common/open_range.h"
#include "scan/workers/raw/result_tree.h"

#include <optional>
#include <set>

namespace tessaro {
namespace {

constexpr uint32_t kRating = 3;

// The volumes on such a disk are found, too, but their files are parts of it.
bool IsVirtualDisk(std::u16string_view extension)
{
    return extension == u"vhd" || extension == u"vhdx" || extension == u"vmdk";
}

template <class Value> void WriteMap(cScanStateWriter &out, const std::map<uint64_t, Value> &map)
{
    out.Records(map, [&out](const auto &entry) {
        out.Number(entry.first, 8);
        out.Number(entry.second, sizeof(Value));
    });
}

template <class Value> bool ReadMap(cScanStateReader &in, std::map<uint64_t, Value> &map)
{
    return in.Records(8 + sizeof(Value), [&map](cByteView record) {
        const uint64_t value = sizeof(Value) == 8 ? record.U64(8) : record.U32(8);
        return map.emplace(record.U64(0), static_cast<Value>(value)).second;
    });
}

} // namespace

bool cVRFSUniScanWorkerIRaw::Attach(sPartRecord &source, const sScanSettings &settings)
{
    source_ = &source;
    mode_ = settings.rawMode;
    options_ = {settings.usesOwnSignaturesFirst, settings.usesOwnSignatures};
    namesFromContent_ = settings.namesFromContent;
    detector_.NumberTypes();
    if (settings.customSignatures != nullptr)
        detector_.SetCustomSignatures(*settings.customSignatures);
    detector_.RecordScannedRuns(settings.recordsScannedRuns);
    return mode_ != eRawMode::Off;
}

void cVRFSUniScanWorkerIRaw::ScanSectors(const cScanChunk &chunk)
{
    // Another processor has read the chunk. Waiting for each sector to arrive takes longer than examining it.
    constexpr uint32_t kAhead = 8;
    for (uint32_t i = 0; i < chunk.GetCount(); ++i) {
        if (const cByteView ahead = chunk.From(i + kAhead); !ahead.IsEmpty()) {
            __builtin_prefetch(ahead.Data());
            __builtin_prefetch(ahead.Data() + kBlockSize - 1);
        }
        const uint64_t sector = chunk.GetFirstSector() + i;
        detector_.DetectAtSector(chunk.From(i), sector, options_);
        detector_.FollowZeros(sector, IsZeroFilled(chunk.From(i).Sub(0, kBlockSize)) && chunk.WasRead(i));
    }
}

bool cVRFSUniScanWorkerIRaw::IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const
{
    const auto &headers = detector_.GetFindings().headers;
    const auto header = headers.lower_bound(firstSector);
    return header != headers.end() && header->first - firstSector < sectorCount;
}

uint32_t cVRFSUniScanWorkerIRaw::TypeIdByFileName(std::u16string_view name) const
{
    const size_t dot = name.rfind(u'.');
    return dot == name.npos ? 0 : detector_.TypeIdByExtension(name.substr(dot + 1));
}

// --- Results

std::vector<sScanResultEntry> cVRFSUniScanWorkerIRaw::CollectResults() { return {}; }

void cVRFSUniScanWorkerIRaw::BuildRawResults(std::vector<sScanResultEntry> &results,
                                             cProgressNotifyTarget &progress)
{
    if (mode_ != eRawMode::Build)
        return;
    auto fileSystem = std::make_unique<cVirtualRFS>(eFsType::Unknown, raw_scan::cResultTree::kRootId);
    fileSystem->keepsTimes = true;
    if (!fileSystem->Mount(*source_) || !AddFoundFiles(*fileSystem, results, progress))
        return;
    fileSystem->GetStore().LinkObjectsIntoTree(nullptr);
    if (fileSystem->GetStore().RootHasChildren()) {
        results.push_back({.fileSystem = std::move(fileSystem),
                           .name = {},
                           .sectorCount = source_->GetBlockCount(),
                           .rating = kRating});
    }
}

bool cVRFSUniScanWorkerIRaw::AddFoundFiles(cVirtualRFS &fileSystem, std::span<const sScanResultEntry> results,
                                           cProgressNotifyTarget &progress) const
{
    std::unique_ptr<cBaseIO> device = OpenCachedRange(*source_);
    if (!device)
        return false;
    const uint64_t sectorCount = source_->GetBlockCount();
    double percent = 0;
    const raw_scan::cClaimedRanges claimed(results, *this);
    raw_scan::cReadAllowance allowance(sectorCount * kBlockSize);
    const raw_scan::sScannedRange range{detector_, sectorCount, std::move(device),
                                        [&] { return progress.ReportPercent(percent); }, allowance};
    raw_scan::cResultTree tree(fileSystem.GetStore(), detector_, sectorCount);

    std::set<uint64_t> innerHeaders;
    // For virtual disks: what volumes that begin before them have. Those behind may be their own.
    std::optional<raw_scan::cClaimedRanges> aroundDisk;
    ptrdiff_t volumesBefore = -1;
    for (const auto &[sector, type] : detector_.GetFindings().headers) {
        if (type == 0 || sector >= sectorCount || claimed.Contains(sector) || innerHeaders.contains(sector))
            continue;
        percent = 100.0 * static_cast<double>(sector) / static_cast<double>(sectorCount);
        raw_scan::sNaming naming{type, _guardchar<char16_t>(detector_.GetExtensionById(type))};
        const bool isDisk = IsVirtualDisk(naming.extension);
        if (isDisk) {
            const auto before = std::ranges::count_if(results, [&](const sScanResultEntry &result) {
                return static_cast<int64_t>(result.firstSector) <= static_cast<int64_t>(sector);
            });
            if (std::exchange(volumesBefore, before) != before)
                aroundDisk.emplace(results, *this, sector);
        }
        raw_scan::cFoundFile file(range, isDisk ? *aroundDisk : claimed, sector);
        if (namesFromContent_)
            NameFromContent(file, naming, detector_);
        if (!range.goesOn())
            return false;
        for (const uint64_t offset : naming.innerHeaders) {
            if (offset < file.GetSize())
                innerHeaders.insert(file.GetSectorOf(offset));
        }
        if (naming.type != 0 && file.GetSize() > 0 && !claimed.IsListed(file))
            tree.AddFile(sector, file.GetExtents(), naming);
    }
    return true;
}

bool KeepRawHeaders(cUniRScan &scan, sPartRecord &source)
{
    auto *worker = dynamic_cast<cVRFSUniScanWorkerIRaw *>(scan.FindWorker(eFsType::Unknown));
    if (worker == nullptr)
        return false;
    auto extension = std::make_unique<cRawFileHeaderMapStorageExtension>();
    worker->GetDetector().ExportTypeTables(extension->CreateStorage());
    source.SetExtension(std::move(extension));
    return true;
}

// --- Saved state: the four maps, a byte that says whether the scanned runs follow, and those

bool cVRFSUniScanWorkerIRaw::SaveState(cFileIOTarget &stream) const
{
    const sRawFindings &findings = detector_.GetFindings();
    cScanStateWriter out(stream);
    WriteMap(out, findings.headers);
    WriteMap(out, findings.sizes);
    WriteMap(out, findings.textRuns);
    WriteMap(out, findings.wideTextRuns);
    out.Number(detector_.RecordsScannedRuns() ? 1 : 0, 1);
    if (detector_.RecordsScannedRuns())
        WriteMap(out, findings.scannedRuns);
    return out.Finish();
}

bool cVRFSUniScanWorkerIRaw::LoadState(cFileIOTarget &stream)
{
    sRawFindings findings;
    cScanStateReader in(stream);
    if (!ReadMap(in, findings.headers) || !ReadMap(in, findings.sizes) || !ReadMap(in, findings.textRuns) ||
        !ReadMap(in, findings.wideTextRuns))
        return false;
    const uint64_t hasScannedRuns = in.Number(1);
    if (in.HasFailed() || hasScannedRuns > 1 || (hasScannedRuns == 1 && !ReadMap(in, findings.scannedRuns)))
        return false;
    detector_.SetFindings(std::move(findings));
    return true;
}

} // namespace tessaro
