//   # Mapfile. Created by GNU ddrescue version 1.27
//   # ...
//   0x0D570000     ?               1        how far it came; not needed here
//   0x00000000  0x0D570000  +               a place, its length, and '+' when it was read
//   0x0D570000  0x00001000  -
//   ...
//
// The places follow one another from 0 to the end of the disk. The image may end before that, where nothing
// was read.

#include "io/rescue_map.h"

#include "platform/files.h"

#include <filesystem>
#include <sstream>

namespace tessaro {
namespace {

constexpr std::string_view kFirstLine = "# Mapfile. Created by GNU ddrescue";

// Empty when there is no such file.
std::string ReadText(const std::string &path)
{
    constexpr uint64_t kLongest = 64 << 20; // a million places

    if (platform::InfoOf(path).kind != platform::eKind::File)
        return {};
    std::error_code error;
    const platform::cFile file = platform::cFile::Open(path, platform::cFile::eAccess::Read, error);
    platform::sFileInfo info;
    if (error || file.Info(info) || info.size > kLongest)
        return {};
    std::string text(info.size, '\0');
    text.resize(file.ReadAt({reinterpret_cast<uint8_t *>(text.data()), text.size()}, 0).bytes);
    return text;
}

} // namespace

std::optional<std::vector<sUnreadPlace>> ReadRescueMap(const std::string &image, uint64_t imageSize)
{
    std::istringstream lines(ReadText(std::filesystem::path(image).replace_extension(".map")));
    std::string line;
    std::vector<sUnreadPlace> unread;
    if (!std::getline(lines, line) || !line.starts_with(kFirstLine))
        return unread;
    const auto skipRemarks = [&] {
        while ((lines >> std::ws).peek() == '#')
            std::getline(lines, line);
    };
    skipRemarks();
    std::getline(lines, line);

    uint64_t end = 0, first = 0, length = 0;
    char state = 0;
    for (skipRemarks(); lines >> std::hex >> first >> length >> state; skipRemarks()) {
        const bool wasRead = state == '+';
        if (first != end || length > UINT64_MAX - first || (wasRead && first + length > imageSize))
            return std::nullopt;
        end = first + length;
        if (wasRead || first >= imageSize)
            continue;
        if (!unread.empty() && unread.back().end == first)
            unread.back().end = end; // tried in vain, and not tried yet
        else
            unread.push_back({first, end});
    }
    return lines.eof() && end >= imageSize ? std::optional(unread) : std::nullopt;
}

} // namespace tessaro
