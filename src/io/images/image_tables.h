// The tables and bitmaps of an image file, as all objects on that file see them: one cache of their sectors,
// which writes through, and the lock of the file's path.

#pragma once

#include "base/containers/list_cache.h"
#include "io/base_io.h"

#include <mutex>
#include <span>
#include <vector>

namespace tessaro {

// One for each path, compared exactly; it lives as long as the program.
std::recursive_mutex &GetNamedLock(std::u16string_view path);

// Block tables have no checksum. But blocks lie close together, so a damaged entry as a rule puts its block
// over another one or over the image's own records; or behind the file's end, where nothing is read.
struct sFileRange {
    uint64_t offset;
    uint64_t length;
};
bool AreApart(std::vector<sFileRange> ranges);
// Behind the last of them.
uint64_t EndOf(std::span<const sFileRange> ranges);

class cImageTables {
public:
    enum class eBitOrder { LowestFirst, HighestFirst };
    struct sBitRun {
        bool value;
        uint64_t count;
    };

    // The same for as long as anyone has those of that path and identity. New ones for an empty path.
    static std::shared_ptr<cImageTables> Attach(std::u16string_view path, std::string_view identity);
    explicit cImageTables(std::u16string_view path);

    // To be held for all that follows, and while the file grows.
    [[nodiscard]] std::unique_lock<std::recursive_mutex> Lock() const { return std::unique_lock(lock_); }

    // From the offset to the end of its sector; empty when that cannot be read. Good until the next call.
    cByteView Read(cBaseIO &file, uint64_t offset);
    // The bits that equal the first, in a bitmap that begins at a sector: at least one, at most so many.
    std::optional<sBitRun> ReadBits(cBaseIO &file, uint64_t bitmapOffset, uint64_t first, uint64_t most,
                                    eBitOrder order);
    bool Write(cBaseIO &file, uint64_t offset, cByteView bytes);

private:
    std::recursive_mutex &lock_;
    cListCache sectors_;
};

} // namespace tessaro
