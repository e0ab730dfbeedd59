// Questions about the used and free allocation units of a volume, and three ways to keep the answers: a bit
// for each unit, which is what readers make (sFreeSpaceHolder); the used ranges, for a volume that has few;
// or nothing, when all is to count as free.
//
// Saved, with all numbers little-endian:
//
//   bit map   u8 1, u64 units, the bits in words of 32
//   ranges    u64 units, u64 ranges, and for each in ascending order u64 first unit, u64 length
//   fake      u8 0, u64 units

#pragma once

#include "base/bit_map.h"
#include "io/streams/file_io_target.h"

#include <cstdint>
#include <map>
#include <memory>
#include <optional>

namespace tessaro {

struct sUnitRun {
    uint64_t first = 0;
    uint64_t count = 0;

    friend bool operator==(const sUnitRun &, const sUnitRun &) = default;
};

class cVFSFreeSpaceInfoProvider {
public:
    enum class eKind : uint8_t { Fake = 0, BitMap = 1, Ranges = 2 };
    static constexpr uint64_t kNoLimit = UINT64_MAX;

    virtual ~cVFSFreeSpaceInfoProvider() = default;
    virtual eKind GetProviderKind() const = 0;
    // Null when there is no memory for it.
    virtual std::unique_ptr<cVFSFreeSpaceInfoProvider> Clone() const = 0;

    // Begins anew. False for a number of units that it cannot hold.
    virtual bool Init(uint64_t unitCount) = 0;
    virtual uint64_t GetUnitCount() const = 0;
    // What lies behind the last unit is left out.
    virtual void MarkUsed(uint64_t first, uint64_t count) = 0;
    // Makes used units free and free ones used. False when it cannot.
    virtual bool Invert() = 0;

    bool IsUsed(uint64_t unit) const { return AnyUsed(unit, 1); }
    virtual bool AnyUsed(uint64_t first, uint64_t count) const = 0;
    // The first free (used) unit after this one, looking no further than the limit; see each provider.
    virtual std::optional<uint64_t> NextFree(uint64_t unit, uint64_t limit = kNoLimit) const = 0;
    virtual std::optional<uint64_t> NextUsed(uint64_t unit, uint64_t limit = kNoLimit) const = 0;
    // The first free units in a row from this one on.
    virtual std::optional<sUnitRun> GetFreeRun(uint64_t from) const = 0;

    virtual bool Save(cFileIOTarget &stream) const = 0;
};

// A search that reaches its limit answers the limit.
class cBmpBasedFreeSpaceInfoProvider : public cVFSFreeSpaceInfoProvider {
public:
    explicit cBmpBasedFreeSpaceInfoProvider(bool startsUsed = false) : startsUsed_(startsUsed) {}
    // Over the map of a reader.
    explicit cBmpBasedFreeSpaceInfoProvider(cBitMap used) : used_(std::move(used)) {}

    eKind GetProviderKind() const override { return eKind::BitMap; }
    std::unique_ptr<cVFSFreeSpaceInfoProvider> Clone() const override;
    bool Init(uint64_t unitCount) override { return used_.Create(unitCount, startsUsed_); }
    uint64_t GetUnitCount() const override { return used_.GetSize(); }
    void MarkUsed(uint64_t first, uint64_t count) override { used_.SetRange(first, count, true); }
    bool Invert() override;
    bool AnyUsed(uint64_t first, uint64_t count) const override { return used_.AnySet(first, count); }
    std::optional<uint64_t> NextFree(uint64_t unit, uint64_t limit = kNoLimit) const override;
    std::optional<uint64_t> NextUsed(uint64_t unit, uint64_t limit = kNoLimit) const override;
    std::optional<sUnitRun> GetFreeRun(uint64_t from) const override;
    bool Save(cFileIOTarget &stream) const override;

private:
    std::span<const uint8_t> Bytes() const { return const_cast<cBitMap &>(used_).Bytes(); }

    cBitMap used_;
    bool startsUsed_ = false;
};

// Its searches begin with the unit itself. That for a free unit finds none at its limit, that for a used one
// answers the limit when it lies before the next range.
class cTreeBasedFreeSpaceInfoProvider : public cVFSFreeSpaceInfoProvider {
public:
    eKind GetProviderKind() const override { return eKind::Ranges; }
    std::unique_ptr<cVFSFreeSpaceInfoProvider> Clone() const override;
    bool Init(uint64_t unitCount) override;
    uint64_t GetUnitCount() const override { return unitCount_; }
    void MarkUsed(uint64_t first, uint64_t count) override;
    bool Invert() override { return false; }
    bool AnyUsed(uint64_t first, uint64_t count) const override;
    std::optional<uint64_t> NextFree(uint64_t unit, uint64_t limit = kNoLimit) const override;
    std::optional<uint64_t> NextUsed(uint64_t unit, uint64_t limit = kNoLimit) const override;
    std::optional<sUnitRun> GetFreeRun(uint64_t from) const override;
    bool Save(cFileIOTarget &stream) const override;

private:
    std::map<uint64_t, uint64_t> firstByEnd_; // of the used ranges; none touches another
    uint64_t unitCount_ = 0;
};

class cFakeFreeSpaceInfoProvider : public cVFSFreeSpaceInfoProvider {
public:
    eKind GetProviderKind() const override { return eKind::Fake; }
    std::unique_ptr<cVFSFreeSpaceInfoProvider> Clone() const override;
    bool Init(uint64_t unitCount) override;
    uint64_t GetUnitCount() const override { return unitCount_; }
    void MarkUsed(uint64_t, uint64_t) override {}
    bool Invert() override { return true; }
    bool AnyUsed(uint64_t, uint64_t) const override { return false; }
    std::optional<uint64_t> NextFree(uint64_t unit, uint64_t limit = kNoLimit) const override;
    std::optional<uint64_t> NextUsed(uint64_t, uint64_t = kNoLimit) const override { return std::nullopt; }
    std::optional<sUnitRun> GetFreeRun(uint64_t from) const override;
    bool Save(cFileIOTarget &stream) const override;

private:
    uint64_t unitCount_ = 0;
};

} // namespace tessaro
