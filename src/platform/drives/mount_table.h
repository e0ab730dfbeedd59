// What the kernel has mounted where.

#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace tessaro::platform {

struct sMount {
    std::string device; // "8:1"; "0:35" for a file system that stands on no single device
    std::string path;
    std::string type;
    std::string source; // as it was given when it was mounted
    std::string options;

    // The value of an option, empty when there is none.
    std::string Option(std::string_view name) const;
    // Whether its files are kept on another machine, so far as the type tells.
    bool IsOnNetwork() const;
    // Whether that one may run Windows, which refuses some names.
    bool MayBeOfWindows() const;
    bool IsInMemory() const;

    // The file manager of a desktop keeps all shares that it has opened behind one mount, each in a folder
    // there. The share that holds a path is a file system of its own.
    bool HoldsShares() const;
    sMount ShareWith(std::string_view pathInside) const;
};

// In the order of their mounting: those that a path leads to, not what others cover. There is always one at
// "/".
std::vector<sMount> ReadMountTable(const std::string &file = "/proc/self/mountinfo");

// Some characters are written as a mark and `digits` digits: "\\040" by the kernel, "\\x20" by udev.
std::string Unescape(std::string_view text, std::string_view mark, size_t digits, int base);

// Whether the path is the folder or lies somewhere below it.
bool IsInside(std::string_view path, std::string_view folder);

} // namespace tessaro::platform
