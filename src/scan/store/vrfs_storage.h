// What a scan found of one lost file system: its objects by their ids, however the disk numbered them.
//
// A worker tells the store everything it reads, in whatever order it comes:
//
//   store.ResetWithRoot(5);
//   store.PutFile(id, {folder, name, {modified, accessed, created}}, runs);
//   store.AddDirEntry(id, otherFolder, otherName, eDirEntry::Primary);
//   store.LinkObjectsIntoTree(progress);
//
// The last call makes the folder tree of it. An object may be told of many times: a record that says more
// updates one that says less, never the other way round.
//
// Filled by one thread, and only read once others browse it. Made for tens of millions of objects: about 110
// bytes for each file with everything, and no allocation of its own.

#pragma once

#include "base/containers/arena.h"
#include "base/containers/tree_map.h"
#include "base/job.h"
#include "scan/store/vrfs_object.h"
#include "scan/store/vrfs_object_table.h"

#include <set>
#include <string_view>
#include <tuple>
#include <utility>
#include <vector>

namespace tessaro {

// What a record or a folder entry says of an object beside its data. What it does not say stays as it was.
struct sVRFSEntry {
    uint64_t parent = kNoObject;
    cVRFSName name = {};
    sVRFSTimes times = {};
};

enum class eDirEntry {
    Primary,   // names its object; each further one is a further name
    Secondary, // from a place that is less to be trusted, such as slack: only fills in what is missing
};

// The value of a named stream or of an extended attribute.
struct sVRFSExtAttr {
    enum class eKind : uint8_t {
        Data = 0,   // the bytes themselves
        Runs = 1,   // where they lie: 16 bytes for each run, its start and its length
        Object = 2, // the id, in 8 bytes, of the object that holds them
    };
    // Of the kind Runs: where the bytes lie. The runs follow each other.
    cExtentMap GetRuns() const;

    eKind kind;
    cByteView value;
};

struct sVRFSStatistics {
    struct sFiles {
        uint64_t count = 0;
        uint64_t bytes = 0;
    };
    sFiles all;
    sFiles system;
    sFiles deleted;
};

class cVFSRSharedMemoryStorageV4 {
public:
    // The ids of objects that the program makes itself begin here, above those of most disks. The numbers
    // near the end of all are left to the workers.
    static constexpr uint64_t kFirstMadeId = uint64_t{1} << 56;

    // Empties the store. The root is a folder that is its own parent; it needs an id.
    void ResetWithRoot(uint64_t rootId);
    // Becomes a copy of another store, with its streams and further names, that is not linked yet. It needs
    // nothing of the other one afterwards.
    void CopyFrom(const cVFSRSharedMemoryStorageV4 &source);
    uint64_t GetRootId() const { return rootId_; }

    // --- What a worker found
    //
    // Each of these makes an object or updates it, and answers it. The answer is null, and nothing changes,
    // when the id belongs to an object of another kind or to one of which more is known.

    cVRFSObjPtr *PutFolder(uint64_t id, const sVRFSEntry &entry);
    // A file whose data lies on the disk. Without any run there is no file; one that is empty is data of no
    // bytes. The gaps of the runs keep their meaning, also that up to a size which is set later.
    cVRFSObjPtr *PutFile(uint64_t id, const sVRFSEntry &entry, const cExtentMap &runs,
                         sVRFSTransform transform = {});
    // A file whose data stood inside its record; the store keeps a copy.
    cVRFSObjPtr *PutDataFile(uint64_t id, const sVRFSEntry &entry, cByteView data);
    // The same where that data has to be transformed to become a file of the size.
    cVRFSObjPtr *PutDataFile(uint64_t id, const sVRFSEntry &entry, cByteView data, sVRFSTransform transform,
                             uint64_t size);
    // A file whose data is in a form that we do not decode, or lies nobody knows where. It does not open.
    cVRFSObjPtr *PutUndecodableFile(uint64_t id, const sVRFSEntry &entry, uint64_t size);
    // A link whose target, in UTF-8 or in the code page, is known.
    cVRFSObjPtr *PutSymbolicLink(uint64_t id, const sVRFSEntry &entry, std::string_view target,
                                 eFsTarget leadsTo);
    // A further name of another object.
    cVRFSObjPtr *PutHardLink(uint64_t id, const sVRFSEntry &entry, uint64_t target);

    // The next three are also for objects that are not known yet: they learn it when they are put.

