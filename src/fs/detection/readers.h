// The file systems that can be mounted. A reader joins by a line in readers.cpp:
//
//   {ePass::First, eFsType::Ntfs, cVNTFS::Probe, MakeReader<cVNTFS>},

#pragma once

#include "fs/core/vfs.h"

#include <memory>
#include <span>

namespace tessaro {

// The passes follow each other: no reader of one is asked before all of the pass before it have refused.
enum class ePass {
    First,
    Further, // formats that are rare, or whose signs are weak
    Backup,  // mounts from the copies of lost metadata; a volume of another kind may still hold such copies
};

struct sFsReader {
    ePass pass;
    eFsType type;
    // Whether this file system is there. The volume is a cached view that begins with the partition's first
    // byte. The answer may be wrong; Mount has the last word.
    bool (*probe)(cBaseIO &volume, const sPartRecord &record);
    std::unique_ptr<cVFS> (*make)();
};

template <class Reader> std::unique_ptr<cVFS> MakeReader() { return std::make_unique<Reader>(); }

// In the order in which they are asked.
std::span<const sFsReader> GetFsReaders();

} // namespace tessaro
