// What ddrescue could not read of a failing disk. In the image that it makes, such places are zeros; its map
// tells them from zeros of the disk.

#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace tessaro {

// In bytes.
struct sUnreadPlace {
    uint64_t first;
    uint64_t end;
    friend bool operator==(const sUnreadPlace &, const sUnreadPlace &) = default;
};

// By the map that lies beside the image: "disk.map" beside "disk.img". In their order; none where there is no
// map. Nothing when the map is that of another image.
std::optional<std::vector<sUnreadPlace>> ReadRescueMap(const std::string &image, uint64_t imageSize);

} // namespace tessaro
