#pragma once

#include "storage/parsers/bounds.h"

namespace tessaro {

// As ReadTable, from any byte of the item. Empty for nothing.
inline std::vector<uint8_t> ReadItemBytes(const sPartStart &start, uint64_t offset, uint64_t length)
{
    const uint64_t skipped = offset % kBlockSize;
    const auto table = ReadTable(start, offset / kBlockSize, skipped + length);
    const cByteView wanted = table ? cByteView(*table).Sub(skipped, length) : cByteView();
    return {wanted.begin(), wanted.end()};
}

} // namespace tessaro
