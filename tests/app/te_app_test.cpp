#include "app/splash_form.h"
#include "app/steps/disk/sel_disk_grid.h"
#include "base/host_files.h"
#include "base/settings/keys.h"
#include "base/text/utf8.h"
#include "gui/controls/buttons/lang_switch.h"
#include "gui/controls/labels/check_box_child.h"
#include "gui/language/language.h"
#include "pictures/confined_picture.h"
#include "platform/program.h"
#include "support/app/wizard_fixture.h"
#include "support/temporary_folder.h"
#include "viewers/docs/doc_loader.h"
#include "viewers/docs/doc_viewer.h"
#include "viewers/docs/help_window.h"

namespace tessaro {
namespace {

class Splash : public Wizard {
protected:
    Splash() { GetSettings().SetUInt16(settings::kShowSplash, 1); }
};

TEST_F(Splash, LetsOnOnlyWhoHasReadIt)
{
    Run([&] {
        Find<cNVWHeaderChild>(u"Welcome to the Tessaro wizard!");
        Screenshot("splash-en");
        Click(Find<cNVWBtButton>());
        Press("RTRN");
        Click(Find<cCheckBoxChild>(u"I have read"));
        const cCheckBoxChild &understood = Find<cCheckBoxChild>(u"I have read"); // so it is still there
        WaitFor([&] { return understood.IsChecked(); });
        Screenshot("splash-ticked");
        Click(Find<cNVWBtButton>());
        WaitForStep(eStep::Disk);
    });
    EXPECT_TRUE(GetSettings().GetFlag(settings::kShowSplash));
}

TEST_F(Splash, IsNotShownAgainToWhoSaidSoByKeys)
{
    Run([&] {
        Press("SPCE TAB SPCE RTRN");
        WaitForStep(eStep::Disk);
        EXPECT_EQ(GetSettings().GetInteger(settings::kShowSplash), 0);
    });
    Run([&] { WaitForStep(eStep::Disk); });
}

TEST_F(Splash, EndsTheProgramWhenItIsClosed)
{
    Run([&] {
        Press("RTRN"); // its text still flashes
        AskToClose();
        WaitForEnd();
    });
}

TEST_F(Splash, SpeaksTheLanguageOfTheSystemAtFirstAndThenWhatWasChosen)
{
    GetSettings().Save();
    std::filesystem::remove_all(GetHome() + "/.config");
    setenv("LC_ALL", "de_DE.UTF-8", 1);
    Run([&] { Find<cNVWHeaderChild>(u"Welcome"); });
    setenv("LC_ALL", "ru_RU.UTF-8", 1);
    Run([&] {
        Find<cNVWHeaderChild>(u"Добро пожаловать");
        Screenshot("splash-ru");
        const cSiDocViewer &page = Find<cSiDocViewer>();
        WaitFor([&] { return page.GetContentHeight() > 0; });
        cLangSwitchCtl &language = Find<cLangSwitchCtl>();
        Click(language);
        WaitFor([&] { return GetFront().GetWindow() != language.GetWindow(); });
        Press("UP RTRN");
        Find<cNVWHeaderChild>(u"Welcome");
        Find<cNVWBtButton>(u"begin");
    });
    Run([&] { Find<cNVWHeaderChild>(u"Welcome"); });
    unsetenv("LC_ALL");
}

TEST(SplashDocument, IsPassedOverWithoutAPageInTheLanguage)
{
    EXPECT_EQ(ShowSplashDocument(u"Tessaro", u"Tessaro", cSiDocLoader(ReadHelpPicture)),
              eSplashResult::Continue);
}

TEST_F(Wizard, IsBuiltAgainInANewLanguage)
{
    Run([&] {
        Find<cNVWHeaderChild>(u"Step 1.");
        Call([&] {
            SwitchUiLanguage(kRussian);
            GetForm().EndModal(cWizard::kLanguageChanged);
        });
        Find<cNVWHeaderChild>(u"Шаг 1.");
        AskToClose();
        WaitForEnd();
    });
}

TEST_F(Wizard, OffersWhatOpensAndTellsWhyTheRestDoesNot)
{
    WriteContent(GetHome() + "/card.img", std::string(4096, 0));
    WriteContent(GetHome() + "/empty.img", "");
    const std::string ready = GetHome() + "/ready";
    screen.Start("openbox --startup 'touch " + ready + "'");
    ASSERT_TRUE(Eventually([&] { return std::filesystem::exists(ready); }));
    for (const std::string name : {"/card.img", "/empty.img", "/missing.img", ""})
        arguments.push_back(HostToWideText(GetHome() + name));
    Run([&] {
        for (const auto *reason :
             {u"empty.img is too small", u"missing.img does not exist", u"cannot be read"})
            Find<cStaticElement>(reason);
        Screenshot("unopened");
        Press("RTRN");
        WaitForStep(eStep::Disk);
        const cSelDiskGrid &grid = Find<cSelDiskGrid>();
        EXPECT_EQ(Call([&] { return grid.GetRows().front().title; }), u"card.img");
    });
}

TEST(Program, FindsWhatItNeedsWhenItIsInstalled)
{
    const cTemporaryFolder root;
    OutputOf("DESTDIR=" + root.Path() + " " INSTALL " --prefix /usr/local");
    for (const std::string name : {"tessaro", "general_wizard"}) {
        const std::string entry = ContentOf(root / "usr/local/share/applications/" + name + ".desktop");
        EXPECT_NE(entry.find("Exec=\"/usr/local/bin/" + name + '"'), entry.npos);
        EXPECT_NE(entry.find("Icon=" + name + '\n'), entry.npos);
        EXPECT_TRUE(
            std::filesystem::exists(root / "usr/local/share/icons/hicolor/48x48/apps/" + name + ".png"));
        EXPECT_EQ(std::filesystem::status(root / "usr/local/bin/" + name).permissions(),
                  std::filesystem::perms{0711})
            << "who may read it may also look into it while it runs";
    }
    const std::string rule = ContentOf(root / "usr/share/polkit-1/actions/tessaro.policy");
    EXPECT_NE(rule.find(">/usr/local/libexec/tessaro/tessaro-disks<"), rule.npos);

    // These tests take the program's place: nothing lies beside them there.
    const std::string program = root / "usr/local/bin/tessaro";
    ASSERT_TRUE(std::filesystem::remove(program));
    std::filesystem::copy_file(platform::ProgramPath(), program);
    EXPECT_TRUE(OutputOf(program + " --gtest_filter=Program.HasItsCompanions; echo $?").ends_with("\n0\n"));
}

TEST(Program, HasItsCompanions)
{
    EXPECT_EQ(GetPathKind(GetSettingsHelpLink()), ePathKind::File);
    EXPECT_TRUE(std::filesystem::is_regular_file(GetDecoderPath()));
    EXPECT_TRUE(std::filesystem::is_regular_file(platform::FindCompanion("libexec", "tessaro-disks")));
}

TEST(Program, SaysInOneLineWhyItCannotStart)
{
    const cTemporaryFolder home;
    const auto run = [&](const std::string &arguments) {
        // Fontconfig keeps what it has read, which the leak checker would add to the line.
        return OutputOf("cd " + home.Path() +
                        " && env -u DISPLAY -u XDG_CONFIG_HOME HOME=$PWD "
                        "ASAN_OPTIONS=detect_leaks=0 " TESSARO " " +
                        arguments + " 2>&1; echo $?");
    };
    for (const std::string &said : {run("card.img"), run("")}) {
        EXPECT_EQ(std::ranges::count(said, '\n'), 2) << said;
        EXPECT_TRUE(said.find("display") != said.npos && said.find("engine") != said.npos) << said;
        EXPECT_TRUE(said.ends_with("\n1\n"));
    }
}

} // namespace
} // namespace tessaro
