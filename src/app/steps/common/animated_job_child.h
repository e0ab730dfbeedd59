// Does some work in a job, and shows a picture meanwhile whose tiles light up one after the other and fade.
// It can have the focus, so that keys pressed too early do nothing.
//
// The work uses the members of the derived class, whose destructor therefore calls Cancel.

#pragma once

#include "gui/core/child_element.h"
#include "gui/draw/artwork.h"

namespace tessaro {

class cAnimatedJobChild : public cChildElement, private cJob {
public:
    // For its parent.
    static constexpr int kEnded = 7;     // also after work that has thrown
    static constexpr int kTakesLong = 8; // once, ten seconds after WatchTime
    static constexpr int kTile = 50;
    static constexpr int kColumns = 5;
    static constexpr int kRows = 6;

    // In an element that is lower the tiles are smaller.
    static sSize GetPictureSize() { return {kColumns * kTile, kRows * kTile}; }

    // From the start until kEnded or Cancel, so also while the thread has ended and the action waits.
    bool IsBusy() const { return isBusy_; }
    // Throws the work out and waits for it. No kEnded follows.
    void Cancel();

protected:
    explicit cAnimatedJobChild(eArt scene);

    // Shows the element. It stays busy for the least time at any rate: a picture that only flashes would
    // leave people wondering what they have missed. False while it is busy, and when there is no thread.
    bool StartWork(std::chrono::milliseconds leastTime);
    // On the job's thread.
    virtual void Work() = 0;
    // There too: from now on nothing but the work keeps people waiting.
    void WatchTime();

private:
    int Run() final;
    void OnFinished(int result) final;

    bool HandleAction(cChildElement &origin, cChildAction &action) override;
    void OnPaint(cCanvas &canvas) override;
    void OnFocusChanged(eFocusReason, platform::sModifiers) override { Invalidate(); }
    void OnFocusLost() override { Invalidate(); }

    const eArt scene_;
    std::chrono::milliseconds leastTime_{};
    std::atomic<bool> hasEnded_ = false;
    bool isBusy_ = false;

    int frame_ = -1;                 // counts the ticks
    std::atomic<int> ticksLeft_ = 0; // until it takes long
    cChildUpdaterJob ticker_;
};

} // namespace tessaro
