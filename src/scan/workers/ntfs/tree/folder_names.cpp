#include "scan/workers/ntfs/tree/folder_names.h"

#include "io/base_io.h"

#include <algorithm>
#include <tuple>

namespace tessaro::ntfs_scan {

cFolderNames::cFolderNames(std::vector<sFoundFolder> &folders) : folders_(folders)
{
    std::ranges::sort(folders, [](const auto &a, const auto &b) {
        return std::tie(a.folder, a.changed, a.sector) < std::tie(b.folder, b.changed, b.sector);
    });
}

const sFoundFolder *cFolderNames::Find(uint64_t reference, const sVolumeCandidate &volume) const
{
    const auto isOfVolume = [&volume](const sFoundFolder &folder) {
        return folder.sector - volume.start < volume.sectorCount && folder.changed >= volume.formatted &&
               folder.changed < volume.replaced;
    };
    // The newest entry counts: a folder that was moved has its old name in the slack of an index.
    const auto known = std::ranges::equal_range(folders_, reference, {}, &sFoundFolder::folder);
    for (auto folder = known.end(); folder != known.begin();) {
        if (isOfVolume(*--folder))
            return &*folder;
    }
    return nullptr;
}

} // namespace tessaro::ntfs_scan
