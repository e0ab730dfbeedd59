// Commands that go past the system to the drive itself.

#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <system_error>
#include <vector>

namespace tessaro::platform {

struct sScsiRequest {
    std::span<const uint8_t> command;  // 6 to 16 bytes
    std::span<uint8_t> fromDrive = {}; // at most one of these two
    std::span<const uint8_t> toDrive = {};
    uint32_t timeout = 10; // in seconds
};

struct sScsiAnswer {
    std::error_code error; // the command did not reach the drive, or it did not answer in time
    uint8_t status = 0;
    std::array<uint8_t, 32> sense{};
    uint8_t senseLength = 0;
    size_t transferred = 0; // as the drive says, which may be wrong after an error
};

enum class eNvmePage : uint32_t { Controller, Namespace, Health };

// To an open device.
sScsiAnswer SendScsi(int device, const sScsiRequest &request);
// Empty when there is no such page or no answer; errno says why.
std::vector<uint8_t> ReadNvmePage(int device, eNvmePage page);

} // namespace tessaro::platform
