// The disks and mounts of a machine that a test makes up:
//
//   cMachine machine;
//   machine.Plug("pci0000:00/ata1/block/sda", "8:0", {{"diskseq", "1"}});
//   machine.Mount("21 1 8:1 / / rw - ext4 /dev/sda1 rw\n");
//   platform::cDrives drives(machine.Root());

#pragma once

#include "support/temporary_folder.h"

#include <map>
#include <string>

namespace tessaro {

// A machine made of files: what its kernel would show below /sys, /proc and /dev.
class cMachine {
public:
    // A device at its place below /sys/devices, with files in its folder. It begins with its own name.
    void Plug(const std::string &place, const std::string &number,
              const std::map<std::string, std::string> &files, int size = 2048)
    {
        const std::filesystem::path name = std::filesystem::path(place).filename();
        const std::string device = folder_ / "sys/devices/" + place;
        std::filesystem::create_directories(device);
        for (const auto &[file, content] : files) {
            std::filesystem::create_directories(std::filesystem::path(device + '/' + file).parent_path());
            WriteContent(device + '/' + file, content);
        }
        if (!files.contains("size"))
            WriteContent(device + "/size", std::to_string(size) + '\n');
        Link("sys/class/block" / name, device);
        Link("sys/dev/block/" + number, device);
        if (!files.contains("partition"))
            Link("sys/block" / name, device);

        std::filesystem::create_directories(folder_ / "dev");
        Write("dev/" + name.native(), name.native(), size);
    }

    // A file of that many blocks that begins with this text.
    void Write(const std::string &file, const std::string &text, int size = 2048)
    {
        WriteContent(folder_ / file, text);
        std::filesystem::resize_file(folder_ / file, size_t{512} * static_cast<size_t>(size));
    }

    void Unplug(const std::string &place)
    {
        std::filesystem::remove_all(folder_ / "sys/devices/" + place);
        std::filesystem::remove(folder_ / "dev/" + std::filesystem::path(place).filename().native());
    }

    void Mount(const std::string &table)
    {
        std::filesystem::create_directories(folder_ / "proc/self");
        WriteContent(folder_ / "proc/self/mountinfo", table);
    }

    void Link(const std::filesystem::path &from, const std::filesystem::path &to)
    {
        const std::filesystem::path link = folder_ / from.native();
        std::filesystem::create_directories(link.parent_path());
        std::filesystem::remove(link);
        std::filesystem::create_symlink(to.is_absolute() ? to : std::filesystem::path(folder_ / to.native()),
                                        link);
    }

    std::string Root() const { return folder_.Path(); }

private:
    cTemporaryFolder folder_;
};

} // namespace tessaro
