/*
 * Keeps the six steps of the wizard as children that fill the form, shows one of them and moves
 * between them. BuildChildren adds them in the order of eStep, whose values index steps_. A move
 * back, or a new choice in an early step, first drops the state of the later steps, the last one
 * first, since they point into those before them. area_ is what the scan was started for, and
 * ShowScanResults hands it to the explorer.
 */
#include "app/wizard_form.h"

#include "app/main_window.h"
#include "app/steps/copying/copying_tab.h"
#include "app/steps/disk/disk_selection_tab.h"
#include "app/steps/explorer/explorer_tab.h"
#include "app/steps/partition/part_selection_tab.h"
#include "app/steps/scan/vol_scan_tab.h"
#include "app/steps/target/copy_def_tab.h"
#include "app/widgets/wizard_message.h"
#include "base/guards/exit_deadline.h"
#include "gui/language/language.h"

#include <ranges>

namespace tessaro {

int LaunchWizard(cQRNLStorageManager &storages, std::unique_ptr<cNVWizardForm> form)
{
    if (!form)
        form = std::make_unique<cNVWizardForm>();
    form->storages_ = &storages;
    const std::u16string_view title = form->GetTitle();
    return RunInMainWindow(title, std::move(form), true);
}

cNVWizardForm::cNVWizardForm() { SetConsumesArrowKeys(true); }

// Each step points into those before it. The window has left the screen by now.
cNVWizardForm::~cNVWizardForm()
{
    const cExitDeadline deadline;
    // Last step first: whatever points into a step has dropped its state before that step is
    // removed.
    for (cWizardStep *step : steps_ | std::views::reverse) {
        step->DropState();
        RemoveChild(*step);
    }
}

std::u16string_view cNVWizardForm::GetProductName() const { return kProductName; }

std::u16string_view cNVWizardForm::GetTitle() const
{
    constexpr int kForAllDisks = 4;
    return IsForAllDisks() ? FindLangSection("nvw::gen")->GetString(kForAllDisks) : kWindowTitle;
}

bool cNVWizardForm::HasScanResults() const { return !scan_->GetResults().empty(); }

// --- The steps

template <class Step> Step *cNVWizardForm::AddStep(std::unique_ptr<Step> step)
{
    // Hidden before it is added; ShowStep brings out the one that is wanted.
    step->Hide();
    Step &added = AddAnchoredChild(std::move(step), {0, 0, -1, -1});
    steps_.push_back(&added);
    return &added;
}

// The steps are made here and not in the constructor, so that overrides of the Create methods take
// effect. DropStateAfter relies on the order in which they are added.
void cNVWizardForm::BuildChildren()
{
    SetMinSize({800, 600});
    disk_ = AddStep(CreateDiskSelectionStep());
    partition_ = AddStep(CreatePartitionSelectionStep());
    scan_ = AddStep(CreateScanStep());
    explorer_ = AddStep(CreateExplorerStep());
    target_ = AddStep(CreateCopyDefinitionStep());
    copying_ = AddStep(CreateCopyingStep());
    ShowStep(eStep::Disk);
    ActivateFirstStep();
    // Posted and not shown here, so the modal message waits until the action is delivered.
    if (!error_.empty())
        PostActionKind(kHasError);
}

bool cNVWizardForm::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin != this || action.kind != kHasError)
        return cChildElement::HandleAction(origin, action);
    ShowWizardError(*this, error_);
    return true;
}

std::unique_ptr<cDiskSelectionTab> cNVWizardForm::CreateDiskSelectionStep()
{
    return std::make_unique<cDiskSelectionTab>(*this);
}

std::unique_ptr<cPartSelectionTab> cNVWizardForm::CreatePartitionSelectionStep()
{
    return std::make_unique<cPartSelectionTab>(*this);
}

std::unique_ptr<cNWVVolScanTab> cNVWizardForm::CreateScanStep()
{
    return std::make_unique<cNWVVolScanTab>(*this);
}

std::unique_ptr<cNWVVolScanTab> cTEWizardForm::CreateScanStep()
{
    return std::make_unique<cTEVolScanTab>(*this);
}

std::unique_ptr<cNVWExplorerTab> cNVWizardForm::CreateExplorerStep()
{
    return std::make_unique<cNVWExplorerTab>(*this);
}

