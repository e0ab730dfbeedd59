/*
 * Ties the log to the buttons that show its state. The holder owns the log, installs it as the
 * sink of events and is called back by it on the thread of each event; there it only notes the
 * severity, writes the kept file, arms timers and posts actions. HandleAction then does the work
 * on windows, colours and warnings. Secondary buttons register in a set, take their colour from
 * the holder and open its log.
 */
#include "copyout/log/screens/log_button.h"

#include "base/settings/keys.h"
#include "copyout/log/screens/defect_warning.h"
#include "gui/controls/buttons/circ_button.h"
#include "gui/core/application.h"
#include "gui/draw/artwork.h"
#include "gui/language/language.h"
#include "io/events.h"
#include "io/streams/text_file.h"

namespace tessaro {
namespace {

// What the holder posts to itself.
constexpr int kLogChanged = 6;
// HandleAction takes every kind from kLogChanged up as the holder's own, so a further one must not
// get a lower number.
constexpr int kDefectSeen = 7;
constexpr int kBlinkDue = 8;

// Carries its own name of the storage, because it is handled later, when the event may be gone.
// HandleAction casts to this type by the kind alone, so nothing else may be posted as kDefectSeen.
struct cDefectAction : cChildAction {
    explicit cDefectAction(_guardchar<char16_t> name) : cChildAction(kDefectSeen), storage(std::move(name)) {}

    const _guardchar<char16_t> storage;
};

// Of the UI thread.
cQRNLLogHolderButton *holder = nullptr;
// Does not own the buttons. Their constructors and destructors keep it right, and it has no lock.
std::set<cQRNLLogSecondaryButton *> secondaryButtons;

uint32_t BlinkColourOf(eSeverity severity)
{
    // Whatever is neither a warning nor an error gets the last colour; Blink sorts out notices
    // before it asks.
    return severity == eSeverity::Warning ? 0xB8E5F7 : severity == eSeverity::Error ? 0xC9C7F0 : 0x9E9AEA;
}

// The colours of the blinking are pale, and would not be seen on a light ground.
uint32_t Deepened(uint32_t colour)
{
    uint32_t deep = 0;
    // Triples the distance of each channel from 255 and stops at black. 0xB8 is 71 away, which
    // makes 213 and leaves 0x2A; the whole 0xB8E5F7 becomes 0x2AB1E7.
    for (const int shift : {0, 8, 16})
        deep |= (255 - std::min(3 * (~colour >> shift & 0xFF), 255u)) << shift;
    return deep;
}

} // namespace

// --- The face

cLogButtonFace::cLogButtonFace()
    : button_(AddAnchoredChild(std::make_unique<cWYSimpleCircButton>(), {0, 0, -1, -1}))
{
    SetColours(0xFFFFFF, 0x808080);
}

void cLogButtonFace::SetColours(uint32_t ink, uint32_t paper)
{
    ink_ = ink;
    cPanelChild::SetColours(paper, paper);
    // Comes last because it draws with the ink and the ground set above. It also drops a blink
    // colour that is being shown.
    SetColour(std::nullopt);
}

void cLogButtonFace::SetColour(std::optional<uint32_t> colour)
{
    // Takes the middle byte as the brightness of the ground: 0xFFFFFF is light, 0x808080 is not.
    // Only a passed colour is deepened, never the ink.
    const bool isOnLight = (GetBackColour() >> 8 & 0xFF) > 0xC0;
    if (colour && isOnLight)
        colour = Deepened(*colour);
    button_.SetPicture(GetArtwork(eArt::Log), colour.value_or(ink_), GetBackColour());
}

sSize cLogButtonFace::GetPictureSize() const { return button_.GetPictureSize(); }

void cLogButtonFace::OnInit() { button_.SetHint(LangText(0)); }

bool cLogButtonFace::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin != &button_ || action.kind != kPressed)
        return cPanelChild::HandleAction(origin, action);
    OnClick();
    return true;
}

// --- The holder

cQRNLLogHolderButton::cTimer::cTimer(cChildElement &element, int kind, std::chrono::milliseconds delay)
    : element_(element), kind_(kind), delay_(delay)
{
}

// Waits to be armed, lets the delay pass and posts one action. Arming again during the delay adds
// nothing, so a burst of events costs one refresh.
int cQRNLLogHolderButton::cTimer::Run()
{
    while (armed_.Wait()) {
        cSignal().WaitFor(delay_);
        if (IsStopRequested())
            break;
        // Reset before posting: an event that arms the timer after this starts a new round,
        // whereas a reset after the post could swallow it.
        armed_.Reset();
        element_.PostDirectAction(std::make_shared<cChildAction>(kind_));
    }
    return 0;
}

cQRNLLogHolderButton *cQRNLLogHolderButton::GetHolder() { return holder; }

cQRNLLogHolderButton::cQRNLLogHolderButton()
    : notifyTimer_(*this, kLogChanged, std::chrono::milliseconds(300)),
      blinkTimer_(*this, kBlinkDue, std::chrono::milliseconds(500))
{
}

cQRNLLogHolderButton::~cQRNLLogHolderButton() { ReleaseLog(); }

std::unique_ptr<cQRNLSysLog> cQRNLLogHolderButton::CreateSysLog()
{
    return std::make_unique<cQRNLSysLog>([texts = FindLangSection("qrnl::log")](int number) {
        // A missing language section gives empty texts instead of a null access.
        return texts ? texts->GetString(number) : std::u16string_view();
    });
}

