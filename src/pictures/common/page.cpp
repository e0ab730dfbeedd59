#include "pictures/common/page.h"

#include <algorithm>

namespace tessaro {

sPageSize FitInto(sPageSize size, sPageSize box)
{
    const double scale = std::min({1.0, double(box.width) / size.width, double(box.height) / size.height});
    const auto scaled = [scale](int side) { return std::max(1, int(side * scale + 0.5)); };
    return {scaled(size.width), scaled(size.height)};
}

} // namespace tessaro
