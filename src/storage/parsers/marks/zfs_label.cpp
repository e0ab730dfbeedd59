#include "storage/parsers/marks/zfs_label.h"

#include "base/rounding.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint64_t kFirstListBlock = 32;
constexpr uint64_t kSecondListBlock = 544;
constexpr uint32_t kListBlocks = 224;
constexpr uint64_t kListHeader = 1; // version 0, flags 1
constexpr uint32_t kLastType = 78;
constexpr int kDeepestList = 16;

// Empty unless all of them can be read.
using cReadBlocks = std::function<std::vector<uint8_t>(uint64_t first, uint32_t count)>;

bool DecodeNestedLists(cByteView bytes, uint32_t count, sNvValue &value, int depth)
{
    for (uint32_t i = 0; i < count; ++i) {
        if (bytes.U64Be(0) != kListHeader)
            return false;
        bytes = bytes.Sub(8);
        if (!DecodeNvList(bytes, value.lists.emplace_back(), depth + 1))
            return false;
    }
    return true;
}

// The bytes are those of a pair from its type on.
bool DecodeValue(cByteView bytes, sNvValue &value, int depth)
{
    value.type = bytes.U32Be(0);
    switch (value.type) {
    case sNvValue::Number:
        value.number = bytes.U64Be(8);
        return bytes.Has(8, 8);
    case sNvValue::Text:
        value.text = bytes.Sub(12, bytes.U32Be(8)).Text();
        return bytes.Has(12, bytes.U32Be(8));
    case sNvValue::List:
        return DecodeNestedLists(bytes.Sub(8), 1, value, depth);
    case sNvValue::Lists:
        return bytes.Has(0, 8) && DecodeNestedLists(bytes.Sub(8), bytes.U32Be(4), value, depth);
    default:
        return bytes.Has(0, 8) && value.type <= kLastType;
    }
}

const sNvValue *Find(const cNvList &list, std::string_view name, sNvValue::eType type)
{
    const auto found = list.find(name);
    return found != list.end() && found->second.type == type ? &found->second : nullptr;
}

std::optional<uint64_t> FindNumber(const cNvList &list, std::string_view name)
{
    const sNvValue *value = Find(list, name, sNvValue::Number);
    return value ? std::optional(value->number) : std::nullopt;
}

std::string FindText(const cNvList &list, std::string_view name)
{
    const sNvValue *value = Find(list, name, sNvValue::Text);
    return value ? value->text : std::string();
}

bool IsListHeader(cByteView bytes) { return (bytes.U32(0) & ~0x100u) == 1 && bytes.U64Be(4) == kListHeader; }

std::optional<cNvList> ReadList(const cReadBlocks &read, uint64_t first)
{
    if (!IsListHeader(read(first, 1)))
        return std::nullopt;
    const std::vector<uint8_t> area = read(first, kListBlocks);
    cByteView pairs = cByteView(area).Sub(12);
    cNvList list;
    return DecodeNvList(pairs, list) ? std::optional(std::move(list)) : std::nullopt;
}

// Finds the disk among the children of its vdev. While a disk takes over from another, both are the children
// of one child.
void TakePlace(const std::vector<cNvList> &children, cZFSComponentInfo &info)
{
    const auto isThisDisk = [&](const cNvList &disk) { return FindNumber(disk, "guid") == info.memberGuid; };
    info.isWhole = false;
    for (size_t place = 0; place < children.size(); ++place) {
        const sNvValue *both = Find(children[place], "children", sNvValue::Lists);
        const bool isOneOfBoth = both && std::ranges::any_of(both->lists, isThisDisk);
        if (!isOneOfBoth && !isThisDisk(children[place]))
            continue;
        const cNvList &first = isOneOfBoth ? both->lists.front() : children[place];
        info.memberIndex = static_cast<uint32_t>(place);
        info.isWhole = isThisDisk(first) && FindNumber(first, "resilver_txg").value_or(0) == 0;
        if (info.isWhole && info.vdevType == eZfsVdev::Mirror)
            info.missingList = FindNumber(first, "DTL").value_or(0);
        info.isWhole &= info.missingList == 0;
        return;
    }
}

void TakeMirror(const cNvList &vdev, cZFSComponentInfo &info)
{
    info.vdevType = eZfsVdev::Mirror;
    if (const sNvValue *halves = Find(vdev, "children", sNvValue::Lists))
        TakePlace(halves->lists, info);
}

bool TakeRaidZ(const cNvList &vdev, cZFSComponentInfo &info)
{
    const uint64_t parity = FindNumber(vdev, "nparity").value_or(1);
    const sNvValue *children = Find(vdev, "children", sNvValue::Lists);
    if (parity < 1 || parity > 3 || !children)
        return false;
    info.vdevType = eZfsVdev::RaidZ;
    info.parity = static_cast<uint32_t>(parity);
    info.children = static_cast<uint32_t>(children->lists.size());
    TakePlace(children->lists, info);
    if (vdev.contains("raidz_expand_txgs")) // older blocks lie in fewer columns
        info.isWhole = false;
    return true;
}

