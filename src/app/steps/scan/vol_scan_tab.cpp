#include "app/steps/scan/vol_scan_tab.h"

#include "app/steps/common/chosen_settings.h"
#include "app/steps/common/scanned_types.h"
#include "app/steps/scan/prog_lines_child.h"
#include "app/steps/scan/scan_job.h"
#include "app/widgets/wizard_message.h"
#include "base/settings/keys.h"
#include "base/text/format.h"
#include "gui/core/application.h"
#include "scan/workers/scan_workers.h"

namespace tessaro {
namespace {

enum eText { kSkip = 3, kFirstStage = 6, kAskBack = 10, kAskSkip, kAskClose, kDiskIsMissing, kBrokeOff };
constexpr int kNamedStages = 4;

} // namespace

cNWVVolScanTab::cNWVVolScanTab(cWizard &wizard) : cWizardStep(wizard, eStep::Scan) {}

cNWVVolScanTab::~cNWVVolScanTab() = default;

void cNWVVolScanTab::OnInit()
{
    cWizardStep::OnInit();
    progress_ = &GetBody().AddAnchoredChild(std::make_unique<cProgLinesChild>(), {80, 80, -420, -120});
    for (int stage = 0; stage < kNamedStages; ++stage)
        progress_->SetStageName(stage, LangText(kFirstStage + stage));
    skip_ = &AddMainButton(LangText(kSkip));
}

// --- What is looked for

std::vector<sScanWorkerKind> cNWVVolScanTab::RegisterScanWorkers() const { return GetScanWorkers(); }

void cNWVVolScanTab::FillScanSettings(sScanSettings &scan) const
{
    const sChosenCodePages codePages = GetChosenCodePages();
    scan.dosCodePage = codePages.forDos;
    scan.windowsCodePage = codePages.forWindows;
    scan.unixCodePage = codePages.forUnix;

    cApplicationConfig &config = GetApplication()->GetConfig();
    scan.jfsNamesAreInCodePage = config.GetFlag(settings::kUnixNamesFromUtf16);
    scan.restoresRecycled = config.GetFlag(settings::kScanRecycleBin);
    scan.findsFat12 = config.GetFlag(settings::kScanFat12);
    scan.keepsVolumesWithoutFiles = config.GetFlag(settings::kScanWithoutUserFiles);
    scan.rawMode = config.GetFlag(settings::kScanByContent) ? eRawMode::Build : eRawMode::Detect;
    scan.recordsScannedRuns = true; // or the explorer would read the start of every file once more
}

std::vector<sScanWorkerKind> cTEVolScanTab::RegisterScanWorkers() const
{
    std::vector<sScanWorkerKind> workers = GetScanWorkers();
    std::erase_if(workers,
                  [](const sScanWorkerKind &worker) { return IsScannedOnlyForAllDisks(worker.type); });
    return workers;
}

// --- The scan

bool cNWVVolScanTab::StartScan(sPartRecord &area)
{
    DropState();
    EnableStopping(true);
    progress_->Reset();
    wish_ = eWish::Explore;

    sScanSettings scan;
    FillScanSettings(scan);
    job_ = std::make_unique<cScanJob>(*this, area, RegisterScanWorkers(), scan);
    if (!job_->Start()) {
        job_.reset();
        return false;
    }
    KeepSystemAwake();
    return true;
}

void cNWVVolScanTab::DropState()
{
    if (job_)
        AllowSystemSleep();
    job_.reset();
    results_.clear();
}

void cNWVVolScanTab::OnProgress(int kind, double value)
{
    switch (kind) {
    case cScanJob::kNewPercent:
        return progress_->SetPercent(value);
    case cScanJob::kNewStage:
        return progress_->SetStage(int(value));
    case cScanJob::kWaiting:
        return progress_->SetNotice(value != 0 ? LangText(kDiskIsMissing) : u"");
    case cScanJob::kEnded:
        cScanResultList found = job_->TakeResults();
        breakOff_ = job_->GetBreakOff();
        DropState();
        results_ = std::move(found);
        return LeaveIfOver();
    }
}

// --- Its end

void cNWVVolScanTab::EnableStopping(bool isEnabled)
{
    skip_->Enable(isEnabled);
    GetBackButton()->Enable(isEnabled);
}

void cNWVVolScanTab::AskToStop(eWish wish)
{
    if (isAsking_)
        return;
    const eText question = wish == eWish::Explore ? kAskSkip : wish == eWish::GoBack ? kAskBack : kAskClose;
    const cElementRef self(this);
    isAsking_ = true;
    const bool isMeant = !job_ || AskWizardQuestion(*this, LangText(question));
    if (!self)
        return;
    isAsking_ = false;
    if (isMeant) {
        wish_ = wish;
        EnableStopping(false);
        if (job_ && wish == eWish::Explore)
            job_->RequestStop();
        else if (job_)
            job_->Abandon();
    }
    LeaveIfOver();
}

// A scan that ends behind a question waits for the answer, which decides where to go. The window does not
// wait for the scan in order to close: its last read may never return.
void cNWVVolScanTab::LeaveIfOver()
{
    if ((job_ && wish_ != eWish::Close) || isAsking_ || !IsVisible())
        return;
    switch (wish_) {
    case eWish::Explore:
        return breakOff_ ? TellBreakOff() : GetWizard().ShowScanResults();
    case eWish::GoBack:
        return GetWizard().ReturnToSelection();
    case eWish::Close:
        return EndModal(0);
    }
}

// Or the person would take what was found for all that there is.
void cNWVVolScanTab::TellBreakOff()
{
    const auto text = FormatWideText(LangText(kBrokeOff), *std::exchange(breakOff_, std::nullopt));
    const cElementRef self(this);
    isAsking_ = true;
    ShowWizardMessage(*this, text, eMessageTitle::Warning, eMessageIcon::Warning, eMessageButtons::Ok);
    if (!self)
        return;
    isAsking_ = false;
    LeaveIfOver();
}

bool cNWVVolScanTab::CanCloseSelf()
{
    if (!job_)
        return true;
    AskToStop(eWish::Close);
    return false;
}

bool cNWVVolScanTab::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (const auto *news = dynamic_cast<const cScanJob::cScanAction *>(&action)) {
        if (!news->job.expired())
            OnProgress(news->kind, news->value);
    } else if (&origin == skip_ && action.kind == kPressed) {
        AskToStop(eWish::Explore);
    } else {
        return cWizardStep::HandleAction(origin, action);
    }
    return true;
}

bool cNWVVolScanTab::OnKeyDown(int key, platform::sModifiers held)
{
    if (key == platform::kKeyEscape && skip_->IsEnabled())
        skip_->PostAction();
    else if (key == platform::kKeyBackspace && GetBackButton()->IsEnabled())
        GetBackButton()->PostAction();
    else
        return cWizardStep::OnKeyDown(key, held);
    return true;
}

} // namespace tessaro
