// An image of make_hfs.py, and ways to find and to change what stands in it.

#pragma once

#include "fs/detection/detect_manager.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <algorithm>

namespace tessaro {

// Every object has the Finder's information; the lists do not say so.
inline bool IsFinderInfo(std::string_view path) { return path.ends_with(":com.apple.FinderInfo"); }

class cHfsDisk {
public:
    static constexpr size_t kWrapperBytes = 7 * 512 + 3 * 8192;

    explicit cHfsDisk(const std::string &image) : io(OpenImage(image)), bytes(io->Bytes()) {}

    // Null when nothing mounts.
    cVFS *Mount()
    {
        Select();
        if (auto mounted = cVFSDetectManager().Detect(*range))
            range->SetExtension(std::move(mounted));
        return range->Find<cVFS>();
    }
    void Select(uint64_t first = 0) { range.emplace(*io, first, bytes.size() / kBlockSize - first); }

    cByteView From(size_t at) const { return cByteView(bytes).Sub(at); }
    void Wipe(size_t at, size_t length)
    {
        std::ranges::fill(std::span(bytes).subspan(at, length), uint8_t{0});
    }
    void Put(size_t at, uint64_t number, size_t length)
    {
        for (; length > 0; number >>= 8)
            bytes.at(at + --length) = static_cast<uint8_t>(number);
    }
    void Prepend(size_t length) { bytes.insert(bytes.begin(), length, uint8_t{0}); }

    // Puts a classic volume around the one of HFS+.
    void Wrap()
    {
        Prepend(kWrapperBytes);
        bytes.resize(bytes.size() + 4096);
        Put(1024, 0x4244, 2);
        Put(1024 + 18, 2000, 2);
        Put(1024 + 20, 8192, 4);
        Put(1024 + 24, 8192, 4);
        Put(1024 + 28, 7, 2);
        Put(1024 + 124, 0x482B0003, 4);
    }

    // These are of HFS+. Where the data of the first catalog record with this name stands:
    size_t FindRecord(std::u16string_view name) const
    {
        std::string key{'\0', static_cast<char>(name.size())};
        for (const char16_t letter : name)
            key += {static_cast<char>(letter >> 8), static_cast<char>(letter)};
        key += '\0';
        size_t at = From(0).Text().find(key);
        while (at != std::string::npos && (From(at - 6).U16Be(0) != 6 + 2 * name.size() ||
                                           (bytes[at + key.size()] != 1 && bytes[at + key.size()] != 2)))
            at = From(0).Text().find(key, at + 1);
        return at + key.size() - 1;
    }
    // Where the first extent of the extents file (192) or the catalog (272) begins.
    size_t FindTree(size_t forkAt) const
    {
        return size_t{From(1024).U32Be(40)} * From(1024).U32Be(forkAt + 16);
    }

    const std::unique_ptr<cMemoryIO> io;
    std::vector<uint8_t> &bytes;
    std::optional<sPartRecord> range;
};

} // namespace tessaro
