#include "platform/places.h"

#include "support/temporary_folder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <unistd.h>

using namespace tessaro;
using namespace tessaro::platform;

TEST(Places, AreWhereFilesCanBeKept)
{
    const std::vector<sMountedPlace> places = MountedPlaces();
    const auto root = std::ranges::find(places, "/", &sMountedPlace::path);
    ASSERT_NE(root, places.end());
    EXPECT_GT(root->size, 0u);
    for (const sMountedPlace &place : places) {
        EXPECT_FALSE(place.path.starts_with("/proc") || place.path.starts_with("/sys")) << place.path;
        EXPECT_EQ(std::ranges::count(places, place.path, &sMountedPlace::path), 1) << place.path;
    }
}

TEST(Places, AreForbiddenWherePeopleMayNotWrite)
{
    constexpr uid_t kNobody = 65534;
    const auto look = [] {
        if (geteuid() == 0 && seteuid(kNobody) != 0)
            _exit(2);
        const bool isRight = FileSystemOf("/")->isForbidden && FileSystemOf("/not/there")->isForbidden &&
                             !FileSystemOf("/tmp")->isForbidden &&
                             !FileSystemOf("/tmp/not/there")->isForbidden;
        _exit(isRight ? 0 : 1);
    };
    EXPECT_EXIT(look(), testing::ExitedWithCode(0), "");
}

TEST(Places, KnowWhatFileSystemHoldsAPath)
{
    const auto system = FileSystemOf("/proc/not there");
    ASSERT_TRUE(system);
    EXPECT_EQ(system->type, "proc");
    EXPECT_EQ(system->mountPath, "/proc");

    const cTemporaryFolder folder;
    const auto own = FileSystemOf(folder / "not there");
    ASSERT_TRUE(own);
    EXPECT_GT(own->size, own->free);
}

TEST(Places, CanBeMadeOwnByACommandWhateverTheirName)
{
    // For the shells of today, fish among them; and no key that breaks off the line reaches the terminal.
    const std::string command = CommandToMakeOwnFolder("/media/it's $HOME; `x`\\\x03\n");
    EXPECT_TRUE(command.ends_with(R"( '/media/it'\''s $HOME; `x`'\\''$'\003'''$'\012''')")) << command;
}

TEST(Places, AreNotMadeOwnWhereAProgramOfThePersonCouldPutALinkInTheWay)
{
    constexpr uid_t kNobody = 65534;
    const auto look = [] {
        if (geteuid() == 0 && seteuid(kNobody) != 0)
            return 2;
        const cTemporaryFolder own;
        return CommandToMakeOwnFolder(own / "of root/new").empty() &&
                       !CommandToMakeOwnFolder("/mnt/new").empty()
                   ? 0
                   : 1;
    };
    EXPECT_EXIT(_exit(look()), testing::ExitedWithCode(0), "");
}
