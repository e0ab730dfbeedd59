// ReFS version 3, of Windows Server 2016 and later. Clusters have 4 or 64 KiB. A page is one of the large
// ones, or four of the small ones, which need not lie together.
//
//   A page                                     A value that names a page
//    0  "MSB+"                                  0  4 x u64  its clusters
//   12  u32      signature of the volume       32  u64      the marker
//   16  u64      its version
//   32  4 x u64  its own clusters
//   72  u64      its table
//   80  u32      length of the descriptor

#pragma once

#include "fs/refs/container_map.h"
#include "fs/refs/tables.h"

namespace tessaro {

cReFsPageRef ReadReFs3PageRef(cByteView bytes);

class cReFs3Tables : public cReFsTables {
public:
    static constexpr uint32_t kSmallCluster = 4096;
    static constexpr uint32_t kLargeCluster = 65536;
    static constexpr bool IsClusterSize(uint64_t size)
    {
        return size == kSmallCluster || size == kLargeCluster;
    }
    static constexpr uint32_t PageSizeFor(uint32_t size) { return size == kSmallCluster ? 4 * size : size; }

    eReFs GetVersion() const override { return eReFs::Version3; }
    std::optional<sReFsPage> ReadCheckedPage(const cReFsPageRef &ref) const override;
    eListing WalkObjects(uint64_t firstId, sReFsWalk rules, const cObjectCallback &callback) const override;
    sReFsData MapFile(const sReFsEntry &record, uint64_t newest) const override;

    // The value of the attribute that makes a record a link or a deduplicated file: its tag at 12, the length
    // of its data at 16, the data from 20 on. Empty when there is none of these; nothing when it may be lost.
    std::optional<std::vector<uint8_t>> FindReparseData(const sReFsEntry &record) const;
    std::optional<uint64_t> FindParent(const sReFsEntry &ownRecord) const;

    static constexpr uint32_t kJunctionTag = 0xA0000003;
    static constexpr uint32_t kSymbolicLinkTag = 0xA000000C;

    uint32_t clusterSize = 0;
    // Without any container, clusters are read where their numbers say, as those of the container table are.
    cContainerMap containers;
    std::optional<uint32_t> signature; // that pages must have

private:
    class cFileMapper;

    std::optional<cReFsPageRef> ChildOf(const cReFsRow &row) const override;
    eListing WalkAttributes(const sReFsEntry &record, const sReFsWalk &rules,
                            const cReFsRowCallback &callback) const;
};

} // namespace tessaro
