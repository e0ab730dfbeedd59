#include "app/steps/disk/settings_window.h"

#include "app/steps/common/chosen_settings.h"
#include "app/steps/common/wizard_step.h"
#include "base/settings/keys.h"
#include "base/text/code_pages.h"
#include "gui/controls/labels/link_element.h"
#include "gui/core/application.h"
#include "gui/forms/host_paths.h"
#include "gui/views/sheet/prop_sheet_child.h"
#include "viewers/docs/help_window.h"

namespace tessaro {
namespace {

enum eText { kEncodingsTitle = 0, kYes = 5, kNo, kSearchesTitle, kSearch, kSkip, kLostFiles, kLink = 15 };

// Rows of the first section; their labels are the texts of the same numbers.
constexpr struct {
    int row;
    std::string_view key;
    int sChosenCodePages::*chosen;
} kCodePageRows[] = {
    {1, settings::kWindowsCodePage, &sChosenCodePages::forWindows},
    {2, settings::kDosCodePage, &sChosenCodePages::forDos},
    {3, settings::kUnixCodePage, &sChosenCodePages::forUnix},
};

constexpr struct {
    int section;
    int row;
    int label;
    sFlagKey key;
    eText off;
    eText on;
} kFlagRows[] = {
    {cSettingsWindow::kEncodings, 4, 4, settings::kUnixNamesFromUtf16, kNo, kYes},
    {cSettingsWindow::kSearches, 2, 11, settings::kScanRecycleBin, kSkip, kSearch},
    {cSettingsWindow::kSearches, 3, 12, settings::kScanByContent, kSkip, kSearch},
    {cSettingsWindow::kSearches, 4, 13, settings::kScanFat12, kSkip, kSearch},
    {cSettingsWindow::kSearches, 5, 14, settings::kScanWithoutUserFiles, kSkip, kSearch},
};

} // namespace

cSettingsWindow::cSettingsWindow()
    : sheet_(AddAnchoredChild(std::make_unique<cPropSheetChild>(), {10, 0, -11, -23})),
      link_(AddAnchoredChild(std::make_unique<cLinkElement>(), {10, -18, -41, 16}))
{
    SetBackColour(palette::kBody);
    link_.SetColours(palette::kAccent, palette::kBody, palette::kBody);
    sheet_.SetBackColour(palette::kBody);
    sheet_.SetHeaderBackColour(0xB68648);
    sheet_.SetHeaderFrameColour(0xB68648);
    sheet_.SetHeaderTextColour(palette::kLight);
    sheet_.WrapLabels(true);
}

void cSettingsWindow::OnInit()
{
    link_.SetText(LangText(kLink));
    Load();
}

void cSettingsWindow::PaintOwnBackground(cCanvas &canvas) { PaintSidePanelBackground(*this, canvas); }

void cSettingsWindow::AddRow(int section, int row, int labelText)
{
    sheet_.AddRow(section, row, LangText(labelText), {}, {}, eRowType::Combo);
}

void cSettingsWindow::Load()
{
    sheet_.BeginUpdate();
    sheet_.RemoveAllSections();
    sheet_.SetSectionTitle(kEncodings, LangText(kEncodingsTitle));
    sheet_.SetSectionTitle(kSearches, LangText(kSearchesTitle));
    sheet_.SetLabelPercent(kEncodings, 34);
    sheet_.SetLabelPercent(kSearches, 68);

    const sChosenCodePages codePages = GetChosenCodePages();
    for (const auto &[row, key, chosen] : kCodePageRows) {
        AddRow(kEncodings, row, row);
        for (int item = 0; const sCodePageName &entry : CodePageTable())
            sheet_.AddComboRowItem(kEncodings, row, item++, 0, entry.name,
                                   entry.codePage == codePages.*chosen);
    }
    sheet_.AddRow(kSearches, 1, LangText(kLostFiles), {}, LangText(kSearch), eRowType::Static);
    for (const auto &[section, row, label, key, off, on] : kFlagRows) {
        AddRow(section, row, label);
        sheet_.AddComboRowItem(section, row, 0, 0, LangText(off));
        sheet_.AddComboRowItem(section, row, 1, 0, LangText(on));
        sheet_.SelectComboRowItem(section, row, GetApplication()->GetConfig().GetFlag(key));
    }
    sheet_.EndUpdate();
}

void cSettingsWindow::Store(int section, int row)
{
    cApplicationConfig &config = GetApplication()->GetConfig();
    const int item = sheet_.GetComboRowSelection(section, row);
    const std::optional<int> codePage = CodePageAtIndex(item);
    for (const auto &entry : kCodePageRows) {
        if (section == kEncodings && row == entry.row && codePage)
            config.SetUInt32(entry.key, static_cast<uint32_t>(*codePage));
    }
    for (const auto &entry : kFlagRows) {
        if (section == entry.section && row == entry.row && item >= 0)
            config.SetUInt16(entry.key, static_cast<uint16_t>(item));
    }
    config.Save();
}

bool cSettingsWindow::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin == &link_ && action.kind == kPressed) {
        OpenForPerson(*this, GetSettingsHelpLink());
        return true;
    }
    if (&origin == &sheet_ && action.kind == cPropSheetChild::kComboChanged) {
        const auto &changed = static_cast<const cPropSheetChild::cPropSheetAction &>(action);
        Store(changed.section, changed.row);
    }
    return cChildElement::HandleAction(origin, action);
}

} // namespace tessaro
