/*
 * Flashes one element at a time from a single background thread, which the first flash starts and
 * which then waits for the next. Begin posts red and signals begun_; Run then calls Advance every
 * 40 ms, which posts a mixed colour until Finish posts the final one. mutex_ guards target_,
 * finalColour_ and step_, which the callers share with the thread.
 */
#include "app/widgets/error_fader.h"

#include "gui/look/wizard_look.h"

namespace tessaro {
namespace {

class cUIErrFaderJob : public cJob {
public:
    // Run uses the members below, so the thread has to end before they go.
    ~cUIErrFaderJob() override { Stop(); }

    bool Begin(cChildElement &element, uint32_t finalColour)
    {
        if (!IsRunning() && !Start())
            return false;
        const std::lock_guard lock(mutex_);
        // The other element gets its final colour first, or it would stay half faded.
        if (target_ && target_ != &element)
            Finish();
        target_ = &element;
        finalColour_ = finalColour;
        step_ = 0;
        Post(kRed);
        begun_.Signal();
        return true;
    }

    // Once this returns, the thread holds no pointer to the element, which may then go.
    bool End(const cChildElement &element)
    {
        const std::lock_guard lock(mutex_);
        if (target_ != &element)
            return false;
        Finish();
        return true;
    }

private:
    static constexpr uint32_t kRed = 0x0000FF;
    // Mixes at 80, 160 and 240, and the end at 320: four periods, 160 ms.
    static constexpr uint32_t kStep = 80; // of 255
    static constexpr std::chrono::milliseconds kPeriod{40};

    int Run() override
    {
        while (begun_.Wait()) {
            while (begun_.WaitFor(kPeriod) || Advance()) { // a new beginning is red for a whole period
            }
        }
        return 0;
    }

    // False when the flash is over.
    bool Advance()
    {
        const std::lock_guard lock(mutex_);
        if (!target_)
            return false;
        step_ += kStep;
        if (step_ < 255)
            Post(palette::Mixed(kRed, finalColour_, step_));
        else
            Finish();
        return target_ != nullptr;
    }

    void Post(uint32_t colour) { target_->PostAction(std::make_shared<cErrFadeAction>(colour)); }

    // Needs the lock held and target_ set.
    void Finish()
    {
        Post(finalColour_);
        target_ = nullptr;
    }

    cSignal begun_;
    std::mutex mutex_;
    cChildElement *target_ = nullptr;
    uint32_t finalColour_ = 0;
    uint32_t step_ = 0;
};

cUIErrFaderJob &Fader()
{
    static cUIErrFaderJob fader;
    return fader;
}

} // namespace

bool StartErrorFade(cChildElement &element, uint32_t finalColour)
{
    return Fader().Begin(element, finalColour);
}

bool StopErrorFade(const cChildElement &element) { return Fader().End(element); }

} // namespace tessaro
