#include "storage/parsers/marks/virtual_disk.h"

#include <optional>

namespace tessaro {
namespace {

std::optional<eVirtualDiskFormat> FindFormat(const sPartStart &root)
{
    const cByteView first = root.blocks;
    if (first.StartsWith("KDMV") && first.U32(4) >= 1 && first.U32(4) <= 9)
        return eVirtualDiskFormat::VmdkSparse;
    if (first.StartsWith("conectix") && first.Sub(kBlockSize).StartsWith("cxsparse"))
        return eVirtualDiskFormat::VhdDynamic;
    if (first.StartsWith("vhdxfile"))
        return eVirtualDiskFormat::Vhdx;
    if (cByteView(root.ReadBlocks(root.item.record.GetBlockCount() - 1)).Sub(504).StartsWith("DEEPSPAR"))
        return eVirtualDiskFormat::DeepSpar;
    return std::nullopt;
}

} // namespace

bool DetectVirtualDiskContainer(const sPartStart &root)
{
    const auto format = FindFormat(root);
    if (format)
        root.item.record.SetExtension(std::make_unique<cVirtualDiskInfo>(*format));
    return format.has_value();
}

} // namespace tessaro
