// How a scan reads names, and what it looks for. Every change is saved at once; a scan reads the settings
// when it starts.

#pragma once

#include "gui/core/child_element.h"

namespace tessaro {

class cLinkElement;
class cPropSheetChild;

class cSettingsWindow : public cChildElement {
public:
    enum eSection { kEncodings = 1, kSearches };

    cSettingsWindow();

    // Shows what is set now.
    void Load();

private:
    void OnInit() override;
    void PaintOwnBackground(cCanvas &canvas) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    std::string_view GetLangSectionName() const override { return "nvw::sett"; }

    void AddRow(int section, int row, int labelText);
    void Store(int section, int row);

    cPropSheetChild &sheet_;
    cLinkElement &link_;
};

} // namespace tessaro
