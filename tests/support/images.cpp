/*
 * Unpacks the gzip files of the test images into memory. OpenImage prefers the sparse form, which
 * Spread lays out on a disk of zeros, and otherwise holds the plain image whole; ListOfImage
 * filters the lines of the list by their state.
 */
#include "support/images.h"

#include <algorithm>
#include <filesystem>
#include <sstream>
#include <stdexcept>
#include <zlib.h>

namespace tessaro {
namespace {

std::string PathOf(const std::string &name) { return TEST_IMAGES "/" + name + ".gz"; }

std::vector<uint8_t> Unpack(const std::string &name)
{
    const std::string path = PathOf(name);
    const gzFile file = gzopen(path.c_str(), "rb");
    if (!file)
        throw std::runtime_error("no such image: " + path);
    constexpr size_t kPiece = size_t{1} << 22;
    std::vector<uint8_t> bytes;
    int got = 0;
    do {
        bytes.resize(bytes.size() + kPiece);
        got = gzread(file, bytes.data() + bytes.size() - kPiece, kPiece);
        // Keeps only what came of the 4 MiB just added. gzread answers -1 on an error, which
        // without max would become a huge size.
        bytes.resize(bytes.size() - kPiece + static_cast<size_t>(std::max(got, 0)));
    } while (got > 0);
    // gzclose stands first, so the file is closed even when reading failed.
    if (gzclose(file) != Z_OK || got < 0)
        throw std::runtime_error("damaged image: " + path);
    return bytes;
}

// The first 8 bytes are the disk size; then come pieces of offset, length and data. A piece of 512
// bytes thus takes 528.
std::unique_ptr<cMemoryIO> Spread(cByteView packed)
{
    std::unique_ptr<cMemoryIO> disk = cMemoryIO::MakeSparse(packed.U64(0));
    for (cByteView rest = packed.Sub(8); !rest.IsEmpty(); rest = rest.Sub(16 + rest.U64(8)))
        std::ranges::copy(rest.Sub(16, rest.U64(8)), disk->Span().subspan(rest.U64(0), rest.U64(8)).begin());
    return disk;
}

} // namespace

std::unique_ptr<cMemoryIO> OpenImage(const std::string &name)
{
    if (std::filesystem::exists(PathOf(name + ".sparse")))
        return Spread(Unpack(name + ".sparse"));
    return std::make_unique<cMemoryIO>(Unpack(name + ".img"));
}

std::vector<std::string> ListOfImage(const std::string &name, eListed listed)
{
    const std::vector<uint8_t> bytes = Unpack(name + ".tsv");
    std::istringstream text(std::string(bytes.begin(), bytes.end()));
    std::vector<std::string> lines;
    for (std::string line; std::getline(text, line);) {
        if (line.starts_with("live\t") ||
            (listed == eListed::LiveAndDeleted && line.starts_with("deleted\t")))
            lines.push_back(line);
    }
    return lines;
}

} // namespace tessaro
