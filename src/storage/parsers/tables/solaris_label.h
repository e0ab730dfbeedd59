#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

extern const sPartFormat kSolarisLabelFormat;

} // namespace tessaro
