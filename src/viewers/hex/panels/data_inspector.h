// The bytes at the cursor, or the selected ones, read as each of the types that the person has chosen.

#pragma once

#include "viewers/hex/data/data_source.h"
#include "viewers/templates/value_types.h"

namespace tessaro {

struct sInspectorType {
    int bit; // in the mask of those that are chosen
    std::u16string_view name;
    eStructType type;
    bool isString = false; // of all the bytes

    // Nothing when the bytes are too few.
    std::optional<_guardchar<char16_t>> Format(cByteView bytes) const;
};
std::span<const sInspectorType> GetInspectorTypes();

// Up to 256 that are selected, or else up to 8 at the cursor; fewer while the disk hangs.
std::vector<uint8_t> ReadInspectedBytes(cRawGridDataProvider &source, const cGridCell::sSelection &selection,
                                        int64_t cursor);

} // namespace tessaro
