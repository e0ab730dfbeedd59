// Our own format of images, "*.vymsp". Beside the data it keeps the state of every sector.

#pragma once

#include "io/defects.h"
#include "io/images/sparse_io.h"

namespace tessaro {

class cVYMSparse3IO : public cSparseIO, public cIODefectsProvider, public cIODefectsWriter {
public:
    cXInterface *QueryInterface(eInterface wanted) override;
    std::unique_ptr<cBaseIO> Clone() const override { return CloneOf(*this); }
    std::optional<sMapping> MapToUnderlying(uint64_t) override { return {}; }
    eIOKind GetIOKind() const override { return eIOKind::SparseImage; }

    uint32_t GetStateUnitSize() const override { return kBlockSize; }
    size_t GetSectorStates(uint64_t first, std::span<uint8_t> states) override;
    size_t SetSectorStates(uint64_t first, size_t count, uint8_t state) override;
    size_t WriteSectorStates(uint64_t first, cByteView states) override;

private:
    enum class eMissing { Leave, Append };

    uint64_t WriteEmptyImage(cBaseIO &file, uint64_t sectorCount) const override;
    std::optional<sLayout> ReadLayout(cBaseIO &file, bool readOnly) override;
    std::optional<sRun> Locate(uint64_t sector, uint64_t wanted) override;
    std::optional<sRun> Allocate(uint64_t sector) override;
    bool MarkWritten(uint64_t first, uint32_t count) override;

    // These two answer a sector of the file, 0 for what is not there, and nothing after a failure.
    std::optional<uint64_t> Follow(uint64_t entryOffset, eMissing missing);
    std::optional<uint64_t> FindBlock(uint64_t topTable, uint64_t block, eMissing missing);
    cByteView ReadStates(uint64_t first);
    size_t CountInImage(uint64_t first, size_t count) const;

    uint64_t stateTable_ = 0; // the sector of the upper one
};

} // namespace tessaro
