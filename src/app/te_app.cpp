#include "app/te_app.h"

#include "app/main_window.h"
#include "app/splash_form.h"
#include "app/steps/common/help_pages.h"
#include "base/settings/keys.h"
#include "base/settings/wy_app_config.h"
#include "base/text/utf8.h"
#include "fs/core/reading/tolerant_read.h"
#include "gui/draw/theme.h"
#include "io/images/open_source.h"
#include "platform/program.h"
#include "viewers/docs/help_window.h"

#include <cstdio>
#include <ranges>

namespace tessaro {

std::optional<int> cTEApp::Init(std::span<const _guardchar<char16_t>> arguments)
{
    SetUiTheme(GetWizardTheme());
    const auto policy = GetConfig().GetNumber(settings::kBadSectorPolicy);
    SetBadSectorReadPolicy(policy == 1   ? eBadSectors::ByDefectMap
                           : policy == 2 ? eBadSectors::Mark
                                         : eBadSectors::Short);

    for (const _guardchar<char16_t> &argument : arguments | std::views::drop(1)) {
        const std::string path = WideToHostText(argument);
        std::unique_ptr<cBaseIO> image = OpenSource(path);
        if (!image) {
            std::fprintf(stderr, "%s cannot be opened as a disk image.\n", path.c_str());
            return 1;
        }
        storages_.AddAtNextRescan(std::move(image));
    }
    return std::nullopt;
}

bool cTEApp::ShowSplash()
{
    cSiDocLoader pages(ReadHelpPicture);
    if (!GetConfig().GetFlag(settings::kShowSplash) || !pages.Load(embedded::kSplashHelp))
        return true;
    const eSplashResult result = ShowSplashDocument(kProductName, pages);
    if (result == eSplashResult::ContinueAndNeverAgain) {
        GetConfig().SetUInt16(settings::kShowSplash, 0);
        GetConfig().Save();
    }
    return result != eSplashResult::Closed;
}

int cTEApp::Run()
{
    for (bool goesOn = ShowSplash(); goesOn;)
        goesOn = LaunchWizard(storages_, makeForm_()) == cWizard::kLanguageChanged;
    return 0;
}

int RunTEApp(std::unique_ptr<cTEApp> application, std::span<const _guardchar<char16_t>> arguments)
{
    return RunApplication(std::move(application), std::make_unique<cWYAppFullConfig>(), u"vym", arguments);
}

int RunProgram(std::span<char *const> arguments, cTEApp::cFormMaker makeForm)
{
    if (arguments.size() <= 1 && platform::LacksRightsToDrives()) {
        if (const std::optional<int> code = platform::RunAgainWithRights())
            return *code;
    }
    std::vector<_guardchar<char16_t>> wide;
    for (const char *argument : arguments)
        wide.push_back(HostToWideText(argument));
    return RunTEApp(std::make_unique<cTEApp>(std::move(makeForm)), wide);
}

} // namespace tessaro
