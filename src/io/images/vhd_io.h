// Growing and differencing images of Virtual PC, "*.vhd". Fixed ones are refused: they are plain disks.
//
// A new image is a little larger than was asked for, but never larger than 127.5 GiB.

#pragma once

#include "io/images/sparse_io.h"

namespace tessaro {

class cMSVpcIO : public cSparseIO {
public:
    std::unique_ptr<cBaseIO> Clone() const override { return CloneOf(*this); }
    eIOKind GetIOKind() const override { return eIOKind::Vhd; }
    std::optional<sFileEnd> FindFileEnd() override;

private:
    uint64_t WriteEmptyImage(cBaseIO &file, uint64_t sectorCount) const override;
    std::optional<sLayout> ReadLayout(cBaseIO &file, bool readOnly) override;
    std::optional<sRun> Locate(uint64_t sector, uint64_t wanted) override;
    std::optional<sRun> Allocate(uint64_t sector) override;
    bool MarkWritten(uint64_t first, uint32_t count) override;

    uint64_t GetBitmapSectors() const { return DivideUp(blockSectors_, 8 * kBlockSize); }
    uint64_t GetEntryOffset(uint64_t sector) const { return tableOffset_ + sector / blockSectors_ * 4; }
    // The header, the table and the blocks.
    std::vector<sFileRange> ListParts(cBaseIO &file) const;
    std::optional<uint64_t> ReadEntry(uint64_t sector);
    std::optional<uint64_t> AppendBlock();

    uint64_t headerOffset_ = 0;
    uint64_t tableOffset_ = 0;
    uint64_t tableEntries_ = 0;
    uint64_t blockSectors_ = 0;
};

} // namespace tessaro
