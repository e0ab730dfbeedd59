// One object of a lost file system, as a scan found it: a folder, a file, or a further name of a file.
//
// The kind of an object says how its data is kept and how many of its times are known. Saved scans hold the
// numbers of the kinds. Each kind also says which others it may update, so that a record that says little
// never replaces one that says more.

#pragma once

#include "base/byte_view.h"
#include "base/text/text.h"
#include "fs/core/fs_object.h"
#include "fs/core/fs_time.h"
#include "fs/core/reading/extent_map.h"

#include <array>
#include <concepts>
#include <cstdint>
#include <span>

namespace tessaro {

constexpr uint64_t kNoObject = UINT64_MAX;
// The object that holds the keys of encrypted volumes. Files are read through it, and nobody is shown it.
constexpr uint64_t kVolumeKeysId = UINT64_MAX - 3;

// Bits of cVRFSObjPtr::flags.
namespace vrfs_flag {
constexpr uint16_t kIncomplete = 0x0001; // without times, or under another name than it had on the disk
constexpr uint16_t kDeleted = 0x0002;
constexpr uint16_t kOverwritten = 0x0004; // its place on the disk may hold data of another one
constexpr uint16_t kEncrypted = 0x0008;
constexpr uint16_t kHidden = 0x0010;
constexpr uint16_t kSystem = 0x0020;
constexpr uint16_t kCodePageName = 0x0040; // the name is in the code page of the file system, not in UTF-8
constexpr uint16_t kLinked = 0x0080;       // it stands in the folder tree
constexpr uint16_t kOwnerExecutes = 0x0100;
constexpr uint16_t kOwnerWrites = 0x0200;
constexpr uint16_t kOwnerReads = 0x0400;
constexpr uint16_t kPlaceholder = 0x0800;         // the data is kept outside the volume ...
constexpr uint16_t kPlaceholderWithData = 0x1000; // ... and on it too
constexpr uint16_t kMet = 0x2000;                 // set by walks of the store while they last
constexpr uint16_t kHardLinked = 0x4000;          // one of several names of the same data
constexpr uint16_t kWeakName = 0x8000;            // a better folder entry may replace it

// What the explorer shows as lost, and what the filters of the copy job take for deleted.
constexpr uint16_t kAnyLost = kIncomplete | kDeleted;
constexpr uint16_t kAnyDeleted = kIncomplete | kDeleted | kOverwritten;
} // namespace vrfs_flag

// What has to be done to the stored data of an object before it reads as the file did.
enum class eVRFSTransform : uint8_t {
    None = 0,
    NtfsCompressed = 1, // parameter: the bytes of a compression unit
    Zfs = 2,
    WindowsDedup = 3,
    Btrfs = 4,
    ApfsEncrypted = 5, // parameter: the number of the key
    SymbolicLink = 6,  // the data is the target; parameter: an eFsTarget
    // Higher numbers are those of registered transformers; see transforms.h.
    Undecodable = 255, // nobody can: the file has its size and does not open
};

struct sVRFSTransform {
    eVRFSTransform id = eVRFSTransform::None;
    uint64_t parameter = 0;
};

// The times that a disk keeps for its objects: none, that of the last change alone, or all three; 0 or
// kNoTime where it has no answer.
struct sVRFSTimes {
    sVRFSTimes() = default;
    sVRFSTimes(uint32_t modification) : count(1), modified(TimeFromUnix(modification)) {}
    sVRFSTimes(uint32_t modification, uint32_t access, uint32_t creation)
        : count(3), modified(TimeFromUnix(modification)), accessed(TimeFromUnix(access)),
          created(TimeFromUnix(creation))
    {
    }

    bool IsKnown() const { return modified != kNoTime || accessed != kNoTime || created != kNoTime; }

    int count = 0;
    uint32_t modified = kNoTime;
    uint32_t accessed = kNoTime;
    uint32_t created = kNoTime;
};

// A name as the disk has it: UTF-16, or bytes in the code page of the file system. "." and ".." are no names.
class cVRFSName {
public:
    cVRFSName() = default;
    template <class Text>
    requires std::convertible_to<const Text &, std::u16string_view> cVRFSName(const Text &name)
        : cVRFSName(FromWide(name))
    {
    }
    template <class Text>
    requires std::convertible_to<const Text &, std::string_view> cVRFSName(const Text &name)
        : cVRFSName(_guardchar<char>(name), true)
    {
    }
    cVRFSName(_guardchar<char> name, bool isInCodePage);

