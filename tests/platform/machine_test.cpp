/*
 * Checks what the program learns from the machine, namely clock offsets and language, and how it
 * starts other programs for the person. The time tests set a zone through cInTimeZone and compare
 * with localtime_r or with moments worked out by hand. The others use cOpener, whose Call() tells
 * how the program was started: the number of arguments, the first argument, then the user and the
 * home folder, parted by bars.
 */
#include "platform/machine.h"

#include "platform/program.h"
#include "support/opener.h"
#include "support/time_zone.h"

#include <gtest/gtest.h>

#include <chrono>
#include <ctime>
#include <thread>

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace tessaro::platform {
namespace {

// The answers are remembered in stretches; around a change of the clocks the memory must not smear.
TEST(Machine, KnowsTheUtcOffsetOfEveryMoment)
{
    for (const char *zone : {kBerlin, kNewYork, kKolkata}) {
        const cInTimeZone here(zone);
        // 400 days cover every change of the clocks in a year. A step one second short of half an
        // hour shifts the moments against the full hours, so that they do not all fall on the same
        // minutes.
        for (time_t moment = 1396000000; moment < 1396000000 + 400 * 86400; moment += 1799) {
            tm local;
            localtime_r(&moment, &local);
            ASSERT_EQ(UtcOffsetAt(moment), local.tm_gmtoff) << zone << " " << moment;
        }
    }
}

TEST(Machine, FindsTheMomentOfALocalTime)
{
    const cInTimeZone berlin(kBerlin);
    const time_t forward = 1427590800; // 2015-03-29 01:00 UTC, 2:00 becomes 3:00
    const time_t back = 1445734800;    // 2015-10-25 01:00 UTC, 3:00 becomes 2:00
    const struct {
        const char *what;
        int64_t local;
        // Local times are seconds counted as if the local clock showed UTC; Berlin is 3600 ahead
        // in winter and 7200 in summer. The skipped 2:30 is forward + 5400 and is read with the
        // winter offset, giving forward + 1800. The 2:30 that comes twice could be back - 1800 or
        // back + 1800, and the later one is expected.
        int64_t utc;
    } cases[] = {
        {"before the clocks go forward", forward + 3599, forward - 1},
        {"a time that they skip", forward + 3600 + 1800, forward + 1800},
        {"after it", forward + 7200, forward},
        {"before the hour that comes twice", back + 3599, back - 3601},
        {"in that hour", back + 3600 + 1800, back + 1800},
        {"after it", back + 7200, back + 3600},
    };
    for (const auto &[what, local, utc] : cases)
        EXPECT_EQ(LocalToUtc(local), utc) << what;
}

TEST(Machine, ReadsTheLanguageFromTheLocale)
{
    const struct {
        const char *locale;
        const char *language;
    } cases[] = {
        {"ru_RU.UTF-8", "ru_RU"}, {"de", "de"}, {"sr_RS@latin", "sr_RS"}, {"C.UTF-8", ""}, {"POSIX", ""}};
    for (const auto &[locale, language] : cases) {
        setenv("LC_ALL", locale, 1);
        EXPECT_EQ(Language(), language) << locale;
    }
    unsetenv("LC_ALL");
}

class OpenForPersonTest : public testing::Test, protected cOpener {};

TEST_F(OpenForPersonTest, PassesOneArgumentAndLeavesNoZombie)
{
    // A shell would split this name at the blanks and the semicolon and run the part in brackets;
    // it must arrive as one argument.
    const std::string file = folder_ / "My files; touch harm $(touch harm)";
    WriteContent(file, "");
    ASSERT_TRUE(OpenForPerson(file));
    EXPECT_EQ(Call(), "1|" + file + "|" + std::to_string(geteuid()) + "|" + HomeFolder() + "|");
    // -1 means that there are no children at all; 0 would mean one still running, and a process id
    // one that had ended uncollected.
    EXPECT_EQ(waitpid(-1, nullptr, WNOHANG), -1) << "a child is left";
}

TEST_F(OpenForPersonTest, OpensAddressesAndExistingPathsOnly)
{
    for (const char *refused : {"/bin/ls -l", "/media/gone/My files", "xdg-open", "", "--help",
                                "file:///etc/passwd", "javascript:alert(1)", "https://"})
        EXPECT_FALSE(OpenForPerson(refused)) << refused;
    ASSERT_TRUE(OpenForPerson("HTTPS://example.org/a b"));
    EXPECT_TRUE(Call().starts_with("1|HTTPS://example.org/a b|"));
}

TEST_F(OpenForPersonTest, RunsACommandLineWithoutAShell)
{
    for (const char *refused : {"", " ", "no-such-program a", "xdg-open \"a b"})
        EXPECT_FALSE(RunCommandLine(refused)) << refused;
    // The quotes keep the blank, the backslash and the dollar sign in one argument. The semicolon
    // and "b" are plain arguments, which makes three.
    ASSERT_TRUE(RunCommandLine("xdg-open \"a\\ $HOME\"  ; b"));
    EXPECT_TRUE(Call().starts_with("3|a\\ $HOME|"));
}

TEST_F(OpenForPersonTest, SaysWhenThereIsNoProgramForIt)
{
    // The program starts well and fails only after a tenth of a second, so OpenForPerson must wait
    // for its exit code.
    WriteContent(folder_ / "xdg-open", "#!/bin/sh\nsleep 0.1\nexit 3\n"); // its answer when it knows none
    EXPECT_FALSE(OpenForPerson("https://example.org"));
    setenv("PATH", (folder_ / "empty").c_str(), 1);
    EXPECT_FALSE(OpenForPerson("https://example.org"));
}

} // namespace
} // namespace tessaro::platform
