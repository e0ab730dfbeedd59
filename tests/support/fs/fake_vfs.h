// A file system in memory, for tests of what walks, searches and copies.
//
//   cFakeVFS files;
//   files.Add(u"Documents/letter.txt", "Dear Sir");
//   files.Add(u"Documents/lost.txt", "Dear").readableBytes = 2;
//
// It has what real ones have: folders, dot entries, links, streams, and damage.

#pragma once

#include "fs/core/vfs.h"

#include <map>
#include <memory>
#include <string>
#include <vector>

namespace tessaro {

class cFakeVFS : public cVFS {
public:
    static constexpr uint64_t kRootId = 5;

    struct sEntry {
        cFSObject object; // a test may change what it likes but the id
        std::string data;
        size_t readableBytes = SIZE_MAX; // a read ends there
        std::map<_guardchar<char16_t>, std::string> streams;
        std::vector<uint64_t> children; // may name a folder above, or one that is in another folder too
        eListing ends = eListing::Complete;
    };

    cFakeVFS();

    // Makes a file, and the folders above it. A path that ends in '/' makes a folder.
    sEntry &Add(std::u16string_view path, std::string data = {});
    sEntry &Entry(uint64_t id) { return (*entries_)[id]; }

    std::unique_ptr<cVFS> Clone() const override;
    eFsType GetTypeCode() const override { return type; }
    bool IsCaseSensitive() const override { return isCaseSensitive; }
    bool UsedBackupMetadata() const override { return usedBackup; }
    std::vector<uint8_t> GetIdentity() const override;
    uint32_t GetBlockSize() const override { return 512; }
    uint64_t GetBlockCount() const override { return blockCount; }

    uint64_t GetRootId() const override { return kRootId; }
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;
    bool HasStreams() const override { return true; }
    std::vector<sFsStream> GetStreams(const cFSObject &object) override;
    std::unique_ptr<cObjectHandle> OpenStream(const cFSObject &object, std::u16string_view name) override;

    eFsType type = eFsType::Ntfs;
    bool isCaseSensitive = false;
    bool usedBackup = false;
    uint64_t blockCount = 100;
    uint8_t identity = 0;

protected:
    bool MountVolume() override { return true; }

private:
    sEntry &AddBelow(uint64_t parent, std::u16string_view name, eFsObject kind);

    std::shared_ptr<std::map<uint64_t, sEntry>> entries_; // clones have the same
};

} // namespace tessaro
