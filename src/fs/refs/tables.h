// The tables of one ReFS volume: reading their pages, walking their trees, and finding the data of a file.
// None of it needs a mounted volume, so the readers and the scan all come here.
//
// ReFS never writes a page in place. A change makes new pages, from the leaf up to the root, with a higher
// version, and the old ones stay on the disk until their clusters are used again.

#pragma once

#include "fs/core/vfs.h"
#include "fs/dedup/descriptor.h"
#include "fs/refs/folder_rows.h"

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <vector>

namespace tessaro {

// How a page is named. Version 3: its clusters, of which a large one has only the first. Version 1: its
// number.
using cReFsPageRef = std::array<uint64_t, 4>;

struct sReFsPage {
    // False when the page has no sound node. Of the rows that touch a bad sector, those of files whose record
    // begins before it lose their attributes, and with them the data; the others are damaged.
    bool FindNode(eReFs format);
    // The byte of the disk where a row of this page begins.
    uint64_t PlaceOf(const cReFsRow &row) const;
    // Where its parts lie.
    std::vector<sExtent> GetExtents() const;

    cReFsPageRef ref = {};
    std::vector<uint8_t> bytes = {};
    cReFsNode node = {};
    uint64_t table = 0;
    uint64_t version = 0;
    uint32_t partSize = 0;
    bool hasBadSectors = false;
    std::array<uint64_t, 4> places = {};
};

// What a file holds.
struct sReFsData {
    enum class eForm {
        Runs,
        Inline,
        Deduplicated,
        Unreadable, // the record is sound, but the data is encrypted, or lies nobody knows where
        Broken,     // the record, or a page that it names, is damaged or has been used again
    };

    bool IsCovered() const { return runs.GetEnd() == size; }

    eForm form = eForm::Broken;
    uint64_t size = 0;
    cExtentMap runs = {};             // on the disk
    uint64_t mapped = 0;              // of their bytes, those that are no hole: never more than the disk has
    std::vector<uint8_t> bytes = {};  // when it is inline
    sDedupDescriptor descriptor = {}; // when it is deduplicated
};

constexpr uint64_t kAnyReFsVersion = UINT64_MAX;

struct sReFsWalk {
    // The tables to which the pages may belong; any when both are 0.
    std::array<uint64_t, 2> tables = {};
    // For rows that may be old: the version of the page that names the start. A page that is newer than the
    // one that names it has been given to someone else since.
    uint64_t newest = kAnyReFsVersion;
    bool endsAtDamage = false; // else damage costs its row or its branch
    bool hasRows = true;       // else the leaves hold extents of version 3
    // Whether the page that a row names is worth reading.
    std::function<bool(const cReFsRow &)> enters = {};
    std::function<void(const sReFsPage &)> onPage = {};
    // Gets the rows that name a page which is damaged or of another table; without it they are damage.
    std::function<bool(const cReFsRow &)> onForeignPage = {};
    std::set<cReFsPageRef> *visited = nullptr; // for walks that share no page with each other
};

// Gets a row of a leaf, and the page that has it; null for the node at which a walk begins. False ends it.
using cReFsRowCallback = std::function<bool(const cReFsRow &, const sReFsPage *)>;

// Where a volume lies on a disk, or on the range that is scanned.
struct sReFsPlace {
    std::shared_ptr<cBaseIO> disk = {};
    uint64_t start = 0; // bytes; wraps around when the volume begins before the disk
    uint64_t end = 0;   // no data begins behind this byte of the disk
};

class cReFsTables {
public:
    virtual ~cReFsTables() = default;

    virtual eReFs GetVersion() const = 0;
    // Nothing unless the page can be read, carries its own name and has a sound node.
    virtual std::optional<sReFsPage> ReadCheckedPage(const cReFsPageRef &ref) const = 0;

    // The leaves in the order of their keys, by loop; a page that comes twice is damage.
    eListing WalkTree(const cReFsPageRef &root, const sReFsWalk &rules,
                      const cReFsRowCallback &callback) const;
    eListing WalkNode(const cReFsNode &node, bool isIndex, const sReFsWalk &rules,
                      const cReFsRowCallback &callback) const;

    // The object table: the root page of each table from the id on, until the callback answers false.
    using cObjectCallback = std::function<bool(uint64_t id, const cReFsPageRef &root)>;
    virtual eListing WalkObjects(uint64_t firstId, sReFsWalk rules,
                                 const cObjectCallback &callback) const = 0;
    std::optional<cReFsPageRef> LookupObject(uint64_t id) const;
    // The rows of a folder; NotFolder when the object table does not know it.
    eListing WalkObjectRoot(uint64_t id, sReFsWalk rules, const cReFsRowCallback &callback) const;

    // The data of the file that has this record. See sReFsWalk for `newest`.
    virtual sReFsData MapFile(const sReFsEntry &record, uint64_t newest) const = 0;

    sReFsPlace place;
    cReFsPageRef objectTable = {};

protected:
    // The page that a row names, if it does.
    virtual std::optional<cReFsPageRef> ChildOf(const cReFsRow &row) const = 0;
    // The byte of the disk at which a unit of the volume begins; nothing when it lies outside.
    std::optional<uint64_t> PlaceOfUnit(uint64_t unit, uint32_t unitSize) const;
    // Reads parts of the page that lie together, with zeros for bad sectors. False when its head is lost.
    bool ReadParts(sReFsPage &page, size_t first, size_t count) const;

    // Stands behind a reference to a page. It says that a CRC-64 follows; pages with other sums are not read.
    static constexpr uint64_t kChildMarker = 0x0000000808020000;

private:
    class cWalk;
};

} // namespace tessaro
