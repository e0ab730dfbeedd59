#include "io/dummy_io.h"

#include <cstring>

namespace tessaro {

cDummyIO::cDummyIO()
{
    SetName(u"Unoperable");
    SetPath(u"n/a");
}

uint32_t cDummyIO::ReadRange(int64_t /*first*/, uint8_t *buffer, uint32_t count, cBitMap *readMap)
{
    std::memset(buffer, 0, size_t{count} * kBlockSize);
    if (readMap)
        readMap->SetRange(0, count, false);
    return count;
}

} // namespace tessaro
