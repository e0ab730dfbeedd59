#include "gui/core/application.h"

#include <cstdio>

namespace tessaro {
namespace {

cWYApplication *running = nullptr;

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
