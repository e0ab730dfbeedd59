#pragma once

#include "storage/tree_builder.h"

#include <string>

namespace tessaro {

// A physical volume of LVM2.
class cLVMPVID : public cPartFact<cLVMPVID, eExtension::LvmPhysicalVolume> {
public:
    cLVMPVID(uint64_t firstDataBlock, std::string_view volumeId) : dataStart(firstDataBlock), id(volumeId) {}

    uint64_t dataStart; // counted from the physical volume's start
    std::string id;     // 32 characters, without dashes; empty until another disk tells it
    std::string text;   // that describes the group; empty when this volume keeps no copy of it
};

// On the root of a storage that holds a physical volume.
using cLVMDriveIndication = cPartMark<eExtension::LvmDrive>;

extern const sPartFormat kLvm2Format;
// Only on a disk or partition that the volume was made on.
extern const sPartFormat kLvm2DiskFormat;

// Whether the volume has the size of the disk or partition. One on an array, whose first member begins with
// the same label, has that of the array. An array that was made since, with its metadata at the start of its
// disks, has overwritten the text.
bool IsLvm2OfThisDisk(const sPartStart &start);

// Notes on the item that it is a physical volume, whose data begins at that byte.
void MarkLvm2Volume(cPartTreeItem &item, uint64_t dataOffset, std::string_view id);
// The child that holds the volume's extents; both count in bytes. Null when there is no place for it.
cPartTreeItem *AddLvm2DataArea(cPartTreeItem &volume, uint64_t offset, uint64_t size,
                               cPartTreeBuilder &builder);

} // namespace tessaro
