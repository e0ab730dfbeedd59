#include "app/steps/common/chosen_settings.h"

#include "base/settings/keys.h"
#include "gui/core/application.h"
#include "gui/language/language.h"

namespace tessaro {

sChosenCodePages GetChosenCodePages()
{
    const auto read = [](const sNumberKey &key) { return int(GetApplication()->GetConfig().GetNumber(key)); };
    return {read({settings::kWindowsCodePage, settings::DefaultWindowsCodePage(GetUiLanguage())}),
            read({settings::kDosCodePage, settings::DefaultDosCodePage(GetUiLanguage())}),
            read(settings::kUnixCodePage)};
}

} // namespace tessaro
