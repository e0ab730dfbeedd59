// What the metadata area of Core Storage tells of the logical volume.

#pragma once

#include "storage/parsers/encrypted/core_storage.h"

#include <algorithm>
#include <optional>

namespace tessaro {

constexpr uint32_t kCoreStorageUnit = 8192; // the area's blocks, each a unit of the cipher
constexpr uint64_t kLow48Bits = (uint64_t{1} << 48) - 1;

// From the decrypted area, up to its first block that cannot be read; null when that is the very first.
std::unique_ptr<cAppleCoreStorageInfo> ReadCoreStorageMetadata(cBaseIO &area, uint64_t physicalSize);

sCoreStorageKeys ParseCoreStorageKeyStructs(std::string_view list);

// The text of the element behind a key of a property list, when it is of the kind that is asked for:
// "<string".
std::optional<std::string_view> FindPlistValue(std::string_view list, std::string_view key,
                                               std::string_view element);

template <size_t size> std::array<uint8_t, size> BytesAt(cByteView bytes, uint64_t at)
{
    std::array<uint8_t, size> result = {};
    std::ranges::copy(bytes.Sub(at, size), result.begin());
    return result;
}

} // namespace tessaro
