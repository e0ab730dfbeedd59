// What is kept of a record of a master file table that the scan came across: all that a file is made of. The
// record itself is never read again, so it does not matter whether the disk is still there.
//
// There may be tens of millions of them. Each takes 64 bytes here; names, runs and the like are packed into
// pages that all records share. They are parts that follow each other, each with its kind as its first byte:
//
//   a name              folder (0 for that of the record), size, flags, text
//   a small value       name, bytes; of an encrypted file's keys, and of data that has lost a sector of the
//                       record, not these but their places in the record, each an u16 and its length u16
//   data in clusters    name, first cluster, size, how much was never written, unit, run list as on the disk
//
// A number has 7 bits in each byte, the lowest first, and bit 7 where more of it follows. Bytes stand behind
// their number, and texts are UTF-8.

#pragma once

#include "fs/core/reading/extent_map.h"
#include "fs/ntfs/mft_record.h"
#include "scan/workers/ntfs/found/shared_pages.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <string_view>
#include <vector>

namespace tessaro::ntfs_scan {

// A reference to a record: its number, and in the upper 16 bits which of the files it is that had this number
// one after the other.
constexpr uint64_t MakeReference(uint64_t number, uint16_t sequence)
{
    return number | uint64_t{sequence} << 48;
}

constexpr uint32_t kVolumeRecord = 3;
constexpr uint64_t kRootNumber = 5;
constexpr uint32_t kBadClustersRecord = 8;
constexpr uint64_t kFirstUserNumber = 24; // those below belong to the file system itself
constexpr uint32_t kNoNumber = UINT32_MAX;
// Between the ids of objects that had the same record one after the other.
constexpr uint64_t kNextVersion = uint64_t{1} << 32;

// Something that a record says of its file.
struct sFoundPart {
    // In the order in which a record has them.
    enum eKind : uint8_t {
        End,
        Name,  // and the folder that it stands in
        Label, // of the volume
        Data,  // of the file, or a named stream
        Index, // of a folder
        ReparsePoint,
        EfsKeys, // what an encrypted file needs to be opened; where they stand in the record, if they do
    };

    eKind kind = End;
    bool isResident = true;
    bool hasPlaces = false; // the value tells where in the record the bytes stand
    std::string_view name;
    uint64_t folder = 0;   // of a name: a reference
    uint32_t flags = 0;    // of a name: those of $FILE_NAME
    cByteView value;       // the data itself, or its run list
    uint64_t firstVcn = 0; // of data that lies in clusters
    uint64_t size = 0;     // with the name it is only given for a file whose data may be kept elsewhere
    uint64_t written = 0;  // what lies behind it was never written
    uint8_t unit = 0;      // clusters that are compressed together, as a power of two
    uint64_t record = 0;   // the byte of the disk where the record begins

    // Where on the disk those places are; what was lost, at the end, has none.
    cExtentMap MapPlaces() const;
};

struct sFoundRecord {
    enum eFlag : uint16_t {
        kInUse = 0x01, // by a file that exists
        kIsFolder = 0x02,
        kIsExtension = 0x04, // of another record, which had no room for all that is to say of its file
        kHidden = 0x08,
        kSystem = 0x10,
        kHasReparsePoint = 0x20,
        kHasExtensions = 0x40,
        kIsInTable = 0x80,    // stands where the table of its volume has it; others are older copies
        kIsMisplaced = 0x100, // its volume is not known: the data does not lie where it would be on this one
        kIsFetchedWhenRead = 0x200, // some of its data may only be in a cloud
    };
    static constexpr uint16_t kNoVolume = UINT16_MAX;

    uint64_t sector = 0;
    uint64_t owner = 0;   // reference to the folder of its first name, or to the record that it extends
    uint64_t version = 0; // the later, the larger
    uint64_t changed = 0; // when the record was, in the units of Windows
    cSharedPages::sPlace parts;
    uint32_t modified = kNoTime;
    uint32_t accessed = kNoTime;
    uint32_t created = kNoTime;
    uint32_t number = kNoNumber; // old records do not know it; it follows from their place
    uint16_t sequence = 0;       // as other records refer to its file, be it deleted or not
    uint16_t flags = 0;
    uint16_t volume = kNoVolume; // to which it was found to belong
    uint8_t sectors = 0;
    uint8_t clusterShift = 0; // the cluster size of its volume as a power of two, when its data tells

    bool Is(uint16_t flag) const { return (flags & flag) != 0; }
    uint32_t Size() const { return sectors * 512u; }
    uint32_t ClusterSize() const { return clusterShift == 0 ? 0 : 1u << clusterShift; }
    uint64_t End() const { return sector + sectors; }
    uint64_t Reference() const { return MakeReference(number, sequence); }
    // Whether the other record is a copy or an older state of this one.
    bool IsSameFileAs(const sFoundRecord &other) const
    {
        return Reference() == other.Reference() && created == other.created && created != kNoTime;
    }
};
static_assert(sizeof(sFoundRecord) == 64);

// The parts of a record, one after the other.
class cFoundParts {
public:
    cFoundParts(const sFoundRecord &record, cByteView packed) : record_(record), packed_(packed) {}
    std::optional<sFoundPart> Next();

private:
    uint64_t Number();
    cByteView Bytes();

    const sFoundRecord &record_;
    cByteView packed_;
};

// All MFT records that were found, in the order of the disk.
class cFoundRecords {
public:
    // Keeps what the record says that begins with these bytes. Null when it is none, does not end before they
    // do, or says nothing that a file could be made of. What is answered stays where it is.
    sFoundRecord *Add(uint64_t sector, cByteView bytes);
    // The same for a record that was taken apart in an earlier session.
    void Add(sFoundRecord record, cByteView packedParts);
    // The record that was added last, or tried.
    const cNtfsMftRecord &GetLast() const { return last_; }

    uint32_t GetCount() const { return static_cast<uint32_t>(records_.size()); }
    sFoundRecord &operator[](uint32_t index) { return records_[index]; }
    const sFoundRecord &operator[](uint32_t index) const { return records_[index]; }
    // The first one that begins with the sector or behind it.
    uint32_t FindFrom(uint64_t sector) const;
    void Sort() { std::ranges::sort(records_, {}, &sFoundRecord::sector); }

    cByteView GetPackedParts(const sFoundRecord &record) const;
    cFoundParts PartsOf(const sFoundRecord &record) const;
    // The first part of this kind and name. With the kind Name, the name is not compared.
    std::optional<sFoundPart> FindPart(const sFoundRecord &record, sFoundPart::eKind kind,
                                       std::string_view name = {}) const;
    // The first cluster of a file's data, or of a folder's index; 0 when there is none.
    uint64_t FirstClusterOf(const sFoundRecord &record) const;
    // Nobody will ask for the parts of the record again.
    void Forget(const sFoundRecord &record)
    {
        pages_[record.Is(sFoundRecord::kIsExtension)].GiveBack(record.parts);
    }

private:
    void CollectNames();
    void ReadTimes(sFoundRecord &record) const;
    void PackParts(sFoundRecord &record);

    std::deque<sFoundRecord> records_;
    std::array<cSharedPages, 2> pages_; // those of extensions by themselves: they are needed for longer
    cNtfsMftRecord last_;
    std::vector<cNtfsFileName> names_;
    std::vector<uint8_t> packed_;
};

} // namespace tessaro::ntfs_scan
