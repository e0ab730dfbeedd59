// The reader of ReFS version 3 and later. Its blocks are clusters.

#pragma once

#include "fs/dedup/deduplication.h"
#include "fs/refs/tables3.h"
#include "fs/refs/vrefs_family.h"

#include <map>
#include <unordered_map>

namespace tessaro {

class cVReFS2 : public cVReFSFamily, public cVFSwithMSDedup {
public:
    cVReFS2() = default;
    cVReFS2(const cVReFS2 &other);
    cVReFS2 &operator=(const cVReFS2 &) = delete;

    static bool Probe(cBaseIO &volume, const sPartRecord &record);

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }
    eFsType GetTypeCode() const override { return eFsType::ReFs3; }
    uint32_t GetBlockSize() const override { return tables_.clusterSize; }
    std::optional<sFreeSpaceHolder> CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                        const sFreeSpaceOptions &options) override;

    // What all pages of this volume carry.
    uint32_t GetSignature() const { return signature_; }
    const cReFs3Tables &GetTables() const override { return tables_; }
    eReparse ReadReparsePoint(const sReFsEntry &entry, cFSObject &object) override;
    sReFsData MapFile(const sReFsEntry &entry) override;
    std::unique_ptr<cObjectHandle> OpenData(sReFsData data) override;

private:
    bool MountVolume() override;
    std::vector<uint8_t> ReadCheckpoint(uint64_t cluster) const;
    bool ReadContainerTable(const cReFsPageRef &root, cContainerMap &containers) const;

    void ReadParentLink(const sReFsEntry &ownRecord, cFSObject &folder) override;
    void FindName(cFSObject &folder) override;
    void NotePage(const sReFsPage &page) override;
    std::vector<uint8_t> ReadRowAt(uint64_t offset) override;
    std::optional<sReFsPage> FindPageWith(uint64_t cluster);
    // The row that has the record of a moved file; empty when it is lost.
    std::vector<uint8_t> ReadMovedRecord(const sReFsEntry &name);

    cReFs3Tables tables_;
    uint32_t signature_ = 0;

    // What would else take a walk through a whole folder each time.
    std::unordered_map<uint64_t, _guardchar<char16_t>> folderNames_;
    std::map<uint64_t, std::unordered_map<uint64_t, uint64_t>>
        movedRecords_; // their bytes, by folder and number
    size_t movedRecordCount_ = 0;
    // The pages of folders whose clusters do not lie together, by the first byte of each.
    std::unordered_map<uint64_t, cReFsPageRef> scatteredPages_;
    bool knowsAllPages_ = false;
};

} // namespace tessaro
