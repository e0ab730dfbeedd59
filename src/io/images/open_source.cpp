#include "io/images/open_source.h"

#include "base/text/utf8.h"
#include "io/devices/win_hd_io.h"
#include "io/flat_io.h"
#include "io/images/vhd_io.h"
#include "io/images/vhdx_io.h"
#include "io/images/vmdk_io.h"
#include "io/images/vym_sparse_io.h"

#include <filesystem>

namespace tessaro {
namespace {

template <class Format> std::unique_ptr<cBaseIO> OpenAs(const cBaseIoResource &file)
{
    auto image = std::make_unique<Format>();
    const bool isWhole = image->Open(file, true) && !image->NeedsParent();
    return isWhole ? std::move(image) : nullptr;
}

} // namespace

std::unique_ptr<cBaseIO> OpenSource(const std::string &path)
{
    std::error_code unknown;
    const std::string whole = std::filesystem::absolute(path, unknown);
    const cNamedFileResource name(HostToWideText(whole));
    if (platform::InfoOf(whole).kind == platform::eKind::Device) {
        auto device = std::make_unique<cNamedWinHDIO>();
        return device->Open(name, true) ? std::move(device) : nullptr;
    }
    auto file = std::make_unique<cFlatIO>();
    if (!file->Open(name, true))
        return nullptr;
    cNestedIOResource bytes(std::move(file));
    for (const auto open : {OpenAs<cVMWareIO>, OpenAs<cMSVpcIO>, OpenAs<cVHDXIO>, OpenAs<cVYMSparse3IO>})
        if (std::unique_ptr<cBaseIO> disk = open(bytes))
            return disk;
    return std::move(bytes.parent);
}

} // namespace tessaro
