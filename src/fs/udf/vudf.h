// UDF, the file system of DVDs and of some disks. Streams and extended attributes are not read. Nor are
// links, which are listed as damaged so that a copy reports them.
//
// An object's id is the block of its file entry. A deleted name whose file entry is sound and still its own
// is listed like a live one.

#pragma once

#include "fs/core/vfs.h"
#include "fs/udf/volume_layout.h"

namespace tessaro {

class cVUDF : public cVFS {
public:
    static bool Probe(cBaseIO &volume, const sPartRecord &record);

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }

    eFsType GetTypeCode() const override { return eFsType::Udf; }
    std::vector<uint8_t> GetIdentity() const override;
    bool IsCaseSensitive() const override { return false; }
    bool HasUnicodeNames() const override { return true; }
    uint32_t GetBlockSize() const override { return layout_.blockSize; }
    uint64_t GetBlockCount() const override { return layout_.blockCount; }
    uint64_t GetDataStartSector() const override { return layout_.PositionOf(0) / kBlockSize; }

    uint64_t GetRootId() const override { return layout_.rootBlock; }
    // A file comes without a name, and with the root as its parent.
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    int64_t GetObjectRecordOffset(const cFSObject &object) override;

    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;

private:
    struct sFileEntry;

    bool MountVolume() override;
    std::vector<uint8_t> ReadBlock(uint32_t block) const;
    std::optional<sFileEntry> ReadFileEntry(uint64_t id) const;
    std::optional<sFileEntry> FollowIdentifier(cByteView identifier) const;
    std::optional<cFSObject> MakeObject(const sFileEntry &entry);
    cExtentMap MapData(const sFileEntry &entry) const;
    std::unique_ptr<cObjectHandle> Open(uint64_t id, std::shared_ptr<cBaseIO> source) const;

    sUdfLayout layout_;
};

} // namespace tessaro
