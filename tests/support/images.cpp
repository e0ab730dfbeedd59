#include "support/images.h"

#include <sstream>
#include <stdexcept>
#include <zlib.h>

namespace tessaro {
namespace {

std::vector<uint8_t> Unpack(const std::string &name)
{
    const std::string path = TEST_IMAGES "/" + name + ".gz";
    const gzFile file = gzopen(path.c_str(), "rb");
    if (!file)
        throw std::runtime_error("no such image: " + path);
    constexpr size_t kPiece = size_t{1} << 22;
    std::vector<uint8_t> bytes;
    int got = 0;
    do {
        bytes.resize(bytes.size() + kPiece);
        got = gzread(file, bytes.data() + bytes.size() - kPiece, kPiece);
        bytes.resize(bytes.size() - kPiece + static_cast<size_t>(std::max(got, 0)));
    } while (got > 0);
    if (gzclose(file) != Z_OK || got < 0)
        throw std::runtime_error("damaged image: " + path);
    return bytes;
}

} // namespace

std::unique_ptr<cMemoryIO> OpenImage(const std::string &name)
{
    return std::make_unique<cMemoryIO>(Unpack(name + ".img"));
}

std::vector<std::string> ListOfImage(const std::string &name)
{
    const std::vector<uint8_t> bytes = Unpack(name + ".tsv");
    std::istringstream text(std::string(bytes.begin(), bytes.end()));
    std::vector<std::string> lines;
    for (std::string line; std::getline(text, line);) {
        if (line.starts_with("live\t"))
            lines.push_back(line);
    }
    return lines;
}

} // namespace tessaro
