#include "scan/workers/common/open_range.h"

#include "io/views/subrange_io.h"

namespace tessaro {

std::unique_ptr<cBaseIO> OpenRange(const sPartRecord &range)
{
    std::unique_ptr<cBaseIO> device = range.GetIO() ? range.GetIO()->Clone() : nullptr;
    if (!device)
        return nullptr;
    return std::make_unique<cSubrangeIO>(std::move(device), static_cast<int64_t>(range.GetFirstBlock()));
}

} // namespace tessaro
