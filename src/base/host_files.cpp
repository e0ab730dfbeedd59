#include "base/host_files.h"

#include "base/utf8.h"
#include "platform/machine.h"

namespace tessaro {

std::string HostPath(std::u16string_view path)
{
    const bool isPath = path.starts_with(u'/') || path.starts_with(u'.');
    if (!isPath || path.find(u'\0') != path.npos)
        return {};
    return WideToHostText(path);
}

platform::sFileTimes FileTimesFromLocal(uint32_t modified, uint32_t accessed)
{
    const auto utc = [](uint32_t local) -> std::optional<int64_t> {
        if (local == kNoFileTime)
            return std::nullopt;
        return platform::LocalToUtc(local);
    };
    return {utc(modified), utc(accessed)};
}

} // namespace tessaro
