/*
 * Tests the settings, which are kept as trees of named values, with one file in the folder for the
 * first part of a key. The tests set values through cWYAppConfig, save them and look at the result
 * through a second object, through the bytes of the file or through ReadConfigFile.
 * cWYAppFullConfig lays a person's values over shared ones. The later tests kill the program
 * between system calls, limit the size of files, and let several processes or threads save at
 * once, to show that a file is replaced whole and that saves are merged.
 */
#include "base/settings/keys.h"
#include "base/settings/wy_app_config.h"
#include "base/text/utf8.h"
#include "support/temporary_folder.h"

#include <gtest/gtest.h>

#include <csignal>
#include <thread>

#include <sys/ptrace.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace tessaro;
using namespace std::literals;

namespace {

class cSettingsFolder {
public:
    std::string FileOf(const std::string &section) const { return folder_ / section; }
    std::u16string Path() const { return HostToWideText(folder_.Path()); }

private:
    cTemporaryFolder folder_{FolderInMemory()};
};

// Runs the call in a process of its own, which never comes back from it.
template <class Call> pid_t InProcess(Call call)
{
    const pid_t process = fork();
    if (process == 0) {
        call();
        // Leaves without running the rest of the test, or the destructors and exit handlers that
        // belong to the parent.
        _exit(0);
    }
    return process;
}

} // namespace

TEST(Settings, KeepTheFormatOfTheirFiles)
{
    const cSettingsFolder folder;
    cWYAppConfig config;
    ASSERT_TRUE(config.Load(folder.Path()));
    EXPECT_TRUE(config.SetUInt32("vfs/recover/iraw", 1));
    EXPECT_TRUE(config.Save());
    // The first part of the key names the file and does not stand in it. Names inside are filled
    // up with zeros to a multiple of four, so recover takes 8 bytes and iraw 4.
    EXPECT_EQ(ContentOf(folder.FileOf("vfs")), "VYMC\0\0\1\10recover\0\0\0\1\4iraw\4\0\1\0\0\0\0\0\0"s);
}

TEST(Settings, ComeBackAsTheyWereSet)
{
    const cSettingsFolder folder;
    cWYAppConfig config;
    ASSERT_TRUE(config.Load(folder.Path()));
    config.SetUInt64("a/big", UINT64_MAX);
    config.SetUInt16("a/small", 0xFFFF);
    config.SetBinary("a/odd", "123456789"sv);
    config.SetString("a/text", u"é😀");
    // A setting may have a value and children at the same time.
    config.SetString("a/text/below", u"");
    config.SetUInt16("a/"s + std::string(251, 'n'), 251);
    // Filled up to a multiple of four, 251 becomes 252, but 254 would become 256, which the single
    // byte for the length cannot hold. Both names have to come back unchanged.
    config.SetUInt16("a/"s + std::string(254, 'n'), 254);
    ASSERT_TRUE(config.Save());

    cWYAppConfig again;
    ASSERT_TRUE(again.Load(folder.Path()));
    // All 64 bits are set, which reads as -1 in the signed result.
    EXPECT_EQ(again.GetInteger("a/big"), -1);
    EXPECT_EQ(again.GetInteger("a/small"), 0xFFFF);
    // Nine bytes are no integer of any size, so there is no number instead of a part of one.
    EXPECT_EQ(again.GetInteger("a/odd"), std::nullopt);
    EXPECT_EQ(again.GetInteger("a/text/below"), std::nullopt);
    EXPECT_EQ(again.GetString("a/text"), u"é😀");
    EXPECT_EQ(again.GetString("a/text/below"), u"");
    EXPECT_EQ(again.GetString("a/none"), std::nullopt);
    EXPECT_EQ(again.GetInteger("a/"s + std::string(251, 'n')), 251);
    EXPECT_EQ(again.GetInteger("a/"s + std::string(254, 'n')), 254);
}

