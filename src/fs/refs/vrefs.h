// The reader of ReFS version 1. Its blocks are pages.

#pragma once

#include "fs/refs/tables1.h"
#include "fs/refs/vrefs_family.h"

namespace tessaro {

// Answers the family's questions from one set of version 1 tables, where a block is a page. It
// leaves FindName, NotePage, MapFile and ReadReparsePoint as the family has them, so GetObjectById
// makes no search for a folder's name here.
class cVReFS : public cVReFSFamily {
public:
    cVReFS() = default;
    cVReFS(const cVReFS &other);
    cVReFS &operator=(const cVReFS &) = delete;

    static bool Probe(cBaseIO &volume, const sPartRecord &record);

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }
    eFsType GetTypeCode() const override { return eFsType::ReFs; }
    uint32_t GetBlockSize() const override { return tables_.pageSize; }
    std::optional<sFreeSpaceHolder> CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                        const sFreeSpaceOptions &options) override;
    const cReFs1Tables &GetTables() const override { return tables_; }

private:
    bool MountVolume() override;
    void ReadParentLink(const sReFsEntry &ownRecord, cFSObject &folder) override;
    std::vector<uint8_t> ReadRowAt(uint64_t offset) override
    {
        // A row has to fit in one page, so a greater length makes the result empty.
        return ReadPlainRow(offset, tables_.pageSize);
    }

    cReFs1Tables tables_;
};

} // namespace tessaro
