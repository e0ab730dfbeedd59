// How well a partition's file system is, as the lists of disks show it.

#pragma once

#include "storage/fs_type.h"
#include "storage/part_tree.h"

#include <memory>

namespace tessaro {

enum class eFsState {
    Intact,
    NoRoot,      // mounted, but the root folder is lost
    EmptyRoot,   // mounted, and the root folder holds nothing
    DamagedRoot, // mounted, but the root folder could be read in part only
    NotFound,
    Unreadable, // not mounted, though the partition says what it is; or mounted with guessed descriptors
    UsedBackup, // intact, but its first metadata was lost
    Locked,     // an APFS container all of whose volumes are encrypted
};

class cFsDiagnosticsInfo : public cPartExtension {
public:
    static constexpr eExtension kKind = eExtension::FsDiagnostics;
    eExtension GetKind() const override { return kKind; }
    std::unique_ptr<cPartExtension> CloneExtension() const override
    {
        return std::make_unique<cFsDiagnosticsInfo>(*this);
    }

    eFsState state = eFsState::Intact;
    bool isTruncated = false;            // the partition ends before its file system
    eFsType signType = eFsType::Unknown; // what the partition says it is, when nothing is mounted
};

// Marks the data volume of a My Cloud network drive.
class cMyCloudIndicator : public cPartExtension {
public:
    static constexpr eExtension kKind = eExtension::MyCloud;
    eExtension GetKind() const override { return kKind; }
    std::unique_ptr<cPartExtension> CloneExtension() const override
    {
        return std::make_unique<cMyCloudIndicator>();
    }
};

// Looks at the partition when it is asked for the first time; the record keeps the answer.
const cFsDiagnosticsInfo &GetFsDiagnosticsInfo(sPartRecord &record);
// The same for every partition of a storage that holds no others.
void AttachLeafDiagnostics(const cPartTree &tree);

} // namespace tessaro