TEST(Settings, GiveWhatStandsBeforeTheDamage)
{
    const std::string good = "VYMC\0\0\1\4a\0\0\0\2\0\7\0\0\1\4b\0\0\0\2\0\10\0\0\0"s;
    for (size_t length = 0; length <= good.size(); ++length) {
        const sConfigNode section = ReadConfigFile(good.substr(0, length));
        // The value of a ends with byte 16. A file cut before that gives no value for a, and one
        // cut later keeps it whatever is missing behind.
        EXPECT_EQ(section.children.contains("a") && !section.children.at("a").value.empty(), length >= 16);
    }
    EXPECT_TRUE(ReadConfigFile("VYMX\0\0\1\4a\0\0\0\2\0\7\0\0\0"s).children.empty());

    std::string twice = "VYMC\0\0"s;
    for (const char *child : {"b", "c"})
        twice += "\1\4a\0\0\0\0\0\1\4"s + child + "\0\0\0\2\0\7\0\0\0"s;
    // The same name twice at one level is read as one setting that has the children of both.
    EXPECT_EQ(ReadConfigFile(twice).children.at("a").children.size(), 2u);

    std::string deep = "VYMC\0\0"s;
    // A million settings, each inside the last, at five bytes apiece. Reading them, or destroying
    // the tree, with one call per level could exhaust the stack. Coming back at all is the whole
    // test.
    for (int level = 0; level < 1000000; ++level)
        deep += "\1\1a\0\0"s;
    ReadConfigFile(deep);
}

TEST(Settings, OfThePersonGoBeforeThoseForEveryone)
{
    const cSettingsFolder own, shared;
    cWYAppConfig administrator;
    administrator.Load(shared.Path());
    administrator.SetUInt32("vfs/enc/win", 1250);
    administrator.SetUInt32("vfs/enc/lin", 1252);
    administrator.SetString("nvw/save/to", u"/srv");
    ASSERT_TRUE(administrator.Save());

    cWYAppFullConfig config(shared.Path());
    ASSERT_TRUE(config.Load(own.Path()));
    EXPECT_EQ(config.GetInteger("vfs/enc/win"), 1250);
    config.SetUInt32("vfs/enc/win", 1252);
    // A child of one's own below vfs/enc/lin creates that setting without a value, which must not
    // hide the shared 1252.
    config.SetUInt16("vfs/enc/lin/reutf16", 1);
    EXPECT_TRUE(config.Save());
    EXPECT_EQ(config.GetInteger("vfs/enc/win"), 1252);
    EXPECT_EQ(config.GetInteger("vfs/enc/lin"), 1252);
    EXPECT_EQ(config.GetString("nvw/save/to"), u"/srv");
    // Saving wrote to the person's folder, so the shared value is as it was.
    EXPECT_EQ(administrator.GetInteger("vfs/enc/win"), 1250);
}

TEST(Settings, AreDeletedWithWhatIsBelowThemAndReverted)
{
    const cSettingsFolder folder;
    cWYAppConfig config;
    ASSERT_TRUE(config.Load(folder.Path()));
    EXPECT_FALSE(config.HasValue("a"));
    config.SetUInt16("a/b/old", 0x0201);
    config.SetUInt16("a/c", 3);
    ASSERT_TRUE(config.Save());
    // A section as a whole cannot be deleted, nor can something that is not there.
    EXPECT_FALSE(config.DeleteValue("a") || config.DeleteValue("a/absent"));

    EXPECT_TRUE(config.DeleteValue("a/b"));
    EXPECT_FALSE(config.HasValue("a/b/old"));
    EXPECT_TRUE(config.Revert());
    // Back from the disk with the low byte first: 0x0201 is stored as 1, 2.
    EXPECT_EQ(config.GetBinary("a/b/old"), (std::vector<uint8_t>{1, 2}));

    // Deleting and then setting something below the same name must both reach the disk: old goes,
    // while new and the untouched a/c stay.
    config.DeleteValue("a/b");
    config.SetUInt16("a/b/new", 4);
    ASSERT_TRUE(config.Save());
    cWYAppConfig later;
    ASSERT_TRUE(later.Load(folder.Path()));
    EXPECT_FALSE(later.GetBinary("a/b/old"));
    EXPECT_TRUE(later.HasValue("a/b/new") && later.HasValue("a/c"));
}

