// What copying has to know of where an object comes from. A file system that a scan put together counts as
// the one that was lost.

#pragma once

#include "fs/core/vfs.h"

namespace tessaro {

// The kind of file system that it was written to.
eFsType OriginOf(const cFSObject &object);

// A scan found the object, and takes it for deleted.
bool WasDeleted(const cFSObject &object);

// A scan found the file, and it held more than zeros: it was deleted, or files of its type begin otherwise.
// Other files may be zeros by nature.
bool HeldMoreThanZeros(const cFSObject &object);

// A scan found the file, and knows that others have used its place on the disk since.
bool IsOverwritten(const cFSObject &object);

// Its file system keeps what Apple's systems do beside the data.
bool IsFromApple(const cFSObject &object);

// Its file system marks hidden files instead of hiding them by a full stop before their name, and its links
// separate names by backslashes.
bool IsFromWindows(eFsType origin);
bool IsFromWindows(const cFSObject &object);

// It is one of several names of the same file or folder.
inline bool HasSeveralNames(const cFSObject &object)
{
    return (object.attributes & fs_attribute::kHardLinked) != 0;
}

// A scan found the file system, or the one that a search went through, and its place on the disk was written
// to since that scan began: by the person, or by the system that has it mounted.
bool WasWrittenSinceScan(const cVFS &source);

// The device itself is no longer there.
bool IsSourceGone(const cFSObject &object);

} // namespace tessaro