void cQRNLLogHolderButton::AttachSystemLog()
{
    // Only one log is installed at a time, so the former holder gives up its own first. That may
    // be this same button.
    if (holder)
        holder->ReleaseLog();
    log_ = CreateSysLog();
    log_->SetUpdateNotifyTarget(this);
    log_->SetFilterTarget(this);
    cApplicationConfig &config = GetApplication()->GetConfig();
    log_->SetMaxEntries(size_t(config.GetNumber(settings::kLogMaxEvents)));
    log_->SetMinLevel(eSeverity(config.GetNumber(settings::kLogLeastSeverity)));
    notifyTimer_.Start();
    blinkTimer_.Start();
    // Installed after the targets, the limits and the timers are ready, so that the first event
    // already meets them.
    InstallEventSink(log_.get());
    holder = this;
}

void cQRNLLogHolderButton::ReleaseLog()
{
    // The window works on the log and has to go before it.
    if (cWindowHolder *window = window_ ? window_->GetWindow() : nullptr)
        window->GetMaker().DestroyHolder(*window);
    log_.reset();
    // Another button may have taken over meanwhile, and its entry must stay.
    if (holder == this)
        holder = nullptr;
}

bool cQRNLLogHolderButton::AcceptEvent(const sEvent &event)
{
    // Posted even on the UI thread: this runs inside the lock of the log, which a warning must not keep.
    if (const auto *failed = dynamic_cast<const sReadFailed *>(&event); failed && IsSignOfDefect(*failed))
        PostDirectAction(std::make_shared<cDefectAction>(failed->device.GetName()));
    // Nothing is filtered out; the hook only serves to look at the events.
    return true;
}

void cQRNLLogHolderButton::OnLogUpdated(const sLogEntry *entry)
{
    notifyTimer_.Arm();
    if (!entry)
        return;
    // Arms only when the severity rises; after that Blink keeps itself going. A warning after an
    // error changes nothing.
    if (entry->severity > worstUnseen_) { // events come one at a time
        worstUnseen_ = entry->severity;
        blinkTimer_.Arm();
    }
    const std::lock_guard lock(fileMutex_);
    if (keptFile_)
        keptFile_->WriteText(FormatLogLine(*entry));
}

void cQRNLLogHolderButton::KeepLoggingTo(std::unique_ptr<cTextFile> file)
{
    // Guards against OnLogUpdated, which writes on the thread of an event. A null file ends the
    // writing.
    const std::lock_guard lock(fileMutex_);
    keptFile_.swap(file); // the old one is closed when the lock is free again
}

bool cQRNLLogHolderButton::HandleAction(cChildElement &origin, cChildAction &action)
{
    if (&origin != this || action.kind < kLogChanged)
        return cLogButtonFace::HandleAction(origin, action);
    if (action.kind == kDefectSeen) {
        ShowDefectWarning(static_cast<cDefectAction &>(action).storage);
        return true;
    }
    // Runs before Blink: an open window resets the worst severity, and Blink then puts the light
    // out.
    RefreshWindow();
    if (action.kind == kBlinkDue)
        Blink();
    return true;
}

cLogWindow *cQRNLLogHolderButton::GetLogWindow() const { return static_cast<cLogWindow *>(window_.Get()); }

void cQRNLLogHolderButton::OpenLog()
{
    if (!log_)
        return;
    ShowColour(std::nullopt);
    OpenLogWindow(
        *this, window_, *log_, [this](auto file) { KeepLoggingTo(std::move(file)); }, mayWrite_);
    // With the window now open, this marks everything logged so far as seen.
    RefreshWindow();
}

void cQRNLLogHolderButton::RefreshWindow()
{
    // While the window is closed the severity is kept, so the blinking goes on.
    if (!window_)
        return;
    worstUnseen_ = eSeverity::Notice;
    GetLogWindow()->RefreshLogWindow();
}

void cQRNLLogHolderButton::Blink()
{
    // Read once, since another thread may raise it between the test and the choice of colour.
    const eSeverity worst = worstUnseen_;
    if (worst == eSeverity::Notice)
        return ShowColour(std::nullopt); // an event may have lit it while the window was open
    ShowColour(isLit_ ? std::nullopt : std::optional(BlinkColourOf(worst)));
    blinkTimer_.Arm();
}

void cQRNLLogHolderButton::ShowColour(std::optional<uint32_t> colour)
{
    isLit_ = colour.has_value();
    SetColour(colour);
    for (cQRNLLogSecondaryButton *button : secondaryButtons)
        button->SetColour(colour);
}

void cQRNLLogHolderButton::ShowDefectWarning(const _guardchar<char16_t> &storage)
{
    // A warning that arrives while one is open is dropped, not queued.
    if (isWarning_ || notToWarnOf_.contains(storage))
        return;
    const cElementRef self(this);
    isWarning_ = true;
    bool neverAgain = false;
    ShowDiskDefectWarning(*this, neverAgain, storage);
    // The button may have been destroyed while the modal form ran; no member may be touched then.
    if (!self)
        return;
    isWarning_ = false;
    if (neverAgain)
        notToWarnOf_.insert(storage);
}

// --- The others

cQRNLLogSecondaryButton::cQRNLLogSecondaryButton() { secondaryButtons.insert(this); }

cQRNLLogSecondaryButton::~cQRNLLogSecondaryButton() { secondaryButtons.erase(this); }

void cQRNLLogSecondaryButton::OnClick()
{
    if (holder)
        holder->OpenLog();
}

} // namespace tessaro
