// Sparse extents of VMware, "*.vmdk": the hosted ones, which can only be read when they are compressed, and
// those of ESX. A new one is a whole disk of somewhat less than 2 TiB at most, with its descriptor inside.

#pragma once

#include "io/images/sparse_io.h"

namespace tessaro {

class cVMWareIO : public cSparseIO {
public:
    std::unique_ptr<cBaseIO> Clone() const override { return CloneOf(*this); }
    eIOKind GetIOKind() const override { return eIOKind::Vmdk; }

private:
    uint64_t WriteEmptyImage(cBaseIO &file, uint64_t sectorCount) const override;
    std::optional<sLayout> ReadLayout(cBaseIO &file, bool readOnly) override;
    std::optional<sRun> Locate(uint64_t sector, uint64_t wanted) override;
    std::optional<sRun> Allocate(uint64_t sector) override;
    uint32_t ReadCompressed(uint64_t sector, const sRun &run, uint8_t *buffer) override;

    std::optional<sLayout> ReadHostedHeader(cBaseIO &file, std::vector<uint8_t> bytes);
    std::optional<sLayout> ReadEsxHeader(cByteView header);
    // Where the entry of a sector's grain stands; 0 when the directory has no table for it.
    std::optional<uint64_t> FindEntryOffset(uint64_t directory, uint64_t sector);
    std::vector<uint8_t> InflateGrain(uint64_t fileSector) const;

    std::vector<uint64_t> directories_; // their sectors; the first is read, all are written
    uint64_t grainSectors_ = 0;
    uint64_t tableEntries_ = 0;
    bool isCompressed_ = false;
    std::vector<uint8_t> grain_; // the one that was inflated last, as far as it came
    uint64_t grainAt_ = 0;
};

} // namespace tessaro
