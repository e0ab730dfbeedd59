// The records of the master file table, in memory. Each describes a file or a folder by its attributes; when
// there are too many of them for one record, a base record names the others in its attribute list.
//
// Nothing here reads a disk, so a record may come from anywhere. What it says is not trusted: no attribute
// reaches out of its record.

#pragma once

#include "base/byte_view.h"
#include "base/text/text.h"
#include "fs/core/fs_object.h"
#include "fs/ntfs/item_chain.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace tessaro {

enum class eNtfsAttribute : uint32_t {
    StandardInformation = 0x10,
    AttributeList = 0x20,
    FileName = 0x30,
    VolumeName = 0x60,
    Data = 0x80,
    IndexRoot = 0x90,
    IndexAllocation = 0xA0,
    Bitmap = 0xB0,
    ReparsePoint = 0xC0,
    LoggedStream = 0x100,
    End = 0xFFFFFFFF,
};

// A reference to a record has its number in the lower 48 bits. Above them it counts the record's reuses; 0
// where that is not known.
constexpr uint64_t RecordNumberOf(uint64_t reference) { return reference & 0xFFFFFFFFFFFF; }
constexpr uint64_t RecordUseOf(uint64_t reference) { return reference >> 48; }

// An attribute, or a fragment of one whose runs take several. It points into its record:
//
//   0   u32  type                            9   u8   length of the name
//   4   u32  length of the whole attribute   10  u16  where the name stands
//   8   u8   0 when the value is here        12  u16  flags: 1 compressed, 0x8000 sparse
//
//   the value is here     16  u32  its length
//                         20  u16  where it stands
//   it lies in clusters   16  u64  first and, at 24, last cluster of this fragment, counted in the value
//                         32  u16  where its runs stand
//                         34  u8   clusters that are compressed together, as a power of two
//                         40  u64  allocated size; at 48 the size; at 56 how much of it was ever written
class cNtfsAttribute {
public:
    // The attribute at the start of the bytes, which go on to the end of its record.
    explicit cNtfsAttribute(cByteView bytes) : bytes_(bytes) {}

    // False at the end of the attributes, and where they are damaged.
    bool IsThere() const;

    eNtfsAttribute GetType() const { return static_cast<eNtfsAttribute>(bytes_.U32(0)); }
    _guardchar<char16_t> GetName() const { return bytes_.Sub(bytes_.U16(10), 2 * bytes_.U8(9)).WideText(); }

    bool IsResident() const { return bytes_.U8(8) == 0; }
    cByteView GetValue() const;
    uint64_t GetSize() const { return IsResident() ? bytes_.U32(16) : bytes_.U64(48); }

    uint64_t GetFirstVcn() const { return IsResident() ? 0 : bytes_.U64(16); }
    uint64_t GetLastVcn() const { return bytes_.U64(24); }
    cByteView GetRunList() const;
    uint64_t GetAllocatedSize() const { return bytes_.U64(40); }
    // How much of the data was ever written. The rest is zeros, whatever its clusters hold. The flags are
    // those of the file in $STANDARD_INFORMATION.
    uint64_t GetWrittenSize(uint32_t fileFlags) const;
    // Clusters that are compressed together, as a power of two; 0 when the data is not compressed. The flags
    // are those of the file in $STANDARD_INFORMATION: they count where the attribute has none.
    uint8_t GetCompressionUnit(uint32_t fileFlags) const;
    // The size of the volume's clusters, when this attribute tells of all clusters of its data; else 0.
    uint32_t GetClusterSize() const;

    // Everything from the attribute behind this one on.
    cByteView GetRest() const { return bytes_.Sub(bytes_.U32(4)); }

private:
    cByteView bytes_;
};

// The value of $FILE_NAME. Folder indexes hold copies of it, which may be older than the file.
//
//   0   u64  reference to the folder     48  u64  size of the data
//   8   u64  created; at 16 modified,    56  u32  flags, of which 0x10000000 says that it is a folder
//            at 32 accessed              64  u8   length of the name; at 65 its name space; at 66 the name
class cNtfsFileName {
public:
    enum eNameSpace : uint8_t { Posix, Win32, Dos, Win32AndDos };

