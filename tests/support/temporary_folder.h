// A folder for the files of one test, which is gone afterwards.

#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>

namespace tessaro {

class cTemporaryFolder {
public:
    explicit cTemporaryFolder(const std::filesystem::path &parent = std::filesystem::temp_directory_path())
    {
        std::string name = parent / "tessaro-XXXXXX";
        // Writes the real name over the X's in place, and gives the folder to its owner alone.
        if (mkdtemp(name.data()) == nullptr)
            throw std::runtime_error("no temporary folder: " + name);
        path_ = name;
    }
    // A copy would remove the same folder a second time.
    cTemporaryFolder(const cTemporaryFolder &) = delete;
    cTemporaryFolder &operator=(const cTemporaryFolder &) = delete;
    ~cTemporaryFolder()
    {
        // Takes errors without throwing, as a destructor must.
        std::error_code ignored;
        std::filesystem::remove_all(path_, ignored);
    }

    const std::string &Path() const { return path_; }
    // Binds tighter than +, so "'" + folder / "disk" + "'" needs no brackets.
    std::string operator/(const std::string &name) const { return path_ + '/' + name; }

private:
    std::string path_;
};

// A parent for tests that would wait for the disk time and again.
inline std::filesystem::path FolderInMemory()
{
    const std::filesystem::path memory = "/dev/shm";
    // Falls back to the usual place where there is no /dev/shm.
    return std::filesystem::is_directory(memory) ? memory : std::filesystem::temp_directory_path();
}

inline std::string ContentOf(const std::string &path)
{
    // A file that cannot be opened reads as empty.
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

inline void WriteContent(const std::string &path, std::string_view content)
{
    // Replaces former content; the stream closes at the end of the statement.
    std::ofstream(path, std::ios::binary) << content;
}

} // namespace tessaro
