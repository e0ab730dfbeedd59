/*
 * Turns the command line into storages and runs one wizard window after another until one ends
 * without a change of language. RunProgram sees to the rights, widens the arguments and hands a
 * cTEApp to RunApplication. Init fills storages_ with what opens and unopened_ with what does not,
 * so it has to come before Run, whose first window tells of the latter. The storages belong to the
 * application and not to the form, so they outlast a change of language.
 */
#include "app/te_app.h"

#include "app/main_window.h"
#include "app/splash_form.h"
#include "app/steps/common/help_pages.h"
#include "base/settings/keys.h"
#include "base/settings/wy_app_config.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "fs/core/reading/tolerant_read.h"
#include "gui/draw/theme.h"
#include "gui/language/language.h"
#include "io/images/open_source.h"
#include "platform/disks/access.h"
#include "platform/drives.h"
#include "platform/program.h"
#include "viewers/docs/help_window.h"

#include <algorithm>
#include <filesystem>
#include <ranges>

namespace tessaro {
namespace {

// Numbers of texts in the section nvw::disksel, so the order must be that of the language tables:
// kMissing is 27, kUnreadable 30.
enum eText { kNotOpened = 26, kMissing, kClosed, kTooSmall, kUnreadable };

// Opens the path once more only for its error code. Any other error, or none at all this time,
// counts as kUnreadable.
eText WhyItDoesNotOpen(const std::string &path)
{
    std::error_code error;
    platform::OpenDrive(path, error);
    return error == std::errc::no_such_file_or_directory ? kMissing
           : error == std::errc::permission_denied       ? kClosed
                                                         : kUnreadable;
}

} // namespace

std::optional<int> cTEApp::Init(std::span<const _guardchar<char16_t>> arguments)
{
    SetUiTheme(GetWizardTheme());
    const auto policy = GetConfig().GetNumber(settings::kBadSectorPolicy);
    SetBadSectorReadPolicy(policy == 1   ? eBadSectors::ByDefectMap
                           : policy == 2 ? eBadSectors::Mark
                                         : eBadSectors::Short);

    for (const _guardchar<char16_t> &argument : arguments | std::views::drop(1)) {
        const std::string path = WideToHostText(argument);
        std::unique_ptr<cBaseIO> source = OpenSource(path);
        // A source that opens but has no blocks gives kTooSmall; only a null one is opened again
        // to learn the reason.
        if (source && source->GetBlockCount() > 0)
            storages_.AddAtNextRescan(std::move(source));
        else
            unopened_.emplace_back(argument, source ? kTooSmall : WhyItDoesNotOpen(path));
        if (platform::LacksRightsTo(path))
            storages_.AddWhenAllowed(path);
    }
    return std::nullopt;
}

bool cTEApp::ShowSplash()
{
    // With the splash turned off or its pages not loading, the answer is true, so that the wizard
    // still opens.
    cSiDocLoader pages(ReadHelpPicture);
    if (!GetConfig().GetFlag(settings::kShowSplash) || !pages.Load(embedded::kSplashHelp))
        return true;
    // The form is made only for its title and lives until the call returns, so the title may point
    // into it.
    const eSplashResult result = ShowSplashDocument(makeForm_()->GetTitle(), kProductName, pages);
    if (result == eSplashResult::ContinueAndNeverAgain) {
        GetConfig().SetUInt16(settings::kShowSplash, 0);
        GetConfig().Save();
    }
    return result != eSplashResult::Closed;
}

_guardchar<char16_t> cTEApp::DescribeUnopened() const
{
    const cLangStringTable &texts = *FindLangSection("nvw::disksel");
    _guardchar<char16_t> description(texts.GetString(kNotOpened));
    for (const auto &[name, reason] : unopened_)
        description += u'\n' + FormatWideText(texts.GetString(reason), name);
    return description;
}

int cTEApp::Run()
{
    for (bool goesOn = ShowSplash(); goesOn;) {
        std::unique_ptr<cNVWizardForm> form = makeForm_();
        if (!unopened_.empty())
            form->TellAtStart(DescribeUnopened());
        // Emptied, so that the form after a change of language does not tell it again.
        unopened_.clear();
        goesOn = LaunchWizard(storages_, std::move(form)) == cWizard::kLanguageChanged;
    }
    return 0;
}

int RunTEApp(std::unique_ptr<cTEApp> application, std::span<const _guardchar<char16_t>> arguments)
{
    return RunApplication(std::move(application), std::make_unique<cWYAppFullConfig>(), u"vym", arguments);
}

int RunProgram(std::span<char *const> arguments, cTEApp::cFormMaker makeForm)
{
    platform::KeepOthersOut();
    platform::LeaveRightsToHelper();
    const auto sources = arguments.subspan(1);
    if (sources.empty() ? platform::LacksRightsToDrives()
                        : std::ranges::any_of(sources, platform::LacksRightsTo))
        platform::AskForRights();
    // The program's own name stays in front, because Init skips the first argument.
    std::vector<_guardchar<char16_t>> wide;
    for (const char *argument : arguments)
        wide.push_back(HostToWideText(argument));
    return RunTEApp(std::make_unique<cTEApp>(std::move(makeForm)), wide);
}

} // namespace tessaro
