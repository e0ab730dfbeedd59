/*
 * Holds one window of blocks from all members, with a state for each that tells whether its bytes
 * count. MoveTo sets the window and has to come before the rest. Load asks for unknown blocks in
 * one batch, and Finish turns the results into states. Rebuild loads the other members and lets
 * Solve compute what is absent, in runs for which the same members are real. Deliver copies the
 * outcome to the reader.
 */
#include "io/raid/member_band.h"

#include <algorithm>
#include <cstring>

namespace tessaro {
namespace {

// Counted for each request, in a brief load. Blocks behind the last failure stay unknown, so that
// a thorough load can still ask for them.
constexpr int kBriefFailures = 2;

} // namespace

void cMemberBand::MoveTo(const cRaidIO &array, int64_t firstBlock, uint32_t blockCount)
{
    // Forget changes only first_, so the memory is used again if the shape is the same.
    const bool fits = blockCount == blockCount_ && array.GetMemberCount() == memberCount_;
    if (fits && firstBlock == first_)
        return;
    const size_t blocks = static_cast<size_t>(array.GetMemberCount()) * blockCount;
    if (!fits)
        bytes_ = std::make_unique_for_overwrite<uint8_t[]>(blocks * kBlockSize);
    // The bytes are not cleared; until a block is marked real, they mean nothing.
    states_.assign(blocks, Unknown);
    first_ = firstBlock;
    blockCount_ = blockCount;
    memberCount_ = array.GetMemberCount();
}

void cMemberBand::Mark(sRange range, eState state)
{
    std::fill_n(states_.data() + Index(range.member, range.from), range.count, state);
}

uint32_t cMemberBand::CountReal(sRange range) const
{
    const eState *states = states_.data() + Index(range.member, range.from);
    // Stops at the first gap: real, real, lost, real gives 2.
    return static_cast<uint32_t>(
        std::find_if(states, states + range.count, [](eState state) { return state != Real; }) - states);
}

void cMemberBand::Load(cRaidIO &array, std::span<const sRange> ranges, eEffort effort)
{
    std::vector<sIORequest> requests;
    for (const sRange &range : ranges) {
        // Its blocks stay unknown, which a rebuild treats like lost ones.
        if (array.IsMissing(range.member))
            continue;
        const eState *states = states_.data() + Index(range.member, 0);
        const eState *end = states + range.from + range.count;
        // Each run of unknown blocks becomes a request. Unknown, real, unknown, unknown gives two:
        // 1 block at 0 and 2 blocks at 2.
        for (const eState *run = states + range.from; (run = std::find(run, end, Unknown)) != end;) {
            const auto from = static_cast<uint32_t>(run - states);
            run = std::find_if(run, end, [](eState state) { return state != Unknown; });
            requests.push_back({range.member, first_ + from, static_cast<uint32_t>(run - states) - from,
                                GetBytes(range.member, from)});
        }
    }
    array.ReadRequests(requests);
    for (const sIORequest &request : requests)
        Finish(array, request, effort);
}

// Notes what came of a request, and goes on behind the block at which it failed.
void cMemberBand::Finish(cRaidIO &array, sIORequest request, eEffort effort)
{
    const int32_t member = request.member;
    auto at = static_cast<uint32_t>(request.first - first_);
    const uint32_t end = at + request.count;
    uint32_t got = request.done;
    // With 3 of 8 blocks done, blocks 0 to 2 become real and 3 becomes lost, and the next read
    // asks for the 4 from block 4 on.
    for (int failures = 1;; ++failures) {
        MarkReal({member, at, got});
        at += got;
        if (at == end)
            return;
        // Once the member is over, the whole remainder is lost without further reads.
        const uint32_t lost = array.IsMemberOver(member, first_ + at) ? end - at : 1;
        Mark({member, at, lost}, Lost);
        at += lost;
        if (at == end || (effort == eEffort::Brief && failures == kBriefFailures))
            return;
        got = array.ReadMember(member, first_ + at, GetBytes(member, at), end - at);
    }
}

void cMemberBand::LoadAllMembers(cRaidIO &array, uint32_t from, uint32_t count, eEffort effort)
{
    std::vector<sRange> ranges;
    for (int32_t member = 0; member < memberCount_; ++member)
        ranges.push_back({member, from, count});
    Load(array, ranges, effort);
}

void cMemberBand::Rebuild(cRaidIO &array, sRange range, const sParityEquations &equations)
{
    for (const eEffort effort : {eEffort::Brief, eEffort::Thorough}) {
        // Real blocks at both ends are cut off, so the other members are read only for the span in
        // need. Of 8 blocks from 10 on, with the first two and the last real, 5 from 12 on remain.
        const uint32_t real = CountReal(range);
        range.from += real;
        range.count -= real;
        while (range.count > 0 && IsReal(range.member, range.from + range.count - 1))
            --range.count;
        if (range.count == 0)
            return;

        // This includes the wanted member, so some of its blocks may turn real by reading alone;
        // hence the test before Solve.
        LoadAllMembers(array, range.from, range.count, effort);
        for (uint32_t at = range.from, end = at + range.count; at < end;) {
            const uint32_t alike = CountAlike(at, end - at);
            if (!IsReal(range.member, at))
                Solve({range.member, at, alike}, equations);
            at += alike;
        }
    }
}

bool cMemberBand::Deliver(const cRaidIO &array, sRange range, uint8_t *buffer, uint32_t &done,
                          cBitMap *readMap) const
{
    for (uint32_t at = range.from, end = at + range.count; at < end; ++at, ++done) {
        const uint32_t real = CountReal({range.member, at, end - at});
        std::memcpy(buffer + size_t{done} * kBlockSize, GetBytes(range.member, at),
                    size_t{real} * kBlockSize);
        at += real;
        done += real;
        // Leaves before the loop's own step, which counts a lost block that was passed; here there
        // is none, and done would be one too high.
        if (at == end)
            break;
        if (!array.PassLostBlock(buffer, done, readMap))
            return false;
    }
    return true;
}

// For how many blocks the same members are real as at the first.
uint32_t cMemberBand::CountAlike(uint32_t from, uint32_t count) const
{
    // Each member can only shorten the run, and the first block is always like itself, so a count
    // above 0 never falls to 0 and the loop in Rebuild moves on. Lost and unknown are the same
    // here.
    for (int32_t member = 0; member < memberCount_; ++member) {
        const eState *states = states_.data() + Index(member, from);
        const auto differs = [isReal = *states == Real](eState state) { return (state == Real) != isReal; };
        count = static_cast<uint32_t>(std::find_if(states, states + count, differs) - states);
    }
    return count;
}

// Adds the two equations up in the proportion in which another absent member drops out. What remains is one
// equation with the wanted member as its only unknown, unless a third is absent.
void cMemberBand::Solve(sRange range, const sParityEquations &equations)
{
    const cGaloisField &field = cGaloisField::Get(equations.polynomial);
    const auto weightOf = [&](int32_t member) { return equations.weights[static_cast<size_t>(member)]; };

    // The factor of a member is p * other.q + q * other.p. If the wanted member has weights 1 and
    // 2 and the other 1 and 4, the wanted one gets 4 ^ 2 = 6 and the other 4 ^ 4 = 0. With the
    // start value, the factor is just p.
    sParityEquations::sWeight other = {0, 1}; // with no other absent, the equation of P as it is
    for (int32_t member = 0; member < memberCount_; ++member)
        if (member != range.member && !IsReal(member, range.from) && weightOf(member).p != 0)
            other = weightOf(member);
    const auto factorOf = [&](int32_t member) {
        const sParityEquations::sWeight weight = weightOf(member);
        return static_cast<uint8_t>(field.Multiply(weight.p, other.q) ^ field.Multiply(weight.q, other.p));
    };

    const uint8_t divisor = factorOf(range.member);
    // The equation does not contain the wanted member, so it cannot give it, and Divide does not
    // take 0.
    if (divisor == 0)
        return;
    // A further absent member with a factor leaves two unknowns, so the blocks stay as they are.
    for (int32_t member = 0; member < memberCount_; ++member)
        if (member != range.member && !IsReal(member, range.from) && factorOf(member) != 0)
            return;

    const size_t size = size_t{range.count} * kBlockSize;
    uint8_t *sum = GetBytes(range.member, range.from);
    std::memset(sum, 0, size);
    // Adding and subtracting are the same in this field, so the wanted bytes are the sum of the
    // others, each times its factor divided by that of the wanted member. The range must be a run
    // from CountAlike, as only its first block is tested.
    for (int32_t member = 0; member < memberCount_; ++member)
        if (member != range.member && factorOf(member) != 0)
            field.AddMultiple(sum, GetBytes(member, range.from), size,
                              field.Divide(factorOf(member), divisor));
    MarkReal(range);
}

} // namespace tessaro
