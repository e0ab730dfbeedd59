#pragma once

#include "storage/tree_builder.h"

#include <string>

namespace tessaro {

// A physical volume of LVM2.
class cLVMPVID : public cPartFact<cLVMPVID, eExtension::LvmPhysicalVolume> {
public:
    cLVMPVID(uint64_t firstDataBlock, std::string_view volumeId) : dataStart(firstDataBlock), id(volumeId) {}

    uint64_t dataStart; // counted from the physical volume's start
    std::string id;     // 32 characters, without dashes
};

// On the root of a storage that holds a physical volume.
using cLVMDriveIndication = cPartMark<eExtension::LvmDrive>;

extern const sPartFormat kLvm2Format;

} // namespace tessaro
