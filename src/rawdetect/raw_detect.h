// Tells which kind of file begins at a sector.
//
// Each sector goes through three stages. Binary files are known by their signatures, and a hit there ends the
// examination. Otherwise a sector that reads as UTF-16 text is shown to the kinds of such text, and one that
// reads as 8-bit text to those. Every stage has its built-in kinds (types/type_table.cpp) and may have custom
// ones (scan_signature.h).
//
// A text file states no length, so the detector follows its text from sector to sector until it ends.
//
// A detector serves one thread at a time.

#pragma once

#include "base/byte_view.h"
#include "rawdetect/header_storage.h"
#include "rawdetect/scan_signature.h"
#include "rawdetect/type_ids.h"
#include "rawdetect/types/chunk_search.h"

#include <array>
#include <map>
#include <optional>
#include <vector>

namespace tessaro {

// Which kinds a stage tries, and in which order.
struct sRawDetectOptions {
    bool builtInFirst = true;
    bool builtInsEnabled = true;
};

// What a scan has seen so far. Every header is there, also one that lies inside another file.
struct sRawFindings {
    static constexpr int kSizeBits = 60;
    // A flag: no header states this size. It leads to the zeros that fill the room up to the next header.
    static constexpr uint8_t kUpToZeros = 8;

    std::map<uint64_t, uint32_t> headers; // sector to type
    std::map<uint64_t, uint64_t> sizes;   // sector to the size of the file there, with 4 flags above it
    cRunMap textRuns;                     // in bytes; each begins at a header
    cRunMap wideTextRuns;
    cRunMap scannedRuns; // in sectors

    // Both are 0 where none is known.
    uint32_t GetTypeAt(uint64_t sector) const;
    uint64_t GetSizeAt(uint64_t sector) const; // as its header states it
    // The sector where nothing but zeros begins, up to this header or end of the scan; or that place itself.
    uint64_t GetDataEndBefore(uint64_t sector) const;
};

class cIRawDetect {
public:
    cIRawDetect() { NumberTypes(); }

    // --- The kinds

    // Begins anew: forgets the custom kinds, and all that was found.
    void NumberTypes();
    // Copies of the definitions take the place of the custom kinds. Each stage has ids for 1000 of them.
    void SetCustomSignatures(const cScanSignatures &definitions);
    void ClearCustomSignatures();

    // Empty for an unknown id. The extension has no dot; a mere group has none.
    std::u16string_view GetDescriptionById(uint32_t type) const;
    std::u16string_view GetExtensionById(uint32_t type) const;
    // The signature above a custom one, or kCustomFolderType; 0 for all others.
    uint32_t GetCustomParentId(uint32_t type) const;
    // The first kind that has this extension, in any case; or 0.
    uint32_t TypeIdByExtension(std::u16string_view extension) const;

    // --- Detection
    //
    // The data begins with the sector's 512 bytes. The more follows, the finer some kinds are told apart.

    // The type of the file that begins here, or 0. Nothing is recorded.
    uint32_t ReportAtSector(cByteView data, uint64_t sector, sRawDetectOptions options = {});
    // Records what begins or goes on here.
    void DetectAtSector(cByteView data, uint64_t sector, sRawDetectOptions options = {});
    // To be told of every sector, after its detection, whether it holds nothing but zeros.
    void FollowZeros(uint64_t sector, bool isZeros);
    // A size of 0 is unknown.
    void RecordHeader(uint32_t type, uint64_t sector, uint64_t size = 0, uint8_t sizeFlags = 0);
    void RecordScannedRuns(bool records) { recordsScannedRuns_ = records; }
    bool RecordsScannedRuns() const { return recordsScannedRuns_; }

    // --- What was found

    const sRawFindings &GetFindings() const { return findings_; }
    void SetFindings(sRawFindings findings) { findings_ = std::move(findings); }
    std::optional<uint64_t> NextHeaderAfter(uint64_t sector) const;
    // Moves the headers and the scanned runs into the storage, and tells it the extensions.
    void ExportTypeTables(cIRawUniStorage &storage);

private:
    struct sCustomSet {
        cScanSignatures forest;
        std::vector<const cScanSignature *> byId;
    };
    struct sSector;
    struct sText;

    const cScanSignature *FindCustom(uint32_t type) const;
    void CopyCustomSignature(const cScanSignature &definition, cScanSignature *parent, eRawContent content);
    void RegisterExtension(std::u16string_view extension, uint32_t type);

    sRawMatch Match(eRawContent content, const sSector &sector);
    std::optional<sText> ExamineWideText(const sSector &sector);
    std::optional<sText> ExamineText(const sSector &sector);
    void RecordText(const sText &text, uint64_t sector, cRunMap &runs);
    void RecordScanned(uint64_t sector);

    std::array<sCustomSet, 3> customSets_; // by eRawContent
    std::map<_guardchar<char16_t>, uint32_t, std::less<>> typesByExtension_;

    sRawFindings findings_;
    bool recordsScannedRuns_ = false;
    bool isWideRunBigEndian_ = false; // of the run that began last
    uint64_t zeroSectors_ = 0;        // since the last one that holds something
    cChunkSearch search_;
};

} // namespace tessaro
