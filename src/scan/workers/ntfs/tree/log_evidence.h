// What the journal of a volume, "$LogFile", still tells of files whose records are gone: where their data
// lay, what they were called and how long they were.
//
// The journal is a ring of pages, and each page may be the last that is left of its time. So the log records
// are not followed from one to the next: every place of a page is looked at, and what looks like one of the
// few operations that tell of files is taken for it.
//
// A page has 4096 bytes: "RCRD", see fs/ntfs/sector_ends.h, then log records, each at a multiple of 8:
//
//   0    u64  its number, which grows with every change of the volume
//   24   u32  length from 48 on                     32   u32  1 for an operation
//   48        the operation:
//     0   u16  what to do to repeat it, at 2 to undo it     18  u16  where in the attribute
//     4   u16  where the data for that stands, from here,   20  u16  sectors into the cluster of a table
//              at 6 its length; at 8 and 10 for undoing     24  u64  cluster of the table
//     14  u16  how many clusters it changes, whose numbers u64 stand from 32 on; then that data

#pragma once

#include "fs/core/object_handle.h"
#include "scan/workers/ntfs/tree/volume_builder.h"

#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <vector>

namespace tessaro::ntfs_scan {

class cLogEvidence {
public:
    // The indexes are all that the scan has found, in the order of the disk.
    cLogEvidence(cVolumeBuilder &builder, const sVolumeCandidate &volume,
                 const std::vector<sFoundIndex> &indexes);

    // False when nobody wants the result any more.
    bool Read(cObjectHandle &log, cProgressNotifyTarget &progress);
    // Makes files of what was read, but for those that the volume has already.
    void MakeFiles();
    // Folders that it tells of; their names stand here.
    std::vector<sFoundFolder> &GetFolders() { return folders_; }

private:
    struct sLogName {
        uint64_t reference = 0; // to the file
        uint64_t number = 0;    // of the log record
        uint64_t modified = 0;  // times of Windows; 0 when they are not told
        uint64_t accessed = 0;
        uint64_t created = 0;
        uint64_t changed = 0; // when the record was
        uint64_t parent = 0;  // reference, or 0
        uint64_t size = 0;
        _guardchar<char16_t> name;
        uint32_t attributes = 0;
        uint8_t nameSpace = 0;
        bool isUsed = false;
    };
    struct sLogData {
        uint64_t number = 0;
        uint64_t size = 0;
        cExtentMap runs;
    };
    void ReadPage(cByteView page);
    // Each of these looks for one operation, and answers how many bytes need not be looked at any more; 0
    // when it is not there. The bytes go on to the end of the page.
    size_t TakeJournalEntry(cByteView operation, uint64_t number);
    size_t TakeRuns(cByteView operation, uint64_t number);
    size_t TakeSize(cByteView operation, uint64_t number);
    size_t TakeRootEntry(cByteView operation, uint64_t number);
    size_t TakeRecord(cByteView bytes);
    size_t TakeIndexEntry(cByteView logRecord);

    sLogName &AddName(sLogName name);
    sLogName &AddIndexName(uint64_t number, uint64_t reference, const cNtfsFileName &name);
    bool AddData(uint64_t record, sLogData data, bool isUndone);
    std::optional<uint64_t> RecordOf(cByteView operation) const;
    cExtentMap RunsOf(cByteView list) const;

    sLogName *FindName(uint64_t record, uint64_t number);
    uint64_t FindSize(uint64_t record, const sLogData &data, const sLogName &name) const;
    sVRFSEntry EntryOf(const sLogName &name);

    cVolumeBuilder &builder_;
    const sVolumeCandidate &volume_;
    const std::vector<sFoundIndex> &indexes_;

    std::multimap<uint64_t, sLogName> names_;                 // by record
    std::map<std::pair<uint64_t, int64_t>, sLogData> data_;   // by record and where it begins
    std::map<std::pair<uint64_t, uint64_t>, uint64_t> sizes_; // by record and number
    std::vector<sFoundFolder> folders_;
    std::deque<_guardchar<char>> folderNames_;
};

} // namespace tessaro::ntfs_scan
