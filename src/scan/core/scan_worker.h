// A scan reads a range of sectors once and shows it to all its workers. Each worker knows one family of file
// systems by their structures: it notes where it saw them, and makes file systems of its notes in the end.
//
//   Attach            once, before anything else
//   MapIntactVolume   only when the range holds a mounted file system of the worker's kind
//   ScanSectors       for each chunk, in ascending order
//   BuildResults      after the last chunk
//   CollectResults    then, also when BuildResults failed half-way
//
// Each call has a guard of its own: an exception costs this worker this one call, and the others nothing.
// Sectors have 512 bytes and are counted from the first one of the range, whatever the file system says.

#pragma once

#include "base/byte_view.h"
#include "base/job.h"
#include "fs/core/space/free_space.h"
#include "io/base_io.h"
#include "scan/core/scan_result.h"
#include "scan/core/scan_settings.h"

#include <algorithm>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

namespace tessaro {

class cFileIOTarget;
class cVFS;
class sPartRecord;

// Sectors to be examined, and some behind them, in which a structure may go on that begins in the chunk.
// Those come again as the next chunk. Sectors that could not be read are zeros.
class cScanChunk {
public:
    // `data` holds both; the bits of the map from `firstBit` on are clear for what could not be read.
    cScanChunk(const uint8_t *data, uint64_t first, uint32_t count, uint32_t lookAhead,
               const cBitMap &readMap, uint64_t firstBit = 0)
        : data_(data), first_(first), count_(count), lookAhead_(lookAhead), readMap_(readMap),
          firstBit_(firstBit)
    {
    }

    uint64_t GetFirstSector() const { return first_; }
    uint32_t GetCount() const { return count_; }         // at most 8192
    uint32_t GetLookAhead() const { return lookAhead_; } // at most 256
    uint64_t GetEnd() const { return first_ + count_ + lookAhead_; }

    // The bytes from sector `i` of the chunk to the end of the look-ahead.
    cByteView From(uint32_t i) const
    {
        return cByteView(data_, size_t{kBlockSize} * (count_ + lookAhead_)).Sub(uint64_t{kBlockSize} * i);
    }
    // Whether sectors hold what stands on the disk, from sector `i` of the chunk on.
    bool WasRead(uint32_t i, uint32_t count = 1) const
    {
        return readMap_.CountSetRun(firstBit_ + i, firstBit_ + i + count) == count;
    }

private:
    const uint8_t *data_;
    uint64_t first_;
    uint32_t count_;
    uint32_t lookAhead_;
    const cBitMap &readMap_;
    uint64_t firstBit_;
};

// What becomes of the volume that MapIntactVolume took over when results are built.
enum class eImported {
    HandOver = 0, // it becomes one of the results
    Keep = 1,     // a copy of it does, so that the results can be built once more
};

class cVRFSUniScanWorker {
public:
    // May run long after the scan, on another thread, when ScanSectors did not come back in time.
    virtual ~cVRFSUniScanWorker() = default;

    // The range stays where it is until the results are collected; what is needed of the settings is copied.
    // False: this worker has nothing to do here.
    virtual bool Attach(sPartRecord &source, const sScanSettings &settings) = 0;

    // Takes over every object of a file system that is still whole, as a result of its own, and answers which
    // allocation units it uses: the scan leaves them out, and reads everything behind the last one. When
    // there is no answer the worker is replaced by a new one, and the whole range is read.
    virtual std::optional<sFreeSpaceHolder> MapIntactVolume(cVFS & /*mounted*/,
                                                            cProgressNotifyTarget & /*progress*/)
    {
        return std::nullopt;
    }

    // One chunk at a time, on any thread, while other workers examine the same bytes. Chunks need not be
    // adjacent. Every sector of the disk passes here: no lock, no allocation and no copy for one that holds
    // nothing of interest. The source is not read.
    virtual void ScanSectors(const cScanChunk &chunk) = 0;
    // Whether a structure that it has noted begins in these sectors. Not while the worker scans.
    virtual bool IsRangeClaimed(uint64_t /*firstSector*/, uint64_t /*sectorCount*/) const { return false; }

    // Makes file systems of what was seen, reading from the source what it needs; the disk may be gone by
    // then. The files that are known by their content are null when nobody looked for them. Reporting is
    // cheap enough to be done for each record. When it answers false, nobody wants the results any more.
    virtual void BuildResults(const cFileByTypeInfoProvider *fileTypes, cProgressNotifyTarget &progress,
                              eImported imported) = 0;
    // Hands over the file systems that were built, but for those whose root folder is empty.
    virtual std::vector<sScanResultEntry> CollectResults() = 0;

    // Adds the files that belong to no file system. The list holds what all workers have handed over.
    virtual void BuildRawResults(std::vector<sScanResultEntry> & /*results*/,
                                 cProgressNotifyTarget & /*progress*/)
    {
    }
    // The file signatures that the raw worker found, for the other workers; null for those.
    virtual const cFileByTypeInfoProvider *GetFileTypes() const { return nullptr; }

    // What was seen so far, for a later session. Not while the worker scans or builds.
    virtual bool SaveState(cFileIOTarget & /*stream*/) const { return false; }
    virtual bool LoadState(cFileIOTarget & /*stream*/) { return false; }
};

// A line of the table of workers.
struct sScanWorkerKind {
    eFsType type;
    int loadWeight; // how costly ScanSectors is beside that of the others
    std::unique_ptr<cVRFSUniScanWorker> (*make)();
    std::string_view name = {};        // on a command line
    int ordinal = 0;                   // where workers are listed
    std::vector<eFsType> aliases = {}; // further types of file systems that it finds

    bool Serves(eFsType other) const { return other == type || std::ranges::count(aliases, other) != 0; }
};

} // namespace tessaro
