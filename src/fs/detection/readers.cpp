#include "fs/detection/readers.h"

#include "fs/ntfs/vntfs.h"

#include <vector>

namespace tessaro {

std::span<const sFsReader> GetFsReaders()
{
    // The order decides where several file systems left their signs on one volume.
    static const std::vector<sFsReader> readers = {
        {ePass::First, eFsType::Ntfs, cVNTFS::Probe, MakeReader<cVNTFS>},
        {ePass::Backup, eFsType::Ntfs, cVNTFS::ProbeBackup, MakeReader<cVNTFS>},
    };
    return readers;
}

} // namespace tessaro
