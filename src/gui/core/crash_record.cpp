#include "gui/core/crash_record.h"

#include "base/date_time.h"
#include "base/host_files.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "platform/files.h"

namespace tessaro {

void AppendCrashRecord(std::string_view what)
{
    const cDateTime now = UnixTimeToDateTime(UnixTimeFromSeconds(platform::UnixTimeNow()));
    const std::string line = FormatText("%04d%02d%02d_%02d%02d%02d: %s\r\n", now.year, now.month, now.day,
                                        now.hour, now.minute, now.second, what);
    std::vector<uint8_t> bytes;
    for (const char16_t character : Utf8ToWideText(line)) {
        bytes.push_back(uint8_t(character));
        bytes.push_back(uint8_t(character >> 8));
    }
    // When this fails, nothing is lost but the record.
    platform::AppendToFile(HostPath(GetUserAppDataFolder(u"vym") + u"_cwlerr.log"), bytes);
}

} // namespace tessaro
