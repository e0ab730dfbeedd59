// Classic HFS: folders and the data forks of files. Objects have no times, and names are in Mac Roman until
// another code page is set.

#pragma once

#include "fs/hfsplus/vhfs_family.h"

#include <array>

namespace tessaro {

class cVHFS : public cVHFSFamily {
public:
    // False for the wrapper of an HFS+ volume.
    static bool Probe(cBaseIO &volume, const sPartRecord &record);

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }

    eFsType GetTypeCode() const override { return eFsType::Hfs; }
    std::vector<uint8_t> GetIdentity() const override;

    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;

private:
    bool MountVolume() override;
    std::optional<sCatalogRecord> ReadCatalogRecord(const sBTreeRecord &record) const override;
    std::optional<sExtentsRecord> ReadExtentsRecord(const sBTreeRecord &record) const override;

    _guardchar<char16_t> DecodeName(cByteView name) const;
    cFSObject MakeObject(const sCatalogRecord &record, uint64_t parentId);

    std::array<uint8_t, kBlockSize> master_{};
};

} // namespace tessaro