    // A folder lists the object under a name, or under none.
    void AddDirEntry(uint64_t id, uint64_t folder, const cVRFSName &name, eDirEntry entry);
    void AddFlags(uint64_t id, uint16_t flags);
    // A named stream or an extended attribute; its name is in UTF-8. A second one of the same name takes the
    // place of the first, and one without any bytes is none.
    void PutExtAttrData(uint64_t id, std::string_view name, cByteView value);
    void PutExtAttrRuns(uint64_t id, std::string_view name, const cExtentMap &runs);
    // The holder is a file; without a parent it stays out of the folder tree.
    void PutExtAttrObject(uint64_t id, std::string_view name, uint64_t holder);

    // --- Objects that are known

    // An object stays where it is until the store is reset.
    cVRFSObjPtr *FindObject(uint64_t id);
    const cVRFSObjPtr *FindObject(uint64_t id) const;
    // All of them, in ascending order of their ids.
    std::vector<const cVRFSObjPtr *> GetObjects() const;
    bool RootHasChildren() const;
    // Whether there is anything that a person could miss: no result is made of metadata alone.
    bool HasUserFiles() const;

    void SetName(cVRFSObjPtr &object, const cVRFSName &name);
    void SetRunList(cVRFSObjPtr &file, const cExtentMap &runs);
    // The size of the file as it reads, where its runs do not end with it.
    void SetSize(cVRFSObjPtr &file, uint64_t size);
    // Forgets the object and all that was said of it, so that another one can take its id.
    void EraseObject(uint64_t id);

    bool HasExtAttrs() const { return !extAttrs_->empty(); }
    std::vector<std::pair<std::string_view, sVRFSExtAttr>> GetExtAttrs(uint64_t id) const;
    const sVRFSExtAttr *FindExtAttr(uint64_t id, std::string_view name) const;

    // --- The folder tree

    // Makes the tree of what the objects and the folder entries say of each other. What has no place in it is
    // collected in groups under "$LostFiles". May be done again after more was found.
    void LinkObjectsIntoTree(cProgressNotifyTarget *progress);
    // Takes away the folders that linking made. What stood in them has no parent again.
    void RemoveSyntheticFolders();
    // Of the files in the tree.
    const sVRFSStatistics &GetStatistics() const { return statistics_; }
    // Gives every folder of the tree the size of what it holds.
    void SumFolderSizes();
    // Takes bytes off that size, for this folder alone. False when there is no such folder.
    bool SubtractFromTotal(uint64_t folderId, uint64_t bytes);

    // For objects that join a tree which is linked already.
    uint64_t NewObjectId();
    // The folder lists the object last, and is its parent from now on.
    void AddChild(cVRFSObjPtr &folder, cVRFSObjPtr &object);
    // The folder no longer lists what another one has got from it since.
    void DropMovedChildren(cVRFSObjPtr &folder);
    // The same object once more, with its streams, under a new id. The copy of a folder is empty.
    cVRFSObjPtr &CopyRecord(const cVRFSObjPtr &object);

private:
    // A further name that a folder entry gave to an object. Linking makes hard links of them.
    struct sFurtherName {
        uint64_t folder;
        uint64_t object;
        _guardchar<char> name;
        bool isInCodePage;

        bool operator<(const sFurtherName &other) const
        {
            return std::tie(folder, object, name) < std::tie(other.folder, other.object, other.name);
        }
    };
    class cLinker;
    friend class cStoreWriter;
    friend class cStoreReader;

    static constexpr uint64_t kEndOfDiskIds = uint64_t{1} << 63;

    // Where the record of the id is; a new one when there is none yet.
    uint32_t SlotOf(uint64_t id);
    cVRFSObjPtr *Put(uint64_t id, const sVRFSEntry &entry, eVRFSObject object,
                     eVRFSData data = eVRFSData::None, bool isTransformed = false);
    void KeepOtherName(const cVRFSObjPtr &object, const sVRFSEntry &entry);
    bool IsMetadata(const cVRFSObjPtr &file) const;
    void PutExtAttr(uint64_t id, std::string_view name, sVRFSExtAttr::eKind kind, cByteView value);
    static void SetDataLayout(cVRFSObjPtr &file, eVRFSData data);
    // Copies bytes into the pages, where nothing is freed before everything is.
    const uint8_t *Keep(cByteView bytes);
    uint64_t *NewChildList(uint32_t room);
    void ClearTree();

    uint64_t rootId_ = 0;
    cVRFSObjectTable objects_;
    cArena pages_;      // names, runs and data
    cArena childPages_; // lists of children, which go when the tree does
    std::set<sFurtherName> furtherNames_;
    cArenaTreeMap<std::pair<uint64_t, std::string_view>, sVRFSExtAttr> extAttrs_;
    uint64_t lostFilesId_ = kNoObject;
    uint64_t nextId_ = kFirstMadeId;
    sVRFSStatistics statistics_;
};

} // namespace tessaro
