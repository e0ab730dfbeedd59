// Small steps that many readers take in the same way.

#pragma once

#include "fs/core/vfs.h"

namespace tessaro {

// Of the 8-bit names on volumes from the days of DOS, until a person chooses another one.
constexpr int kDosCodePage = 866;

// For volumes without a serial number: the type code, then the partition's first sector as u64.
std::vector<uint8_t> IdentityByPlace(const cVFS &fileSystem);

// Gives the volume's label to its partition. An empty label changes nothing.
void LabelPartition(sPartRecord &record, std::u16string_view label);

cFSObject MakeFsObject(cVFS &fileSystem, eFsObject kind, uint64_t id, uint64_t parentId,
                       std::u16string_view name = {});
cFSObject Renamed(cFSObject object, std::u16string_view name);
// Begins a listing with "." and, when the parent is known, "..". False when the callback ends it.
bool DeliverDots(const cFSObject &folder, const std::optional<cFSObject> &parent,
                 const cFolderCallback &callback);

// For formats whose records hold neither name nor parent: takes the parent of a folder from its ".." entry,
// and its name from that parent. What cannot be found stays as it is.
void PlaceFolder(cVFS &fileSystem, cFSObject &folder);

// Maps bytes of a file that are stored inside another file, the host. False at the first byte that the host
// does not have on the volume; those before it are mapped.
bool InsertHostedRuns(cExtentMap &file, uint64_t fileOffset, const cExtentMap &host, uint64_t hostOffset,
                      uint64_t length);

} // namespace tessaro
