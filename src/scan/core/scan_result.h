// A file system that a scan put together.

#pragma once

#include "base/text/text.h"
#include "fs/core/reading/extent_map.h"
#include "storage/fs_type.h"

#include <cstdint>
#include <memory>
#include <optional>

namespace tessaro {

class cVirtualRFS; // whoever destroys a result includes it

struct sScanResultEntry {
    static constexpr uint64_t kUnknownSize = UINT64_MAX;

    std::unique_ptr<cVirtualRFS> fileSystem;
    _guardchar<char16_t> name;
    // Where the volume lies, counted from the first sector of the scanned range. It may begin before it: then
    // the number has wrapped around.
    uint64_t firstSector = 0;
    uint64_t sectorCount = 0;
    uint32_t blockSize = 512;
    eFsType type = eFsType::Unknown; // of the volume that was lost
    // 0 for a mounted volume; the larger, the weaker the evidence. Each worker has its own grades.
    uint32_t rating = 100;
    // Where that is not the first sector.
    std::optional<uint64_t> bootSector = {};
    bool isFormer = false; // a volume that is mounted today has its place
    // Where its folders were seen, as far as the worker tells. They have whole clusters, and files may have
    // been written over the unused rest of these since.
    cExtentMap folders = {};
};

} // namespace tessaro
