// An entry of a folder: what it is, where it belongs, what it is called. The data is read by opening the
// object through its file system.

#pragma once

#include "base/date_time.h"

#include <cstdint>

namespace tessaro {

class cVFS;

enum class eFsObject {
    Folder = 1,
    File = 2,
    Link = 3,
    VolumeName = 4, // the label, which some file systems keep as an entry of the root
    Deleted = 5,
    Bad = 6, // an entry whose metadata is damaged
};

// What a link or a deleted entry leads or led to.
enum class eFsTarget { Folder = 1, File = 2, Unknown = 3 };

// Bits of cFSObject::attributes.
namespace fs_attribute {
constexpr uint32_t kOwnerExecutes = 0x001;
constexpr uint32_t kOwnerWrites = 0x002;
constexpr uint32_t kOwnerReads = 0x004;
constexpr uint32_t kHidden = 0x008;
constexpr uint32_t kSystem = 0x010;
constexpr uint32_t kEncrypted = 0x020;
constexpr uint32_t kCompressed = 0x040;
constexpr uint32_t kPlaceholder = 0x080; // the data is kept outside the volume
constexpr uint32_t kPlaceholderWithData = 0x100;
constexpr uint32_t kReadOnly = 0x400;
constexpr uint32_t kHardLinked = 0x800; // one of several names of the same data
constexpr uint32_t kRecovered = 0x1000;
constexpr uint32_t kLockedVolume = 0x2000;
} // namespace fs_attribute

struct cFSObject {
    eFsObject kind = eFsObject::File;
    uint64_t id = 0; // as the file system counts; its GetObjectById takes it back
    uint64_t parentId = 0;
    uint64_t size = 0;
    _guardchar<char16_t> name;
    uint32_t modified = kNoTime; // these in UTC
    uint32_t created = kNoTime;
    uint32_t accessed = kNoTime;
    uint32_t attributes = 0;
    eFsTarget target = eFsTarget::Unknown;
    _guardchar<char16_t> linkTarget;
    cVFS *fileSystem = nullptr; // must outlive the object

    bool IsFolder() const { return kind == eFsObject::Folder; }
    // The entries "." and "..", which folder walks pass over.
    bool IsDotEntry() const { return IsFolder() && (name == u"." || name == u".."); }
};

} // namespace tessaro
