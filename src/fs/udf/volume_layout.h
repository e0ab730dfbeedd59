// Where the one partition of a UDF volume lies, and its root.

#pragma once

#include "base/byte_view.h"
#include "io/base_io.h"

#include <optional>

namespace tessaro {

enum class eUdfTag : uint16_t {
    None = 0,
    Anchor = 2,
    Partition = 5,
    LogicalVolume = 6,
    Terminator = 8,
    FileSet = 256,
    FileIdentifier = 257,
    AllocationExtent = 258,
    FileEntry = 261,
    ExtendedFileEntry = 266,
};

// What the descriptor says that it is, if its tag is sound.
eUdfTag SoundUdfTagOf(cByteView descriptor);

// The first byte says how the characters are written: 8 in one byte each, 16 in two.
_guardchar<char16_t> DecodeUdfText(cByteView text);

struct sUdfLayout {
    uint32_t blockSize = 0;
    uint32_t firstBlock = 0; // of the partition; all other block numbers count from there
    uint32_t blockCount = 0;
    uint32_t rootBlock = 0;
    _guardchar<char16_t> label;

    uint64_t PositionOf(uint32_t block) const { return (uint64_t{firstBlock} + block) * blockSize; }
};

// Nothing also for volumes whose block numbers go through a table: virtual and metadata partitions, and
// sparable ones that have spared a block.
std::optional<sUdfLayout> ReadUdfLayout(cBaseIO &volume);

} // namespace tessaro
