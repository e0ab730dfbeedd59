/*
 * Picks fields out of NSS records and out of the tree blocks that lead to them. ForEachNssRecord
 * cuts a leaf into records and hands over those marked ND; NssChildrenOf lists the entries of a
 * branch. A record's layout, less one, is an index into the size tables, so HasKnownLayout must
 * hold first.
 */
#include "fs/nss/records.h"

namespace tessaro {
namespace {

// By the layout, from 1 on.
constexpr uint64_t kHeaderSizes[] = {56, 72, 84};
constexpr uint64_t kLeastObjectSizes[] = {96, 112, 132}; // without the data area

} // namespace

uint64_t cNssRecord::GetDataAreaOffset() const
{
    if (!HasKnownLayout())
        return bytes_.Size();
    // The last two bytes of the header tell how far behind it the data area begins: in layout 1
    // that is 56 plus the number at byte 54.
    const uint64_t header = kHeaderSizes[GetLayout() - 1];
    return header + bytes_.U16(header - 2);
}

cByteView cNssRecord::GetDataArea() const { return bytes_.Sub(GetDataAreaOffset(), bytes_.U16(18)); }

bool cNssRecord::IsObject() const
{
    // The fixed part and the data area must both fit: layout 2 with a data area of 100 bytes needs
    // 212.
    return GetType() == eNssRecord::Object && HasKnownLayout() &&
           bytes_.Has(kLeastObjectSizes[GetLayout() - 1], bytes_.U16(18)) && !GetNameBlock().IsEmpty();
}

std::optional<uint64_t> cNssRecord::GetParent() const
{
    return HasNames() ? std::optional(GetNameBlock().U64(Shifted(32))) : std::nullopt;
}

_guardchar<char16_t> cNssRecord::GetName() const
{
    if (!HasNames())
        return {};
    const uint64_t at = Shifted(44) + (GetLayout() == 1 ? 0 : GetNamePadding());
    return _guardchar<char16_t>(UpToZero(NssNameAt(GetNameBlock().Sub(at)).WideText()));
}

cByteView cNssRecord::BehindNames() const
{
    if (!HasNames())
        return GetNameBlock().Sub(Shifted(20));
    const auto behind = [](cByteView name) { return name.Sub(2 + NssNameAt(name).Size()); };
    const cByteView rest = behind(GetNameBlock().Sub(Shifted(44) + GetNamePadding()));
    return rest.U8(0) == 1 ? behind(rest.Sub(4)) : rest;
}

cByteView cNssRecord::GetTypeData() const { return BehindNames().Sub(GetLayout() == 1 ? 76 : 112); }

bool ForEachNssRecord(cByteView leaf, const std::function<bool(cNssRecord)> &callback)
{
    const bool is64Bit = leaf.StartsWith("BtqZ");
    const cByteView records = leaf.Sub(is64Bit ? 44 : 40);
    const uint64_t count = leaf.U16(6);
    if ((!is64Bit && !leaf.StartsWith("LEAF")) || 2 * count > records.Size())
        return false;
    for (uint64_t slot = 1; slot <= count; ++slot) {
        // The offsets stand at the end of the block and run backwards, slot 1 in its last two
        // bytes, and they count from where the records begin. False means a damaged leaf or a
        // callback that stopped.
        const cByteView rest = records.Sub(leaf.U16(kNssBlockSize - 2 * slot));
        if (!rest.Has(0, 2) || !rest.Has(0, rest.U16(0)))
            return false;
        const cByteView record = rest.Sub(0, rest.U16(0));
        if (record.Sub(2).StartsWith("ND") && !callback(cNssRecord(record)))
            return false;
    }
    return true;
}

std::optional<std::vector<sNssChild>> NssChildrenOf(cByteView branch, bool is64Bit)
{
    const uint64_t width = is64Bit ? 16 : 12;
    // Nothing when the entries overrun the block: ten of 12 bytes need 152 in all.
    if (!branch.Has(32, branch.U16(6) * width))
        return std::nullopt;
    std::vector<sNssChild> children;
    for (uint64_t i = 0; i < branch.U16(6); ++i) {
        const cByteView entry = branch.Sub(32 + i * width);
        children.push_back({entry.U64(0), is64Bit ? entry.U64(8) : entry.U32(8)});
    }
    return children;
}

} // namespace tessaro
