// The same run of blocks of every member of an array, in memory: what the layouts with parity rebuild from.
//
// Each block is unknown, real or lost. Only real blocks go into a rebuild, so what comes out is real too. No
// member is asked for a block twice while the band stays where it is.

#pragma once

#include "io/raid/galois_field.h"
#include "io/raid/raid_io.h"

namespace tessaro {

// What holds between the members at each byte of a row: the sum of p times that byte is 0, and so is the sum
// of q times it.
struct sParityEquations {
    struct sWeight {
        uint8_t p = 1;
        uint8_t q = 0;
    };

    // Those of plain parity.
    explicit sParityEquations(int32_t members) : weights(static_cast<size_t>(members)) {}

    std::vector<sWeight> weights; // of each member
    ePolynomial polynomial = ePolynomial::X11D;
};

class cMemberBand {
public:
    // Blocks of one member, counted from the start of the band.
    struct sRange {
        int32_t member;
        uint32_t from;
        uint32_t count;
    };

    // A failing read may take seconds, and rebuilding is quick. So at first a member is left alone after a
    // few failures; only for what cannot be rebuilt is it asked for every block.
    enum class eEffort { Brief, Thorough };

    cMemberBand() = default;
    cMemberBand(const cMemberBand &) {} // a clone of an array begins with nothing

    // Keeps what it has when it is there already.
    void MoveTo(const cRaidIO &array, int64_t firstBlock, uint32_t blockCount);
    void Forget() { first_ = -1; }

    // Asks the members for the unknown blocks.
    void Load(cRaidIO &array, std::span<const sRange> ranges, eEffort effort = eEffort::Brief);
    void LoadAllMembers(cRaidIO &array, uint32_t from, uint32_t count, eEffort effort);
    // Makes as many blocks of the range real as the other members allow.
    void Rebuild(cRaidIO &array, sRange range, const sParityEquations &equations);
    // Adds the range to the `done` blocks of a read, with fillers where it is not real. False ends the read.
    bool Deliver(const cRaidIO &array, sRange range, uint8_t *buffer, uint32_t &done, cBitMap *readMap) const;

    bool IsReal(int32_t member, uint32_t block) const { return states_[Index(member, block)] == Real; }
    // How many blocks at the start of the range are.
    uint32_t CountReal(sRange range) const;
    bool IsWhole(sRange range) const { return CountReal(range) == range.count; }
    uint8_t *GetBytes(int32_t member, uint32_t block) const
    {
        return &bytes_[Index(member, block) * kBlockSize];
    }
    void MarkReal(sRange range) { Mark(range, Real); }

private:
    enum eState : uint8_t { Unknown, Real, Lost };

    size_t Index(int32_t member, uint32_t block) const
    {
        return static_cast<size_t>(member) * blockCount_ + block;
    }
    void Mark(sRange range, eState state);
    void Finish(cRaidIO &array, sIORequest request, eEffort effort);
    uint32_t CountAlike(uint32_t from, uint32_t count) const;
    void Solve(sRange range, const sParityEquations &equations);

    int64_t first_ = -1;
    uint32_t blockCount_ = 0;
    int32_t memberCount_ = 0;
    std::unique_ptr<uint8_t[]> bytes_;
    std::vector<eState> states_;
};

} // namespace tessaro
