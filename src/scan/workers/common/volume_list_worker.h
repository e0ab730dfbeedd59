// The base of workers to which a volume is a first sector and a block size: it keeps the list of the volumes
// and the tree of the mounted one, hands over the results, and begins the saved state:
//
//   u8 1 and the imported store, or u8 0
//   u32 volumes, and for each: u64 first sector, u32 block size, u8 rating

#pragma once

#include "base/text/code_pages.h"
#include "scan/core/scan_worker.h"
#include "scan/store/scan_state.h"
#include "scan/store/virtual_rfs.h"

#include <deque>
#include <functional>
#include <memory>

namespace tessaro {

class cVolumeListWorker : public cVRFSUniScanWorker {
public:
    struct sVolumeRec {
        int64_t start = 0; // a sector; negative when the volume begins before the scanned range
        uint32_t blockSize = 0;
        uint8_t rating = 100;
        std::unique_ptr<cVirtualRFS> tree = {};

        // It is the mounted volume: whatever the scan adds to it had been deleted.
        bool IsImported() const { return rating == 0; }
        int64_t GetSectorsPerBlock() const { return blockSize / kBlockSize; }
    };

    // For sectors from a saved state: no sum of them, and no byte offset, overflows.
    static bool IsPossibleSector(uint64_t sector) { return sector < uint64_t{1} << 52; }

    std::vector<sScanResultEntry> CollectResults() override;

protected:
    cVolumeListWorker(eFsType type, uint64_t rootId) : type_(type), rootId_(rootId) {}

    // A volume keeps the best rating that it was given, and stays where it is.
    sVolumeRec &FindOrAddVolume(int64_t start, uint32_t blockSize, uint8_t rating);
    std::unique_ptr<cVirtualRFS> MakeTree() const;
    // Takes the tree of the mounted volume.
    void KeepImported(std::unique_ptr<cVirtualRFS> tree, uint32_t blockSize);

    // Before a build: the mounted volume gets its tree, the others lose theirs.
    void ResetTrees(eImported imported);
    // Of the volume's tree, which is made when it is first needed.
    cVFSRSharedMemoryStorageV4 &StoreOf(sVolumeRec &volume) const;
    // After the last object of a volume was put. Flags the files whose blocks hold something else now; for
    // that the worker may doubt that a file is live although it is not flagged as deleted.
    using cIsLive = std::function<bool(uint64_t id)>;
    void FinishTree(
        sVolumeRec &volume, const cIsLive &isLive = [](uint64_t) { return true; }) const;

    // Whether a map of notes by their sectors has one in the range.
    template <class Notes>
    static bool HasKeyIn(const Notes &notes, uint64_t firstSector, uint64_t sectorCount)
    {
        const auto note = notes.lower_bound(static_cast<int64_t>(firstSector));
        return note != notes.end() && static_cast<uint64_t>(note->first) - firstSector < sectorCount;
    }

    bool SaveVolumes(cScanStateWriter &out) const;
    bool LoadVolumes(cScanStateReader &in, bool (*isBlockSize)(uint64_t));

    // Attach sets these two.
    sPartRecord *source_ = nullptr;
    int treeCodePage_ = kUtf8CodePage;
    std::deque<sVolumeRec> volumes_;

private:
    void FlagOverwritten(const sVolumeRec &volume, const cIsLive &isLive) const;
    cExtentMap FindMetadataIn(const cExtentMap &runs, uint32_t blockSize) const;

    const eFsType type_;
    const uint64_t rootId_;
    std::unique_ptr<cVirtualRFS> imported_;
};

} // namespace tessaro
