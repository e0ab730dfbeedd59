// An image of 4 GiB in the page cache, to be read as fast as memory gives it.

#pragma once

#include "io/flat_io.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>

namespace tessaro {

constexpr uint64_t kImageBytes = uint64_t{4} << 30;

// A file that is there for as long as the program runs, and was read once.
class cImage {
public:
    cImage()
    {
        std::ofstream(path_).put(0);
        std::filesystem::resize_file(path_, kImageBytes);
        Cat();
    }
    ~cImage() { std::filesystem::remove(path_); }

    void Cat() const
    {
        if (std::system(("cat " + path_ + " > /dev/null").c_str()) != 0)
            std::abort();
    }
    std::unique_ptr<cBaseIO> Open() const
    {
        auto image = std::make_unique<cFlatIO>();
        if (!image->Open(cNamedFileResource(std::u16string(path_.begin(), path_.end())), true))
            std::abort();
        return image;
    }

private:
    const std::string path_ = std::filesystem::temp_directory_path() / "tessaro-bench.img";
};

inline const cImage &Image()
{
    static const cImage image;
    return image;
}

} // namespace tessaro