std::optional<cZFSComponentInfo> MakeComponent(const cNvList &label)
{
    const auto poolGuid = FindNumber(label, "pool_guid");
    const auto memberGuid = FindNumber(label, "guid");
    const sNvValue *tree = Find(label, "vdev_tree", sNvValue::List);
    if (!poolGuid || !memberGuid || !tree)
        return std::nullopt;
    const cNvList &vdev = tree->lists.front();
    const uint64_t shift = FindNumber(vdev, "ashift").value_or(0);
    if (shift < 9 || shift > 24)
        return std::nullopt;

    cZFSComponentInfo info;
    info.sectorSize = uint32_t{1} << shift;
    info.memberGuid = *memberGuid;
    info.poolGuid = *poolGuid;
    info.vdevId = static_cast<uint32_t>(FindNumber(vdev, "id").value_or(0));
    info.vdevCount = FindNumber(label, "vdev_children").value_or(0);
    info.poolName = FindText(label, "name");
    const std::string type = FindText(vdev, "type");
    if (type == "mirror")
        TakeMirror(vdev, info);
    else if (type != "disk" && type != "file" && !(type == "raidz" && TakeRaidZ(vdev, info)))
        return std::nullopt;
    return info;
}

std::optional<cZFSComponentInfo> ReadComponent(const cReadBlocks &read)
{
    std::optional<cNvList> label = ReadList(read, kFirstListBlock);
    if (!label || !FindNumber(*label, "version") || !FindNumber(*label, "pool_guid") ||
        !FindNumber(*label, "guid"))
        label = ReadList(read, kSecondListBlock);
    return label ? MakeComponent(*label) : std::nullopt;
}

// The last two; zeros when there are none.
std::array<sZfsState, 2> FindZfsStates(cBaseIO &io, uint64_t firstBlock)
{
    std::array<sZfsState, 2> newest;
    VisitUberblocks(io, firstBlock, [&](cOrderedView uberblock, uint64_t) {
        constexpr uint64_t kSumOfMos = 40 + 96;
        const sZfsState state{uberblock.U64(16), uberblock.U64(kSumOfMos), uberblock.U64(32)};
        if (state.transaction > newest[0].transaction)
            newest = {state, newest[0]};
        else if (state.transaction > newest[1].transaction && state.transaction < newest[0].transaction)
            newest[1] = state;
    });
    return newest;
}

} // namespace

bool DecodeNvList(cByteView &bytes, cNvList &list, int depth)
{
    while (depth <= kDeepestList && bytes.Has(0, 8)) {
        if (bytes.U64(0) == 0) {
            bytes = bytes.Sub(8);
            return true;
        }
        const uint32_t size = bytes.U32Be(0);
        const cByteView pair = bytes.Sub(0, size);
        const uint64_t nameLength = pair.U32Be(8);
        if (pair.Size() < size || nameLength == 0 || !pair.Has(12, nameLength))
            return false;
        const auto [entry, isNew] = list.try_emplace(std::string(pair.Sub(12, nameLength).Text()));
        if (!isNew || !DecodeValue(pair.Sub(12 + RoundUp(nameLength, 4)), entry->second, depth))
            return false;
        bytes = bytes.Sub(size);
    }
    return false;
}

bool HasZfsLabel(cBaseIO &io, uint64_t firstBlock)
{
    std::array<uint8_t, kBlockSize> block;
    return io.ReadBlocksAt(static_cast<int64_t>(firstBlock + kFirstListBlock), block.data(), 1) == 1 &&
           IsListHeader(block);
}

uint64_t FindLastUseOfPool(cBaseIO &io, uint64_t firstBlock)
{
    return HasZfsLabel(io, firstBlock) ? FindZfsStates(io, firstBlock)[0].time : 0;
}

bool ReadZFSLabel(const sPartStart &start)
{
    sPartRecord &record = start.item.record;
    if (record.FindExtension(eExtension::ZfsComponent) || record.FindExtension(eExtension::ZfsPool))
        return true;
    const auto info =
        ReadComponent([&](uint64_t first, uint32_t count) { return start.ReadBlocks(first, count); });
    if (!info)
        return false;
    record.SetExtension(info->CloneExtension());
    record.Find<cZFSComponentInfo>()->states = FindZfsStates(start.probe, record.GetFirstBlock());
    return true;
}

std::optional<cZFSComponentInfo> ReadZfsComponent(cBaseIO &member)
{
    auto info = ReadComponent([&](uint64_t first, uint32_t count) {
        std::vector<uint8_t> blocks(size_t{count} * kBlockSize);
        if (member.ReadBlocksAt(static_cast<int64_t>(first), blocks.data(), count) < count)
            blocks.clear();
        return blocks;
    });
    if (info)
        info->states = FindZfsStates(member, 0);
    return info;
}

void VisitUberblocks(cBaseIO &io, uint64_t firstBlock,
                     const std::function<void(cOrderedView uberblock, uint64_t offset)> &visit)
{
    constexpr uint32_t kRingBlocks = 256;
    constexpr uint64_t kMagic = 0x00BAB10C, kOtherMagic = 0x00BAB10B;
    for (const uint64_t ringBlock : {256, 768}) {
        const std::vector<uint8_t> ring = ReadWithZeros(io, firstBlock + ringBlock, kRingBlocks);
        for (size_t at = 0; at < ring.size(); at += kBlockSize) {
            const cByteView bytes = cByteView(ring).Sub(at);
            const cOrderedView uberblock{bytes, bytes.U64Be(0) == kMagic};
            if (uberblock.U64(0) == kMagic || uberblock.U64(0) == kOtherMagic)
                visit(uberblock, ringBlock * kBlockSize + at);
        }
    }
}

} // namespace tessaro
