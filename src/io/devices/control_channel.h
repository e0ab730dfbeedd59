// The private requests of a driver that is not the system's own: a number, a buffer in and a buffer out.
//
// No such driver exists for Linux, so no channel opens unless one was installed here.

#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

namespace tessaro {

// Open for as long as it lives.
class cControlChannel {
public:
    virtual ~cControlChannel() = default;
    // Answers how many bytes came back; nothing when the request failed. The two buffers may be the same.
    virtual std::optional<size_t> Control(uint32_t code, std::span<const uint8_t> input,
                                          std::span<uint8_t> output) = 0;
};

class cControlDriver {
public:
    virtual ~cControlDriver() = default;
    // To one of the driver's own devices, or to a disk. Null when there is none of that path.
    virtual std::unique_ptr<cControlChannel> Open(std::string_view path) = 0;
};

// Not owned; null for none.
void InstallControlDriver(cControlDriver *driver);
std::unique_ptr<cControlChannel> OpenControlChannel(std::string_view path);

} // namespace tessaro
