/*
 * Answers which units are used or free from a bit map, from a map of used ranges, or from the
 * number of units alone. The helpers at the top write little-endian numbers and turn counts and
 * bounds into answers, with nothing for a unit or run that would lie behind the end. The range and
 * fake kinds hold 0 units until Init, and their searches find nothing before it. Bit map and fake
 * searches begin behind the given unit, those over ranges with the unit itself, so callers cannot
 * swap one kind for another blindly.
 */
#include "fs/core/space/free_space_providers.h"

#include <algorithm>
#include <array>

namespace tessaro {
namespace {

bool WriteNumber(cFileIOTarget &stream, uint64_t number, size_t length = 8)
{
    std::array<uint8_t, 8> bytes;
    // Shifting puts the lowest byte first whatever the machine's byte order, so a shorter length
    // keeps the low bytes: 0x0102 in 2 bytes becomes 02 01.
    for (size_t i = 0; i < bytes.size(); ++i)
        bytes[i] = static_cast<uint8_t>(number >> 8 * i);
    return stream.WriteExact(cByteView(bytes).Sub(0, length));
}

bool WriteKindAndCount(cFileIOTarget &stream, const cVFSFreeSpaceInfoProvider &provider)
{
    return WriteNumber(stream, static_cast<uint8_t>(provider.GetProviderKind()), 1) &&
           WriteNumber(stream, provider.GetUnitCount());
}

// The unit that lies `skipped` units behind the one after `unit`, if there is one.
std::optional<uint64_t> UnitAfter(uint64_t unit, uint64_t skipped, uint64_t unitCount)
{
    // The first test keeps the subtraction from wrapping. Of 10 units, unit 3 with 2 skipped gives
    // 6; with 6 skipped it would give 10, which is behind the last, so there is no answer.
    return unit < unitCount && skipped < unitCount - unit - 1 ? std::optional(unit + 1 + skipped)
                                                              : std::nullopt;
}

std::optional<sUnitRun> RunBetween(uint64_t first, uint64_t end)
{
    return first < end ? std::optional(sUnitRun{first, end - first}) : std::nullopt;
}

} // namespace

// --- A bit for each unit

std::unique_ptr<cVFSFreeSpaceInfoProvider> cBmpBasedFreeSpaceInfoProvider::Clone() const
{
    // The flag goes along although the bits are copied over its effect, because a later Init of
    // the clone fills the map by it.
    auto clone = std::make_unique<cBmpBasedFreeSpaceInfoProvider>(startsUsed_);
    if (!clone->Init(GetUnitCount()))
        return nullptr;
    std::ranges::copy(Bytes(), clone->used_.Bytes().begin());
    return clone;
}

bool cBmpBasedFreeSpaceInfoProvider::Invert()
{
    for (uint8_t &byte : used_.Bytes())
        byte = static_cast<uint8_t>(~byte);
    return GetUnitCount() != 0;
}

std::optional<uint64_t> cBmpBasedFreeSpaceInfoProvider::NextFree(uint64_t unit, uint64_t limit) const
{
    return UnitAfter(unit, used_.CountSetRun(unit + 1, limit), GetUnitCount());
}

std::optional<uint64_t> cBmpBasedFreeSpaceInfoProvider::NextUsed(uint64_t unit, uint64_t limit) const
{
    return UnitAfter(unit, used_.CountClearRun(unit + 1, limit), GetUnitCount());
}

std::optional<sUnitRun> cBmpBasedFreeSpaceInfoProvider::GetFreeRun(uint64_t from) const
{
    const uint64_t first = from + used_.CountSetRun(from);
    return RunBetween(first, first + used_.CountClearRun(first));
}

bool cBmpBasedFreeSpaceInfoProvider::Save(cFileIOTarget &stream) const
{
    // Pads the bits to whole words of 4 bytes: 5 bytes need 3 more. The outer remainder turns 4
    // into 0 where the size already fits.
    const size_t restOfWord = (4 - Bytes().size() % 4) % 4;
    return WriteKindAndCount(stream, *this) && stream.WriteExact({Bytes().data(), Bytes().size()}) &&
           WriteNumber(stream, 0, restOfWord);
}

// --- Ranges

std::unique_ptr<cVFSFreeSpaceInfoProvider> cTreeBasedFreeSpaceInfoProvider::Clone() const
{
    return std::make_unique<cTreeBasedFreeSpaceInfoProvider>(*this);
}

bool cTreeBasedFreeSpaceInfoProvider::Init(uint64_t unitCount)
{
    firstByEnd_.clear();
    unitCount_ = unitCount;
    return unitCount != 0;
}

void cTreeBasedFreeSpaceInfoProvider::MarkUsed(uint64_t first, uint64_t count)
{
    if (first >= unitCount_ || count == 0)
        return;
    uint64_t end = first + std::min(count, unitCount_ - first);
    // Takes in each range that overlaps or merely touches the new one, which keeps the ranges
    // apart. With 10 to 19 and 30 to 39 used, marking 10 units from 20 on finds the end 20, then
    // the start 30, and leaves the single entry 40 -> 10.
    for (auto touched = firstByEnd_.lower_bound(first);
         touched != firstByEnd_.end() && touched->second <= end; touched = firstByEnd_.erase(touched)) {
        first = std::min(first, touched->second);
        end = std::max(end, touched->first);
    }
    firstByEnd_.emplace(end, first);
}

bool cTreeBasedFreeSpaceInfoProvider::AnyUsed(uint64_t first, uint64_t count) const
{
    // The search begins with the first unit itself, so a used one lies at distance 0, and a count
    // of 0 always gives false.
    const std::optional<uint64_t> used = NextUsed(first);
    return used && *used - first < count;
}

std::optional<uint64_t> cTreeBasedFreeSpaceInfoProvider::NextFree(uint64_t unit, uint64_t limit) const
{
    // A key is the unit behind its range, so the first key above the unit belongs to the only
    // range that can hold it. With 10 to 19 used, unit 12 answers 20 and unit 20 answers itself.
    const auto range = firstByEnd_.upper_bound(unit);
    const bool isUsed = range != firstByEnd_.end() && range->second <= unit;
    const uint64_t free = isUsed ? range->first : unit;
    return free < unitCount_ && (!isUsed || free < limit) ? std::optional(free) : std::nullopt;
}

std::optional<uint64_t> cTreeBasedFreeSpaceInfoProvider::NextUsed(uint64_t unit, uint64_t limit) const
{
    const auto range = firstByEnd_.upper_bound(unit);
    if (range == firstByEnd_.end())
        return std::nullopt;
    // An answered limit need not be a used unit: with a range from 30 on, unit 5 and limit 25 give
    // 25.
    return range->second <= unit ? unit : std::min(range->second, limit);
}

std::optional<sUnitRun> cTreeBasedFreeSpaceInfoProvider::GetFreeRun(uint64_t from) const
{
    // The number of units replaces a missing answer to either search, so a free tail ends with the
    // volume, and a start behind the last free unit gives an empty range and thus nothing.
    const uint64_t first = NextFree(from).value_or(unitCount_);
    return RunBetween(first, NextUsed(first).value_or(unitCount_));
}

bool cTreeBasedFreeSpaceInfoProvider::Save(cFileIOTarget &stream) const
{
    // No kind byte goes ahead as in the other two forms, so a reader of this one has to know the
    // kind already. The order of the map gives the ascending order, and the first failed write
    // ends the loop.
    return WriteNumber(stream, unitCount_) && WriteNumber(stream, firstByEnd_.size()) &&
           std::ranges::all_of(firstByEnd_, [&stream](const auto &range) {
               const auto [end, first] = range;
               return WriteNumber(stream, first) && WriteNumber(stream, end - first);
           });
}

// --- All is free

std::unique_ptr<cVFSFreeSpaceInfoProvider> cFakeFreeSpaceInfoProvider::Clone() const
{
    return std::make_unique<cFakeFreeSpaceInfoProvider>(*this);
}

bool cFakeFreeSpaceInfoProvider::Init(uint64_t unitCount)
{
    unitCount_ = unitCount;
    return unitCount != 0;
}

std::optional<uint64_t> cFakeFreeSpaceInfoProvider::NextFree(uint64_t unit, uint64_t /*limit*/) const
{
    return UnitAfter(unit, 0, unitCount_);
}

std::optional<sUnitRun> cFakeFreeSpaceInfoProvider::GetFreeRun(uint64_t from) const
{
    return RunBetween(from, unitCount_);
}

bool cFakeFreeSpaceInfoProvider::Save(cFileIOTarget &stream) const
{
    return WriteKindAndCount(stream, *this);
}

} // namespace tessaro
