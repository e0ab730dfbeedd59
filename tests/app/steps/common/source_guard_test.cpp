/*
 * Checks what MayWriteTo does with two difficult places: one that does not answer is refused, and
 * one in memory is left to the person. The calls are posted, so that the test can answer the
 * dialogs and then wait for the result. Both tests pass themselves over where the machine cannot
 * offer such a place.
 */
#include "app/steps/common/source_guard.h"

#include "platform/places.h"
#include "support/app/copy_stage.h"

#include <fcntl.h>
#include <unistd.h>

namespace tessaro {
namespace {

class SourceGuard : public CopyStage {};

// Its server takes no request. Only the administrator can mount, and no other program is to meet this one.
TEST_F(SourceGuard, RefusesAPlaceThatDoesNotAnswer)
{
    const int server = open("/dev/fuse", O_RDWR | O_CLOEXEC);
    const std::string options = "fd=" + std::to_string(server) + ",rootmode=40000,user_id=0,group_id=0";
    // The order counts: nothing is mounted before this process has mounts of its own.
    if (server < 0 || !GetOwnMounts() || mount("dead", target.c_str(), "fuse", 0, options.c_str()) != 0)
        GTEST_SKIP() << "needs the right to mount";
    Run([&] {
        std::optional<bool> mayWrite;
        Post([&] { mayWrite = MayWriteTo(GetForm(), HostToWideText(target), files.GetRecord()); });
        Find(u"Waiting for this place");
        Answer(u"does not answer", u"O");
        WaitFor([&] { return mayWrite.has_value(); });
        EXPECT_EQ(mayWrite, false);
    });
    // Detaching works even while a call still hangs in the mount. Closing the server then ends the
    // connection, and with it the requests that wait there.
    umount2(target.c_str(), MNT_DETACH);
    close(server);
}

TEST_F(SourceGuard, AsksBeforeAnythingIsSavedInMemory)
{
    const cTemporaryFolder memory(FolderInMemory());
    if (!platform::FileSystemOf(memory.Path())->isInMemory)
        GTEST_SKIP() << "no folder here lies in memory";
    InBothLanguages([&](const std::string &language) {
        // Both answers are tried, and the result has to follow them: text 1 agrees, text 2
        // declines.
        for (const bool isMeant : {false, true}) {
            std::optional<bool> mayWrite;
            Post([&] {
                mayWrite = MayWriteTo(GetForm(), HostToWideText(memory / "Recovered"), files.GetRecord());
            });
            Find(TextOf("nvw::cpdef", 47).substr(0, 20));
            Screenshot("source-guard-memory" + language);
            Answer(TextOf("nvw::cpdef", 47).substr(0, 20), TextOf("wyom::messages", isMeant ? 1 : 2));
            WaitFor([&] { return mayWrite.has_value(); });
            EXPECT_EQ(mayWrite, isMeant);
        }
    });
}

} // namespace
} // namespace tessaro
