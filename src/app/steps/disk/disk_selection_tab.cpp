#include "app/steps/disk/disk_selection_tab.h"

#include "app/steps/common/placeholder_panels.h"
#include "app/steps/common/source_guard.h"
#include "app/steps/disk/disks_list_refresh.h"
#include "app/steps/disk/sel_disk_grid.h"
#include "app/steps/disk/storage_facts.h"
#include "copyout/log/screens/log_button.h"
#include "gui/controls/buttons/lang_switch.h"
#include "gui/controls/labels/static_element.h"
#include "gui/core/window_holder.h"
#include "gui/look/wizard_look.h"

#include <algorithm>

namespace tessaro {
namespace {

enum eText {
    kWait = 2,
    kContinue = 7,
    kSettings = 18,
    kRefresh = 20,
    kClose = 22,
    kSkipScan,
    kClosedDisks = 31,
    kWaitLonger
};
constexpr int kGroupTexts[] = {3, 4, 6, 5};

enum eWhyEmpty { kNoDisks, kClosed, kUnopened };

constexpr int kLeft = 40;
constexpr int kTabsTop = 25;

} // namespace

cDiskSelectionTab::cDiskSelectionTab(cWizard &wizard) : cSelectionStep(wizard, eStep::Disk) {}

// --- The layout

void cDiskSelectionTab::OnInit()
{
    cSelectionStep::OnInit();
    BuildBody();
    BuildHeader();
    refreshButton_ = &AddFooterButton(eRoundPicture::Refresh, LangText(kRefresh));
    AddCloseButton(LangText(kClose));
    continue_ = &AddMainButton(LangText(kContinue));
    continue_->Disable();
    OnResized();
}

void cDiskSelectionTab::BuildHeader()
{
    AddSettings(LangText(kSettings));
    if (!cQRNLLogHolderButton::GetHolder()) { // events are kept from here on
        auto &log = AddToHeader(std::make_unique<cQRNLLogHolderButton>(), GetHelpButton().GetPictureSize());
        log.SetColours(palette::kHeaderText, palette::kHeader);
        log.AttachSystemLog();
        log.SetPathCheck(std::bind_front(&cDiskSelectionTab::MayWrite, this));
    }
    if (cLangSwitchCtl::HasChoice()) {
        auto language = std::make_unique<cLangSwitchCtl>();
        language->SetFont(GetWizardButtonFont());
        language_ = &AddToHeader(std::move(language), {70, cNVWHeaderChild::kHeight - 1}, 15);
    }
}

void cDiskSelectionTab::BuildBody()
{
    const auto addHidden = [this]<class Child>(std::unique_ptr<Child> child) {
        child->Hide();
        return &GetBody().AddChild(std::move(child));
    };
    for (size_t i = 0; i < groups_.size(); ++i)
        groups_[i].tab = addHidden(std::make_unique<cNVWSelButton>(LangText(kGroupTexts[i])));
    waitLabel_ = addHidden(std::make_unique<cNVWSelButton>(LangText(kWait)));
    waitLabel_->SetToggle(true);
    refresh_ = addHidden(std::make_unique<cDisksListRefreshChild>());
    whyEmpty_ = {addHidden(std::make_unique<cNoDisksChild>()),
                 addHidden(std::make_unique<cClosedDisksChild>()),
                 addHidden(std::make_unique<cUnopenedDisksChild>())};
    closedHint_ = addHidden(std::make_unique<cStaticElement>(LangText(kClosedDisks)));
    closedHint_->SetFont(GetWizardSmallFont());
    closedHint_->SetTextColourValue(palette::kSelectionMark);
    closedHint_->SetTextMode(cStaticElement::eMode::Wrapped);
    closedHint_->SetPlace({kLeft + 20, -96, -391, 56});
    grid_ = addHidden(std::make_unique<cSelDiskGrid>());
    AddSkipScanBox(LangText(kSkipScan), 60);
    ShowSkipScanBox(false);
}

void cDiskSelectionTab::OnResized()
{
    cSelectionStep::OnResized();
    if (!grid_)
        return;
    LayOutTabs();
    const auto [width, height] = GetBody().GetSize();
    const sSize picture = cDisksListRefreshChild::GetPictureSize();
    const int top = std::max(70, (height - picture.height - 100) / 2);
    refresh_->SetRect(sRect::At({(width - picture.width - 300) / 2, top},
                                {picture.width, std::clamp(height - top - 10, 0, picture.height)}));

    const int panelWidth = std::clamp(width - 550, 400, 700);
    const int panelTop = std::clamp(height - 320, 0, top);
    for (cChildElement *panel : whyEmpty_)
        panel->SetRect(sRect::At({(width - 310 - panelWidth) / 2, panelTop},
                                 {panelWidth, std::max(height - panelTop, 0)}));
}

// Where room is short the widest tabs give way, and tell their captions as hints.
void cDiskSelectionTab::LayOutTabs()
{
    const auto widthOf = [](const sGroup &group, int limit) {
        return group.tab->IsVisible() ? std::min(group.tab->GetPreferredWidth(), limit) : 0;
    };
    const auto fit = [&](int limit) {
        int all = kLeft;
        for (const sGroup &group : groups_)
            all += widthOf(group, limit);
        return all <= GetWidth();
    };
    int limit = GetWidth();
    while (limit > 0 && !fit(limit))
        --limit;

    int x = kLeft;
    for (const sGroup &group : groups_) {
        const int width = widthOf(group, limit);
        group.tab->SetPlace({x, kTabsTop, width, cNVWSelButton::kHeight});
        group.tab->SetHint(width < group.tab->GetPreferredWidth() ? group.tab->GetText() : u"");
        x += width;
    }
}

// --- Looking for storages

void cDiskSelectionTab::Activate(bool mayAskForRights)
{
    if (refresh_->IsBusy())
        return;
    // The job frees the storages that have gone, so nothing may point to any.
    GetWizard().DropStateAfter(eStep::Disk);
    DropState();
    if (refresh_->StartRefresh(GetWizard().GetStorageManager(), leastRefreshTime_, mayAskForRights))
        ShowBusy(true);
    else
        RebuildDiskLists();
}

void cDiskSelectionTab::DropState()
{
    refresh_->Cancel();
    grid_->SetRows({});
    for (sGroup &group : groups_)
        group.rows.clear();
}

void cDiskSelectionTab::Reset()
{
    ReloadSettings();
    SetSkipsScan(false);
}

void cDiskSelectionTab::SayWait(std::u16string_view text)
{
    waitLabel_->SetText(text);
    waitLabel_->SetPlace({kLeft, kTabsTop, waitLabel_->GetPreferredWidth(), cNVWSelButton::kHeight});
}

void cDiskSelectionTab::ShowBusy(bool isBusy)
{
    SayWait(LangText(kWait));
    waitLabel_->Show(isBusy);
    refresh_->Show(isBusy);
    refreshButton_->Enable(!isBusy);
    if (language_)
        language_->Enable(!isBusy);

    for (const sGroup &group : groups_)
        group.tab->Show(!group.rows.empty());
    LayOutTabs();
    const bool hasRows = !grid_->GetRows().empty();
    grid_->Show(hasRows);
    ShowSkipScanBox(hasRows);
    const bool lacksRights = refresh_->LacksRights();
    const eWhyEmpty reason = lacksRights ? kClosed : refresh_->KnowsOfDisks() ? kUnopened : kNoDisks;
    for (const cChildElement *const shown = whyEmpty_[reason]; cChildElement * panel : whyEmpty_)
        panel->Show(!isBusy && !hasRows && panel == shown);
    closedHint_->Show(!isBusy && hasRows && lacksRights);
    grid_->SetPlace({kLeft, 80, -371, closedHint_->IsVisible() ? -177 : -121});
    if (isBusy || GetWindow()->GetFocused() == refresh_) // else someone is in the settings, say
        RequestFocus();
}

void cDiskSelectionTab::RebuildDiskLists()
{
    for (const sStorage &storage : GetWizard().GetStorageManager().GetStorages()) {
        if (!storage.tree.GetItems().empty() && storage.io->GetIOKind() != eIOKind::Inaccessible)
            groups_[size_t(GetDiskGroup(*storage.io))].rows.push_back(MakeDiskRow(storage, *this));
    }
    ShowGroup(
        *std::ranges::max_element(groups_, {}, [](const sGroup &group) { return !group.rows.empty(); }));
    ShowBusy(false);
}

// --- Choosing one

void cDiskSelectionTab::ShowGroup(sGroup &shown)
{
    for (const sGroup &group : groups_)
        group.tab->SetToggle(&group == &shown);
    grid_->SetRows(shown.rows);
}

void cDiskSelectionTab::ShowNextGroup(bool isForward)
{
    const size_t count = groups_.size();
    const auto shown = std::ranges::find_if(groups_, &cNVWSelButton::IsToggled, &sGroup::tab);
    for (size_t step = 1; step < count; ++step) {
        sGroup &next = groups_[(size_t(shown - groups_.begin()) + (isForward ? step : count - step)) % count];
        if (!next.rows.empty()) {
            next.tab->PostAction();
            return;
        }
    }
}

void cDiskSelectionTab::SelectDisk()
{
    const int index = grid_->GetCursor();
    if (index != cSelDiskGrid::kNoCell && IsVisible()) // a second press may have waited behind the first
        GetWizard().ChooseStorage(grid_->GetRows()[size_t(index)], SkipsScan());
}

// The storage under the cursor is the one that the later steps work on, or will.
bool cDiskSelectionTab::MayWrite(cChildElement &asker, std::u16string_view path) const
{
    if (grid_->GetCursor() == cSelDiskGrid::kNoCell)
        return true;
    cBaseIO &storage = *grid_->GetRows()[size_t(grid_->GetCursor())].storage;
    return MayWriteTo(asker, path, sPartRecord(storage, 0, uint64_t(storage.GetBlockCount())));
}

cChildElement *cDiskSelectionTab::GetMainElement() const
{
    return refresh_->IsBusy() ? static_cast<cChildElement *>(refresh_) : grid_;
}

bool cDiskSelectionTab::HandleAction(cChildElement &origin, cChildAction &action)
{
    const auto is = [&](const cChildElement *element, int kind) {
        return &origin == element && action.kind == kind;
    };
    const auto group =
        std::ranges::find_if(groups_, [&](const sGroup &one) { return is(one.tab, kPressed); });
    if (group != groups_.end()) {
        ShowGroup(*group);
        grid_->RequestFocus();
    } else if (is(grid_, cSelDiskGrid::kCursorChanged))
        continue_->Enable(grid_->GetCursor() != cSelDiskGrid::kNoCell);
    else if (is(grid_, cSelDiskGrid::kCellActivated) || is(continue_, kPressed))
        SelectDisk();
    else if (is(refreshButton_, kPressed) && IsVisible())
        Activate(true);
    else if (is(refresh_, cDisksListRefreshChild::kTakesLong))
        SayWait(LangText(kWaitLonger));
    else if (is(refresh_, cDisksListRefreshChild::kEnded))
        RebuildDiskLists();
    else if (is(language_, cLangSwitchCtl::kLanguageChanged))
        EndModal(cWizard::kLanguageChanged);
    else
        return cSelectionStep::HandleAction(origin, action);
    return true;
}

bool cDiskSelectionTab::OnKeyDown(int key, platform::sModifiers held)
{
    const bool movesCursor = key == platform::kKeyPageUp || key == platform::kKeyPageDown ||
                             (key >= platform::kKeyLeft && key <= platform::kKeyDown);
    if (key == platform::kKeyTab && held.control && !held.alt)
        ShowNextGroup(!held.shift);
    else if (key == platform::kKeyEnter && grid_->GetCursor() != cSelDiskGrid::kNoCell)
        grid_->PostActionKind(cSelDiskGrid::kCellActivated);
    else if (movesCursor && grid_->IsVisible())
        return grid_->OnKeyDown(key, held);
    else if (key == platform::kKeyF1 + 4)
        Activate(true);
    else
        return cSelectionStep::OnKeyDown(key, held);
    return true;
}

} // namespace tessaro