TEST(Settings, NameTheirChildrenAlsoWhileTheyChange)
{
    const cSettingsFolder shared;
    const cSettingsFolder own;
    cWYAppConfig administrator;
    ASSERT_TRUE(administrator.Load(shared.Path()));
    administrator.SetUInt16("a/shared", 1);
    ASSERT_TRUE(administrator.Save());
    cWYAppFullConfig config(shared.Path());
    ASSERT_TRUE(config.Load(own.Path()));
    config.SetUInt16("a/x", 1);
    config.SetUInt16("a/b", 1);

    std::string names;
    EXPECT_TRUE(config.EnumChildren("a", [&](std::string_view name) {
        names.append(name).append(" ");
        // Changes and saves the settings while they are being listed. The y that is added during
        // the first call is still named at the end.
        return config.SetUInt16("a/y", 1) && config.Save();
    }));
    // The shared names come first, then the person's own in the order of names.
    EXPECT_EQ(names, "shared b x y ");
    int calls = 0;
    // A callback that returns false ends the listing, and EnumChildren then returns false as well.
    EXPECT_FALSE(config.EnumChildren("a", [&calls](std::string_view) { return ++calls < 1; }));
    EXPECT_EQ(calls, 1);

    EXPECT_TRUE(config.GetBinary("a/shared"));
    // The result tells whether the person had a value of their own. The shared one is hidden all
    // the same, until Revert.
    EXPECT_FALSE(config.DeleteValue("a/shared")) << "the person had none";
    EXPECT_FALSE(config.HasValue("a/shared"));
    EXPECT_TRUE(config.Revert() && config.HasValue("a/shared"));
}

TEST(Settings, HaveDefaultsAndLimits)
{
    const cSettingsFolder folder;
    cWYAppConfig config;
    EXPECT_FALSE(config.SetUInt16("a/b", 1)) << "there is no folder yet";
    EXPECT_TRUE(config.GetFlag(settings::kScanByContent));
    ASSERT_TRUE(config.Load(folder.Path()));
    EXPECT_TRUE(config.GetFlag(settings::kScanByContent));
    config.SetUInt16(settings::kScanByContent, 2);
    // A stored 2 counts as off, while a missing value gives the default, which is on.
    EXPECT_FALSE(config.GetFlag(settings::kScanByContent));

    // A number out of range gives the default and not the nearest limit: 200000 holds 10000, but
    // 100000 is still allowed.
    for (const auto &[stored, holds] : {std::pair{0u, 10000}, {200000u, 10000}, {100000u, 100000}}) {
        config.SetUInt32(settings::kLogMaxEvents, stored);
        EXPECT_EQ(config.GetNumber(settings::kLogMaxEvents), holds);
    }
    config.SetUInt64(settings::kHexFragmentSize, 0);
    EXPECT_EQ(config.GetNumber(settings::kHexFragmentSize), int64_t{2} << 30);
}

TEST(Settings, LiveInThePersonsFolder)
{
    const cTemporaryFolder home;
    setenv("XDG_CONFIG_HOME", (home / "not/there/yet").c_str(), 1);
    cWYAppConfig config;
    // A name without a path stands for a folder below XDG_CONFIG_HOME, and the folders missing on
    // the way are created.
    EXPECT_TRUE(config.Load(u"vym"));
    config.SetUInt16("te/ui/splash", 0);
    EXPECT_TRUE(config.Save());
    EXPECT_TRUE(std::filesystem::exists(home / "not/there/yet/Kestrune/vym/te"));

    WriteContent(home / "file", "");
    setenv("XDG_CONFIG_HOME", (home / "file").c_str(), 1);
    EXPECT_FALSE(config.Load(u"vym"));
    // A failed Load also ends the use of the folder that was loaded before, so nothing can be set.
    EXPECT_FALSE(config.SetUInt16("te/ui/splash", 0));
    EXPECT_FALSE(config.Load(HostToWideText(home / "missing")));
    unsetenv("XDG_CONFIG_HOME");
}

// The disk changes by system calls only. So the program is stopped before and after each of them, and what
// then stands on the disk is what would be left of it if it was killed there.
TEST(Settings, SurviveBeingKilledAtAnyMoment)
{
    constexpr uint32_t kSaves = 50;
    const cSettingsFolder folder;
    const pid_t process = InProcess([&] {
        cWYAppConfig config;
        config.Load(folder.Path());
        // Asked for after Load, so that the stops begin with the first save. The SIGSTOP hands
        // control to the parent before any of it happens.
        ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
        raise(SIGSTOP);
        for (uint32_t number = 1; number <= kSaves; ++number) {
            config.SetUInt32("s/first", number);
            // The length runs through 100 to 600 and back to 0, so the file grows and shrinks, and
            // a mixture of an old and a new one would show.
            config.SetString("s/long", std::u16string(number % 7 * 100, u'x'));
            config.SetUInt32("s/last", number);
            config.Save();
        }
        raise(SIGKILL);
    });

    uint32_t saves = 0;
    std::string last;
    for (int status = 0; waitpid(process, &status, 0) == process && WIFSTOPPED(status);) {
        const std::string file = ContentOf(folder.FileOf("s"));
        // Different content means that a save has just become visible. It must be complete from
        // this first sight on.
        if (file != last) {
            ++saves;
            const sConfigNode section = ReadConfigFile(file);
            ASSERT_EQ(WriteConfigFile(section), file);
            // The first and the last value carry the number of the same save, so a file with parts
            // of two saves fails here.
            ASSERT_EQ(cByteView(section.children.at("first").value).U32(0), saves);
            ASSERT_EQ(cByteView(section.children.at("last").value).U32(0), saves);
            last = file;
        }
        // Lets the process run to the next entry into or return from a system call.
        ptrace(PTRACE_SYSCALL, process, nullptr, nullptr);
    }
    EXPECT_EQ(saves, kSaves);
}

