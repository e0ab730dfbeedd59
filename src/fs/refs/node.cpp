#include "fs/refs/node.h"

namespace tessaro {

// The node stands behind the head of the page and a descriptor, which begins with its length.
std::optional<cReFsNode> cReFsNode::OfPage(eReFs version, cByteView page)
{
    if (version == eReFs::Version1) {
        const cByteView node = page.Sub(uint64_t{48} + page.U32(48));
        return page.U32(48) >= 8 && node.U32(4) <= node.Size() ? Embedded(version, node) : std::nullopt;
    }
    const cByteView node = page.Sub(uint64_t{80} + page.U32(80));
    const uint64_t indexSize = uint64_t{4} * node.U32(20);
    if (!page.StartsWith("MSB+") || node.U32(0) < 16 || !node.Has(node.U32(0), indexSize))
        return std::nullopt;
    return cReFsNode(version, node.Sub(0, node.Size() - indexSize), node.Sub(node.Size() - indexSize));
}

std::optional<cReFsNode> cReFsNode::Embedded(eReFs version, cByteView bytes)
{
    const uint64_t indexSize = uint64_t{4} * bytes.U32(20);
    if (bytes.Size() < 24 || (version == eReFs::Version1 && bytes.U32(0) != 32) ||
        !bytes.Has(bytes.U32(16), indexSize))
        return std::nullopt;
    return cReFsNode(version, bytes, bytes.Sub(bytes.U32(16), indexSize));
}

cReFsRow cReFsNode::GetRow(uint32_t number) const
{
    const cByteView slot = GetSlot(number);
    const uint32_t place = version_ == eReFs::Version1 ? slot.U32(0) : slot.U16(0);
    return cReFsRow(place < 16 || place < rows_.U32(0) ? cByteView() : rows_.Sub(place));
}

} // namespace tessaro
