/*
 * Decides when two resources name the same source, and holds the devices that a resource owns.
 * Each Equals checks the kind through ResourceAs first, so resources of different kinds are never
 * equal, and devices are compared by IsSameSource, not by address. Assign, AddMember and SetMember
 * clone a device before they store anything, so the caller keeps its own. A chain holds its
 * members in a map sorted by index, which the getters search through FindMember.
 */
#include "io/io_resource.h"

#include "io/dummy_io.h"

#include <algorithm>

namespace tessaro {
namespace {

// A clone of the device with the part of it that the member uses; no device when there is no clone.
cNestedIOResourceChain::sMember MakeMember(const cBaseIO &io, int64_t firstBlock, int64_t blockCount)
{
    // A count of 0 or kToTheEnd means the rest of the device: 1000 blocks from block 64 on give
    // 936. An endless device stays endless, since subtracting from that mark would make a false
    // length. Other counts are taken as they are.
    const int64_t size = io.GetBlockCount();
    if (blockCount == 0 || blockCount == cNestedIOResourceChain::kToTheEnd)
        blockCount = size == cBaseIO::kEndless ? size : size - firstBlock;
    return {io.Clone(), firstBlock, blockCount};
}

} // namespace

bool cNamedFileResource::Equals(const cBaseIoResource &other) const
{
    const auto *named = ResourceAs<cNamedFileResource>(other);
    return named && named->name == name;
}

bool cNumberedDeviceResource::Equals(const cBaseIoResource &other) const
{
    const auto *numbered = ResourceAs<cNumberedDeviceResource>(other);
    return numbered && numbered->number == number;
}

bool cNestedIOResource::Equals(const cBaseIoResource &other) const
{
    const auto *nested = ResourceAs<cNestedIOResource>(other);
    return nested && AreSameSource(nested->parent.get(), parent.get());
}

bool cNestedIOResource::Assign(const cBaseIoResource &other)
{
    // Cloned before the old device is let go, so a failure keeps the old one, and a resource can
    // even be assigned to itself.
    std::unique_ptr<cBaseIO> clone = CloneNestedDevice(other);
    if (!clone)
        return false;
    parent = std::move(clone);
    return true;
}

std::unique_ptr<cBaseIO> CloneNestedDevice(const cBaseIoResource &resource)
{
    const auto *nested = ResourceAs<cNestedIOResource>(resource);
    return nested && nested->parent ? nested->parent->Clone() : nullptr;
}

bool AreSameSource(const cBaseIO *one, const cBaseIO *other)
{
    // When either is absent, the pointers are equal only if both are null.
    return one && other ? one->IsSameSource(*other) : one == other;
}

bool cNestedIOResourceChain::Equals(const cBaseIoResource &other) const
{
    const auto *chain = ResourceAs<cNestedIOResourceChain>(other);
    // Both maps run in order of index, so members are compared pair by pair. Indices 0 and 2 do
    // not equal 0 and 1, even with the same devices.
    return chain && std::ranges::equal(members_, chain->members_, [](const auto &a, const auto &b) {
               return a.first == b.first && a.second.firstBlock == b.second.firstBlock &&
                      a.second.blockCount == b.second.blockCount &&
                      AreSameSource(b.second.io.get(), a.second.io.get());
           });
}

bool cNestedIOResourceChain::Assign(const cNestedIOResourceChain &other)
{
    // Built aside, so that members_ never holds half a copy.
    std::map<int32_t, sMember> copies;
    for (const auto &[index, member] : other.members_) {
        std::unique_ptr<cBaseIO> clone = member.io ? member.io->Clone() : nullptr;
        if (!clone) {
            Clear();
            return false;
        }
        copies[index] = {std::move(clone), member.firstBlock, member.blockCount};
    }
    members_ = std::move(copies);
    return true;
}

bool cNestedIOResourceChain::AddMember(const cBaseIO &io, int64_t firstBlock, int64_t blockCount)
{
    sMember member = MakeMember(io, firstBlock, blockCount);
    if (!member.io)
        return false;
    // After indices 0 and 3 the new one is 4; gaps are not filled.
    members_[GetMemberCount()] = std::move(member);
    return true;
}

bool cNestedIOResourceChain::SetMember(int32_t index, const cBaseIO &io, int64_t firstBlock,
                                       int64_t blockCount)
{
    const auto found = members_.find(index);
    if (found == members_.end())
        return false;
    // The clone comes first, so io may be the very device that is being replaced. Pointers that
    // GetMemberIO gave to the old device end with the assignment below.
    sMember member = MakeMember(io, firstBlock, blockCount);
    if (!member.io)
        return false;
    found->second = std::move(member);
    return true;
}

void cNestedIOResourceChain::AddPlaceholder()
{
    members_[GetMemberCount()] = {std::make_unique<cDummyIO>(), 0, cBaseIO::kEndless};
}

cBaseIO *cNestedIOResourceChain::GetMemberIO(int32_t index) const
{
    const sMember *member = FindMember(index);
    return member ? member->io.get() : nullptr;
}

int64_t cNestedIOResourceChain::GetMemberStart(int32_t index) const
{
    const sMember *member = FindMember(index);
    return member ? member->firstBlock : -1;
}

int64_t cNestedIOResourceChain::GetMemberLength(int32_t index) const
{
    const sMember *member = FindMember(index);
    return member ? member->blockCount : -1;
}

int32_t cNestedIOResourceChain::CountMissingMembers() const
{
    // Goes through entries, not indices, so a gap does not count as a missing member.
    return static_cast<int32_t>(std::ranges::count_if(members_, [](const auto &entry) {
        const cBaseIO *io = entry.second.io.get();
        return !io || io->GetIOKind() == eIOKind::NoDevice;
    }));
}

bool cNestedIOResourceChain::ContainsSource(const cBaseIO &io) const
{
    return std::ranges::any_of(
        members_, [&](const auto &entry) { return entry.second.io && io.IsSameSource(*entry.second.io); });
}

const cNestedIOResourceChain::sMember *cNestedIOResourceChain::FindMember(int32_t index) const
{
    // Uses find, since operator[] would add an empty member.
    const auto found = members_.find(index);
    return found == members_.end() ? nullptr : &found->second;
}

} // namespace tessaro
