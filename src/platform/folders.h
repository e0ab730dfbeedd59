// Open folders, for writing many files into a place that others may change meanwhile.
//
// Everything happens below the folder that was opened, by one name at a time, so a path may be as long as it
// likes, no link that lies there leads anywhere else, and when the disk is taken away nothing is written to
// what its mount point hides.

#pragma once

#include "platform/files.h"

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

namespace tessaro::platform {

// Unix time, UTC. Few file systems let anyone set it.
void SetCreationTime(const cFile &file, int64_t time);
// Whether the file's extended attributes arrive as named streams, as other systems see them.
bool HoldsNamedStreams(const cFile &file);

// The writing of all that a file system still keeps in memory. It can take minutes, and goes on when nobody
// waits for its end any more.
class cFileSystemSync {
public:
    // Nothing while it goes on. An error is also that of earlier writes, since the folder was opened.
    std::optional<std::error_code> WaitFor(std::chrono::milliseconds time);

private:
    friend class cFolder;

    cFile answer_;
    std::optional<std::error_code> result_;
};

class cFolder {
public:
    cFolder() = default;
    // Links in the path are followed.
    static cFolder Open(const std::string &path, std::error_code &error);

    bool IsOpen() const { return file_.IsOpen(); }
    // Whether the path still leads to this folder.
    bool IsAt(const std::string &path) const;
    // For its times and attributes.
    cFile &AsFile() { return file_; }
    const cFile &AsFile() const { return file_; }

    // --- What it holds
    //
    // A name with a '/' in it, "." and ".." are refused. What is made fails when anything has the name.

    cFolder OpenFolder(const std::string &name, std::error_code &error) const; // not through a link
    cFolder MakeFolder(const std::string &name, std::error_code &error) const;
    cFile MakeFile(const std::string &name, std::error_code &error) const;
    std::error_code MakeLink(const std::string &name, const std::string &target) const;
    // A further name of a file that lies in another folder, or in this one.
    std::error_code MakeHardLink(const std::string &name, const cFolder &folder,
                                 const std::string &existing) const;

    // Of everything in it, in no order. Those behind a failure are missing.
    std::vector<std::string> Names() const;
    // Of a link itself.
    sFileInfo InfoOf(const std::string &name) const;
    std::error_code SetTimesOf(const std::string &name, const sFileTimes &times) const;

    std::error_code Rename(const std::string &name, const cFolder &to, const std::string &newName) const;
    // Takes the place of another file in one step.
    std::error_code Replace(const std::string &name, const std::string &replaced) const;
    std::error_code RemoveFile(const std::string &name) const;
    std::error_code RemoveFolder(const std::string &name) const;

    // Brings everything that was written to its file system so far to the disk.
    cFileSystemSync SyncFileSystem() const;

private:
    explicit cFolder(int descriptor) : file_(descriptor) {}

    cFile file_;
};

} // namespace tessaro::platform
