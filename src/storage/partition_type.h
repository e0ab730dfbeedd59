// What a partition table says that a partition is for. Each kind of table has a range of its own in one space
// of codes: 0 to 255 are the type bytes of the MBR, 256 and more BSD and Unix slices, 288 and more the Apple
// map, 24449 and more GPT and what volume managers tell. 512 to 24448 are free; the kind of a slice is a
// byte. A partition without a type has 0, and one with a type that we do not know kUnknown.

#pragma once

#include <cstdint>
#include <string_view>

namespace tessaro {

namespace partition_type {
constexpr uint16_t kFat12 = 1;
constexpr uint16_t kFat16 = 4;
constexpr uint16_t kNtfs = 7;
constexpr uint16_t kFat32 = 11;
constexpr uint16_t kLdm = 66;
constexpr uint16_t kLinuxSwap = 130;
constexpr uint16_t kLinuxLvm = 142;
constexpr uint16_t kFreeBsd = 165;
constexpr uint16_t kProtective = 0xEE; // the whole disk, as an MBR before a GPT shows it
constexpr uint16_t kEfiSystem = 239;
constexpr uint16_t kLinuxRaid = 253;
constexpr uint16_t kMasterBootRecord = 255;
constexpr uint16_t kSlice = 256; // and the kind of the slice
constexpr uint16_t kUfs = 263;
constexpr uint16_t kBoot = 269;
constexpr uint16_t kBsdSwap = 24449;
constexpr uint16_t kMicrosoftReserved = 24450;
constexpr uint16_t kGptBasic = 24451;
constexpr uint16_t kLdmMetadata = 24452;
constexpr uint16_t kLvm = 24480;
constexpr uint16_t kIso9660 = 24832;
constexpr uint16_t kWholeStorage = 32764;
constexpr uint16_t kUnknown = 32767;
} // namespace partition_type

std::u16string_view GetPartitionTypeName(uint16_t type);

// Whether it holds a chain of further partitions.
bool IsExtendedPartitionType(uint16_t type);

} // namespace tessaro