std::unique_ptr<cNVWCopyDefTab> cNVWizardForm::CreateCopyDefinitionStep()
{
    return std::make_unique<cNVWCopyDefTab>(*this);
}

std::unique_ptr<cNVWCopyingTab> cNVWizardForm::CreateCopyingStep()
{
    return std::make_unique<cNVWCopyingTab>(*this);
}

void cNVWizardForm::ActivateFirstStep() { disk_->Activate(); }

void cNVWizardForm::ShowStep(eStep step)
{
    GetStep(current_).Hide();
    current_ = step;
    GetStep(step).Show();
    GetStep(step).RequestFocus();
}

// After eStep::Partition the states of copying, target, explorer and scan go, in that order. area_
// goes only with the scan's state, so it is kept when just the steps behind the explorer are
// dropped.
void cNVWizardForm::DropStateAfter(eStep step)
{
    for (cWizardStep *later : steps_ | std::views::drop(int(step) + 1) | std::views::reverse)
        later->DropState();
    if (step < eStep::Scan)
        area_ = nullptr;
}

// --- Forward

void cNVWizardForm::ChooseStorage(sDiskRow &row, bool skipsScan)
{
    DropStateAfter(eStep::Disk);
    // Kept for ReturnToSelection, which goes straight to the disks when the partition step was
    // passed over.
    isPartitionStepUsed_ = partition_->ShowStorage(row, skipsScan);
    if (isPartitionStepUsed_)
        ShowStep(eStep::Partition);
}

void cNVWizardForm::OpenPartition(sPartRecord &record, bool skipsScan)
{
    // With a file system already found, the explorer opens without a scan. area_ stays null on
    // this way, so ShowScanResults would do nothing.
    if (skipsScan && record.FindExtension(eExtension::FileSystem)) {
        DropStateAfter(eStep::Partition);
        ShowStep(eStep::Explorer);
        explorer_->ShowResults(scan_->GetResults(), record);
        return;
    }
    constexpr int kScanInstead = 24;
    const std::u16string_view question = OptionalText(disk_->LangText(kScanInstead));
    const auto wantsScan = [&] { // nothing is lost by it
        return !question.empty() && ShowWizardMessage(*this, question, eMessageTitle::Confirm,
                                                      eMessageIcon::Question, eMessageButtons::YesNo);
    };
    // The question is put only when the scan was to be skipped and there is no file system; No, or
    // a missing text, leaves the step as it is.
    if (!skipsScan || wantsScan())
        ScanArea(record);
}

void cNVWizardForm::ScanArea(sPartRecord &area)
{
    DropStateAfter(eStep::Partition);
    // Set after DropStateAfter, which clears it.
    area_ = &area;
    ShowStep(eStep::Scan);
    scan_->StartScan(area);
}

void cNVWizardForm::ShowScanResults()
{
    if (!area_)
        return;
    ShowStep(eStep::Explorer);
    explorer_->ShowResults(scan_->GetResults(), *area_);
}

void cNVWizardForm::GoToCopyDefinition()
{
    DropStateAfter(eStep::Explorer);
    ShowStep(eStep::Target);
    target_->Activate(explorer_->GetSelection());
}

// Drops nothing itself: the state of an earlier copying goes in GoToCopyDefinition and on each way
// back.
void cNVWizardForm::GoToCopying(std::u16string_view targetFolder, cCopySelectionList &chosen)
{
    ShowStep(eStep::Copying);
    copying_->StartCopying(targetFolder, chosen);
}

// --- Back

void cNVWizardForm::ReturnToDisks()
{
    DropStateAfter(eStep::Disk);
    ShowStep(eStep::Disk);
    disk_->Reset();
}

void cNVWizardForm::ReturnToSelection()
{
    if (!isPartitionStepUsed_) {
        ReturnToDisks();
        return;
    }
    DropStateAfter(eStep::Partition);
    ShowStep(eStep::Partition);
    partition_->Reset();
}

// The scan's results, area_ and the explorer's own state stay, so there is no Reset.
void cNVWizardForm::ReturnToExplorer()
{
    DropStateAfter(eStep::Explorer);
    ShowStep(eStep::Explorer);
}

} // namespace tessaro
