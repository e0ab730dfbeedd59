// Data that has to be transformed before it reads as the file did: it was compressed, deduplicated or
// encrypted. A file system that can read its own joins by a line in transforms.cpp:
//
//   {eVRFSTransform::Btrfs, OpenBtrfsData},

#pragma once

#include "fs/core/object_handle.h"
#include "scan/store/vrfs_object.h"

#include <map>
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

// Reads data of a transform that the store does not know itself. Several threads may call at once.
class cVTransformer {
public:
    // Only from this id on a transformer is asked where data begins; below, that is its first run.
    static constexpr uint8_t kFirstWithOwnStart = 200;

    virtual ~cVTransformer() = default;

    virtual std::unique_ptr<cObjectHandle> Open(const sVRFSStoredData &stored) const = 0;
    // The byte of the scanned range, or kSparse.
    virtual int64_t GetDataStart(const sVRFSStoredData &stored) const = 0;
    // Whether the data is worth copying.
    virtual bool CheckData(const sVRFSStoredData &stored) const = 0;
};

// By the id of their transform. Filled before any result that uses them is browsed.
using cVTransformers = std::map<eVRFSTransform, std::shared_ptr<const cVTransformer>>;

// Those for all results; a result's own are asked first.
cVTransformers &GetCommonTransformers();

} // namespace tessaro
