// Everything that the builder of partition trees knows how to recognise, in the order in which it asks.

#pragma once

#include "storage/tree_builder.h"

namespace tessaro {

// What controllers and drivers keep beside the partition table, mostly at the end of a disk. True when it
// stands in place of a table, and none may be looked for.
bool ReadFirmwareRecords(const sPartStart &root, cPartTreeBuilder &builder);

// The table or volume manager of a whole storage, and of something that a parser found; null for none.
const sPartFormat *RecogniseStorageFormat(const sPartStart &root);
const sPartFormat *RecogniseNestedFormat(const sPartStart &start, bool allowMbr);

// Notes on the item what kind of volume it is, when it is one that has no partitions and no file system.
bool MarkStorage(const sPartStart &root);
bool MarkNested(const sPartStart &start);

} // namespace tessaro
