// Scans of test images on the road that the program takes, and ways to spoil an image before.

#pragma once

#include "fs/detection/detect_manager.h"
#include "fs/ntfs/mft_record.h"
#include "scan/core/uni_scan.h"
#include "scan/store/virtual_rfs.h"
#include "scan/workers/scan_workers.h"
#include "support/fs/listing.h"
#include "support/images.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <optional>
#include <string>
#include <vector>

namespace tessaro {

// Where the fields that the tests change stand: in the head of an MFT record, in an attribute, and in an
// entry of an attribute list.
namespace record_field {
enum : size_t {
    kUpdateSequence = 4, // where the array stands
    kLogSequence = 8,
    kSequence = 16,
    kLinks = 18,
    kAttributes = 20, // where the first one stands
    kFlags = 22,      // bit 0: in use
    kUsedSize = 24,
    kAllocatedSize = 28,
    kBaseRecord = 32,
    kNumber = 44,
};
} // namespace record_field

namespace attribute_field {
enum : size_t {
    kType = 0,
    kLength = 4,
    kIsNonResident = 8,
    kValueSize = 16, // of a resident one
    kValue = 20,
    kFirstVcn = 16, // of any other, as all that follow
    kLastVcn = 24,
    kRunList = 32,
    kAllocatedSize = 40,
    kSize = 48,
    kWrittenSize = 56,
    kHead = 64, // its length
};
} // namespace attribute_field

namespace list_entry_field {
enum : size_t { kType = 0, kLength = 4, kName = 7, kFirstVcn = 8, kRecord = 16 };
} // namespace list_entry_field

using cLines = std::vector<std::string>;
enum class eMounted { No, Yes };

class cPatientPerson : public cProgressNotifyTarget {
public:
    bool ReportPercent(double) override { return true; }
};

class cNtfsScanTest : public testing::Test {
protected:
    // Where the images have the first record of their table.
    static constexpr size_t kTable = 16384;
    static constexpr size_t kRecord = 1024;
    static constexpr size_t kFirstFile = 64;
    static constexpr size_t kMirror = 12280 * size_t{kBlockSize}; // of the image "ntfs"

    void Open(const std::string &image) { disk = OpenImage(image); }
    uint8_t *At(size_t place) { return &disk->Bytes()[place]; }
    uint8_t *Record(uint32_t number) { return At(kTable + number * kRecord); }
    void Wipe(size_t place, size_t length) { std::fill_n(At(place), length, uint8_t{0}); }
    void WipeBootSectors()
    {
        Wipe(0, kBlockSize);
        Wipe(disk->Bytes().size() - 8 * kBlockSize, 8 * kBlockSize);
    }

    // As file systems do: the record still tells everything, but the next file will have it.
    void Delete(uint32_t number)
    {
        uint8_t *record = Record(number);
        ++record[record_field::kSequence];
        record[record_field::kLinks] = 0;
        record[record_field::kFlags] &= 0xFE;
    }

    // As if it had last been changed some minutes later.
    static void ChangeLater(uint8_t *record)
    {
        constexpr size_t kChangeTime = 16; // in units of 100 ns; its byte 4 counts in 7 minutes
        cNtfsMftRecord known;
        ASSERT_TRUE(known.Load({record, kRecord}));
        ++record[known.GetOffsetOf(known.GetStandardInformation()) + kChangeTime + 4];
    }

    // What was written later; zeros are what it does not use.
    void WriteOver(size_t place, const std::string &image)
    {
        constexpr size_t kBlock = 4096;
        const std::unique_ptr<cMemoryIO> later = OpenImage(image);
        const std::span<const uint8_t> bytes = later->Bytes();
        disk->Bytes().resize(std::max(disk->Bytes().size(), place + bytes.size()));
        for (size_t at = 0; at < bytes.size(); at += kBlock) {
            const auto block = bytes.subspan(at, kBlock);
            if (std::ranges::any_of(block, [](uint8_t byte) { return byte != 0; }))
                std::ranges::copy(block, At(place + at));
        }
    }

    // The number of an object on the volume as it was.
    uint32_t NumberOf(std::u16string_view path)
    {
        sPartRecord whole(*disk, 0, static_cast<uint64_t>(disk->GetBlockCount()));
        const auto volume = cVFSDetectManager().Detect(whole);
        return static_cast<uint32_t>(volume->FindObjectByPath(path, 0).value().id);
    }

    std::vector<sScanResultEntry> &Scan(eMounted mounted = eMounted::No)
    {
        scan.reset();
        range.emplace(*disk, firstBlock, static_cast<uint64_t>(disk->GetBlockCount()) - firstBlock);
        if (mounted == eMounted::Yes)
            range->SetExtension(cVFSDetectManager().Detect(*range));
        scan.emplace(GetScanWorkers());
        scan->EnableFSType(eFsType::Ntfs);
        scan->Run(*range, settings, nullptr);
        return scan->GetResults();
    }

    // What people had on the volume. Encrypted files do not read as those of a mounted volume.
    static cLines WithoutSystemFiles(cLines lines)
    {
        std::erase_if(lines, [](const std::string &line) {
            return line.find("\t$") != std::string::npos || line.find("encrypted") != std::string::npos;
        });
        return lines;
    }
    static cLines ListFound(const sScanResultEntry &found)
    {
        return WithoutSystemFiles(ListFileSystem(*found.fileSystem));
    }
    static cLines ListWritten(const std::string &image) { return WithoutSystemFiles(ListOfImage(image)); }

    // Those that tell what is known of the object; all of them when there is none.
    static uint16_t FlagsOf(const sScanResultEntry &found, std::u16string_view path)
    {
        const auto object = found.fileSystem->FindObjectByPath(path, kNoObject);
        return object ? found.fileSystem->GetObjectFlags(*object) & ~vrfs_flag::kLinked : UINT16_MAX;
    }

    std::unique_ptr<cMemoryIO> disk;
    uint64_t firstBlock = 0; // of what is scanned
    sScanSettings settings;
    cPatientPerson person;
    std::optional<sPartRecord> range;
    std::optional<cUniRScan> scan;
};

} // namespace tessaro