TEST(Settings, SurviveAFullDisk)
{
    const cSettingsFolder folder;
    cWYAppConfig config;
    config.Load(folder.Path());
    config.SetUInt32("s/number", 1);
    ASSERT_TRUE(config.Save());
    const std::string before = ContentOf(folder.FileOf("s"));

    rlimit limit;
    getrlimit(RLIMIT_FSIZE, &limit);
    // Lowers the soft limit alone. The hard one stays, or the old limit could not be restored
    // afterwards.
    const rlimit small = {1000, limit.rlim_max};
    // Going over the limit would kill the process by this signal. When it is ignored, the write
    // fails with an error, much as on a full disk.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    setrlimit(RLIMIT_FSIZE, &small);
    config.SetString("s/text", std::u16string(2000, u'x'));
    // Checked after the limit is lifted, since the limit holds for whatever this process writes,
    // the test's own output included.
    const bool isSaved = config.Save();
    setrlimit(RLIMIT_FSIZE, &limit);
    std::signal(SIGXFSZ, handler);

    EXPECT_FALSE(isSaved);
    EXPECT_EQ(ContentOf(folder.FileOf("s")), before);
    // The change is still pending after the failed save, so saving again is enough to write it.
    EXPECT_TRUE(config.Save());
    EXPECT_GT(ContentOf(folder.FileOf("s")).size(), 2000u);
}

TEST(Settings, OfSeveralProgramsLoseNothing)
{
    const cSettingsFolder folder;
    constexpr int kPrograms = 4, kSaves = 30;
    const auto keyOf = [](int program, int save) {
        // Every program writes keys of its own, and s/same besides, so that they also meet in one
        // setting.
        return "s/" + std::to_string(program) + '/' + std::to_string(save);
    };
    std::vector<pid_t> processes;
    for (int program = 0; program < kPrograms; ++program)
        processes.push_back(InProcess([&] {
            // A separate object in a separate process, so the programs know of each other through
            // the disk alone.
            cWYAppConfig config;
            config.Load(folder.Path());
            for (int save = 0; save < kSaves; ++save) {
                config.SetUInt32(keyOf(program, save), 1);
                config.SetUInt32("s/same", 1);
                config.Save();
            }
        }));
    for (const pid_t process : processes)
        waitpid(process, nullptr, 0);

    cWYAppConfig config;
    config.Load(folder.Path());
    for (int program = 0; program < kPrograms; ++program)
        for (int save = 0; save < kSaves; ++save)
            EXPECT_EQ(config.GetInteger(keyOf(program, save)), 1) << program << ' ' << save;
}

TEST(Settings, AreSharedByThreadsAndSeeOtherPrograms)
{
    const cSettingsFolder folder;
    cWYAppConfig config, other;
    config.Load(folder.Path());
    other.Load(folder.Path());
    {
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < 4; ++thread)
            threads.emplace_back([&, thread] {
                for (uint32_t number = 0; number < 20; ++number) {
                    config.SetUInt32("s/" + std::to_string(thread), number);
                    // One thread saves while the others are setting values. A value set during a
                    // save must neither get lost nor fall back to an older one.
                    if (thread == 0)
                        config.Save();
                    EXPECT_EQ(config.GetInteger("s/" + std::to_string(thread)), number);
                    other.GetInteger("s/0");
                }
            });
    }
    EXPECT_TRUE(config.Save());
    // The other object sees the last number of thread 3 without a new Load, as another program
    // would have to.
    EXPECT_EQ(other.GetInteger("s/3"), 19);
}
