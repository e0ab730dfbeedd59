#include "fs/apfs/objects.h"

#include "fs/core/fs_time.h"
#include "fs/core/reading/extent_map.h"
#include "fs/core/reading/lost_sectors.h"
#include "io/raid/span_io.h"

namespace tessaro::apfs {
namespace {

constexpr uint32_t kMostDescriptorBlocks = 65536;
constexpr int kMostLevels = 16;
constexpr size_t kNodeHeadSize = 56;
constexpr size_t kTreeInfoSize = 40;

} // namespace

uint64_t ComputeObjectChecksum(cByteView block)
{
    // The sums of the largest block stay below 2^60.
    constexpr uint64_t kModulus = 0xFFFFFFFF;
    uint64_t sum = 0;
    uint64_t sumOfSums = 0;
    for (size_t at = 8; at + 4 <= block.Size(); at += 4) {
        sum += block.U32(at);
        sumOfSums += sum;
    }
    const uint64_t low = kModulus - (sum + sumOfSums) % kModulus;
    const uint64_t high = kModulus - (sum + low) % kModulus;
    return high << 32 | low;
}

bool cContainerSuperblock::IsValid() const
{
    return bytes_.Sub(32).StartsWith("NXSB") && IsBlockSize(GetBlockSize());
}

uint32_t cContainerSuperblock::GetDescriptorBlocks() const
{
    const uint32_t count = bytes_.U32(104);
    return count >> 31 != 0 ? 0 : std::min(count, kMostDescriptorBlocks);
}

bool cObjectMapHead::HasPhysicalTrees() const
{
    return bytes_.U32(40) == (kPhysical | kRootNodeType) && bytes_.U32(44) == (kPhysical | kRootNodeType);
}

uint32_t cVolumeSuperblock::GetModifyTime() const
{
    return TimeFromUnix(static_cast<int64_t>(bytes_.U64(256) / 1'000'000'000));
}

std::string_view cVolumeSuperblock::GetName() const { return UpToZero(bytes_.Sub(704, 256).Text()); }

std::optional<cNode> cNode::From(cByteView block)
{
    cNode node(block);
    const size_t table = kNodeHeadSize + block.U16(40);
    const size_t keys = table + block.U16(42);
    const size_t keysEnd = keys + block.U16(44);
    const size_t values = keysEnd + block.U16(46);
    const size_t trailer = (node.GetType() & 1) == 0 ? kTreeInfoSize : 0;
    if (values >= block.Size() || block.Size() - values < trailer || node.GetLevel() >= kMostLevels)
        return std::nullopt;

    const size_t capacity =
        node.HasFixedSizes() ? (block.Size() - kTreeInfoSize) / (node.IsLeaf() ? 32 : 24) : block.Size() / 8;
    if (node.GetCount() > capacity)
        return std::nullopt;
    node.table_ = block.Sub(table, keys - table);
    node.keys_ = block.Sub(keys, keysEnd - keys);
    node.values_ = block.Sub(values, block.Size() - trailer - values);
    node.hasWrongSum_ = !node.HasFixedSizes() && !VerifyObjectChecksum(block);
    return node;
}

std::optional<sRecord> cNode::GetRecord(uint32_t index) const
{
    const bool isFixed = HasFixedSizes();
    const cByteView entry = table_.Sub(uint64_t{index} * (isFixed ? 4 : 8));
    const size_t keyLength = isFixed ? 16 : entry.U16(2);
    const size_t fromEnd = entry.U16(isFixed ? 2 : 4);
    const size_t valueLength = !isFixed ? entry.U16(6) : IsLeaf() ? 16 : 8;
    if (keyLength < 8 || !keys_.Has(entry.U16(0), keyLength) || valueLength < (IsLeaf() ? 1 : 8) ||
        valueLength > fromEnd || fromEnd > values_.Size())
        return std::nullopt;
    const cByteView key = keys_.Sub(entry.U16(0), keyLength);
    const cByteView value = values_.Sub(values_.Size() - fromEnd, valueLength);
    if (IsLost(key))
        return std::nullopt;
    return sRecord{key, IsLost(value) ? cByteView() : value,
                   static_cast<uint32_t>(value.Data() - bytes_.Data())};
}

bool cNode::IsLost(cByteView part) const
{
    return hasWrongSum_ &&
           HasLostSector(bytes_, static_cast<uint64_t>(part.Data() - bytes_.Data()), part.Size());
}

bool cNode::IsSoundButForLostSectors() const
{
    bool hasLost = false;
    for (uint32_t i = 0; hasWrongSum_ && !hasLost && i < GetCount(); ++i) {
        const std::optional<sRecord> record = GetRecord(i);
        hasLost = !record || record->value.IsEmpty();
    }
    return !hasWrongSum_ || hasLost;
}

std::optional<uint64_t> sLayout::PositionOf(uint64_t block) const
{
    const uint64_t member = block >> 50;
    if ((member != 0 && member >= memberStarts.size()) ||
        BlockInMember(block) >= cExtentMap::kLongest / blockSize)
        return std::nullopt;
    const uint64_t position = static_cast<uint64_t>(start) +
                              (member == 0 ? 0 : memberStarts[member] * kBlockSize) +
                              BlockInMember(block) * blockSize;
    return position < cExtentMap::kLongest ? std::optional(position) : std::nullopt;
}

std::vector<uint64_t> BuildMemberStartTable(const cBaseIO &device)
{
    std::vector<uint64_t> starts;
    if (const auto *span = dynamic_cast<const cRaidJIO *>(&device)) {
        uint64_t start = 0;
        for (const auto &[index, member] : span->GetMembers().GetMembers()) {
            starts.push_back(start);
            start += static_cast<uint64_t>(member.blockCount);
        }
    }
    return starts;
}

} // namespace tessaro::apfs
