// Each folder is a table, whose id is the folder's. The u16 with which a key begins says what the row is:
//
//   0x10  the folder's own record
//   0x30  a name, from byte 4 of the key on. With an u16 1 before it, the value is the record of a file; with
//         a 2, a short entry
//   0x40  the record of a file that was moved to another folder or has several names (version 3); its number
//         is the u64 at 8 of the key
//
//   A record                                          A short entry
//     0  u32  where its node of attributes begins       0  u64  version 1: the folder
//    40  u64  created                                           version 3: 0, or the number of a file
//    48  u64  modified                                  8  u64  version 3: the folder, or the one that has
//    64  u64  accessed                                          the record of the file
//    72  u32  attributes of Windows                    16  u64  created
//    80  u64  version 1: the folder, or the file's     24  u64  modified
//    88  u64  version 3: size of the file              40  u64  accessed
//   104  u64  version 1: size of the file              56  u64  version 3: size of the file
//                                                      64  u32  version 3: attributes of Windows

#pragma once

#include "base/text/text.h"
#include "fs/core/fs_object.h"
#include "fs/refs/node.h"

#include <cstdint>
#include <optional>

namespace tessaro {

constexpr uint64_t kReFsFirstFolder = 0x500; // the volume has some of its own before the root
constexpr uint64_t kReFsRootFolder = 0x600;
// No folder has a higher id; twice as much is still an id that a scan result can keep.
constexpr uint64_t kReFsLastFolder = (uint64_t{1} << 55) - 1;

// The ids of objects: even for a folder, and odd for a file, which is known by a byte of the disk.
constexpr uint64_t IdOfReFsFolder(uint64_t folder) { return 2 * folder; }
constexpr uint64_t IdOfReFsFile(uint64_t place) { return 2 * place + 1; }

struct sReFsEntry {
    enum class eKind {
        Other,   // of no interest here
        Damaged, // too short for what its key says
        OwnRecord,
        Folder,
        File,
        MovedName,   // a short entry of a file
        MovedRecord, // what that leads to
    };

    bool IsFileName() const { return kind == eKind::File || kind == eKind::MovedName; }
    bool IsName() const { return IsFileName() || kind == eKind::Folder; }
    bool IsSparse() const { return (attributes & 0x200) != 0; }
    bool HasReparsePoint() const { return (attributes & 0x400) != 0; }
    bool IsEncrypted() const { return (attributes & 0x4000) != 0; }
    _guardchar<char16_t> GetName() const;
    // With name, size, times and attributes.
    cFSObject Describe() const;

    eKind kind = eKind::Other;
    cByteView name = {};
    cByteView attributeNode = {}; // of a record
    uint64_t folder = 0;
    uint64_t number = 0; // of a moved file
    uint64_t size = 0;
    uint64_t created = 0; // these as Windows counts
    uint64_t modified = 0;
    uint64_t accessed = 0;
    uint32_t attributes = 0;
};

// The views of the answer lie in the row.
sReFsEntry ReadReFsEntry(eReFs version, const cReFsRow &row);

} // namespace tessaro
