// The block of settings of a USB stabilizer, as its driver hands it out and takes it back, and the numbered
// options that stand in it. What they do is known to the driver.

#pragma once

#include <array>
#include <cstdint>
#include <optional>

namespace tessaro {

class cStabilizerSettings {
public:
    // The block that asks the driver for its settings.
    cStabilizerSettings();

    std::optional<uint64_t> Get(int32_t option) const;
    // False, and no change, for an unknown option or a value out of its range.
    bool Set(int32_t option, uint64_t value);

    std::array<uint8_t, 256> bytes{};

private:
    bool IsInSecondMode() const;
    bool SetMode(uint64_t value);
    // Where an option of 32 bits stands; 0 for the others.
    size_t PlaceOfNumber(int32_t option) const;
    void PutNumber(size_t at, uint32_t value);
};

} // namespace tessaro
