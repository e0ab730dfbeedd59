/*
 * Answers short block reads from cached units, each an entry of blocks followed by one state byte
 * per block. ReadRange cuts a request at unit borders and acquires the entry for each piece;
 * ReadUnit walks the states and calls Load for a block that is NotRead; Load asks the parent and
 * records what came. The states outlive the request, which keeps a bad block from being read again
 * while its unit stays cached. A change of unitBlocks_ needs a new cache, because entry size, keys
 * and loaded_ depend on it.
 */
#include "io/views/cached_io.h"

#include "base/text/format.h"
#include "io/io_resource.h"

#include <algorithm>
#include <cstring>

namespace tessaro {
namespace {

// A megabyte counts as 2048 blocks, so 1 megabyte in units of 8 gives 256 units. The product is
// made in 64 bits because it can outgrow 32.
uint32_t CountUnits(uint32_t unitBlocks, uint32_t megabytes)
{
    return unitBlocks == 0 ? 0 : static_cast<uint32_t>(uint64_t{megabytes} * 2048 / unitBlocks);
}

} // namespace

cCachedIO::cCachedIO(std::unique_ptr<cBaseIO> parent, uint32_t unitBlocks, uint32_t megabytes,
                     eUnreadable unreadable)
    : cNestedIO(std::move(parent)), unitBlocks_(std::max(unitBlocks, 1u)), megabytes_(megabytes),
      unreadable_(unreadable)
{
    MakeEmptyCache();
    SetName(Describe());
    SetPath(GetName());
}

void cCachedIO::MakeEmptyCache()
{
    cache_ = cListCache(unitBlocks_ * (kBlockSize + 1), CountUnits(unitBlocks_, megabytes_));
    loaded_.Create(unitBlocks_, false);
}

void cCachedIO::SetCacheGeometry(uint32_t unitBlocks, uint32_t megabytes)
{
    // This also refuses units of 0 blocks, by which ReadRange would divide.
    if (CountUnits(unitBlocks, megabytes) == 0)
        return;
    unitBlocks_ = unitBlocks;
    megabytes_ = megabytes;
    MakeEmptyCache();
}

bool cCachedIO::Open(const cBaseIoResource &nested, bool /*readOnly*/)
{
    Close();
    parent_ = CloneNestedDevice(nested);
    SeekBlock(0);
    return parent_ != nullptr;
}

void cCachedIO::Close()
{
    cNestedIO::Close();
    MakeEmptyCache();
}

cXInterface *cCachedIO::QueryInterface(eInterface kind)
{
    return parent_ ? parent_->QueryInterface(kind) : nullptr;
}

std::unique_ptr<cBaseIO> cCachedIO::Clone() const
{
    std::unique_ptr<cBaseIO> parent = parent_ ? parent_->Clone() : nullptr;
    if (!parent)
        return nullptr;
    auto clone = std::make_unique<cCachedIO>(std::move(parent), unitBlocks_, megabytes_, unreadable_);
    clone->SetName(GetName());
    return clone;
}

bool cCachedIO::IsSameSource(const cBaseIO &other) const
{
    const auto *cached = dynamic_cast<const cCachedIO *>(&other);
    return cached && parent_ && cached->parent_ && parent_->IsSameSource(*cached->parent_);
}

_guardchar<char16_t> cCachedIO::GetSourceId() const
{
    return parent_ ? parent_->GetSourceId() : _guardchar<char16_t>();
}

_guardchar<char16_t> cCachedIO::Describe() const
{
    return parent_ ? FormatWideText(u"[%s]", parent_->GetName()) : u"[n/a]";
}

uint32_t cCachedIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap *readMap)
{
    if (!parent_)
        return 0;
    // Such a read neither uses nor fills the cache, and gets no kFiller for an unreadable block.
    if (count > unitBlocks_)
        return parent_->ReadBlocksAt(first, buffer, count, readMap);

    uint32_t done = 0;
    while (done < count) {
        // With units of 8, a request for blocks 6 to 10 takes two rounds: 2 blocks from index 6 of
        // the unit at 0, then 3 from index 0 of the unit at 8.
        const int64_t at = first + done;
        const auto from = static_cast<uint32_t>(at % unitBlocks_);
        const std::span<uint8_t> entry =
            cache_.Acquire(static_cast<uint64_t>(at - from), [this](std::span<uint8_t> fresh) {
                std::ranges::fill(fresh.last(unitBlocks_), NotRead);
                return true;
            });
        if (entry.empty()) // a cache without room
            return parent_->ReadBlocksAt(first, buffer, count, readMap);

        const sUnit unit{at - from, entry.data(), entry.data() + size_t{unitBlocks_} * kBlockSize};
        const uint32_t wanted = std::min(count - done, unitBlocks_ - from);
        const uint32_t got = ReadUnit(unit, from, wanted, readMap || unreadable_ == eUnreadable::IsFilled);
        std::memcpy(buffer + size_t{done} * kBlockSize, unit.blocks + size_t{from} * kBlockSize,
                    size_t{got} * kBlockSize);
        for (uint32_t i = 0; readMap && i < got; ++i) {
            if (unit.states[from + i] == Filler)
                readMap->SetBit(done + i, false);
        }
        done += got;
        if (got != wanted)
            break;
    }
    return done;
}

// How many of these blocks of the unit are there, read now or before.
uint32_t cCachedIO::ReadUnit(const sUnit &unit, uint32_t from, uint32_t count, bool takesFillers)
{
    for (uint32_t i = 0; i < count; ++i) {
        const uint8_t &state = unit.states[from + i];
        // Load may stop at a bad block before this one. If block 5 of a new unit is wanted and
        // block 2 is bad, the first Load reads 0 and 1 and marks 2, and the second starts at 5.
        while (state == NotRead) {
            Load(unit, from + i);
            // A device that is gone says nothing about the block, which therefore stays NotRead.
            if (state == NotRead && parent_->IsGone())
                return i;
        }
        if (state == Unreadable || (state == Filler && !takesFillers))
            return i;
    }
    return count;
}

// Reads a unit whole when it is new, for its other blocks will be wanted too; where a bad block has been
// found, only from the block that is wanted now.
void cCachedIO::Load(const sUnit &unit, uint32_t from)
{
    // The last unit may reach behind the device's end. No request does, so what becomes of those states does
    // not matter.
    uint8_t *const end = unit.states + unitBlocks_;
    const auto isRead = [](uint8_t state) { return state != NotRead; };
    if (std::none_of(unit.states, end, isRead))
        from = 0;
    // Stops before the next block whose state is known, so that what the unit already holds is not
    // read again.
    const auto wanted =
        static_cast<uint32_t>(std::find_if(unit.states + from, end, isRead) - (unit.states + from));

    const uint32_t got =
        parent_->ReadBlocksAt(unit.first + from, unit.blocks + size_t{from} * kBlockSize, wanted, &loaded_);
    for (uint32_t i = 0; i < got; ++i)
        unit.states[from + i] = loaded_.TestBit(i) ? Data : Filler;
    if (got == wanted || parent_->IsGone())
        return;
    if (unreadable_ == eUnreadable::IsFilled)
        std::memset(unit.blocks + size_t{from + got} * kBlockSize, kFiller, kBlockSize);
    // Only the first block that failed is marked; those behind it stay NotRead and are tried when
    // they are wanted.
    unit.states[from + got] = unreadable_ == eUnreadable::IsFilled ? Filler : Unreadable;
}

} // namespace tessaro
