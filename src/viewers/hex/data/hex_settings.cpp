#include "viewers/hex/data/hex_settings.h"

#include "base/settings/wy_app_config.h"
#include "gui/core/application.h"
#include "gui/forms/host_paths.h"

namespace tessaro {

cApplicationConfig &GetHexSettings()
{
    static cWYAppConfig withoutApplication;
    return GetApplication() ? GetApplication()->GetConfig() : withoutApplication;
}

void StoreHexFlag(std::string_view key, bool isOn)
{
    GetHexSettings().SetUInt16(key, isOn);
    GetHexSettings().Save();
}

bool ChooseInStoredFolder(cChooser choose, cChildElement &owner, std::u16string_view title,
                          sFileChooseRequest &request, std::string_view folderKey)
{
    cApplicationConfig &settings = GetHexSettings();
    request.initialFolder = settings.GetString(folderKey).value_or(u"");
    if (!choose(owner, title, request))
        return false;
    settings.SetString(folderKey, GetFolderOfPath(request.path));
    settings.Save();
    return true;
}

} // namespace tessaro
