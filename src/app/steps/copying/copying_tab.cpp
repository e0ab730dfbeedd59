#include "app/steps/copying/copying_tab.h"

#include "app/steps/common/ask_place.h"
#include "app/steps/common/source_guard.h"
#include "app/steps/copying/copy_child.h"
#include "app/steps/copying/html_log.h"
#include "app/widgets/wizard_message.h"
#include "base/host_files.h"
#include "base/settings/keys.h"
#include "base/text/format.h"
#include "copyout/source_facts.h"
#include "fs/core/vfs.h"
#include "gui/core/application.h"
#include "gui/forms/file_chooser.h"
#include "gui/forms/host_paths.h"
#include "gui/language/language.h"
#include "gui/views/simple_list_view_element.h"
#include "io/streams/text_file.h"

namespace tessaro {
namespace {

using eLine = cBaseCopyFilesChild::eLine;

enum eText {
    kFinish = 3,
    kReallyGoBack = 6,
    kCopyingFromTo = 7,
    kNothingSelected = 8,
    kSaveLog = 9,
    kHtmlFiles = 10,
    kSaveLogAs = 11,
    kOverwrite = 12,
    kNameTaken = 13,
    kNotCreated = 14,
    kNotWritten = 15,
    kGoToData = 19,
    kStop = 20,
    kReallyStop = 21,
    kNotStarted = 22,
    kLinksLeftOut = 23,
    kStopped = 24,
    kSourceLost = 25,
    kTargetLost = 26,
    kMissing = 27,
    kIncomplete = 28,
    kDamaged = 29,
    kWrittenSinceScan = 30,
};

// The step's title when a copy has ended early.
eText TitleOf(eCopyEnd end)
{
    switch (end) {
    case eCopyEnd::SourceLost:
        return kSourceLost;
    case eCopyEnd::TargetLost:
        return kTargetLost;
    case eCopyEnd::Complete:
    case eCopyEnd::Stopped:
    case eCopyEnd::Aborted:
        break;
    }
    return kStopped;
}

} // namespace

cNVWCopyingTab::cNVWCopyingTab(cWizard &wizard) : cWizardStep(wizard, eStep::Copying) {}

void cNVWCopyingTab::OnInit()
{
    cWizardStep::OnInit();
    copy_ = &GetBody().AddAnchoredChild(std::make_unique<cNVWCopyChild>(), {40, 26, -370, -47});
    copy_->SetTargetCheck(std::bind_front(&cNVWCopyingTab::MayWrite, this));
    copy_->SetNewPlace(std::bind_front(&cNVWCopyingTab::MoveTo, this));
    saveLog_ = &AddFooterButton(eRoundPicture::Save, LangText(kSaveLog));
    goToData_ = &AddFooterButton(eRoundPicture::Folder, LangText(kGoToData));
    finish_ = &AddMainButton(LangText(kStop));
}

// --- The datasets

void cNVWCopyingTab::StartCopying(std::u16string_view targetFolder, cCopySelectionList &chosen)
{
    DropState();
    chosen_ = &chosen;
    if (chosen.empty()) {
        copy_->AddLine(eLine::Failure, LangText(kNothingSelected));
        SetRunning(false);
        saveLog_->Disable();
        ShowTitle();
        return;
    }
    targetFolder_ = targetFolder;
    copy_->Begin(chosen);
    SetRunning(true);
    GoOn();
}

void cNVWCopyingTab::DropState()
{
    copy_->StopCopying();
    copy_->ClearLines();
    chosen_ = nullptr;
    targetFolder_.clear();
    series_ = {};
    whyIncomplete_.reset();
    filesThere_ = 0;
    hasWholeData_ = true;
    isRunning_ = false;
    nextDataset_ = 0;
    afterwards_ = eAfterwards::NextDataset;
}

void cNVWCopyingTab::GoOn()
{
    if (afterwards_ == eAfterwards::Back)
        return GetWizard().ReturnToExplorer();
    while (afterwards_ == eAfterwards::NextDataset && nextDataset_ < chosen_->size()) {
        if (StartDataset(nextDataset_++))
            return;
    }
    ShowEnd();
}

void cNVWCopyingTab::OnDatasetEnded()
{
    filesThere_ += copy_->GetFilesThere();
    hasWholeData_ = hasWholeData_ && copy_->HasWholeData();
    const eCopyEnd end = copy_->GetEnd();
    if (end != eCopyEnd::Complete && !whyIncomplete_)
        whyIncomplete_ = TitleOf(end);
    // Who stops one dataset may want the next; what else ends it would end that, too.
    if (end != eCopyEnd::Complete && end != eCopyEnd::Stopped)
        afterwards_ = std::max(afterwards_, eAfterwards::End);
    GoOn();
}

void cNVWCopyingTab::ShowEnd()
{
    uint64_t selected = 0;
    for (const sCopyDataset &dataset : *chosen_)
        selected += dataset.fileCount;
    if (selected > filesThere_) {
        copy_->AddLine(eLine::Failure, FormatWideText(LangText(kMissing), selected - filesThere_, selected));
        if (!whyIncomplete_)
            whyIncomplete_ = kIncomplete;
    }
    if (std::ranges::any_of(
            *chosen_, [](const sCopyDataset &dataset) { return WasWrittenSinceScan(*dataset.fileSystem); }))
        copy_->AddLine(eLine::Conflict, LangText(kWrittenSinceScan));
    if (!hasWholeData_ && !whyIncomplete_)
        whyIncomplete_ = kDamaged;
    SetRunning(false);
}

_guardchar<char16_t> cNVWCopyingTab::FolderOf(size_t dataset) const
{
    return chosen_->size() == 1 ? targetFolder_ : FormatWideText(u"%s/%04d", targetFolder_, dataset + 1);
}

// What is left of the current dataset, and all that follow, go there.
_guardchar<char16_t> cNVWCopyingTab::MoveTo(std::u16string_view folder)
{
    targetFolder_ = folder;
    GetApplication()->GetConfig().SetString(settings::kCopyTarget, folder); // where the report is offered
    const size_t current = nextDataset_ - 1;
    const _guardchar<char16_t> line =
        FormatWideText(LangText(kCopyingFromTo), (*chosen_)[current].name, FolderOf(current));
    if (copy_->GetFilesThere() > 0)
        placeLine_ = copy_->AddLine(eLine::Success, line);
    else // nobody is to look for files in the place before
        copy_->GetList().AddItem(line, placeLine_);
    return FolderOf(current);
}

bool cNVWCopyingTab::StartDataset(size_t index)
{
    const sCopyDataset &dataset = (*chosen_)[index];
    placeLine_ = copy_->AddLine(eLine::Success,
                                FormatWideText(LangText(kCopyingFromTo), dataset.name, FolderOf(index)));
    if (dataset.linkCount > 0)
        copy_->AddLine(eLine::Conflict, FormatWideText(LangText(kLinksLeftOut), dataset.linkCount));

    if (copy_->StartCopy(dataset, FolderOf(index), series_))
        return true;
    copy_->AddLine(eLine::Failure, FormatWideText(LangText(kNotStarted), dataset.name));
    return false;
}

void cNVWCopyingTab::SetRunning(bool isRunning)
{
    constexpr int kAllDone = 1;
    isRunning_ = isRunning;
    saveLog_->Enable(!isRunning);
    goToData_->Enable(!targetFolder_.empty());
    finish_->SetText(LangText(isRunning ? kStop : kFinish));
    finish_->Invalidate();
    LayOutFooter();
    if (isRunning)
        ShowTitle();
    else
        ShowTitle(whyIncomplete_ ? LangText(*whyIncomplete_)
                                 : FindLangSection("nvw::gen")->GetString(kAllDone));
}

// --- What the person does

cChildElement *cNVWCopyingTab::GetMainElement() const { return &copy_->GetList(); }

bool cNVWCopyingTab::HandleAction(cChildElement &origin, cChildAction &action)
{
    const auto isPressed = [&](const cChildElement *button) {
        return IsVisible() && &origin == button && action.kind == kPressed;
    };
    if (&origin == copy_ &&
        (action.kind == cNVWCopyChild::kFinished || action.kind == cNVWCopyChild::kCloseRequested)) {
        if (isRunning_ && !copy_->IsCopying())
            OnDatasetEnded();
    } else if (isPressed(finish_) && isRunning_) {
        AskToStop(kReallyStop, eAfterwards::NextDataset);
    } else if (isPressed(finish_)) {
        CloseWizard();
    } else if (isPressed(saveLog_)) {
        SaveHtmlLog();
    } else if (isPressed(goToData_)) {
        OpenForPerson(*this, targetFolder_);
    } else {
        return cWizardStep::HandleAction(origin, action);
    }
    return true;
}

// Does not wait for the copy, which may hang in a slow read: GoOn follows when it has ended.
bool cNVWCopyingTab::AskToStop(int question, eAfterwards afterwards)
{
    if (!AskWizardQuestion(*this, LangText(question)))
        return false;
    afterwards_ = std::max(afterwards_, afterwards);
    copy_->Abort();
    return true;
}

void cNVWCopyingTab::OnBack()
{
    if (isRunning_ && !AskToStop(kReallyGoBack, eAfterwards::Back))
        return;
    if (!isRunning_) // also when it has ended during the question
        GetWizard().ReturnToExplorer();
}

bool cNVWCopyingTab::CanCloseSelf()
{
    if (!IsVisible())
        return true;
    return (!isRunning_ || AskToStop(kReallyStop, eAfterwards::End)) && AskToClose(eMessageIcon::Question);
}

bool cNVWCopyingTab::MayWrite(cChildElement &asker, std::u16string_view path) const
{
    // All datasets come from one scanned area.
    return !chosen_ || chosen_->empty() || MayWriteTo(asker, path, chosen_->front().fileSystem->GetRecord());
}

void cNVWCopyingTab::SaveHtmlLog()
{
    sFileChooseRequest request{
        .path = u"log.htm",
        .initialFolder = GetApplication()->GetConfig().GetString(settings::kCopyTarget).value_or(u""),
        .filters = {{_guardchar<char16_t>(LangText(kHtmlFiles)), u"*.htm", u"htm"}},
        .mayWrite = std::bind_front(&cNVWCopyingTab::MayWrite, this)};
    if (!ChooseFileToSave(*this, LangText(kSaveLogAs), request))
        return;
    const std::optional<ePathKind> kind =
        AskPlace(*this, request.path, [path = request.path] { return GetPathKind(path); });
    if (!kind)
        return;
    if (kind != ePathKind::Missing && kind != ePathKind::File)
        return ShowWizardError(*this, LangText(kNameTaken));
    // About the folder with the files the person was asked before.
    const bool isBesideFiles = kind == ePathKind::Missing && GetFolderOfPath(request.path) == targetFolder_;
    if ((!isBesideFiles && !MayWrite(*this, request.path)) ||
        (kind == ePathKind::File && !AskWizardQuestion(*this, LangText(kOverwrite))))
        return;

    const _guardchar<char16_t> page = FormatHtmlLog(copy_->GetList(), GetWizard().GetProductName(),
                                                    DateTimeToUnixTime(GetLocalDateTimeNow()));
    const eTextSaved saved = SaveTextFile(request.path, page);
    if (saved != eTextSaved::Whole)
        ShowWizardError(*this, LangText(saved == eTextSaved::NotCreated ? kNotCreated : kNotWritten));
}

} // namespace tessaro
