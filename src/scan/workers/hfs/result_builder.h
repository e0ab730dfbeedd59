// Puts the records of one volume into the store of its result, whether they come from the mounted volume,
// from its journal or from the sectors.
//
// An object has its catalog id. Another file that had the same id gets that plus a multiple of 2^32.

#pragma once

#include "scan/store/occupied_space.h"
#include "scan/store/vrfs_storage.h"
#include "scan/workers/hfs/notes.h"

#include <set>

namespace tessaro::hfs_scan {

// Where an attribute was found.
enum class eStanding {
    InTree, // it belongs to the object that has the id now
    Stray,  // it was removed, or its object was: only deleted objects get it
    Unknown // the tree is lost, so it may have stood there
};

// Whether a file has its catalog id in the result, or had it before another one.
enum class eOwner { Present, Former };

// What becomes of a deleted file whose id belongs to another one.
enum class eTakenId { Drop, MoveOn };

class cResultBuilder {
public:
    static constexpr uint64_t kNextVersion = uint64_t{1} << 32;
    // The runs of a fork with its overflow extents. Those in the tree are of the file that has the id now, so
    // they are left out for a former one.
    using cMapFork = std::function<cExtentMap(uint32_t file, eFork type, const sHfsFork &fork, eOwner owner)>;

    // The space, if there is one, learns where the forks of live files lie.
    cResultBuilder(cVFSRSharedMemoryStorageV4 &store, const sPartRecord &source, const sHfsBlocks &blocks,
                   cMapFork mapFork, sFreeSpaceHolder *space = nullptr);

    // For the objects that are put from now on. Of two with the same name the first holds. Records are not
    // copied.
    void OfferAttribute(const sAttributeRecord &attribute, eStanding standing);
    // Gives the offered attributes to the deleted objects that the store has already.
    void CompleteDeletedObjects();
    // For an object that was put, unless it has one of that name.
    void PutAttribute(uint64_t id, const sAttributeRecord &attribute);

    void PutLive(const sCatalogRecord &record);
    // After all live ones, none of which they change. Those that lie under a live fork, under the trees, or
    // under a deleted file that came later, are overwritten.
    void PutDeleted(std::vector<const sCatalogRecord *> records, eTakenId takenId,
                    std::span<const cExtentMap> trees = {});
    // After all that they may lead to.
    void PutHardLinks();

    // Empty until the root's record or thread has come.
    const _guardchar<char16_t> &GetLabel() const { return label_; }

private:
    struct sOffered {
        const sAttributeRecord *attribute;
        eStanding standing;
    };
    struct sLink {
        uint32_t id;
        eCatalogKind kind;
        uint32_t number;
        sVRFSEntry entry;
    };

    void Put(const sCatalogRecord &record, uint16_t flags, eTakenId takenId);
    cVRFSObjPtr *PutFolder(const sCatalogRecord &record, uint16_t flags);
    cVRFSObjPtr *PutFile(const sCatalogRecord &record, uint16_t flags, eTakenId takenId);
    uint64_t FindIdFor(const sCatalogRecord &file, eTakenId takenId);
    cVRFSObjPtr *PutContent(uint64_t id, const sCatalogRecord &file, const cExtentMap &runs,
                            bool isOverwritten);
    void PutStreams(uint64_t id, const sCatalogRecord &record, uint16_t flags);
    void PutForkAsStream(uint64_t id, std::string_view name, const cExtentMap &runs, uint64_t size);
    void MarkOccupied(std::span<const cExtentMap> trees);
    void FlagOverwritten();
    uint64_t FindLinkTarget(eCatalogKind kind, uint32_t number) const;

    cVFSRSharedMemoryStorageV4 &store_;
    const std::shared_ptr<cBaseIO> source_;
    const uint64_t sourceSectors_;
    const sHfsBlocks blocks_;
    const cMapFork mapFork_;
    sFreeSpaceHolder *space_;
    std::optional<cOccupiedSpace> occupied_; // by live files, once deleted ones come

    std::multimap<uint32_t, sOffered> attributes_; // by file
    std::vector<sLink> links_;
    std::multimap<std::pair<eCatalogKind, uint32_t>, uint64_t> linkTargets_; // by kind of link and number
    std::set<uint64_t> linkFolders_;
    _guardchar<char16_t> label_;
};

} // namespace tessaro::hfs_scan
