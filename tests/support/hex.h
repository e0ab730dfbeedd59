// Bytes written down in a test: FromHex("00ff12").

#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace tessaro {

inline std::vector<uint8_t> FromHex(std::string_view text)
{
    std::vector<uint8_t> bytes;
    for (size_t at = 0; at < text.size(); at += 2)
        bytes.push_back(static_cast<uint8_t>(std::stoi(std::string(text.substr(at, 2)), nullptr, 16)));
    return bytes;
}

} // namespace tessaro
