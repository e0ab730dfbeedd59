// ReFS version 1, of Windows Server 2012. The volume is counted in pages, four to a cluster.
//
//   A page                            A value that names a page      A value that is an extent
//    0  u64  its own number            0  u64  its number             0  u64  place in the file, in pages
//    8  u64  its version               8  u64  the marker             8  u64  length
//   24  u64  its table                                               16  u64  first page; 0 for a hole
//   48  u32  length of the descriptor
//
// The first attribute of a file is its data; that value begins with the place of its node of extents.

#pragma once

#include "fs/refs/tables.h"

namespace tessaro {

// In pages.
struct sReFs1Extent {
    uint64_t place = 0;
    uint64_t length = 0;
    uint64_t first = 0;
};

// What the own record of a folder says of it; the root has none.
struct sReFs1ParentLink {
    uint64_t parent = 0;
    cByteView name;
};

std::optional<sReFs1ParentLink> ReadReFs1ParentLink(const sReFsEntry &ownRecord);
std::optional<cReFsNode> FindReFs1Extents(const sReFsEntry &record);
std::optional<sReFs1Extent> ReadReFs1Extent(const cReFsRow &row);

class cReFs1Tables : public cReFsTables {
public:
    static std::optional<uint64_t> ChildPageOf(const cReFsRow &row);

    eReFs GetVersion() const override { return eReFs::Version1; }
    std::optional<sReFsPage> ReadCheckedPage(const cReFsPageRef &ref) const override;
    eListing WalkObjects(uint64_t firstId, sReFsWalk rules, const cObjectCallback &callback) const override;
    sReFsData MapFile(const sReFsEntry &record, uint64_t newest) const override;

    // These add to the runs of a file, up to its size. False when an extent or a page is damaged; an extent
    // outside the disk also makes the file unreadable.
    bool AddExtent(sReFsData &file, const sReFs1Extent &extent) const;
    bool ReadRunTablePage(sReFsData &file, uint64_t page, const sReFsWalk &rules) const;

    uint32_t pageSize = 0;

private:
    std::optional<cReFsPageRef> ChildOf(const cReFsRow &row) const override;
    cReFsRowCallback CollectRuns(sReFsData &file) const;
};

} // namespace tessaro
