/*
 * Runs the real program on the test's own thread while a second thread plays the person in front
 * of it. Input goes out through the screen. Questions about elements go to the UI thread instead,
 * as functions inside actions that caller_ runs there; Call and WaitFor rest on this, and a false
 * from TryCall means that the program has ended. hasEnded_ ties the two threads together: Run sets
 * it once the program has returned, and the person's thread keeps closing windows until then.
 * Images and settings have to be in place before Run, which saves the settings and hands the
 * images to a new application.
 */
#include "support/app/wizard_fixture.h"

#include "app/main_window.h"
#include "app/steps/disk/disk_selection_tab.h"
#include "base/guards/exit_deadline.h"
#include "base/settings/keys.h"
#include "base/settings/wy_app_config.h"
#include "base/text/format.h"
#include "base/text/utf8.h"
#include "gui/language/language.h"
#include "platform/machine.h"
#include "platform/places.h"
#include "support/images.h"
#include "support/temporary_folder.h"

#include <algorithm>
#include <thread>

namespace tessaro {
namespace {

using namespace std::chrono_literals;

void Await(const std::function<bool()> &condition, const std::source_location &here)
{
    const auto end = std::chrono::steady_clock::now() + 40s;
    // The condition is asked before the clock, so it is tried at least once, and one that comes
    // true during the last sleep still counts.
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end)
            throw std::runtime_error(FormatText("%s:%d: waited in vain", here.file_name(), here.line()));
        std::this_thread::sleep_for(3ms);
    }
}

bool IsInMemory(const std::filesystem::path &path) { return platform::FileSystemOf(path)->isInMemory; }

// Takes the first folder that is not in memory: with the temporary folder in memory and /var/tmp
// on a disk, the second. When all are in memory it falls back to the first, which
// SkipWhereNothingIsOnDisk then notices.
std::filesystem::path FolderOnDisk()
{
    const std::filesystem::path folders[] = {std::filesystem::temp_directory_path(), "/var/tmp",
                                             std::filesystem::current_path()};
    const auto *onDisk = std::ranges::find_if_not(folders, IsInMemory);
    return onDisk == std::end(folders) ? folders[0] : *onDisk;
}

struct cCall : cSentChildAction {
    explicit cCall(std::function<void()> function) : call(std::move(function)) {}
    std::function<void()> call;
};

} // namespace

// In no window, so it outlasts them all.
class Wizard::cCaller : public cChildElement {
    bool HandleAction(cChildElement & /*origin*/, cChildAction &action) override
    {
        // The cast is unchecked, so nothing but a cCall may be sent to caller_; TryCall and Post
        // keep to that.
        static_cast<cCall &>(action).call();
        return true;
    }
};

// Counts the presses of F12, which come after all input before them.
template <class Form> class Wizard::cWatchedForm : public Form {
public:
    // Each Run builds a new form, and form_ has to follow it, for GetForm and WaitForStep go by
    // it.
    explicit cWatchedForm(Wizard &test) : test_(test) { test.form_ = this; }

    bool KeyDown(int key, platform::sModifiers held) override
    {
        // F12, which is swallowed here, so that Settle sets off nothing in the form.
        if (key != platform::kKeyF1 + 11)
            return Form::KeyDown(key, held);
        ++test_.settled_;
        return true;
    }

private:
    void ActivateFirstStep() override
    {
        static_cast<cDiskSelectionTab &>(Form::GetStep(eStep::Disk))
            .SetLeastRefreshTime(test_.leastRefreshTime);
        if (test_.refreshesAtStart)
            Form::ActivateFirstStep();
    }

    Wizard &test_;
};

// One for all tests: the program looks only once where it is.
const std::string &Wizard::GetHome()
{
    static const cTemporaryFolder home(FolderOnDisk());
    return home.Path();
}

void Wizard::SkipWhereNothingIsOnDisk()
{
    // The skip returns from this function alone; the body of the test is left out only when this
    // is called from SetUp.
    if (IsInMemory(GetHome()))
        GTEST_SKIP() << "all folders of this machine seem to lie in memory";
}

Wizard::Wizard() : settings_(std::make_unique<cWYAppConfig>()), caller_(std::make_unique<cCaller>())
{
    // The folder is shared by all tests of the process, so it is emptied before Load, or the
    // settings of an earlier test would be found.
    for (const auto &entry : std::filesystem::directory_iterator(GetHome()))
        std::filesystem::remove_all(entry);
    setenv("HOME", GetHome().c_str(), 1);
    // Set along with HOME, because a value inherited from the environment would take precedence
    // over the .config folder in it.
    setenv("XDG_CONFIG_HOME", (GetHome() + "/.config").c_str(), 1);
    settings_->Load(u"vym");
    settings_->SetUInt16(settings::kShowSplash, 0);
    settings_->SetUInt16(settings::kLanguage, kEnglish);
}

