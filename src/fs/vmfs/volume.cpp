// The low three bits of an address say what it names; 0 is a hole. Its other bits:
//
//                        VMFS3 and VMFS5 (u32)            VMFS6 (u64)
//   1     file block     5 to be zeroed, 6.. block        7..14 to be zeroed, 15..45 block / 512,
//                                                         51.. block % 512
//   7     large block                                     the same; it stands once for each of its 512 blocks
//   2     sub-block      3..4 item / 16, 6..27 cluster,   the same, but 56.. item
//                        28.. item
//   3, 5  pointer block  6..27 cluster, 28.. item         6..47 cluster, 56.. item
//   4     descriptor     6..20 cluster, 22..31 item       the same
//
// A cluster is the items of one bitmap entry.

#include "fs/vmfs/volume.h"

#include "base/rounding.h"
#include "fs/core/reading/reader_tools.h"

#include <algorithm>
#include <unordered_map>

namespace tessaro {
namespace {

enum class eAddress { SubBlock = 2, PointerBlock = 3, SecondPointerBlock = 5, LargeBlock = 7 };

eAddress TypeOf(uint64_t address) { return static_cast<eAddress>(address & 7); }

class cFileMapper {
public:
    cFileMapper(sVmfsVolume &volume, const sVmfsDescriptor &file)
        : volume_(volume), format_(*volume.format), addresses_(file.GetAddresses()), size_(file.GetSize()),
          blocksNeeded_(DivideUp(size_, volume.blockSize)), bytesLeft_(volume.blockCount * volume.blockSize)
    {
    }

    bool MapFileBlocks() { return MapTable(addresses_, 0) && nextBlock_ >= blocksNeeded_; }
    bool MapPointerBlocks(std::optional<sVmfsResourceFile> &file, eAddress type, int depth);
    bool MapSubBlocks();

    cExtentMap runs{eGaps::Lost};

private:
    uint64_t AddressAt(cByteView table, size_t at) const
    {
        return format_.isVmfs6 ? table.U64(at) : table.U32(at);
    }
    uint64_t ItemInCluster(uint64_t address) const { return address >> (format_.isVmfs6 ? 56 : 28); }
    bool AreTablesInSubBlocks() const { return tableType_ == eAddress::SubBlock; }

    bool MapTable(cByteView table, int depth);
    bool MapPointerBlock(uint64_t address, int depth);
    std::optional<uint64_t> DecodeBlock(uint64_t address, bool isInPointerBlock);
    bool MapBlock(std::optional<uint64_t> block);
    bool MapHole(uint64_t blocks);
    bool Spend(uint64_t bytes);

    sVmfsVolume &volume_;
    const sVmfsFormat &format_;
    const cByteView addresses_;
    const uint64_t size_;
    const uint64_t blocksNeeded_;
    uint64_t nextBlock_ = 0; // of the file
    uint64_t bytesLeft_;

