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
    std::string text;   // that describes the group; empty when this volume keeps no copy of it
};

// On the root of a storage that holds a physical volume.
using cLVMDriveIndication = cPartMark<eExtension::LvmDrive>;

extern const sPartFormat kLvm2Format;

class cQRNLStorageManager;

// In a large group only some of the physical volumes keep the text. Finds the logical volumes on the others.
void ReadLvm2VolumesByOtherDisks(cQRNLStorageManager &storages);

} // namespace tessaro
