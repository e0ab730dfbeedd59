#include "base/settings/config_file.h"

#include "base/rounding.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr std::string_view kMagic = "VYMC";
constexpr char kEnd = 0;
constexpr char kChild = 1;
constexpr size_t kLongestName = 255;
constexpr size_t kLargestValue = 65535;
constexpr int kDeepestNode = 256;

// Takes a node off the front of the bytes. False at damage.
bool ReadNode(cByteView &rest, sConfigNode &node, int depth)
{
    const size_t size = rest.U16(0);
    if (depth > kDeepestNode || !rest.Has(2, size))
        return false;
    if (size != 0)
        node.value.assign(rest.Data() + 2, rest.Data() + 2 + size);
    rest = rest.Sub(2 + size);

    while (rest.U8(0) == kChild) {
        const size_t length = rest.U8(1);
        const std::string_view padded = rest.Sub(2, length).Text();
        const std::string name(padded.substr(0, padded.find('\0')));
        if (name.empty() || !rest.Has(2, length))
            return false;
        rest = rest.Sub(2 + length);
        if (!ReadNode(rest, node.children[name], depth + 1))
            return false;
    }
    const bool isWhole = rest.Has(0, 1) && rest.U8(0) == kEnd;
    rest = rest.Sub(1);
    return isWhole;
}

void WriteNode(std::string &file, const sConfigNode &node)
{
    const size_t size = std::min(node.value.size(), kLargestValue);
    file += static_cast<char>(size);
    file += static_cast<char>(size >> 8);
    file += cByteView(node.value).Sub(0, size).Text();

    for (const auto &[name, child] : node.children) {
        std::string padded = name;
        padded.resize(std::min(RoundUp(name.size(), 4), kLongestName));
        file += kChild;
        file += static_cast<char>(padded.size());
        file += padded;
        WriteNode(file, child);
    }
    file += kEnd;
}

} // namespace

sConfigNode ReadConfigFile(cByteView file)
{
    sConfigNode section;
    cByteView rest = file.Sub(kMagic.size());
    if (file.StartsWith(kMagic))
        ReadNode(rest, section, 0);
    return section;
}

std::string WriteConfigFile(const sConfigNode &section)
{
    std::string file(kMagic);
    WriteNode(file, section);
    return file;
}

} // namespace tessaro
