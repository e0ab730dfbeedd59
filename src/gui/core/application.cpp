/*
 * Brings the program up and down in a fixed order: settings, language, Init, window maker, Run,
 * Exit. The order matters, as the language is chosen from the loaded settings and Init finds both
 * ready. GetApplication answers the application while RunApplication is at work.
 */
#include "gui/core/application.h"

#include "base/host_files.h"
#include "base/settings/keys.h"
#include "gui/draw/fonts.h"
#include "gui/language/language.h"
#include "platform/machine.h"

namespace tessaro {
namespace {

cWYApplication *running = nullptr;

// The language that the person has chosen, or that of the system, as long as the wizard speaks it.
void ChooseLanguage(cApplicationConfig &config)
{
    CreateModuleLanguages();
    int language = int(config.GetInteger(settings::kLanguage).value_or(kNoLanguage));
    // The added underscore lets a bare ru match just as ru_RU does, while a longer code that
    // begins with ru does not.
    if (const cLibLang *wizard = FindLangProvider("nvw"); !wizard || !wizard->HasLanguage(language))
        language = (platform::Language() + '_').starts_with("ru_") ? kRussian : kEnglish;
    SwitchUiLanguage(language);
    ChooseUiFontForLanguage();
}

} // namespace

cWYApplication *GetApplication() { return running; }

_guardchar<char16_t> cWYApplication::GetStartFolder() const
{
    // For a/b/tool this gives a/b; a bare tool gives an empty folder, and so does /tool.
    const size_t slash = startPath_.rfind(u'/');
    return slash == startPath_.npos ? u"" : startPath_.substr(0, slash);
}

int RunApplication(std::unique_ptr<cWYApplication> application, std::unique_ptr<cApplicationConfig> config,
                   std::u16string_view configName, std::span<const _guardchar<char16_t>> arguments)
{
    struct sRunning {
        explicit sRunning(cWYApplication *now) { running = now; }
        ~sRunning() { running = nullptr; } // before the application goes
    } scope(application.get());

    if (!arguments.empty())
        application->startPath_ = NormalizeEnvPath(arguments.front());
    application->config_ = std::move(config);
    application->config_->Load(configName);
    ChooseLanguage(*application->config_);
    // An answer here, like a missing window maker below, ends the run without a call of Exit.
    if (const std::optional<int> code = application->Init(arguments))
        return *code;

    application->maker_ = cWindowMaker::Make();
    if (!application->maker_)
        return 1;
    const int result = application->Run();
    application->Exit();
    return result;
}

} // namespace tessaro
