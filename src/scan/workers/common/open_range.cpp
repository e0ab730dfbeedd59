#include "scan/workers/common/open_range.h"

#include "io/views/cached_io.h"
#include "io/views/subrange_io.h"

namespace tessaro {

std::unique_ptr<cBaseIO> OpenRange(const sPartRecord &range)
{
    std::unique_ptr<cBaseIO> device = range.GetIO() ? range.GetIO()->Clone() : nullptr;
    if (!device)
        return nullptr;
    return std::make_unique<cSubrangeIO>(std::move(device), static_cast<int64_t>(range.GetFirstBlock()));
}

std::unique_ptr<cBaseIO> OpenCachedRange(const sPartRecord &range)
{
    constexpr uint32_t kUnitBlocks = 32, kMegabytes = 4;
    std::unique_ptr<cBaseIO> device = OpenRange(range);
    return device ? std::make_unique<cCachedIO>(std::move(device), kUnitBlocks, kMegabytes) : nullptr;
}

} // namespace tessaro
