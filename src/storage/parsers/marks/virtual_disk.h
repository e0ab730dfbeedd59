// A storage that is not a disk's sectors as they are, but a container that holds them.

#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

enum class eVirtualDiskFormat { VmdkSparse = 1, VhdDynamic = 2, Vhdx = 3, DeepSpar = 4 };

class cVirtualDiskInfo : public cPartFact<cVirtualDiskInfo, eExtension::VirtualDisk> {
public:
    explicit cVirtualDiskInfo(eVirtualDiskFormat which) : format(which) {}

    eVirtualDiskFormat format;
};

bool DetectVirtualDiskContainer(const sPartStart &root);

} // namespace tessaro
