// What the person chose for a scan, and what its workers may ask for.

#pragma once

#include "base/text/code_pages.h"
#include "rawdetect/name_check.h"
#include "storage/fs_type.h"

#include <cstdint>
#include <string_view>

namespace tessaro {

class cScanSignatures;

// The files that were known by their content, so that a worker can tell whether a file begins where a found
// record says so.
class cFileByTypeInfoProvider {
public:
    virtual ~cFileByTypeInfoProvider() = default;

    // The type of the file that begins at this sector of the source; 0 when none is known there.
    virtual uint32_t GetTypeAt(uint64_t sector) const = 0;
    // The type that a name's extension stands for, or 0.
    virtual uint32_t TypeIdByFileName(std::u16string_view name) const = 0;
    virtual std::u16string_view GetExtensionById(uint32_t type) const = 0;

    bool HasHeaderAt(uint64_t sector) const { return GetTypeAt(sector) != 0; }
    bool IsTypeAt(uint64_t sector, uint32_t type) const { return type != 0 && GetTypeAt(sector) == type; }
    // Whether a file of that name was recognised there. Where none was, MayBeginWith tells more.
    bool BeginsAsNamed(uint64_t sector, std::u16string_view name) const
    {
        const uint32_t type = GetTypeAt(sector);
        return type != 0 && IsCompatible(name, GetExtensionById(type));
    }
};

// What the scanner was doing with a worker when it failed.
enum class eScanFault {
    Build = 0,
    MapVolume = 1,
    Attach = 2,
    ScanSectors = 3, // by an exception, or by never coming back
    BuildRaw = 4,
    Collect = 5,
};

// Hears of workers that failed; the log hears of them in any case. Several threads may call at once.
class cScanErrorSink {
public:
    virtual ~cScanErrorSink() = default;
    // The sectors are those of the chunk, look-ahead included, when the worker was scanning.
    virtual void ReportFault(eScanFault what, eFsType worker, uint64_t firstSector, uint64_t sectorCount) = 0;
};

enum class eRawMode {
    Off = 0,
    Detect = 1, // know the files by their content, for the others to ask
    Build = 2,  // and list those that belong to no file system
};

struct sScanSettings {
    // In which 8-bit names are written.
    int dosCodePage = 866;
    int windowsCodePage = 1250;
    int unixCodePage = kUtf8CodePage;
    bool jfsNamesAreInCodePage = false; // those that are stored byte by byte; else they are UTF-8

    int threadCount = 0;          // for the workers; 0: as many as the machine has to spare
    bool restoresRecycled = true; // recycled files get their former places back as well

    bool findsFat12 = false;
    bool keepsVolumesWithoutFiles = false; // NTFS volumes of which only system files were found
    bool readsNtfsLog = true;              // for names and runs that are found nowhere else
    bool readsMountedIndexes = false;      // of a mounted NTFS volume, for names that its records lack
    bool readsSnapshots = true;            // of a mounted APFS container

    eRawMode rawMode = eRawMode::Detect;
    bool usesOwnSignaturesFirst = true;
    bool usesOwnSignatures = true;
    bool namesFromContent = true;
    bool recordsScannedRuns = false;
    const cScanSignatures *customSignatures = nullptr; // further kinds of files, beside our own

    cScanErrorSink *errors = nullptr;
};

} // namespace tessaro
