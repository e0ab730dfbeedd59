// What a scan learned of the sectors where files begin, kept for the explorer: it tells from this whether the
// data of a recovered file looks like what its name promises.
//
//   if (const auto *extension = fileSystem.GetRecord().Find<cRawFileHeaderMapStorageExtension>())
//       header = extension->GetStorage()->GetHeaderType(dataStart / 512);
//
// Sectors have 512 bytes and are counted from the first one of the scanned range.

#pragma once

#include "base/text/text.h"
#include "storage/part_extension.h"

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

namespace tessaro {

// From where a run begins to how long it is.
using cRunMap = std::map<uint64_t, uint64_t>;

// The run that holds the place, or the map's end.
cRunMap::const_iterator FindRunAt(const cRunMap &runs, uint64_t place);

// All results of one scan share it, and any thread may list any of them. cIRawDetect::ExportTypeTables fills
// it before that.
class cIRawUniStorage {
public:
    struct sHeader {
        uint32_t type = 0;
        bool wasScanned = false; // tells "no known file begins here" from "nobody has looked"
        friend bool operator==(const sHeader &, const sHeader &) = default;
    };

    sHeader GetHeaderType(uint64_t sector) const;
    // Notes what was found out later; 0 for a sector where nothing known begins. False, and nothing is noted,
    // for a type that has no extension here.
    bool SetHeaderType(uint64_t sector, uint32_t type);

    // In lower case, without a dot; empty for an unknown type.
    std::u16string_view GetExtensionById(uint32_t type) const;
    // Of an extension in lower case; 0 for an unknown one.
    uint32_t TypeIdByExtension(std::u16string_view extension) const;

private:
    friend class cIRawDetect;

    mutable std::mutex mutex_; // for the headers; the rest never changes
    std::map<uint64_t, uint32_t> headers_;
    cRunMap scannedRuns_;
    std::map<_guardchar<char16_t>, uint32_t, std::less<>> typesByExtension_;
    std::map<uint32_t, _guardchar<char16_t>> extensionsByType_;
};

// Hangs the storage on the scanned partition, and its clones on the partitions of the results.
class cRawFileHeaderMapStorageExtension : public cPartExtension {
public:
    static constexpr eExtension kKind = eExtension::RawFileHeaders;

    eExtension GetKind() const override { return kKind; }
    // Shares the storage; null when there is none.
    std::unique_ptr<cPartExtension> CloneExtension() const override;

    // An empty one takes the place of the one that is held.
    cIRawUniStorage &CreateStorage();
    // Null before one was created.
    const std::shared_ptr<cIRawUniStorage> &GetStorage() const { return storage_; }

private:
    std::shared_ptr<cIRawUniStorage> storage_;
};

} // namespace tessaro
