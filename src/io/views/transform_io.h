// A device whose blocks are transformed on their way out, unit by unit: encrypted volumes are read through
// it.
//
// Units count from the parent's first block. Each is read and transformed whole, however little of it is
// asked for, so a bad block makes its unit unreadable. Fillers of the parent are handed on as they are.

#pragma once

#include "io/base_io.h"

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

namespace tessaro {

class cIOTransformationAlg {
public:
    virtual ~cIOTransformationAlg() = default;

    // Transforms one unit in place. The position is its first block or its number; see cIOTransformIO.
    virtual bool Transform(std::span<uint8_t> unit, uint64_t position) = 0;
    // The same transformation once more, for another owner; null on failure.
    virtual std::unique_ptr<cIOTransformationAlg> Derive() const = 0;
    virtual bool IsSame(const cIOTransformationAlg &other) const = 0;
    // Names the transformation for people: "aes256-xts-plain64".
    virtual _guardchar<char16_t> Describe() const = 0;
};

class cIOTransformIO : public cNestedIO {
public:
    // By what a unit is known to the algorithm.
    enum class ePosition { FirstBlock, UnitNumber };

    // The first `plainBlocks` blocks of the parent are handed on untransformed.
    cIOTransformIO(std::unique_ptr<cBaseIO> parent, std::unique_ptr<cIOTransformationAlg> algorithm,
                   uint32_t unitBlocks, ePosition position, int64_t plainBlocks = 0);
    ~cIOTransformIO() override;

    // In place of the one before. False, and no change, without an algorithm, a unit or a parent.
    bool SetAlgorithm(std::unique_ptr<cIOTransformationAlg> algorithm, uint32_t unitBlocks);

    void Close() override;
    std::unique_ptr<cBaseIO> Clone() const override;
    bool IsSameSource(const cBaseIO &other) const override;
    std::optional<sMapping> MapToUnderlying(uint64_t offset) override;

    eIOKind GetIOKind() const override { return eIOKind::ModifiedData; }
    _guardchar<char16_t> Describe() const override { return GetName(); }

protected:
    uint32_t ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap) override;

private:
    static constexpr int64_t kNone = -1;

    uint32_t ReadWholeUnits(int64_t first, uint8_t *buffer, uint32_t count, cBitMap &readMap);
    uint32_t ReadPartOfUnit(int64_t first, uint8_t *buffer, uint32_t count, cBitMap &readMap);
    bool HoldUnit(int64_t first);
    bool TransformUnit(int64_t first, std::span<uint8_t> unit, const cBitMap &readMap, uint32_t mapAt);

    std::unique_ptr<cIOTransformationAlg> algorithm_;
    uint32_t unitBlocks_ = 1;
    ePosition position_;
    int64_t plainBlocks_;

    // The unit of which a part was read last, transformed.
    std::vector<uint8_t> unit_;
    cBitMap unitMap_;
    int64_t heldUnit_ = kNone;
    int64_t failedUnit_ = kNone;
};

} // namespace tessaro
