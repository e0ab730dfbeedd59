// SCSI commands to a drive, and what it says when it refuses one.

#pragma once

#include "platform/drives.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace tessaro {

// The reason of a refusal; all zero when there is none.
struct sSenseSummary {
    uint8_t responseCode = 0;
    uint8_t key = 0;
    uint8_t code = 0;      // ASC
    uint8_t qualifier = 0; // ASCQ
};

enum class eSenseClass {
    Good = 0,
    NotReady = 1,
    InvalidOperationCode = 2,
    InvalidField = 3,
    IllegalRequest = 4,
    NoMedium = 6,
    BecomingReady = 7,
    UnitAttention = 8,
    MediumError = 9,
    Other = 10,
    Aborted = 11,
};

sSenseSummary SummarizeSense(const platform::sScsiAnswer &answer);
eSenseClass ClassifySense(const sSenseSummary &sense);
// The sector at which the command failed, when the drive names one.
std::optional<uint64_t> FailedSector(const platform::sScsiAnswer &answer);
// The drive got the command and did it.
bool Succeeded(const platform::sScsiAnswer &answer);

bool StartStopUnit(const platform::cDrive &drive, bool start, uint32_t timeout);

// The standard answer, 36 bytes; empty when there is none.
std::vector<uint8_t> Inquiry(const platform::cDrive &drive);
// A page of vital product data, with its head; empty when the drive has no such page.
std::vector<uint8_t> InquiryPage(const platform::cDrive &drive, uint8_t page);
// A page of the log with the values counted so far, with its head; empty when the drive has no such page.
std::vector<uint8_t> LogSense(const platform::cDrive &drive, uint8_t page);

// How many sectors the drive has replaced since it was made.
std::optional<uint64_t> CountGrownDefects(const platform::cDrive &drive);

struct sScsiCapacity {
    uint64_t sectors;
    uint32_t sectorSize;
};
std::optional<sScsiCapacity> ReadCapacity(const platform::cDrive &drive);

// Whole sectors. A disk with more than 2^32 sectors is asked with long commands, if it knows them.
struct sScsiRange {
    uint64_t first;
    uint32_t count;
    bool isOnLargeDisk;
};
platform::sScsiAnswer ReadSectors(const platform::cDrive &drive, const sScsiRange &range,
                                  std::span<uint8_t> data, uint32_t timeout);
platform::sScsiAnswer WriteSectors(const platform::cDrive &drive, const sScsiRange &range,
                                   std::span<const uint8_t> data, uint32_t timeout);

} // namespace tessaro
