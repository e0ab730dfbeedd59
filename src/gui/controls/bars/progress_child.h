// A bar that shows how far some work has come. It fades in when the work starts, slides to each new value,
// and fades out at the end.
//
// Start, SetPosition and Finish are for any thread, and never wait.

#pragma once

#include "gui/core/child_element.h"

namespace tessaro {

// Tells its bar each step of the animation, and sleeps while nothing moves.
class cProgressViewUpdateJob : public cJob {
public:
    explicit cProgressViewUpdateJob(cChildElement &bar) : bar_(bar) {}
    ~cProgressViewUpdateJob() override { Stop(); }

    void Show();
    void SetTarget(int value);
    // Moves to `last` first, if there is one, and stays there for a moment.
    void Finish(std::optional<int> last);

private:
    // What is asked for and not yet begun, in the order in which it is done.
    struct sCommands {
        bool show = false;
        std::optional<int> move{};
        bool hold = false;
        bool hide = false;
    };

    int Run() override;
    void Wake();
    void FadeTo(int level);
    void MoveTo(int target);
    bool Pause(std::chrono::milliseconds time);

    cChildElement &bar_;
    cSignal woken_;
    std::mutex mutex_; // for the next two
    sCommands commands_;
    bool isActive_ = false;

    // Of the job's thread.
    int shown_ = 0;
    int level_ = 10; // tenths that it is faded
};

class cProgressChild : public cChildElement {
public:
    cProgressChild();

    // The value at which it is full; at least 1.
    void SetRange(int range);
    void Start() { job_.Show(); }
    // Starts it too. To a lower value it runs up from nothing.
    void SetPosition(int value);
    // Unless it is immediate, the bar fills before it fades.
    void Finish(bool isImmediate = false);

private:
    void PaintOwnBackground(cCanvas &canvas) override;
    bool HandleAction(cChildElement &origin, cChildAction &action) override;

    std::atomic<int> range_ = 0;
    int position_ = 0;
    double fade_ = 1; // from 0, all there, to 1, an empty frame
    cProgressViewUpdateJob job_{*this};
};

} // namespace tessaro
