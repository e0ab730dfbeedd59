// Sparse extents of VMware, "*.vmdk": the hosted ones, which can only be read when they are compressed, and
// those of ESX. A new one is a whole disk of somewhat less than 2 TiB at most, with its descriptor inside.

#pragma once

#include "io/images/sparse_io.h"

namespace tessaro {

class cVMWareIO : public cSparseIO {
public:
    std::unique_ptr<cBaseIO> Clone() const override { return CloneOf(*this); }
    eIOKind GetIOKind() const override { return eIOKind::Vmdk; }
    std::optional<sFileEnd> FindFileEnd() override;

private:
    struct sEntry {
        uint64_t offset; // in the file
        uint64_t grain;
    };

    uint64_t WriteEmptyImage(cBaseIO &file, uint64_t sectorCount) const override;
    std::optional<sLayout> ReadLayout(cBaseIO &file, bool readOnly) override;
    std::optional<sRun> Locate(uint64_t sector, uint64_t wanted) override;
    std::optional<sRun> Allocate(uint64_t sector) override;
    uint32_t ReadCompressed(uint64_t sector, const sRun &run, uint8_t *buffer) override;

    std::optional<sLayout> ReadHostedHeader(cBaseIO &file, std::vector<uint8_t> bytes);
    std::optional<sLayout> ReadEsxHeader(cByteView header);
    // Where the entry of a sector's grain stands; 0 when the directory has no table for it.
    std::optional<uint64_t> FindEntryOffset(uint64_t directory, uint64_t sector);
    // The entry itself, of that directory.
    std::optional<uint64_t> ReadEntry(uint64_t directory, uint64_t sector);
    // Its sector in the file; 0 for none.
    std::optional<uint64_t> FindGrain(uint64_t sector);
    bool WriteEntry(sEntry entry);
    bool WriteDueEntry();
    std::vector<uint8_t> InflateGrain(uint64_t firstSector, uint64_t fileSector) const;

    std::vector<uint64_t> directories_; // their sectors; the redundant one first
    // Of the redundant table, when a full disk took only that of the main one. Its grain cannot be read yet.
    std::optional<sEntry> dueEntry_;
    uint64_t grainSectors_ = 0;
    uint64_t tableEntries_ = 0;
    bool isCompressed_ = false;
    std::vector<uint8_t> grain_;            // the one that was inflated last
    std::optional<uint64_t> inflatedFirst_; // its first sector on the disk
};

} // namespace tessaro
