// Images of Hyper-V, "*.vhdx". One whose log has yet to be played, as after a crash of the host, is read as
// if it had been, and cannot be written.

#pragma once

#include "io/images/sparse_io.h"

namespace tessaro {

class cVHDXIO : public cSparseIO {
public:
    std::unique_ptr<cBaseIO> Clone() const override { return CloneOf(*this); }
    eIOKind GetIOKind() const override { return eIOKind::Vhdx; }
    bool Open(const cBaseIoResource &resource, bool readOnly) override;
    std::optional<sFileEnd> FindFileEnd() override;

private:
    // In bytes.
    struct sRegion {
        uint64_t offset = 0;
        uint32_t length = 0;
    };

    uint64_t WriteEmptyImage(cBaseIO &file, uint64_t sectorCount) const override;
    std::optional<sLayout> ReadLayout(cBaseIO &file, bool readOnly) override;
    std::optional<sRun> Locate(uint64_t sector, uint64_t wanted) override;
    std::optional<sRun> Allocate(uint64_t sector) override;

    static bool IsVhdx(cBaseIO &file);
    // The file as it is read; itself when its log has nothing to be played.
    static std::unique_ptr<cBaseIO> PlayLog(std::unique_ptr<cBaseIO> file);
    static std::vector<uint8_t> ReadCurrentHeader(cBaseIO &file);
    static std::vector<uint8_t> ReadRegionTable(cBaseIO &file);
    std::optional<sLayout> ReadMetadata(cBaseIO &file);
    // All that its tables name.
    std::vector<sFileRange> ListParts(cBaseIO &file) const;

    uint64_t GetBlocksInChunk() const;
    uint64_t GetEntryIndex(uint64_t sector) const;
    std::optional<uint64_t> ReadEntry(uint64_t index);
    std::optional<sRun> LocateByBitmap(uint64_t sector, sRun stored);

    sRegion log_;
    sRegion metadata_;
    sRegion table_;
    uint64_t blockSectors_ = 0;
    uint64_t sectorsInLogical_ = 0;
};

} // namespace tessaro
