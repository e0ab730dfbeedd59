// Copies from a file system in memory to a folder that is gone afterwards.

#pragma once

#include "copyout/scripted_owner.h"
#include "support/failing_io.h"
#include "support/fs/fake_vfs.h"
#include "support/temporary_folder.h"

#include "base/text/utf8.h"
#include "platform/files.h"

#include <gtest/gtest.h>

#include <map>

namespace tessaro {

class cCopyTest : public testing::Test {
protected:
    cCopyTest() : record(disk, 0, 1000) { files.Mount(record); }

    cFSObject Root() { return *files.GetObjectById(cFakeVFS::kRootId); }
    cFSObject Object(std::u16string_view path) { return *files.FindObjectByPath(path, cFakeVFS::kRootId); }
    std::u16string Target() const { return HostToWideText(folder / "target"); }

    // Everything to Target(), and waits for the end.
    void Copy(sCopyTask task = {})
    {
        Begin(std::move(task));
        EXPECT_TRUE(owner.finished.WaitFor(std::chrono::seconds(60)));
        job.Stop();
    }
    void Begin(sCopyTask task = {})
    {
        if (task.sources.empty())
            task.sources = {Root()};
        if (task.target.empty())
            task.target = Target();
        ASSERT_TRUE(job.Configure(owner, std::move(task)));
    }

    // Every file and link below a folder with its content, every empty folder, by their paths.
    std::map<std::string, std::string> Found(const std::string &below = "target") const
    {
        std::map<std::string, std::string> found;
        const std::filesystem::path top = folder / below;
        for (const auto &entry : std::filesystem::recursive_directory_iterator(top)) {
            const std::string path = entry.path().lexically_relative(top);
            if (entry.is_symlink())
                found[path] = "-> " + std::filesystem::read_symlink(entry.path()).native();
            else if (entry.is_regular_file())
                found[path] = ContentOf(entry.path());
            else if (std::filesystem::is_empty(entry.path()))
                found[path + "/"];
        }
        return found;
    }

    cFailingIO disk{4000};
    sPartRecord record;
    cFakeVFS files;
    cTemporaryFolder folder{FolderInMemory()};
    cScriptedOwner owner;
    cCopyFilesJob job; // stops before the owner goes
};

} // namespace tessaro