    explicit cNtfsFileName(cByteView bytes) : bytes_(bytes) {}

    bool IsWhole() const { return bytes_.Has(0, kNameAt + 2 * bytes_.U8(64)); }
    cByteView GetBytes() const { return bytes_.Sub(0, kNameAt + 2 * bytes_.U8(64)); }

    uint64_t GetParent() const { return RecordNumberOf(bytes_.U64(0)); }
    uint64_t GetAllocatedSize() const { return bytes_.U64(40); }
    uint64_t GetSize() const { return bytes_.U64(48); }
    bool IsFolder() const { return (bytes_.U32(56) & 0x10000000) != 0; }
    eNameSpace GetNameSpace() const { return static_cast<eNameSpace>(bytes_.U8(65)); }
    cByteView GetNameBytes() const { return bytes_.Sub(kNameAt, 2 * bytes_.U8(64)); }
    _guardchar<char16_t> GetName() const { return GetNameBytes().WideText(); }

private:
    static constexpr size_t kNameAt = 66;

    cByteView bytes_;
};

struct sNtfsTimes {
    uint32_t modified = kNoTime;
    uint32_t created = kNoTime;
    uint32_t accessed = kNoTime;
};

//   0   4    "FILE", or "BAAD" when the file system gave the record up
//   4   u16  see sector_ends.h; 42 in records that do not know their number, else 48
//   8   u64  grows with every change of any record
//   16  u16  how often the record has been used
//   18  u16  names of the file
//   20  u16  where the attributes begin; they follow each other up to the type 0xFFFFFFFF
//   22  u16  flags, of which 1 says that the record is in use
//   24  u32  bytes in use; at 28 the size of the record
//   32  u64  reference to the base record; 0 when this is one
//   44  u32  the record's number
class cNtfsMftRecord {
public:
    // No record is larger.
    static constexpr uint32_t kLargest = 65536;

    // Takes a copy of the bytes. False, and a record without attributes, when they are none.
    bool Load(cByteView bytes);

    cItemChain<cNtfsAttribute> GetAttributes() const
    {
        return cItemChain<cNtfsAttribute>(GetBytes().Sub(GetBytes().U16(20)));
    }

    // The fragment of an attribute that begins with this cluster; a resident one begins with cluster 0.
    static constexpr uint64_t kAnyVcn = UINT64_MAX;
    std::optional<cNtfsAttribute> Find(eNtfsAttribute type, std::u16string_view name = {},
                                       uint64_t vcn = 0) const;

    // The name that people see: not the short one that DOS programs get, when there is another.
    std::optional<cNtfsFileName> FindFileName() const;
    // Whether a folder's entry is about the file that has the record now. An index that was not written
    // before the disk was pulled out names files whose records have others by now. But a file that was
    // replaced under its name is still that of the entry.
    bool IsMeantBy(uint64_t reference, uint64_t folder, const cNtfsFileName &name) const;
    // How many names that people see the file has; more than one are hard links.
    int CountLinks() const;

    // The value of $STANDARD_INFORMATION: created u64, modified u64, at 24 accessed u64, at 32 flags u32.
    cByteView GetStandardInformation() const;
    // Whether Windows first has to fetch data of the file, from a cloud or a tape, when somebody reads it.
    bool IsFetchedWhenRead() const;
    // From $STANDARD_INFORMATION, else from the $FILE_NAME.
    sNtfsTimes GetTimes(const cNtfsFileName &name) const;

    // Where a part of an attribute stands in the record.
    uint64_t GetOffsetOf(cByteView part) const { return static_cast<uint64_t>(part.Data() - bytes_.data()); }

    // How many bytes of it stand before the first sector of the record that was lost or is older than the
    // rest.
    uint64_t CountWhole(cByteView part) const;

    // What is in use of the record, for those who need more of its head.
    cByteView GetBytes() const { return cByteView(bytes_).Sub(0, cByteView(bytes_).U32(24)); }

private:
    std::vector<uint8_t> bytes_;
    uint64_t wholeBytes_ = 0;
};

} // namespace tessaro
