// What the workers for both versions of ReFS do alike: they take over a mounted volume, keep it until the
// results are built, and hand those over.

#pragma once

#include "fs/refs/tables.h"
#include "scan/core/scan_worker.h"
#include "scan/store/scan_state.h"
#include "scan/store/virtual_rfs.h"

#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

namespace tessaro {
class cVReFSFamily;
}

namespace tessaro::refs_scan {

// The rating of a result that was imported.
constexpr uint8_t kMountedOrigin = 0;

class cFamilyWorker : public cVRFSUniScanWorker {
public:
    bool Attach(sPartRecord &source, const sScanSettings &settings) override;
    std::vector<sScanResultEntry> CollectResults() override;

protected:
    explicit cFamilyWorker(eFsType type) : type_(type) {}

    // Walks every folder that the object table knows, also one whose parent is damaged.
    std::optional<sFreeSpaceHolder> ImportMountedFS(cVReFSFamily &mounted, cProgressNotifyTarget &progress);
    // Called for each page of metadata that the import reads.
    virtual void NoteLivePage(const sReFsPage & /*page*/) {}
    bool HasImported() const { return imported_ != nullptr; }
    bool SaveImported(cScanStateWriter &out) const;
    bool LoadImported(cScanStateReader &in);

    struct sResultShape {
        uint64_t firstSector;
        uint32_t blockSize;
        uint8_t origin;
    };
    // These begin a result and answer its store, or null. It is linked when it is collected.
    cVFSRSharedMemoryStorageV4 *BeginResult(const sResultShape &shape);
    cVFSRSharedMemoryStorageV4 *BeginImportedResult(const sResultShape &shape, eImported imported);
    void DropResults() { results_.clear(); }

    uint64_t GetSectorCount() const { return source_ ? source_->GetBlockCount() : 0; }
    sReFsPlace PlaceOfVolume(uint64_t firstSector) const;

private:
    std::unique_ptr<cVirtualRFS> MakeTree() const;
    cVFSRSharedMemoryStorageV4 *AddResult(const sResultShape &shape, std::unique_ptr<cVirtualRFS> tree);

    const eFsType type_;
    sPartRecord *source_ = nullptr;
    std::shared_ptr<cBaseIO> disk_; // from the first sector of the range on
    std::unique_ptr<cVirtualRFS> imported_;
    std::vector<sScanResultEntry> results_;
};

// --- Lists of records with a `sector`, in ascending order

// Takes the place of one of the same sector.
template <class Record> void NoteBySector(std::vector<Record> &records, const Record &record)
{
    const bool isLast = records.empty() || records.back().sector < record.sector;
    const auto at =
        isLast ? records.end() : std::ranges::lower_bound(records, record.sector, {}, &Record::sector);
    if (at != records.end() && at->sector == record.sector)
        *at = record;
    else
        records.insert(at, record);
}

template <class Record> bool HasSectorIn(const std::vector<Record> &records, uint64_t first, uint64_t count)
{
    const auto at = std::ranges::lower_bound(records, first, {}, &Record::sector);
    return at != records.end() && at->sector - first < count;
}

// For a list that is being loaded; false for a sector that does not lie behind the last one.
template <class Record> bool AppendBySector(std::vector<Record> &records, const Record &record)
{
    if (!records.empty() && records.back().sector >= record.sector)
        return false;
    records.push_back(record);
    return true;
}

} // namespace tessaro::refs_scan
