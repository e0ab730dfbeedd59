// The real program on a screen and in a home folder of its own, and someone in front of it.
//
//   TEST_F(Wizard, OpensTheOnlyPartition)
//   {
//       AddImage("ntfs");
//       Run([&] {
//           Click(Find<cNVWBtButton>(u"Continue"));
//           WaitForStep(eStep::Scan);
//       });
//   }
//
// It speaks English, shows no splash, and knows no disks but those that the test adds. The person is a thread
// of its own: elements may be looked at only inside Call and WaitFor. Whatever waits in vain ends the test.

#pragma once

#include "app/te_app.h"
#include "support/screen.h"

#include <chrono>
#include <gtest/gtest.h>
#include <source_location>

namespace tessaro {

class Wizard : public testing::Test {
protected:
    using cHere = std::source_location;

    Wizard();
    ~Wizard() override;

    // --- Before Run

    // They are listed from the first refresh on. Of tests/images, in memory; OpenSource opens a file.
    cBaseIO &AddImage(const std::string &name);
    cBaseIO &AddStorage(std::unique_ptr<cBaseIO> io);
    // The settings in the home folder, as they are saved; Run saves what is set here.
    cApplicationConfig &GetSettings() const { return *settings_; }
    static const std::string &GetHome(); // empty at the beginning of each test
    // For SetUp of tests that save files: the wizard offers no place in memory.
    static void SkipWhereNothingIsOnDisk();

    std::vector<_guardchar<char16_t>> arguments = {u"tessaro"};
    bool isGeneral = false; // a cNVWizardForm instead of the program's
    bool listsMachine = false;
    // Without it the first step stays idle, and a test of a later step goes there at once: it calls Rescan of
    // the form's storage manager, and then one of the form's moves.
    bool refreshesAtStart = true;
    std::chrono::milliseconds leastRefreshTime{0};

    // Runs the program until the person is done, and ends it then if they have not. May be called again.
    void Run(const std::function<void()> &person);
    // In a process of its own, which has to end by its deadline for leaving, after the person is done.
    void RunIntoExitDeadline(const std::function<void()> &person);

    // --- Looking

    // On the UI thread; answers what the function does. Not for what runs a window: see Post.
    template <class Function> auto Call(const Function &function)
    {
        if constexpr (std::is_void_v<decltype(function())>) {
            CallOrFail(function);
        } else {
            std::optional<decltype(function())> answer;
            CallOrFail([&] { answer = function(); });
            return std::move(*answer);
        }
    }
    // The same without waiting for it.
    void Post(std::function<void()> function);
    // Until the condition holds, which is asked on the UI thread.
    void WaitFor(const std::function<bool()> &condition, cHere here = cHere::current());
    // Until it is shown, with no other window before it.
    void WaitForStep(eStep step, cHere here = cHere::current());
    void WaitForEnd(cHere here = cHere::current());
    // Until the wizard has dealt with all input so far, for tests that nothing has happened. Its own window
    // has to be in front.
    void Settle(cHere here = cHere::current());

    // The root of the window that takes input, and the wizard's. For the UI thread.
    cChildElement &GetFront() const;
    cNVWizardForm &GetForm() const;

    // Waits until the window in front shows an element of this class whose text, or hint, contains this one.
    template <class Element = cChildElement>
    Element &Find(std::u16string_view text = {}, cHere here = cHere::current())
    {
        cChildElement *found = nullptr;
        WaitFor([&] { return (found = Search(GetFront(), text, IsA<Element>)) != nullptr; }, here);
        return static_cast<Element &>(*found);
    }
    // Whether it does now.
    template <class Element = cChildElement> bool Shows(std::u16string_view text = {})
    {
        return Call([&] { return Search(GetFront(), text, IsA<Element>) != nullptr; });
    }
    // 0x00BBGGRR, on the screen; painting may lag behind, so ask with Eventually.
    uint32_t ColourAt(const cChildElement &element, sPoint at);
    // Writes NAME.png into the folder that TESSARO_SHOTS names, if it is set. Needs ImageMagick.
    void Screenshot(const std::string &name);

    // --- Acting

    // When it is enabled; in its middle, or at a point of it. Two in quick succession are a double click.
    void Click(const cChildElement &element, std::optional<sPoint> at = {}, cHere here = cHere::current());
    void DoubleClick(const cChildElement &element, std::optional<sPoint> at = {},
                     cHere here = cHere::current());
    // When the window in front has the focus: "RTRN", "LCTL+TAB DOWN". See cTestScreen.
    void Press(const std::string &keys, cHere here = cHere::current());
    // Waits for a message that contains the text, presses its button, and waits until it has gone.
    void Answer(std::u16string_view text, std::u16string_view button, cHere here = cHere::current());
    // What the person does with the frame of the main window.
    void AskToClose();
    void Resize(sSize size, cHere here = cHere::current());

    cTestScreen screen;

private:
    class cCaller;
    template <class Form> class cWatchedForm;

    template <class Element> static bool IsA(const cChildElement &element)
    {
        if constexpr (std::is_same_v<Element, cChildElement>)
            return true;
        else
            return dynamic_cast<const Element *>(&element) != nullptr;
    }
    static cChildElement *Search(cChildElement &from, std::u16string_view text,
                                 bool (*isWanted)(const cChildElement &));

    std::unique_ptr<cTEApp> MakeApplication();
    bool TryCall(const std::function<void()> &function);
    void CallOrFail(const std::function<void()> &function);
    sPoint ScreenPointOf(const cChildElement &element, std::optional<sPoint> at);

    std::unique_ptr<cApplicationConfig> settings_;
    std::vector<std::unique_ptr<cBaseIO>> storages_;
    std::unique_ptr<cCaller> caller_;
    cElementRef form_;
    int settled_ = 0; // of the UI thread
    std::atomic<bool> hasEnded_ = false;
};

} // namespace tessaro
