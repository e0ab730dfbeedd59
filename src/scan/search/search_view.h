// What a search found, as a file system of its own that can be browsed, copied and searched again:
//
//   0  the root
//   1    the folder of the results, which has the view's name
//   2...   what was found, in that order
//
// It keeps the objects as they were listed, because an id does not lead back to each of them: on FAT all
// empty files have the id 0. What is found in another view is kept as the object that it stands for.

#pragma once

#include "fs/core/vfs.h"

#include <map>

namespace tessaro {

class cVSearchRFS : public cVFS {
public:
    static constexpr uint64_t kResultsId = 1;
    static constexpr uint64_t kNoId = UINT64_MAX;

    // The file system that was searched, or the one behind it if it is a view, must outlive this one.
    cVSearchRFS(cVFS &searched, std::u16string_view name);
    cVSearchRFS(const cVSearchRFS &other);

    void AddResult(const cFSObject &object);
    // Never a view.
    cVFS &GetBaseFS() const { return *base_; }
    // kNoId for the two folders of the view itself, and for an unknown id.
    uint64_t MapToBaseObjectId(uint64_t id) const;
    // The object as its own file system lists it. Nothing unless it is something that a view has found.
    static std::optional<cFSObject> FindOriginal(const cFSObject &object);

    std::unique_ptr<cVFS> Clone() const override { return CloneOf(*this); }
    eFsType GetTypeCode() const override { return eFsType::Search; }
    std::vector<uint8_t> GetIdentity() const override;
    bool IsCaseSensitive() const override { return false; }
    bool HasUnicodeNames() const override { return true; }
    uint32_t GetBlockSize() const override { return kBlockSize; }
    uint64_t GetBlockCount() const override { return GetPartitionSectors(); }

    uint64_t GetRootId() const override { return 0; }
    // What was found is answered as the original.
    std::optional<cFSObject> GetObjectById(uint64_t id) override;
    eListing EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback) override;
    std::unique_ptr<cObjectHandle> OpenObject(const cFSObject &object) override;

private:
    static constexpr uint64_t kFirstFoundId = 2;

    bool MountVolume() override { return false; }

    std::optional<cFSObject> GetOriginal(uint64_t id) const;
    uint64_t Enter(const cFSObject &original);
    cFSObject MakeFolder(uint64_t id, std::u16string_view name);
    cFSObject InView(cFSObject original, uint64_t id, uint64_t parent);
    eListing EnumerateFoundFolder(uint64_t id, const cFolderCallback &callback);

    std::unique_ptr<cVFS> ownBase_; // of a clone
    cVFS *base_;
    _guardchar<char16_t> name_;
    uint64_t created_; // in microseconds

    std::vector<cFSObject> originals_;       // by their id in the view
    std::map<uint64_t, uint64_t> folderIds_; // from their own to that in the view
    std::vector<uint64_t> results_;
};

} // namespace tessaro
