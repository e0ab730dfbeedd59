// What the readers of both versions of ReFS do alike. A folder's id is twice that of its table; a file's is
// made of the byte of the volume at which the row with its name stands.
//
//   The boot sector    3  "ReFS"          24  u64  sectors              40  u8  major version
//                     16  "FSRS"          32  u32  bytes of a sector
//                                         36  u32  sectors of a cluster
//
// Block 30 is the superblock, which names two checkpoints; those name the roots of the tables.

#pragma once

#include "fs/refs/tables.h"

#include <array>
#include <cstdint>
#include <optional>
#include <vector>

namespace tessaro {

struct sReFsBootSector {
    uint64_t sectorCount = 0; // of 512 bytes
    uint64_t clusterSize = 0;
    uint8_t majorVersion = 0;
};
std::optional<sReFsBootSector> ReadReFsBootSector(cBaseIO &volume);

class cVReFSFamily : public cVFS {
public:
    std::vector<uint8_t> GetIdentity() const override;
    bool IsCaseSensitive() const override { return false; }
    uint64_t GetBlockCount() const override { return blockCount_; }
    bool CanReportFreeSpace() const override { return true; }

    uint64_t GetRootId() const override { return IdOfReFsFolder(kReFsRootFolder); }
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    int64_t GetObjectRecordOffset(const cFSObject &object) override;
    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;

    // --- For scans, which walk the tables of a mounted volume themselves

    virtual const cReFsTables &GetTables() const = 0;
    // Makes a link of an object whose entry has a reparse point. A file that is deduplicated stays a file.
    enum class eReparse { Known, Foreign, Lost };
    virtual eReparse ReadReparsePoint(const sReFsEntry &, cFSObject &) { return eReparse::Known; }
    // Of the file that has this name.
    virtual sReFsData MapFile(const sReFsEntry &entry) { return GetTables().MapFile(entry, kAnyReFsVersion); }
    virtual std::unique_ptr<cObjectHandle> OpenData(sReFsData data);

protected:
    static constexpr uint64_t kSuperblock = 30;

    // Gives a folder its parent, and its name if that costs nothing.
    virtual void ReadParentLink(const sReFsEntry &ownRecord, cFSObject &folder) = 0;
    virtual void FindName(cFSObject & /*folder*/) {}
    virtual void NotePage(const sReFsPage &) {}
    // The row that begins at a byte of the volume; empty when there is none.
    virtual std::vector<uint8_t> ReadRowAt(uint64_t offset) = 0;

    // The same where its bytes lie together.
    std::vector<uint8_t> ReadPlainRow(uint64_t offset, uint32_t longest) const;
    sReFsPlace GetPlace() const;
    // All units are used, or all free. Nothing for a count that the partition has no room for.
    std::optional<sFreeSpaceHolder> CreateSpace(uint64_t units, uint64_t unitSize, bool isUsed) const;
    using cOwnRecordCallback = std::function<void(const sReFsEntry &, uint64_t offset)>;
    void FindOwnRecord(uint64_t folder, const cOwnRecordCallback &callback);

    std::array<uint8_t, 16> identifier_ = {};
    uint64_t blockCount_ = 0;
    cReFsPageRef allocationTable_ = {};

private:
    std::optional<cFSObject> GetFolder(uint64_t id);
    cFSObject MakeObject(const sReFsEntry &entry, uint64_t offset, uint64_t parentId);
    bool ListDots(const cFSObject &folder, const cFolderCallback &callback);
};

} // namespace tessaro
