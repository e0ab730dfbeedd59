// A program that this one starts for work that may crash or never end. The two share one socket, which is the
// child's descriptor 0; it inherits nothing else. Its own side is in platform/confined.h.

#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

namespace tessaro::platform {

class cChildProgram {
public:
    // With no environment but the one setting, "NAME=value". Null when it cannot be started.
    static std::unique_ptr<cChildProgram> Start(std::string path, std::string setting);
    cChildProgram(int id, int socket) : id_(id), socket_(socket) {}
    cChildProgram(const cChildProgram &) = delete;
    cChildProgram &operator=(const cChildProgram &) = delete;
    // Ends it, whatever it is doing.
    ~cChildProgram();

    // How many bytes were moved, which is 0 when patience ended first. Nothing when the child has ended.
    std::optional<size_t> Send(std::span<const uint8_t> bytes, std::chrono::milliseconds patience);
    std::optional<size_t> Receive(std::span<uint8_t> bytes, std::chrono::milliseconds patience);

private:
    const int id_;
    const int socket_;
};

} // namespace tessaro::platform
