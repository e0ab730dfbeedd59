// The records of a VMFS volume, and how its files are found.
//
// All metadata lies in resource files, which are files like any other: one holds the descriptors of all
// files, one the pointer blocks, one the sub-blocks in which small files lie. Each has a header and then
// areas, and an area has bitmap entries and then items:
//
//   header   0  u32  items per bitmap entry     4  u32  bitmap entries per area     8  u32  header size
//           12  u32  item size                 16  u32  area size                  20  u32  items
//
// A descriptor begins with the u32 0x10C00001. Its fields, from sVmfsFormat::fields on:
//
//   0x0C  u32      2 folder, 3 file, 5 system file     0x14  u64  size
//   0x2C  3 x u32  modified, changed, accessed         0x40  u32  Unix mode     0x44  u32  eVmfsAddressing

#pragma once

#include "fs/core/object_handle.h"

namespace tessaro {

// Where VMFS6 differs from VMFS3 and VMFS5, but for the meaning of its addresses and its folders.
struct sVmfsFormat {
    bool isVmfs6;
    uint32_t descriptorSize;
    uint32_t fields;       // these three are places in a descriptor
    uint32_t addresses;    // they go on to its end
    uint32_t residentData; // likewise
    uint32_t addressSize;
    uint32_t bitmapEntrySize;
    uint32_t descriptorFileStart; // unless a block is larger
    uint32_t pointerFileAddress;
};
inline constexpr sVmfsFormat kVmfs3 = {false, 2048, 0x200, 0x400, 0x400, 4, 1024, 4 << 20, 0xC00004};
inline constexpr sVmfsFormat kVmfs6 = {true, 8192, 0x1000, 0x1600, 0x1200, 8, 8192, 7 << 20, 0x1800004};

enum class eVmfsAddressing : uint32_t {
    FileBlocks = 1,
    SubBlocks = 2,
    PointerBlocks = 3,      // in VMFS6 these lie in sub-blocks,
    LargePointerBlocks = 5, // and these in the file of pointer blocks
    DoublePointerBlocks = 0x10D0,
    Resident = 0x10D1,
};

struct sVmfsDescriptor {
    const sVmfsFormat *format;
    std::vector<uint8_t> bytes;

    bool IsSound() const { return cByteView(bytes).U32(0) == 0x10C00001; }
    cByteView GetFields() const { return cByteView(bytes).Sub(format->fields); }
    uint64_t GetSize() const { return GetFields().U64(0x14); }
    eVmfsAddressing GetAddressing() const { return static_cast<eVmfsAddressing>(GetFields().U32(0x44)); }
    cByteView GetAddresses() const { return cByteView(bytes).Sub(format->addresses); }
    cByteView GetResidentData() const { return cByteView(bytes).Sub(format->residentData, GetSize()); }
};

struct sVMFSResourceGeometry {
    // The item size is that of the header, unless one is given.
    sVMFSResourceGeometry(cByteView header, const sVmfsFormat &format, uint32_t knownItemSize = 0);

    bool IsUsable() const;
    // Where the item stands in its file; nothing when the geometry is not usable, or no file is so long.
    std::optional<uint64_t> OffsetOf(uint64_t item) const;

    uint32_t itemsPerEntry;
    uint32_t itemSize;
    uint64_t itemsPerArea;
    uint32_t areaSize;
    uint64_t dataOffset; // of the first area's items
};

struct sVmfsResourceFile {
    cDirectlyMappedObjectHandle data;
    sVMFSResourceGeometry geometry;

    // Empty when it cannot be read.
    std::vector<uint8_t> ReadItem(uint64_t item);
};

struct sVmfsVolume {
    const sVmfsFormat *format = &kVmfs3;
    uint64_t start = 0; // of block 0, behind the header of the volume manager
    uint64_t blockSize = 0;
    uint64_t blockCount = 0; // on this disk
    // These are missing while the volume is being mounted.
    std::optional<sVmfsResourceFile> descriptors;
    std::optional<sVmfsResourceFile> pointerBlocks;
    std::optional<sVmfsResourceFile> subBlocks;

    uint64_t ItemOfDescriptor(uint64_t address) const;
    // Nothing when it cannot be read or is none.
    std::optional<sVmfsDescriptor> ReadDescriptor(uint64_t address);
    // The runs of a file that is not resident, with gaps for what lies on other disks. Nothing when its
    // addresses cannot be followed to its end.
    std::optional<cExtentMap> MapFile(const sVmfsDescriptor &file);
};

} // namespace tessaro
