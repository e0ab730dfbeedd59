// ISO 9660, the file system of CDs, with the names of Joliet where the disc has them. Rock Ridge and the
// later sessions of a disc are not read.
//
// An object's id is the first block of its folder in the upper 32 bits and its own first block in the lower
// ones. An empty file has no block of its own: there the lower half counts down from 0xFFFFFFFF with the
// number of its record in the folder.

#pragma once

#include "fs/core/vfs.h"

#include <map>

namespace tessaro {

class cVISO9660 : public cVFS {
public:
    static bool Probe(cBaseIO &volume, const sPartRecord &record);

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }

    eFsType GetTypeCode() const override { return eFsType::Iso9660; }
    std::vector<uint8_t> GetIdentity() const override;
    bool IsCaseSensitive() const override { return false; }
    bool HasUnicodeNames() const override { return isJoliet_; }
    uint32_t GetBlockSize() const override { return blockSize_; }
    uint64_t GetBlockCount() const override { return blockCount_; }

    uint64_t GetRootId() const override { return uint64_t{rootExtent_} << 32 | rootExtent_; }
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;

    // An empty file gives no handle.
    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;

private:
    struct sData {
        cExtentMap runs{eGaps::Lost};
        bool isPlain = true;      // neither interleaved nor packed, and none of its records is missing
        bool mayBePacked = false; // a record that is not read here may say so
    };
    using cEntryCallback = std::function<bool(cFSObject &, sData &)>;

    bool MountVolume() override;
    eListing ForEachRecord(uint32_t folderExtent, const std::function<bool(cByteView)> &callback) const;
    eListing ForEachEntry(uint64_t folderId, const cEntryCallback &callback);
    cFSObject MakeObject(cByteView record, uint64_t folderId, uint32_t recordNumber);
    const sData *FindData(const cFSObject &object);

    uint32_t blockSize_ = 0;
    uint32_t blockCount_ = 0;
    uint32_t rootExtent_ = 0;
    bool isJoliet_ = false;

    // The entries of the folder from which a file was last opened, by id and size.
    std::optional<uint32_t> lastFolder_;
    std::map<std::pair<uint64_t, uint64_t>, sData> dataInLastFolder_;
};

} // namespace tessaro
