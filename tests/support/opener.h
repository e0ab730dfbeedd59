// Takes the place of xdg-open, and writes down how it was called.

#pragma once

#include "platform/machine.h"
#include "support/temporary_folder.h"

#include <string>
#include <thread>
#include <unistd.h>

namespace tessaro {

class cOpener {
public:
    cOpener()
    {
        const std::string program = folder_ / "xdg-open";
        WriteContent(program, "#!/bin/sh\n"
                              "cd '" +
                                  folder_.Path() +
                                  "'\n"
                                  "printf '%s|' \"$#\" \"$1\" \"$(id -u)\" \"$HOME\" > calling\n"
                                  "mv calling call\n");
        std::filesystem::permissions(program, std::filesystem::perms(0755));
        std::filesystem::permissions(folder_.Path(), std::filesystem::perms::all);
        setenv("PATH", (folder_.Path() + ":" + path_).c_str(), 1);
    }
    cOpener(const cOpener &) = delete;
    cOpener &operator=(const cOpener &) = delete;
    ~cOpener() { setenv("PATH", path_.c_str(), 1); }

    // Waits for a call, and answers its number of arguments, the first of them, the user and their home, with
    // a
    // '|' behind each.
    std::string Call() const
    {
        for (int i = 0; i < 2000 && access((folder_ / "call").c_str(), F_OK) != 0; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        return ContentOf(folder_ / "call");
    }

protected:
    const cTemporaryFolder folder_;

private:
    const std::string path_ = platform::Environment("PATH").value_or("");
};

} // namespace tessaro
