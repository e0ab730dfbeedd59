// Puts the records of one volume into the store of its result, whether they come from the mounted volume,
// from its journal or from the sectors.
//
// An object has its catalog id. Another file that had the same id gets that plus a multiple of 2^32.

#pragma once

#include "scan/store/vrfs_storage.h"
#include "scan/workers/common/occupied_space.h"
#include "scan/workers/hfs/notes.h"

#include <set>

namespace tessaro::hfs_scan {

// Whether a record stands in a tree of its volume, or was found elsewhere.
enum class eStanding { InTree, Stray };

// What becomes of a deleted file whose id belongs to another one.
enum class eTakenId { Drop, MoveOn };

// The range that is scanned, from its first byte on.
std::shared_ptr<cBaseIO> OpenSource(const sPartRecord &source);

class cResultBuilder {
public:
    static constexpr uint64_t kNextVersion = uint64_t{1} << 32;
    using cFindOverflow = std::function<void(cExtentMap &runs, uint32_t file, eFork fork)>;

    // The space, if there is one, learns where the forks of live files lie.
    cResultBuilder(cVFSRSharedMemoryStorageV4 &store, const sPartRecord &source, const sHfsBlocks &blocks,
                   cFindOverflow findOverflow, sFreeSpaceHolder *space = nullptr);

    // For the objects that are put from now on. Of two with the same name the first holds. Records are not
    // copied.
    void OfferAttribute(const sAttributeRecord &attribute, eStanding standing);
    // Gives the offered attributes to the deleted objects that the store has already.
    void CompleteDeletedObjects();
    // For an object that was put, unless it has one of that name.
    void PutAttribute(uint64_t id, const sAttributeRecord &attribute);

    void PutLive(const sCatalogRecord &record);
    // After all live ones, none of which they change.
    void PutDeleted(std::vector<const sCatalogRecord *> records, eTakenId takenId);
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
    uint64_t FindIdFor(const sCatalogRecord &file, const cExtentMap &runs, eTakenId takenId);
    cVRFSObjPtr *PutContent(uint64_t id, const sCatalogRecord &file, const cExtentMap &runs,
                            bool isOverwritten);
    void PutStreams(uint64_t id, const sCatalogRecord &record);
    void PutForkAsStream(uint64_t id, std::string_view name, const cExtentMap &runs, uint64_t size);
    cExtentMap MapFork(uint32_t file, eFork type, const sHfsFork &fork) const;
    uint64_t FindLinkTarget(eCatalogKind kind, uint32_t number) const;

    cVFSRSharedMemoryStorageV4 &store_;
    const std::shared_ptr<cBaseIO> source_;
    const uint64_t sourceSectors_;
    const sHfsBlocks blocks_;
    const cFindOverflow findOverflow_;
    sFreeSpaceHolder *space_;
    std::optional<cOccupiedSpace> occupied_; // by live files, once deleted ones come

    std::multimap<uint32_t, sOffered> attributes_; // by file
    std::vector<sLink> links_;
    std::multimap<std::pair<eCatalogKind, uint32_t>, uint64_t> linkTargets_; // by kind of link and number
    std::set<uint64_t> linkFolders_;
    _guardchar<char16_t> label_;
};

} // namespace tessaro::hfs_scan
