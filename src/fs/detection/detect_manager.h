// Decides which file system a partition holds, and mounts it.
//
// The readers are asked one after the other, and the first that mounts has the partition.

#pragma once

#include "base/byte_view.h"
#include "fs/detection/readers.h"
#include "storage/fs_detector.h"
#include "storage/part_tree.h"

#include <functional>
#include <memory>
#include <span>
#include <vector>

namespace tessaro {

class cVFSDetectManager : public cFileSystemDetector {
public:
    explicit cVFSDetectManager(std::span<const sFsReader> readers = GetFsReaders()) : readers_(readers) {}

    // The mounted file system, or null. The log hears of it only when its first metadata was lost.
    std::unique_ptr<cVFS> Detect(sPartRecord &record) const;
    bool DetectAndAttach(sPartRecord &record) override;
    std::vector<uint64_t> SampleUsedBlocks(const sPartRecord &record, uint64_t most,
                                           uint32_t madeAfter) const override;
    bool CountObjects(sPartRecord &record, uint64_t &count) const override;

    // Makes a partition of a file system whose sign was found in a block of the storage, at least 1376 bytes
    // from the given sector on. Null when it does not mount, or is mounted somewhere in the tree already.
    // For ZFS, kFoundZfs is set in the flags.
    static constexpr uint32_t kFoundZfs = 0x100;
    cPartTreeItem *DetectAtSignature(cPartTree &tree, uint64_t sector, cByteView block, uint32_t &flags,
                                     const std::function<bool(eFsType)> &isWanted = {});

    // The types that a person may expect to be found.
    std::vector<eFsType> ListSupportedTypes() const;
    bool IsTypeSupported(eFsType type) const;

private:
    std::span<const sFsReader> readers_;
};

// The first item of the tree whose file system has this identity, or null.
cPartTreeItem *FindItemWithIdentity(const cPartTree &tree, const std::vector<uint8_t> &identity);

} // namespace tessaro
