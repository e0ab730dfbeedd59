#include "storage/parsers/marks/volume_managers.h"

#include "base/text/numbers.h"

namespace tessaro {

std::optional<std::array<uint8_t, 16>> ParseVMFSIdentifierText(std::string_view text)
{
    constexpr size_t kPlaces[] = {6, 4, 2, 0, 15, 13, 11, 9, 20, 18, 23, 25, 27, 29, 31, 33};
    if (text.size() < 35 || text[8] != '-' || text[17] != '-' || text[22] != '-')
        return std::nullopt;
    std::array<uint8_t, 16> id;
    for (size_t i = 0; i < id.size(); ++i) {
        const auto byte = ParseHexByte(text.substr(kPlaces[i]));
        if (!byte)
            return std::nullopt;
        id[i] = *byte;
    }
    return id;
}

// 1 MiB into the partition stands 0xC001D00D, and 512 or 4096 bytes further, as the version has it:
//
//    20  64  the id as a text   84  16  the same in bytes   116  u32  and  120  u32  two numbers
bool DetectVMFSComponent(const sPartStart &start)
{
    const std::vector<uint8_t> bytes = start.ReadBlocks(2048, 9);
    if (cByteView(bytes).U32(0) != 0xC001D00D)
        return false;
    for (const uint64_t at : {512, 4096}) {
        const cByteView header = cByteView(bytes).Sub(at);
        const std::string_view text = UpToZero(header.Sub(20, 64).Text());
        const auto id = ParseVMFSIdentifierText(text);
        if (!id || cByteView(*id) != header.Sub(84, 16))
            continue;
        auto info = std::make_unique<cVMFSComponentInfo>();
        info->id = *id;
        info->idText = text;
        info->numberA = header.U32(120);
        info->numberB = header.U32(116);
        start.item.record.SetExtension(std::move(info));
        return true;
    }
    return false;
}

//    32  u32  0x019C52BA    48  u64  transaction    320  u64  the metadata block of the mapping's root
//   336  u32  sectors of a data block               340  u32  sectors of a metadata block
bool DetectLVM2ThinPool(const sPartStart &start)
{
    const cByteView superblock = start.blocks;
    const uint32_t metadataSectors = superblock.U32(340);
    if (superblock.U32(32) != 0x019C52BA || superblock.U32(336) == 0 || metadataSectors == 0 ||
        metadataSectors > 8192)
        return false;
    const uint64_t room =
        static_cast<uint64_t>(start.GetIO().GetBlockCount()) - start.item.record.GetFirstBlock();
    if (superblock.U64(320) > room / metadataSectors)
        return false;
    start.item.record.SetExtension(std::make_unique<cLVM2ThinDBMD>(superblock.U64(48)));
    return true;
}

//   block 0:   0  8  "SPACEDB "   8  u16  version   0x10 (version 1) or 0x20: two ids   0x58  u64 BE  a value
//   block 8:   0  8  "SDBC    "   0x48  u64 BE  the value that holds, if there is such a block
bool DetectStorageSpacesDB(const sPartStart &start)
{
    if (start.item.record.Find<cStorServDBMD>())
        return true;
    const cByteView header = start.blocks;
    const uint16_t version = header.U16(8);
    if (!header.StartsWith("SPACEDB ") || (version != 0x0100 && version != 0x0200 && version != 0x0300))
        return false;
    const std::vector<uint8_t> bytes = start.ReadBlocks(8);
    const cByteView copy = bytes;
    if (copy.IsEmpty())
        return false;

    auto info = std::make_unique<cStorServDBMD>();
    const uint64_t ids = version == 0x0100 ? 0x10 : 0x20;
    info->firstId = header.Sub(ids, 16).Text();
    info->secondId = header.Sub(ids + 16, 16).Text();
    info->value = copy.StartsWith("SDBC    ") ? copy.U64Be(0x48) : header.U64Be(0x58);
    start.item.record.SetExtension(std::move(info));
    return true;
}

} // namespace tessaro
