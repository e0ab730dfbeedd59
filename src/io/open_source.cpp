/*
 * Makes a path absolute, lets its kind choose between the two device classes, and hands the device
 * over only once it is open.
 */
#include "io/open_source.h"

#include "base/text/utf8.h"
#include "io/devices/win_hd_io.h"
#include "io/flat_io.h"

#include <filesystem>

namespace tessaro {

std::unique_ptr<cBaseIO> OpenSource(const std::string &path)
{
    std::error_code unknown;
    // With an error code this does not throw; a failure gives an empty path.
    const std::string whole = std::filesystem::absolute(path, unknown);
    std::unique_ptr<cBaseIO> io;
    if (platform::InfoOf(whole).kind == platform::eKind::Device)
        io = std::make_unique<cNamedWinHDIO>();
    else
        io = std::make_unique<cFlatIO>();
    return io->Open(cNamedFileResource(HostToWideText(whole)), true) ? std::move(io) : nullptr;
}

} // namespace tessaro
