#include "platform/desktop/awake.h"

#include "support/screen.h"
#include "support/sleepers.h"

#include <optional>

namespace tessaro::platform {
namespace {

TEST(Awake, HoldsTheMachineAndWhicheverDesktopThereIs)
{
    for (const char *desktop :
         {"org.gnome.SessionManager", "org.freedesktop.PowerManagement", "org.freedesktop.ScreenSaver"}) {
        const cSleepers sleepers(desktop);
        // Optional, so that it can end before the sleepers that are asked about it.
        std::optional<cAwake> awake(std::in_place);
        EXPECT_TRUE(Eventually([&] { return sleepers.AreHeld(); })) << desktop;
        awake.reset();
        EXPECT_TRUE(Eventually([&] { return sleepers.AreFree(); })) << desktop;
    }
}

// Here, for an answer that never comes.
TEST(Awake, WaitsForNobody)
{
    const cSleepers sleepers("");
    const cAwake awake;
}

} // namespace
} // namespace tessaro::platform