Wizard::~Wizard() = default;

cBaseIO &Wizard::AddImage(const std::string &name) { return AddStorage(OpenImage(name)); }

// The reference is to the object on the heap, so it survives both growth of the vector and the
// move of the pointer into the application.
cBaseIO &Wizard::AddStorage(std::unique_ptr<cBaseIO> io) { return *storages_.emplace_back(std::move(io)); }

std::unique_ptr<cTEApp> Wizard::MakeApplication()
{
    auto application = std::make_unique<cTEApp>([this]() -> std::unique_ptr<cNVWizardForm> {
        if (isGeneral)
            return std::make_unique<cWatchedForm<cNVWizardForm>>(*this);
        return std::make_unique<cWatchedForm<cTEWizardForm>>(*this);
    });
    if (!listsMachine)
        application->GetStorageManager().LeaveMachineOut();
    // This leaves storages_ empty: a second Run does not list the images of the first unless they
    // are added again.
    for (std::unique_ptr<cBaseIO> &io : std::exchange(storages_, {}))
        application->GetStorageManager().AddAtNextRescan(std::move(io));
    return application;
}

void Wizard::Run(const std::function<void()> &person)
{
    settings_->Save();
    hasEnded_ = false;
    std::thread thread([&] {
        try {
            // Without a window manager, a dialog that opens before its owner has the keys never gets them.
            bool isActive = false;
            const auto look = [&] { isActive = GetFront().GetWindow()->IsActive(); };
            // hasEnded_ is asked first, so a program that ends before its window becomes active
            // does not leave this waiting for the full 40 seconds.
            Await([&] { return hasEnded_ || (TryCall(look) && isActive); }, cHere::current());
            person();
        } catch (const std::exception &error) {
            // An exception that left the thread's function would terminate the whole process, so
            // it becomes a failure of the test here.
            ADD_FAILURE() << error.what();
            Screenshot("failure");
        }
        // EndModal ends just the window in front. With a dialog over the wizard it takes one round
        // for each, hence the loop until the program has returned.
        while (!hasEnded_) {
            TryCall([&] { GetFront().EndModal(0); });
            std::this_thread::sleep_for(3ms);
        }
    });
    EXPECT_EQ(RunTEApp(MakeApplication(), arguments), 0);
    // Has to come before join, since the thread loops until it sees this; the other way round both
    // would wait forever.
    hasEnded_ = true;
    thread.join();
}

void Wizard::RunIntoExitDeadline(const std::function<void()> &person)
{
    const auto personWhoWaits = [&] {
        try {
            person();
            WaitForEnd();
        } catch (const std::exception &error) {
            std::fputs(error.what(), stderr);
        }
        // Reached when the program has ended by itself or the person has failed. Leaving at once
        // keeps Run from closing the windows in the person's place.
        std::_Exit(1);
    };
    // The other process runs the test from its beginning, on its own screen, and leaves its folders here.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const cTemporaryFolder leftovers;
    // Read before TMPDIR changes, because temp_directory_path itself goes by that variable.
    const std::string usual = std::filesystem::temp_directory_path();
    setenv("TMPDIR", leftovers.Path().c_str(), 1);
    // Both have to fit: the exit code, and the text, which is looked for in what the other process
    // wrote to stderr.
    EXPECT_EXIT(Run(personWhoWaits), testing::ExitedWithCode(cExitDeadline::kExitCode), "does not answer");
    setenv("TMPDIR", usual.c_str(), 1);
}

// --- Looking

bool Wizard::TryCall(const std::function<void()> &function)
{
    std::exception_ptr thrown;
    const bool isDone = caller_->SendDirectAction(std::make_shared<cCall>([&] {
        try {
            function();
        } catch (...) {
            // Caught on the UI thread and thrown again on the caller's, so a failed look reaches
            // the person's handler and not the program's event loop. Capturing by reference works
            // because the sending waits.
            thrown = std::current_exception();
        }
    }));
    if (thrown)
        std::rethrow_exception(thrown);
    return isDone;
}

void Wizard::CallOrFail(const std::function<void()> &function)
{
    if (!TryCall(function))
        throw std::runtime_error("the program has ended");
}

void Wizard::Post(std::function<void()> function)
{
    // Returns before the function has run, so whatever that captures by reference has to live on
    // until then.
    caller_->PostDirectAction(std::make_shared<cCall>(std::move(function)));
}

void Wizard::WaitFor(const std::function<bool()> &condition, cHere here)
{
    // Each try is a call of its own, which leaves the UI thread free to handle input and paint in
    // between. If the program ends, Call throws and the wait is over at once.
    Await([&] { return Call(condition); }, here);
}

