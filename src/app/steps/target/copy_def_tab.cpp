#include "app/steps/target/copy_def_tab.h"

#include "app/steps/common/ask_place.h"
#include "app/steps/common/copy_enumerator.h"
#include "app/steps/common/placeholder_panels.h"
#include "app/steps/common/source_guard.h"
#include "app/steps/common/step_look.h"
#include "app/steps/target/target_grid.h"
#include "app/widgets/wizard_message.h"
#include "base/host_files.h"
#include "base/settings/keys.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "copyout/target/target_names.h"
#include "gui/controls/fields/edit_child.h"
#include "gui/controls/labels/static_element.h"
#include "gui/controls/picture_element.h"
#include "gui/core/application.h"
#include "gui/forms/folder_chooser.h"
#include "platform/places.h"

namespace tessaro {
namespace {

enum eText {
    kStart = 3,
    kBuildingList = 6,
    kSelected = 7,
    kFileCount = 8,
    kTotalSize = 9,
    kSizes = 10,
    kSavedTo = 26,
    kBeforeName = 27,
    kBehindName = 28,
    kUsualName = 31,
    kRefresh = 33,
    kOtherPlace = 34,
    kChooseTitle = 35,
    kUseUnfitPlace = 37,
    kUselessPlace = 38,
    kFolderNotMade = 39,
    kNameTaken = 40,
    kClose = 42,
    kMakeOwnFolder = 45,
    kPlaceIsGone = 46,
};

constexpr int kTextLeft = 110; // beside the pictures

cStaticElement &AddText(cChildElement &parent, std::u16string_view text, int y)
{
    cStaticElement &label =
        parent.AddAnchoredChild(std::make_unique<cStaticElement>(text), {kTextLeft, y, -kTextLeft - 1, 18});
    label.SetColours(palette::kText, palette::kBody, palette::kBody);
    label.SetFont(GetWizardSubtitleFont());
    return label;
}

void AddHeading(cChildElement &parent, eArt art, std::u16string_view text)
{
    const cPictureRef picture = GetArtwork(art);
    parent
        .AddAnchoredChild(std::make_unique<cPictureElement>(picture),
                          {3, 2, picture->GetWidth(), picture->GetHeight()})
        .SetTransparent(true);
    cStaticElement &heading = AddText(parent, text, 0);
    heading.SetPlace({kTextLeft, 0, -kTextLeft - 1, 24});
    heading.SetTextColourValue(palette::kSoftText);
    heading.SetFont(GetWizardHeadingFont());
}

cApplicationConfig &Config() { return GetApplication()->GetConfig(); }

} // namespace

cNVWCopyDefTab::cNVWCopyDefTab(cWizard &wizard) : cWizardStep(wizard, eStep::Target) {}

cNVWCopyDefTab::~cNVWCopyDefTab()
{
    if (collector_)
        collector_->Cancel();
}

// --- The layout

void cNVWCopyDefTab::OnInit()
{
    cWizardStep::OnInit();
    buildingLabel_ = &GetBody().AddChild(std::make_unique<cNVWSelButton>(LangText(kBuildingList)));
    buildingLabel_->SetPlace({40, 25, buildingLabel_->GetPreferredWidth(), cNVWSelButton::kHeight});
    buildingLabel_->SetFocusable(false);
    collector_ = &GetBody().AddChild(std::make_unique<cNVWCopyEnumeratorChild>());
    noData_ = &GetBody().AddChild(std::make_unique<cNoDataChild>());
    BuildSummary();
    BuildTargetPanel();

    refresh_ = &AddFooterButton(eRoundPicture::Refresh, LangText(kRefresh));
    otherPlace_ = &AddFooterButton(eRoundPicture::Folder, LangText(kOtherPlace));
    close_ = &AddFooterButton(eRoundPicture::Close, LangText(kClose));
    start_ = &AddMainButton(LangText(kStart));
    SetState(eState::Idle);
    OnResized();
}

void cNVWCopyDefTab::BuildSummary()
{
    summaryArea_ = &GetBody().AddAnchoredChild(std::make_unique<cScrollableElement>(), {50, 40, -381, -55});
    summaryArea_->SetBackColour(palette::kBody);
    summaryArea_->SetContentWidth(600);
    summaryArea_->SetContentHeight(325);
    AddHeading(*summaryArea_, eArt::SelectedFiles, LangText(kSelected));
    fileCount_ = &AddText(*summaryArea_, {}, 30);
    totalSize_ = &AddText(*summaryArea_, {}, 53);
}

void cNVWCopyDefTab::BuildTargetPanel()
{
    constexpr int kTop = 110;
    constexpr int kGridTop = 85;
    constexpr int kStatusHeight = 40; // the reasons take two lines
    cChildElement &panel =
        summaryArea_->AddAnchoredChild(std::make_unique<cChildElement>(), {0, kTop, -1, -kTop - 1});
    panel.SetBackColour(palette::kBody);
    AddHeading(panel, eArt::TargetFolder, LangText(kSavedTo));

    const int before = GetWizardSubtitleFont()->Measure(TrimEnd(LangText(kBeforeName))).width;
    AddText(panel, LangText(kBeforeName), 30).SetPlace({kTextLeft, 30, before, 18});
    const _guardchar<char16_t> name =
        Config().GetString(settings::kCopySubfolder).value_or(_guardchar<char16_t>(LangText(kUsualName)));
    folderName_ =
        &panel.AddAnchoredChild(std::make_unique<cEditChild>(name), {kTextLeft + before, 28, 220, 23});
    folderName_->SetFont(GetWizardSubtitleFont());
    AddText(panel, LangText(kBehindName), 55);

    grid_ = &panel.AddAnchoredChild(std::make_unique<cSelTargetGrid>(),
                                    {0, kGridTop, -1, -kGridTop - kStatusHeight - 1});
    status_ = &AddText(panel, {}, 0);
    status_->SetPlace({0, -kStatusHeight - 1, -1, kStatusHeight});
    status_->SetTextColourValue(0x5959E6);
    status_->SetFont(SetWizardTextFont());
    status_->SetTextMode(cStaticElement::eMode::Wrapped);
}

void cNVWCopyDefTab::OnResized()
{
    cWizardStep::OnResized();
    if (!noData_)
        return;
    const sSize body = GetBody().GetSize();
    const sSize picture = cNVWCopyEnumeratorChild::GetPictureSize();
    const int top = std::max((body.height - picture.height - 100) / 2, 70);
    collector_->SetRect(sRect::At({(body.width - picture.width - 300) / 2, top}, picture));
    const int width = std::clamp(body.width - 550, 400, 700);
    noData_->SetPlace({(body.width - width - 310) / 2, top, width, -top - 11});
}

void cNVWCopyDefTab::SetState(eState state)
{
    state_ = state;
    GetBackButton()->Enable(state != eState::Collecting);
    buildingLabel_->Show(state == eState::Collecting);
    collector_->Show(state == eState::Collecting);
    noData_->Show(state == eState::NoData);
    summaryArea_->Show(state == eState::Choosing);
    for (cBottomCircButton *button : {refresh_, otherPlace_, close_})
        button->Show(state == eState::Choosing);
    LayOutFooter();
    SelectTarget();
}

// --- Collecting

void cNVWCopyDefTab::Activate(cCopySelectionSource &selection)
{
    if (state_ != eState::Collecting)
        SetState(collector_->StartEnumeration(selection, summary_, chosen_) ? eState::Collecting
                                                                            : eState::NoData);
}

void cNVWCopyDefTab::DropState()
{
    collector_->Cancel();
    grid_->Clear();
    chosen_.clear();
    summary_ = {};
    SetState(eState::Idle);
}

void cNVWCopyDefTab::ShowSelectionSummary()
{
    if (summary_.totalBytes == 0)
        return SetState(eState::NoData);
    fileCount_->SetText(FormatWideText(LangText(kFileCount), summary_.fileCount));
    totalSize_->SetText(
        FormatWideText(LangText(kTotalSize), FormatCopySize(summary_.totalBytes, "nvw::cpdef", kSizes)));
    RefreshTargets();
}

void cNVWCopyDefTab::RefreshTargets()
{
    grid_->BuildRows(summary_);
    SelectTarget();
}

// --- What the person does

bool cNVWCopyDefTab::OnKeyDown(int key, platform::sModifiers held)
{
    if (key != platform::kKeyF1 + 4 || state_ != eState::Choosing)
        return cWizardStep::OnKeyDown(key, held);
    RefreshTargets();
    return true;
}

cChildElement *cNVWCopyDefTab::GetMainElement() const
{
    return state_ == eState::Collecting ? static_cast<cChildElement *>(collector_) : grid_;
}

bool cNVWCopyDefTab::HandleAction(cChildElement &origin, cChildAction &action)
{
    // A second press may have waited behind the one that led on.
    const bool isChoosing = state_ == eState::Choosing && IsVisible();
    const auto isPressed = [&](const cChildElement *button) {
        return isChoosing && &origin == button && action.kind == kPressed;
    };
    const auto isFromGrid = [&](int kind) { return &origin == grid_ && action.kind == kind; };

    if (&origin == collector_ && action.kind == cNVWCopyEnumeratorChild::kCollected) {
        ShowSelectionSummary();
    } else if (isFromGrid(cSelTargetGrid::kRowsBuilt)) {
        if (state_ == eState::Collecting)
            grid_->RequestFocus();
        SetState(eState::Choosing);
    } else if (isFromGrid(cSelTargetGrid::kCursorChanged)) {
        SelectTarget();
    } else if (isPressed(start_) || (isChoosing && isFromGrid(cSelTargetGrid::kCellActivated))) {
        AcceptTarget();
    } else if (isPressed(refresh_)) {
        RefreshTargets();
    } else if (isPressed(otherPlace_)) {
        ChooseOtherPlace();
    } else if (isPressed(close_)) {
        CloseWizard();
    } else {
        return cWizardStep::HandleAction(origin, action);
    }
    return true;
}

void cNVWCopyDefTab::OnBack() { GetWizard().ReturnToExplorer(); }

bool cNVWCopyDefTab::CanCloseSelf() { return !IsVisible() || AskToClose(); }

void cNVWCopyDefTab::SelectTarget()
{
    const sCopyTargetRow *row = grid_->GetSelectedRow();
    status_->SetText(row ? GetUnfitReason(row->fitness) : u"");
    start_->Enable(grid_->GetCursor() != cSelTargetGrid::kNoCell);
}

void cNVWCopyDefTab::AcceptTarget()
{
    if (grid_->GetCursor() == cSelTargetGrid::kNoCell)
        return;
    if (!grid_->GetSelectedRow())
        return ChooseOtherPlace();
    const sCopyTargetRow row = *grid_->GetSelectedRow();
    if (SanitizeFileName(folderName_->GetText()).empty())
        return folderName_->RequestFocus();
    const _guardchar<char16_t> name = MakeTargetFileName(folderName_->GetText(), 0, eNamesFor::Anyone);
    const _guardchar<char16_t> folder = row.path + (row.path.ends_with(u'/') ? u"" : u"/") + name;

    // The place may be unmounted, before this and while a question waits. Its empty folder is on another
    // disk.
    const auto ask = [&] {
        return AskPlace(*this, row.path, [row] { return IsStillAt(row.path, row.volume); });
    };
    std::optional<bool> isThere = ask();
    if (isThere == true) {
        if (!AcceptsTarget(folder)) // a folder that is there may lead anywhere
            return;
        isThere = ask();
    }
    if (!isThere)
        return;
    if (!*isThere) {
        ShowWizardError(*this, LangText(kPlaceIsGone));
        return RefreshTargets();
    }
    const std::optional<ePathKind> kind = AskPlace(*this, folder, [folder] { return GetPathKind(folder); });
    if (!kind)
        return;
    if (kind != ePathKind::Missing && kind != ePathKind::Folder)
        return ShowWizardError(*this, LangText(kNameTaken));
    // Asked apart, or a disk that wakes up after the person has given up would get an empty folder.
    const std::optional<bool> isMade =
        kind == ePathKind::Folder ? true : AskPlace(*this, folder, [folder] { return CreateFolder(folder); });
    if (!isMade)
        return;
    if (!*isMade)
        return ShowWizardError(*this, LangText(kFolderNotMade));
    Config().SetString(settings::kCopySubfolder, name);
    GoToCopying(folder);
}

void cNVWCopyDefTab::ChooseOtherPlace()
{
    _guardchar<char16_t> folder = Config().GetString(settings::kCopyTarget).value_or(u"");
    if (ChooseFolder(*this, LangText(kChooseTitle), folder, std::bind_front(&cNVWCopyDefTab::MayUse, this)) &&
        AcceptsTarget(folder))
        GoToCopying(folder);
}

bool cNVWCopyDefTab::MayUse(cChildElement &asker, std::u16string_view folder) const
{
    return !summary_.source || MayWriteTo(asker, folder, *summary_.source);
}

bool cNVWCopyDefTab::AcceptsTarget(std::u16string_view folder)
{
    if (!MayUse(*this, folder))
        return false;
    const auto check = [summary = summary_, path = _guardchar<char16_t>(folder)] {
        return CheckCopyTargetPlace(summary, path);
    };
    const std::optional<std::optional<eFitness>> answer = AskPlace(*this, folder, check);
    if (!answer)
        return false;
    const std::optional<eFitness> fitness = *answer;
    if (!fitness)
        ShowWizardError(*this, LangText(kUselessPlace));
    else if (fitness == eFitness::Forbidden)
        OfferOwnFolder(_guardchar<char16_t>(folder));
    else
        return fitness == eFitness::Fits ||
               AskWizardQuestion(*this, FormatWideText(LangText(kUseUnfitPlace), GetUnfitReason(*fitness)),
                                 eMessageIcon::Question);
    return false;
}

void cNVWCopyDefTab::OfferOwnFolder(_guardchar<char16_t> folder)
{
    // One that is there keeps its owner.
    if (GetPathKind(folder) != ePathKind::Missing)
        folder += u'/' + MakeTargetFileName(folderName_->GetText(), 0, eNamesFor::Anyone);
    const _guardchar<char16_t> command = HostToWideText(platform::CommandToMakeOwnFolder(HostPath(folder)));
    if (command.empty())
        return ShowWizardError(*this, LangText(kFolderNotMade));
    if (!AskWizardQuestion(*this, FormatWideText(LangText(kMakeOwnFolder), command), eMessageIcon::Question))
        return;
    CopyTextToClipboard(command);
    Config().SetString(settings::kCopyTarget, folder); // where the chooser begins
}

void cNVWCopyDefTab::GoToCopying(std::u16string_view folder)
{
    Config().SetString(settings::kCopyTarget, folder);
    Config().Save();
    GetWizard().GoToCopying(folder, chosen_);
}

} // namespace tessaro
