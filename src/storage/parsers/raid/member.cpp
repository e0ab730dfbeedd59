#include "storage/parsers/raid/member.h"

#include "base/text/format.h"
#include "base/text/utf8.h"
#include "base/zeros.h"
#include "storage/raid/membership.h"

#include <algorithm>

namespace tessaro {

cPartTreeItem *AddMember(const sPartStart &start, cPartTreeBuilder &builder, uint64_t firstBlock,
                         uint64_t blockCount, const cPartSoftRAIDInfo &info)
{
    constexpr uint64_t kMostBlocks = uint64_t{1} << 48;
    if (firstBlock > kMostBlocks || blockCount > kMostBlocks)
        return nullptr;
    if (firstBlock == 0 && HoldsVolumeBeside(start, info))
        builder.AddChild(start.item, start.item.record.GetFirstBlock(), start.item.record.GetBlockCount(), 0);
    cPartTreeItem *member =
        builder.AddChild(start.item, start.item.record.GetFirstBlock() + firstBlock, blockCount, 0);
    if (member) {
        member->record.SetExtension(info.CloneExtension());
        member->record.Find<cPartSoftRAIDInfo>()->isInDoubt = IsFirstMemberInDoubt(start, firstBlock, info);
    }
    return member;
}

bool HoldsMember(const cPartTreeItem &item, std::string_view arrayId)
{
    const auto *info = item.record.Find<cPartSoftRAIDInfo>();
    return (info && (arrayId.empty() || info->arrayId == arrayId)) ||
           std::ranges::any_of(item.GetChildren(),
                               [&](const auto &child) { return HoldsMember(*child, arrayId); });
}

bool IsLostMetadata(const sPartStart &start, cByteView blocks)
{
    const eIOKind kind = start.GetIO().GetIOKind();
    const bool isDisk = kind == eIOKind::WindowsDisk || kind == eIOKind::NamedDevice;
    return blocks.IsEmpty() || (!isDisk && IsZeroFilled(blocks));
}

void SetArrayAbove(cPartSoftRAIDInfo &info, eSoftRaidLevel level, uint32_t stripeBytes, uint32_t index,
                   uint32_t count, uint64_t eventCount)
{
    auto above = std::make_shared<cPartSoftRAIDInfo>();
    above->metadata = info.metadata;
    above->arrayName = info.arrayName;
    above->arrayId = info.arrayId;
    above->level = level;
    above->stripeBytes = stripeBytes;
    above->memberIndex = index;
    above->memberCount = count;
    above->eventCount = eventCount;

    info.arrayName = FormatWideText(u"%s[%d]", info.arrayName, index);
    info.arrayId += static_cast<char>(index);
    info.arrayExtension = std::move(above);
}

_guardchar<char16_t> ReadArrayName(cByteView field) { return Utf8ToWideText(UpToZero(field.Text())); }

bool IsNearlyWholeDisk(const sPartStart &root, uint64_t blockCount)
{
    return root.item.record.GetBlockCount() < blockCount * 10 / 9;
}

} // namespace tessaro
