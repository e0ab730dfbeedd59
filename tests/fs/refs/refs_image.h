// The built volumes of ReFS, and the pages in them.

#pragma once

#include "base/text/utf8.h"
#include "fs/refs/vrefs_family.h"
#include "support/fs/image_volume.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <string>
#include <vector>

namespace tessaro {

using cLines = std::vector<std::string>;

constexpr const char *kReFsImages[] = {"refs1", "refs3-4k", "refs3-64k"};

// The list of an image, in which the encrypted file does not open.
inline cLines ListOfReFs(const std::string &name, eListed listed = eListed::Live)
{
    cLines lines = ListOfImage(name, listed);
    for (std::string &line : lines) {
        if (line.ends_with("unreadable"))
            line.replace(line.size() - 10, 10, "does not open");
    }
    return lines;
}

class cReFsImage : public cImageVolume {
public:
    using cImageVolume::cImageVolume;

    struct sPage {
        cReFsPageRef ref;
        uint64_t place;
        std::vector<sExtent> parts;
        std::vector<uint64_t> rows;   // where they stand
        std::vector<uint64_t> values; // and their values
    };

    const cReFsTables &Tables() { return dynamic_cast<cVReFSFamily &>(**this).GetTables(); }
    bool IsVersion1() { return Tables().GetVersion() == eReFs::Version1; }

    // The live pages of a folder, the root first.
    std::vector<sPage> PagesOf(std::u16string_view folder)
    {
        std::vector<sPage> pages;
        const auto note = [&pages](const sReFsPage &page) {
            sPage &noted = pages.emplace_back(sPage{page.ref, page.places[0], page.GetExtents(), {}, {}});
            for (uint32_t i = 0; i < page.node.GetCount(); ++i) {
                noted.rows.push_back(page.PlaceOf(page.node.GetRow(i)));
                noted.values.push_back(page.PlaceOf(cReFsRow(page.node.GetRow(i).Value())));
            }
        };
        Tables().WalkObjectRoot(Find(folder).id / 2, {.onPage = note},
                                [](const cReFsRow &, const sReFsPage *) { return true; });
        return pages;
    }

    // The value of the row that has a file's name, and the first of its extents where they stand in the row.
    uint64_t ValueOf(std::u16string_view path) { return RecordOf(path) + Bytes().U16(RecordOf(path) + 10); }
    uint64_t ExtentOf(std::u16string_view path)
    {
        const uint64_t head = IsVersion1() ? 32 : 40;
        const auto valueOfRow = [this](uint64_t row) { return row + Bytes().U16(row + 10); };
        const uint64_t first = valueOfRow(ValueOf(path) + 168 + head) + 136 + head;
        return IsVersion1() ? valueOfRow(first) : first;
    }

    // The leaves of the container table and of its copy, for the containers 2 and 3 (0) or 4 and 5 (1).
    void WipeContainerLeaf(uint64_t clusterSize, uint64_t table, uint64_t leaf)
    {
        Put((64 + 12 * table + 4 * leaf) * clusterSize, std::string(512, '\0'));
    }
};

} // namespace tessaro
