// What the hex viewer and its templates remember from one run to the next.

#pragma once

#include "base/settings/application_config.h"
#include "gui/forms/file_chooser.h"

namespace tessaro {

// Those of the application. Without one they are kept nowhere, until someone loads them.
cApplicationConfig &GetHexSettings();
void StoreHexFlag(std::string_view key, bool isOn);

// A chooser that begins in the folder stored under the key, and stores the one that was chosen there.
using cChooser = bool (*)(cChildElement &owner, std::u16string_view title, sFileChooseRequest &request);
bool ChooseInStoredFolder(cChooser choose, cChildElement &owner, std::u16string_view title,
                          sFileChooseRequest &request, std::string_view folderKey);

} // namespace tessaro
