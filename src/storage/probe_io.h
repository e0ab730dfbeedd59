// A device as some forty recognisers and then the file systems read it, mostly at the same few places. It
// keeps the blocks that came and knows those that did not, so that a dying disk is asked for none of them
// twice. Unlike a cache it makes nothing up: a block that failed fails again. So does the neighbourhood of
// several that did, for each failure can take many seconds; but not for who knows that metadata lies there.

#pragma once

#include "io/base_io.h"

#include <array>
#include <map>
#include <optional>

namespace tessaro {

class cProbeIO : public cBaseIO {
public:
    // The device must outlive the probe.
    explicit cProbeIO(cBaseIO &device) : device_(device) { cBaseIO::SetPath(device.GetPath()); }

    std::unique_ptr<cBaseIO> Clone() const override { return device_.Clone(); }
    bool IsSameSource(const cBaseIO &other) const override { return device_.IsSameSource(other); }
    int64_t GetBlockCount() const override { return device_.GetBlockCount(); }
    sGeometry GetGeometry() const override { return device_.GetGeometry(); }
    eIOKind GetIOKind() const override { return device_.GetIOKind(); }
    _guardchar<char16_t> GetSourceId() const override { return device_.GetSourceId(); }

    // Brings blocks that are likely to be asked for, as long as the disk reads well. A disk with a bad sector
    // takes long for each try.
    void ReadAhead(int64_t first, uint32_t count);

    // ReadBlocksAt is for who looks for the signs of a format; who reads what metadata names spares nothing.
    // These blocks lie inside the device.
    enum class eBadAreas { Spared, Asked };
    uint32_t Read(int64_t first, uint8_t *buffer, uint32_t count, eBadAreas badAreas);

protected:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;

private:
    using cBlock = std::array<uint8_t, kBlockSize>;

    uint32_t ReadUnknown(int64_t first, uint8_t *buffer, uint32_t count);
    void Keep(int64_t first, const uint8_t *buffer, uint32_t count);
    bool IsInBadArea(int64_t block, uint32_t wanted) const;

    cBaseIO &device_;
    std::map<int64_t, std::optional<cBlock>> known_; // nothing: it cannot be read
    size_t kept_ = 0;
    bool hasFailed_ = false;
};

// Zeros stand for the blocks that cannot be read.
std::vector<uint8_t> ReadWithZeros(cBaseIO &io, uint64_t first, uint32_t count);

} // namespace tessaro