void Wizard::WaitForStep(eStep step, cHere here)
{
    // The comparison comes first: while there is no form, form_ is null and equals no front
    // window, so GetForm is not reached and does not throw.
    WaitFor([&] { return &GetFront() == form_.Get() && GetForm().GetCurrentStep() == step; }, here);
}

void Wizard::WaitForEnd(cHere here)
{
    // Asks the flag directly, since after the end no UI thread is left to answer a Call.
    Await([&] { return hasEnded_.load(); }, here);
}

void Wizard::Settle(cHere here)
{
    // Read before the press. If it is 4 here, the wait is for 5; read afterwards it might already
    // be 5, and the wait would be in vain.
    const int before = Call([&] { return settled_; });
    Press("FK12", here);
    WaitFor([&] { return settled_ > before; }, here);
}

cChildElement &Wizard::GetFront() const { return *GetApplication()->GetWindowMaker().GetFrontRoot(); }

cNVWizardForm &Wizard::GetForm() const
{
    if (!form_)
        throw std::runtime_error("the wizard is not shown");
    return static_cast<cNVWizardForm &>(*form_.Get());
}

cChildElement *Wizard::Search(cChildElement &from, std::u16string_view text,
                              bool (*isWanted)(const cChildElement &))
{
    // A hidden element hides its whole subtree from the search.
    if (!from.IsVisible())
        return nullptr;
    const auto contains = [text](std::u16string_view whole) { return whole.find(text) != whole.npos; };
    // An empty text is contained in every text, so then the class alone decides. A parent is
    // tested before its children, and the first match in their order wins.
    if (isWanted(from) && (contains(from.GetText()) || contains(from.GetHintText())))
        return &from;
    for (const auto &child : from.GetChildren()) {
        if (cChildElement *found = Search(*child, text, isWanted))
            return found;
    }
    return nullptr;
}

sPoint Wizard::ScreenPointOf(const cChildElement &element, std::optional<sPoint> at)
{
    return Call([&] {
        // Without a point the middle is taken: an element of 80 by 20 at 100, 50 on the screen
        // gives 140, 60.
        const sPoint inside = at.value_or(sPoint{element.GetWidth() / 2, element.GetHeight() / 2});
        return sPoint{element.GetScreenPos().x + inside.x, element.GetScreenPos().y + inside.y};
    });
}

uint32_t Wizard::ColourAt(const cChildElement &element, sPoint at)
{
    const sPoint point = ScreenPointOf(element, at);
    // Turns 0x00FF8000 into 0x000080FF, the order of bytes that the callers expect.
    return WithRedAndBlueSwapped(screen.ColourAt(point.x, point.y));
}

void Wizard::Screenshot(const std::string &name)
{
    if (const std::optional<std::string> folder = platform::Environment("TESSARO_SHOTS")) {
        std::this_thread::sleep_for(300ms); // for the painting
        OutputOf("import -window root -trim '" + *folder + '/' + name + ".png'");
    }
}

// --- Acting

void Wizard::Click(const cChildElement &element, std::optional<sPoint> at, cHere here)
{
    WaitFor(
        [&] {
            return element.IsVisibleInTree() && element.IsEnabledInTree() &&
                   GetFront().GetWindow()->IsActive();
        },
        here);
    const sPoint point = ScreenPointOf(element, at);
    screen.MoveMouse(point.x, point.y);
    screen.Click();
}

void Wizard::DoubleClick(const cChildElement &element, std::optional<sPoint> at, cHere here)
{
    Click(element, at, here);
    // Follows at once, with no call to the UI thread in between, so that the two clicks count as
    // one double click.
    screen.Click();
}

void Wizard::Press(const std::string &keys, cHere here)
{
    WaitFor([&] { return GetFront().GetWindow()->IsActive(); }, here);
    screen.Type(keys);
}

void Wizard::Answer(std::u16string_view text, std::u16string_view button, cHere here)
{
    cElementRef message;
    WaitFor(
        [&] {
            // Kept in the same call that finds the text, so it refers to the very window that
            // showed it. The wizard's own form is ruled out, as the text may stand there too.
            message = &GetFront();
            return message.Get() != form_.Get() && Search(GetFront(), text, IsA<cChildElement>);
        },
        here);
    Click(Find<cGenButtonChild>(button, here), {}, here);
    // Not WaitFor, which would throw if the answer ended the program; here TryCall then leaves
    // isGone true.
    Await(
        [&] {
            bool isGone = true; // also when the answer has ended the program
            TryCall([&] { isGone = !message; });
            return isGone;
        },
        here);
}

void Wizard::AskToClose() { screen.AskToClose(WideToHostText(kWindowTitle)); }

void Wizard::Resize(sSize size, cHere here)
{
    Call([&] { GetForm().SetRect(sRect::At(GetForm().GetScreenPos(), size)); });
    WaitFor([&] { return GetForm().GetSize() == size; }, here);
}

} // namespace tessaro