    bool IsEmpty() const { return bytes_.empty(); }
    std::string_view Bytes() const { return bytes_; }
    bool IsInCodePage() const { return isInCodePage_; }

    // Damaged folder entries have rubbish behind their names: only what stands before the first control
    // character.
    cVRFSName UpToControl() const;

private:
    static cVRFSName FromWide(std::u16string_view name);

    _guardchar<char> bytes_; // UTF-8 unless it is in the code page
    bool isInCodePage_ = false;
};

enum class eVRFSObject : uint8_t { OnlyNamed, Folder, File, HardLink };

enum class eVRFSData : uint8_t {
    None,
    OneRun,
    RunList, // runs that follow each other
    RunMap,  // runs with places of their own, and holes between them
    Memory,  // a copy in the store
};

struct sVRFSKind {
    eVRFSObject object;
    eVRFSData data;
    int times; // 0, 1 or 3
    bool isTransformed;
    uint32_t updates; // a bit for each kind of object that evidence of this kind may update
};
// By number. Number 0 is an object that folder entries name and of which nothing else was found yet.
extern const std::array<sVRFSKind, 23> kVRFSKinds;

// The store's record of an object: 64 bytes. In the pages of the store stand its name, its runs when there
// are several, its data when that is kept in memory, and its children. What needs no room there is changed
// here, the rest through the store.
class cVRFSObjPtr {
public:
    uint64_t parent = kNoObject;
    uint16_t flags = 0;

    uint64_t GetId() const { return id_; }
    uint8_t GetKindNumber() const { return kind_; }
    const sVRFSKind &GetKind() const { return kVRFSKinds[kind_]; }
    bool IsFolder() const { return GetKind().object == eVRFSObject::Folder; }
    bool IsFile() const { return GetKind().object == eVRFSObject::File; }
    bool IsHardLink() const { return GetKind().object == eVRFSObject::HardLink; }

    // UTF-8, or in the code page when the flag says so; empty when it is not known.
    std::string_view GetName() const { return Kept(name_).Text(); }
    // Of the data as the file reads. A folder has the size of everything below it once that was summed up.
    uint64_t GetSize() const { return size_; }

    // kNoTime where the kind keeps none.
    uint32_t GetModifyTime() const { return modified_; }
    uint32_t GetAccessTime() const { return accessed_; }
    uint32_t GetCreateTime() const { return created_; }
    // Takes as many as the kind keeps.
    void SetTimes(const sVRFSTimes &times);

    // Where the stored data lies, from the first byte of the scanned range on; nothing for data in memory.
    cExtentMap GetRunList() const;
    // The place of its first byte, or kSparse.
    int64_t GetFirstRunStart() const;
    // Data that is kept in memory.
    cByteView GetData() const;
    sVRFSTransform GetTransform() const;

    // A folder listed more than could be read.
    bool HasLostEntries() const { return IsFolder() && isPartLost_; }
    void SetLostEntries() { isPartLost_ = true; }
    // In the order of the listing. A span stays as it is when the folder gets more.
    std::span<const uint64_t> GetChildren() const;
    uint64_t GetHardLinkTarget() const { return IsHardLink() ? target_ : kNoObject; }

private:
    friend class cVFSRSharedMemoryStorageV4;
    friend class cVRFSObjectTable;
    friend class cStoreReader;

    // Bytes in the pages of the store, behind their length.
    static cByteView Kept(const uint8_t *kept);

    // Makes an object of a record that was only named: without children, data or target.
    void Become(uint8_t kind);
    void SetKind(uint8_t kind) { kind_ = kind & 0x7F; }
    // Is in no folder any more, and a folder has no children.
    void LeaveTree();

    struct sRoom {
        uint32_t used;
        uint32_t all;
    };

    uint8_t kind_ : 7 = 0;
    bool isPartLost_ : 1 = false; // of a folder's entries, or of the data where a file's runs have gaps
    eVRFSTransform transform_ = eVRFSTransform::None;
    uint32_t modified_ = kNoTime;
    uint32_t accessed_ = kNoTime;
    uint32_t created_ = kNoTime;
    uint64_t id_ = kNoObject;
    const uint8_t *name_ = nullptr;
    uint64_t size_ = 0;
    union {
        int64_t runStart_ = kSparse; // of the one run
        const uint8_t *kept_;        // several runs, packed, or the data itself
        uint64_t *children_;
        uint64_t target_;
    };
    union {
        uint64_t transformParameter_ = 0;
        sRoom childRoom_;
    };
};
static_assert(sizeof(cVRFSObjPtr) == 64);

} // namespace tessaro
