// The sectors in which the scan has recognised entries of folders, with their bytes: a rebuild does not read
// them again.

#pragma once

#include "base/byte_view.h"
#include "base/containers/arena.h"
#include "io/base_io.h"

#include <cstdint>
#include <deque>
#include <ranges>
#include <vector>

namespace tessaro::fat_scan {

constexpr uint32_t kNoOwner = UINT32_MAX;

struct sDirSectorRec {
    uint64_t sector = 0;
    const uint8_t *data = nullptr;
    uint16_t length = 0;       // without the entries at its end that are all zeros
    bool isUsed = false;       // by a folder of this rebuild
    uint32_t owner = kNoOwner; // the number of its volume in this rebuild

    cByteView GetBytes() const { return {data, length}; }
    // If not, its folder ends here.
    bool IsFull() const { return length == kBlockSize; }
    // All 512 bytes.
    void AppendTo(std::vector<uint8_t> &folder) const;
};

class cFolderSectors {
public:
    using cList = std::deque<sDirSectorRec>;
    using cRange = std::ranges::subrange<cList::iterator>;

    // False for a sector that is known already, which stays as it is.
    bool Add(uint64_t sector, cByteView bytes);
    void Clear();
    // For another rebuild.
    void ForgetUses();

    // In ascending order.
    cList &GetAll() { return sectors_; }
    const cList &GetAll() const { return sectors_; }
    cRange GetRange(uint64_t first, uint64_t count);
    sDirSectorRec *Find(uint64_t sector);
    const sDirSectorRec *Find(uint64_t sector) const;
    cList::const_iterator FindCeil(uint64_t sector) const;

private:
    cList sectors_;
    cArena pages_;
};

} // namespace tessaro::fat_scan
