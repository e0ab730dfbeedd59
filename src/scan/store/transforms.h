// Data that has to be transformed before it reads as the file did: it was compressed, deduplicated or
// encrypted. A file system that can read its own joins by a line in transforms.cpp:
//
//   {eVRFSTransform::Btrfs, OpenBtrfsData},

#pragma once

#include "fs/core/object_handle.h"
#include "scan/store/vrfs_object.h"

#include <memory>

namespace tessaro {

// What the store keeps of such a file.
struct sVRFSStoredData {
    std::shared_ptr<cBaseIO> volume; // its first byte is that of the scanned range
    cExtentMap runs;                 // empty when the data is kept in memory
    cByteView data;
    uint64_t size;
    uint64_t parameter;
    cByteView volumeKeys; // those of the scanned volume, where there are any
};

// The data as the file had it; null when it cannot be had, or nobody knows the transform.
std::unique_ptr<cObjectHandle> OpenTransformed(eVRFSTransform transform, const sVRFSStoredData &stored);

} // namespace tessaro
