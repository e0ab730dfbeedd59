// A device put together from extents: each range of its blocks lies somewhere on a base device or on another
// device of its own. What no extent covers lies on the base at the same place.

#pragma once

#include "io/base_io.h"

#include <cstdint>
#include <map>
#include <memory>
#include <vector>

namespace tessaro {

class cIORemapIO : public cBaseIO {
public:
    // The target of blocks that lie nowhere: they cannot be read.
    static constexpr int64_t kNoData = -1;

    cIORemapIO() = default;

    // Begins anew over a base, of which the blocks from `firstBlock` on are used. False when there are none.
    bool Attach(std::unique_ptr<cBaseIO> base, int64_t firstBlock = 0, int64_t blockCount = INT64_MAX);
    // The blocks [block, block + count) lie on the base, from its used block `target` on, wherever they lay
    // before. The device grows to hold them.
    bool AddMapping(int64_t block, int64_t count, int64_t target);
    // The same on another device, which it takes.
    bool AddMappingToIO(int64_t block, int64_t count, std::unique_ptr<cBaseIO> device, int64_t target);
    void Close() override;

    std::unique_ptr<cBaseIO> Clone() const override;
    bool IsSameSource(const cBaseIO &other) const override;
    // Nothing can be read any more from any of the devices.
    bool IsGone() const override;
    std::optional<sMapping> MapToUnderlying(uint64_t offset) override;
    std::vector<sPart> GetPartsOf(int64_t first, int64_t count) const override;

    int64_t GetBlockCount() const override { return blockCount_; }
    eIOKind GetIOKind() const override { return eIOKind::MappedStorage; }
    _guardchar<char16_t> Describe() const override;

protected:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;

private:
    struct sExtent {
        int64_t target;
        int64_t count;
        size_t device; // its place in devices_

        int64_t TargetOf(int64_t blocksInto) const
        {
            return target == kNoData ? kNoData : target + blocksInto;
        }
        bool operator==(const sExtent &) const = default;
    };
    // Blocks that lie side by side on one device; null when they lie nowhere.
    struct sRun {
        cBaseIO *device;
        int64_t first;
        int64_t count;
    };

    bool PutExtent(int64_t block, sExtent extent);
    void RemoveExtents(int64_t first, int64_t end);
    sRun FindRun(int64_t block) const;

    std::vector<std::unique_ptr<cBaseIO>> devices_; // the base is the first
    std::map<int64_t, sExtent> extents_;            // by their first block here; none overlap
    int64_t baseFirst_ = 0;
    int64_t blockCount_ = 0;
};

} // namespace tessaro
