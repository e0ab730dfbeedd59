// Finds APFS containers, and in them what was deleted or lost.
//
// APFS writes every change to new blocks. A disk therefore holds hundreds of former versions of each volume,
// more or less overwritten, and the leaves of trees of which nothing else is left. A result has a folder for
// each volume, with its newest version that can be read; what only the others know joins it as deleted.
//
//   notes.h               what the scan keeps
//   container_finder.h    containers and their volumes
//   container_builder.h   the result of one container, and the import of a mounted one
//   volume_trees.h        the versions and snapshots of a volume
//   orphan_leaves.h       leaves without a tree
//   record_reader.h       from a leaf into the store
//   saved_state.cpp       the notes, for a later session
//
// The keys of encrypted volumes come from a saved state alone. Without its key, the folder of a volume is
// flagged as encrypted, and no file in it opens.

#pragma once

#include "scan/core/scan_worker.h"
#include "scan/workers/apfs/container_finder.h"

namespace tessaro {

class cVRFSUniScanWorkerAPFS : public cVRFSUniScanWorker {
public:
    bool Attach(sPartRecord &source, const sScanSettings &settings) override;
    std::optional<sFreeSpaceHolder> MapIntactVolume(cVFS &mounted, cProgressNotifyTarget &progress) override;

    void ScanSectors(const cScanChunk &chunk) override;
    bool IsRangeClaimed(uint64_t firstSector, uint64_t sectorCount) const override;

    void BuildResults(const cFileByTypeInfoProvider *fileTypes, cProgressNotifyTarget &progress,
                      eImported imported) override;
    std::vector<sScanResultEntry> CollectResults() override;

    bool SaveState(cFileIOTarget &stream) const override;
    bool LoadState(cFileIOTarget &stream) override;

private:
    void NoteObject(uint64_t sector, cByteView bytes);
    void NoteVolume(uint64_t sector, const apfs::cVolumeSuperblock &superblock);
    void NoteNode(uint64_t sector, cByteView block);
    void ListImported(eImported imported);

    apfs_scan::sSource source_;
    bool readsSnapshots_ = true;
    apfs_scan::sNotes notes_;
    apfs_scan::sContainerRec import_; // there is one when it has a result
    apfs_scan::cContainers containers_;
};

} // namespace tessaro
