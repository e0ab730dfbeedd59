//    0  u8   the mode, 1 or 4 (option 0)
//    2  u32  the value of mode 1 (option 1 in that mode)
//    6  u32  option 3
//   18  u32  the value of mode 4 (option 2, and option 1 in that mode)
//
// The other options are a byte each, and the byte behind one is cleared when it is set.

#include "io/devices/stabilizer_settings.h"

#include "base/byte_view.h"

#include <algorithm>
#include <cstring>

namespace tessaro {
namespace {

constexpr uint8_t kFirstMode = 1, kSecondMode = 4;
constexpr size_t kFirstValue = 2, kSecondValue = 18;
constexpr int32_t kModeOption = 0, kInvertedOption = 6, kPatternOption = 12;

struct sByteOption {
    int32_t option;
    size_t at;
    uint8_t valueCount;
    std::array<uint8_t, 3> stored = {0, 1, 2}; // for each value
};

constexpr sByteOption kByteOptions[] = {
    {4, 22, 2}, {5, 24, 3},  {kInvertedOption, 26, 2, {1, 0}},   {7, 32, 2}, {8, 34, 2},
    {9, 58, 2}, {10, 64, 2}, {kPatternOption, 50, 3, {7, 1, 6}},
};

const sByteOption *FindByteOption(int32_t option)
{
    const auto *found = std::ranges::find(kByteOptions, option, &sByteOption::option);
    return found != std::end(kByteOptions) ? found : nullptr;
}

} // namespace

cStabilizerSettings::cStabilizerSettings()
{
    bytes[0] = 5;
    bytes[66] = 0xFE;
    bytes[67] = 0xFF;
}

std::optional<uint64_t> cStabilizerSettings::Get(int32_t option) const
{
    if (option == kModeOption)
        return IsInSecondMode();
    if (const size_t at = PlaceOfNumber(option))
        return cByteView(bytes).U32(at);
    const sByteOption *field = FindByteOption(option);
    if (!field)
        return std::nullopt;
    const uint8_t stored = bytes[field->at];
    if (option != kPatternOption)
        return option == kInvertedOption ? stored == 0 : stored;
    for (const size_t value : {0, 2, 1}) // the pattern with the most bits first
        if ((stored & field->stored[value]) == field->stored[value])
            return value;
    return std::nullopt;
}

bool cStabilizerSettings::Set(int32_t option, uint64_t value)
{
    if (option == kModeOption)
        return SetMode(value);
    if (const size_t at = PlaceOfNumber(option); at != 0 && value <= UINT32_MAX) {
        PutNumber(at, static_cast<uint32_t>(value));
        return true;
    }
    const sByteOption *field = FindByteOption(option);
    if (!field || value >= field->valueCount)
        return false;
    bytes[field->at] = field->stored[value];
    bytes[field->at + 1] = 0;
    return true;
}

bool cStabilizerSettings::IsInSecondMode() const { return bytes[0] == kSecondMode; }

// The value of the mode goes along into the other one.
bool cStabilizerSettings::SetMode(uint64_t value)
{
    if (value > 1)
        return false;
    if (value == 0 && bytes[0] == kSecondMode) {
        PutNumber(kFirstValue, cByteView(bytes).U32(kSecondValue));
        PutNumber(kSecondValue, 120000);
    } else if (value == 1 && bytes[0] == kFirstMode) {
        PutNumber(kSecondValue, cByteView(bytes).U32(kFirstValue));
        PutNumber(kFirstValue, 0);
    }
    bytes[0] = value == 0 ? kFirstMode : kSecondMode;
    bytes[1] = 0;
    return true;
}

size_t cStabilizerSettings::PlaceOfNumber(int32_t option) const
{
    switch (option) {
    case 1:
        return IsInSecondMode() ? kSecondValue : kFirstValue;
    case 2:
        return kSecondValue;
    case 3:
        return 6;
    default:
        return 0;
    }
}

void cStabilizerSettings::PutNumber(size_t at, uint32_t value) { std::memcpy(&bytes[at], &value, 4); }

} // namespace tessaro
