// The file systems of one partition. Usually that is the mounted one; a scan may find others, of other types,
// and a person may choose one of them to stand for the partition.

#pragma once

#include "fs/core/vfs.h"

#include <memory>
#include <optional>
#include <vector>

namespace tessaro {

class cAltFileSystems : public cPartExtension {
public:
    static constexpr eExtension kKind = eExtension::AltFileSystems;
    eExtension GetKind() const override { return kKind; }

    // Takes the place of the one of the same type, if there is one.
    void AddOrReplace(std::unique_ptr<cVFS> fileSystem);
    const std::vector<std::unique_ptr<cVFS>> &GetFileSystems() const { return fileSystems_; }

    // Nothing for the mounted one.
    void Select(std::optional<eFsType> type) { selected_ = type; }
    // Null when none is selected.
    cVFS *GetSelected() const;

private:
    std::vector<std::unique_ptr<cVFS>> fileSystems_;
    std::optional<eFsType> selected_;
};

// Hangs a file system on the record that it is mounted on: in the first place when that is free, else among
// the others. False, and the file system is gone, when one of its type is mounted there already.
bool AttachFileSystemToItem(sPartRecord &record, std::unique_ptr<cVFS> fileSystem);

// The file system that stands for the partition, or null.
cVFS *FindItemFileSystem(const sPartRecord &record);

} // namespace tessaro