    sVmfsResourceFile *tables_ = nullptr;
    eAddress tableType_ = eAddress::PointerBlock;
    // Where tables lie in sub-blocks, an address that is met again means what follows the place that it
    // names.
    std::unordered_map<uint64_t, uint64_t> timesOfTable_;
    std::unordered_map<uint64_t, uint64_t> timesOfBlock_;
};

// No file takes more room than the volume has, though damaged tables may name one block a billion times.
bool cFileMapper::Spend(uint64_t bytes)
{
    if (bytes > bytesLeft_)
        return false;
    bytesLeft_ -= bytes;
    return true;
}

bool cFileMapper::MapHole(uint64_t blocks)
{
    const uint64_t first = nextBlock_;
    nextBlock_ += std::min(blocks, blocksNeeded_ - first);
    return runs.InsertRun(first * volume_.blockSize, kSparse, (nextBlock_ - first) * volume_.blockSize);
}

bool cFileMapper::MapBlock(std::optional<uint64_t> block)
{
    if (!block)
        return MapHole(1);
    const uint64_t fileOffset = nextBlock_++ * volume_.blockSize;
    if (*block >= volume_.blockCount)
        return true; // on another disk of the datastore
    const auto position = static_cast<int64_t>(volume_.start + *block * volume_.blockSize);
    return Spend(volume_.blockSize) && runs.InsertRun(fileOffset, position, volume_.blockSize);
}

// Nothing for a hole. A block that was never written still holds what the disk held before.
std::optional<uint64_t> cFileMapper::DecodeBlock(uint64_t address, bool isInPointerBlock)
{
    if (!format_.isVmfs6) {
        const bool isHole = address == 0 || (address & 0x20) != 0 || (isInPointerBlock && address >> 6 == 0);
        return isHole ? std::nullopt : std::optional(address >> 6);
    }
    if (address == 0 || (address >> 7 & 0xFF) == 0xFF)
        return std::nullopt;
    const uint64_t block = (address >> 15 & 0x7FFFFFFF) * 512 + (address >> 51);
    if (TypeOf(address) == eAddress::LargeBlock)
        return block + nextBlock_ % 512;
    return AreTablesInSubBlocks() && address >> 51 == 0 ? block + timesOfBlock_[block]++ : block;
}

// The depth is the number of pointer blocks that lie between the table and the data.
bool cFileMapper::MapTable(cByteView table, int depth)
{
    for (size_t at = 0; table.Has(at, format_.addressSize) && nextBlock_ < blocksNeeded_;
         at += format_.addressSize) {
        const uint64_t address = AddressAt(table, at);
        if (!(depth == 0 ? MapBlock(DecodeBlock(address, tables_ != nullptr))
                         : MapPointerBlock(address, depth)))
            return false;
    }
    return true;
}

bool cFileMapper::MapPointerBlock(uint64_t address, int depth)
{
    const sVMFSResourceGeometry &geometry = tables_->geometry;
    const uint64_t perTable = geometry.itemSize / format_.addressSize;
    if (address == 0)
        return MapHole(depth == 1 ? perTable : perTable * perTable);
    if (TypeOf(address) != tableType_ || !Spend(geometry.itemSize))
        return false;

    const uint64_t cluster = address >> 6 & (format_.isVmfs6 ? 0x3FFFFFFFFFF : 0x3FFFFF);
    if (cluster > UINT32_MAX)
        return false;
    uint64_t item = cluster * geometry.itemsPerEntry + ItemInCluster(address);
    if (AreTablesInSubBlocks() && depth == 1)
        item += timesOfTable_[address]++;
    const std::vector<uint8_t> table = tables_->ReadItem(item);
    return !table.empty() && MapTable(table, depth - 1);
}

bool cFileMapper::MapPointerBlocks(std::optional<sVmfsResourceFile> &file, eAddress type, int depth)
{
    constexpr size_t kDoubleAddressesOfVmfs3 = 128;
    if (!file || !file->geometry.IsUsable())
        return false;
    tables_ = &*file;
    tableType_ = type;
    const bool usesHalf = depth == 2 && !format_.isVmfs6;
    return MapTable(usesHalf ? addresses_.Sub(0, 4 * kDoubleAddressesOfVmfs3) : addresses_, depth) &&
           nextBlock_ >= blocksNeeded_;
}

bool cFileMapper::MapSubBlocks()
{
    if (!volume_.subBlocks)
        return false;
    const sVMFSResourceGeometry &geometry = volume_.subBlocks->geometry;
    const cExtentMap &host = *volume_.subBlocks->data.GetPlainRuns();
    for (uint64_t at = 0, done = 0; done < size_; at += format_.addressSize, done += geometry.itemSize) {
        const uint64_t address = AddressAt(addresses_, at);
        const std::optional<uint64_t> offset =
            geometry.OffsetOf((address >> 6 & 0x3FFFFF) * geometry.itemsPerEntry + (address >> 3 & 3) * 16 +
                              ItemInCluster(address));
        if (address == 0 || !offset)
            return false;
        InsertHostedRuns(runs, done, host, *offset, geometry.itemSize);
    }
    return true;
}

} // namespace

sVMFSResourceGeometry::sVMFSResourceGeometry(cByteView header, const sVmfsFormat &format,
                                             uint32_t knownItemSize)
    : itemsPerEntry(header.U32(0)), itemSize(knownItemSize != 0 ? knownItemSize : header.U32(12)),
      itemsPerArea(uint64_t{header.U32(4)} * itemsPerEntry), areaSize(header.U32(16)),
      dataOffset(header.U32(8) + uint64_t{header.U32(4)} * format.bitmapEntrySize)
{
}

bool sVMFSResourceGeometry::IsUsable() const
{
    return itemSize >= 8 && itemSize <= 1 << 20 && itemsPerArea != 0 && itemsPerArea <= UINT32_MAX;
}

std::optional<uint64_t> sVMFSResourceGeometry::OffsetOf(uint64_t item) const
{
    if (!IsUsable() || item / itemsPerArea > INT32_MAX)
        return std::nullopt;
    return dataOffset + item / itemsPerArea * areaSize + item % itemsPerArea * itemSize;
}

std::vector<uint8_t> sVmfsResourceFile::ReadItem(uint64_t item)
{
    const std::optional<uint64_t> offset = geometry.OffsetOf(item);
    std::vector<uint8_t> bytes(offset ? geometry.itemSize : 0);
    if (offset && data.ReadAt(*offset, bytes) < bytes.size())
        bytes.clear();
    return bytes;
}

uint64_t sVmfsVolume::ItemOfDescriptor(uint64_t address) const
{
    return (address >> 6 & 0x7FFF) * descriptors->geometry.itemsPerEntry + (address >> 22 & 0x3FF);
}

std::optional<sVmfsDescriptor> sVmfsVolume::ReadDescriptor(uint64_t address)
{
    sVmfsDescriptor descriptor{format, descriptors->ReadItem(ItemOfDescriptor(address))};
    return descriptor.IsSound() ? std::optional(std::move(descriptor)) : std::nullopt;
}

std::optional<cExtentMap> sVmfsVolume::MapFile(const sVmfsDescriptor &file)
{
    cFileMapper mapper(*this, file);
    const auto mapPointerBlocks = [&](int depth) {
        return format->isVmfs6 ? mapper.MapPointerBlocks(subBlocks, eAddress::SubBlock, depth)
                               : mapper.MapPointerBlocks(pointerBlocks, eAddress::PointerBlock, depth);
    };
    const auto map = [&] {
        switch (file.GetAddressing()) {
        case eVmfsAddressing::FileBlocks:
            return mapper.MapFileBlocks();
        case eVmfsAddressing::SubBlocks:
            return mapper.MapSubBlocks();
        case eVmfsAddressing::PointerBlocks:
            return mapPointerBlocks(1);
        case eVmfsAddressing::DoublePointerBlocks:
            return mapPointerBlocks(2);
        case eVmfsAddressing::LargePointerBlocks:
            return format->isVmfs6 && mapper.MapPointerBlocks(pointerBlocks, eAddress::SecondPointerBlock, 1);
        default:
            return false;
        }
    };
    if (file.GetSize() > cExtentMap::kLongest || !map())
        return std::nullopt;
    mapper.runs.TruncateAt(file.GetSize());
    return std::move(mapper.runs);
}

} // namespace tessaro
