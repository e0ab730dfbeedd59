#include "gui/core/application.h"

#include "base/settings/keys.h"
#include "gui/draw/fonts.h"
#include "gui/language/language.h"

#include <cstdio>

namespace tessaro {
namespace {

cWYApplication *running = nullptr;

// The language that the person has chosen, as long as the wizard speaks it.
void ChooseLanguage(cApplicationConfig &config)
{
    CreateModuleLanguages();
    const int chosen = int(config.GetInteger(settings::kLanguage).value_or(kNoLanguage));
    const cLibLang *wizard = FindLangProvider("nvw");
    if (wizard && wizard->HasLanguage(chosen))
        SwitchUiLanguage(chosen);
    else
        ResetUiLanguage();
    ChooseUiFontForLanguage();
}

} // namespace

cWYApplication *GetApplication() { return running; }

int RunApplication(std::unique_ptr<cWYApplication> application, std::unique_ptr<cApplicationConfig> config,
                   std::u16string_view configName)
{
    struct sRunning {
        explicit sRunning(cWYApplication *now) { running = now; }
        ~sRunning() { running = nullptr; } // before the application goes
    } scope(application.get());

    application->config_ = std::move(config);
    application->config_->Load(configName);
    ChooseLanguage(*application->config_);
    if (const std::optional<int> code = application->Init())
        return *code;

    application->maker_ = cWindowMaker::Make();
    if (!application->maker_) {
        std::fputs("Tessaro shows windows, and there is no display for them.\n", stderr);
        return 1;
    }
    const int result = application->Run();
    application->Exit();
    return result;
}

} // namespace tessaro
