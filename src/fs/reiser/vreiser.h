// ReiserFS 3.5 and 3.6. The journal is not replayed.
//
// The superblock stands at 64 KiB:
//
//   0 blocks u32, 8 root block u32, 44 block size u16, 52 "ReIsEr"
//   84 UUID, 100 label, 120 time of the last check u32     (these three not in 3.5)
//
// A file does not know its folder: asked for by its id, it has no name and lies in the root.

#pragma once

#include "fs/core/vfs.h"
#include "fs/reiser/tree.h"

#include <optional>
#include <vector>

namespace tessaro {

class cVReiser : public cVFS {
public:
    cVReiser() = default;
    cVReiser(const cVReiser &other);

    static bool Probe(cBaseIO &volume, const sPartRecord &record);

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }

    eFsType GetTypeCode() const override { return eFsType::ReiserFs; }
    std::vector<uint8_t> GetIdentity() const override;
    uint32_t GetCreationTime() override;
    uint32_t GetBlockSize() const override { return cByteView(superblock_).U16(44); }
    uint64_t GetBlockCount() const override { return cByteView(superblock_).U32(0); }
    bool CanReportFreeSpace() const override { return true; }
    std::optional<sFreeSpaceHolder> CreateFreeSpaceInfo(cProgressNotifyTarget *progress,
                                                        const sFreeSpaceOptions &options) override;

    uint64_t GetRootId() const override { return reiser::kRootId; }
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    int64_t GetObjectRecordOffset(const cFSObject &object) override;

    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;

    reiser::cTree &GetTree() { return *tree_; }

private:
    using cOnEntry = std::function<bool(uint64_t target, std::string_view name)>;

    bool MountVolume() override;
    void OpenTree();
    // A bad object when its items are lost; nothing for devices, pipes and sockets.
    std::optional<cFSObject> GetReiserObjectRecord(uint64_t id);
    eListing ForEachEntry(uint64_t folder, const cOnEntry &onEntry);

    std::vector<uint8_t> superblock_;
    std::optional<reiser::cTree> tree_;
};

} // namespace tessaro
