// The worker for files that belong to no file system. It notes every sector at which a known kind of file
// begins, and tells the other workers of them. When those have built their volumes, it lists what none of
// their files accounts for, as one more result.

#pragma once

#include "rawdetect/raw_detect.h"
#include "scan/core/scan_worker.h"

namespace tessaro {

class cUniRScan;

class cVRFSUniScanWorkerIRaw final : public cVRFSUniScanWorker, public cFileByTypeInfoProvider {
public:
    bool Attach(sPartRecord &source, const sScanSettings &settings) override;
    void ScanSectors(const cScanChunk &chunk) override;
    bool IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const override;

    void BuildResults(const cFileByTypeInfoProvider *, cProgressNotifyTarget &, eImported) override {}
    std::vector<sScanResultEntry> CollectResults() override;
    void BuildRawResults(std::vector<sScanResultEntry> &results, cProgressNotifyTarget &progress) override;

    bool SaveState(cFileIOTarget &stream) const override;
    bool LoadState(cFileIOTarget &stream) override;

    // The others ask when they build their results: then no header is added any more.
    const cFileByTypeInfoProvider *GetFileTypes() const override { return this; }
    uint32_t GetTypeAt(uint64_t sector) const override { return detector_.GetFindings().GetTypeAt(sector); }
    uint32_t TypeIdByFileName(std::u16string_view name) const override;
    std::u16string_view GetExtensionById(uint32_t type) const override
    {
        return detector_.GetExtensionById(type);
    }

    cIRawDetect &GetDetector() { return detector_; }

private:
    // False when nobody wants them any more.
    bool AddFoundFiles(cVirtualRFS &fileSystem, std::span<const sScanResultEntry> results,
                       cProgressNotifyTarget &progress) const;

    sPartRecord *source_ = nullptr;
    eRawMode mode_ = eRawMode::Off;
    sRawDetectOptions options_;
    bool namesFromContent_ = true;
    cIRawDetect detector_;
};

// After a scan: moves the headers that it saw into a cRawFileHeaderMapStorageExtension of the scanned
// partition. False when it had no such worker.
bool KeepRawHeaders(cUniRScan &scan, sPartRecord &source);

} // namespace tessaro
