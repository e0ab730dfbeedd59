#include "fs/detection/readers.h"

#include <vector>

namespace tessaro {

std::span<const sFsReader> GetFsReaders()
{
    // The order decides where several file systems left their signs on one volume.
    static const std::vector<sFsReader> readers = {};
    return readers;
}

} // namespace tessaro
