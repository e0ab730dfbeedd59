// For calls that nothing can interrupt, such as any that touches a network mount whose server is gone. They
// are made on a thread of their own, which is left behind when the caller stops waiting. So the call owns all
// that it uses.

#pragma once

#include "base/job.h"

#include <memory>
#include <optional>
#include <utility>

namespace tessaro {

// One that the caller may come back to.
template <class Answer> class cAsideCall {
public:
    template <class Call> explicit cAsideCall(Call call)
    {
        std::thread([shared = shared_, made = std::move(call)] {
            try {
                shared->answer = made();
            } catch (const std::exception &) { // out of memory, in all likelihood: no answer
            }
            shared->ended.Signal();
        }).detach();
    }

    // False when the caller's job is asked to stop before the call has ended, and when patience is over.
    bool Wait(std::optional<std::chrono::milliseconds> patience = {}) const
    {
        return patience ? shared_->ended.WaitFor(*patience) : shared_->ended.Wait();
    }
    // Of a call that has ended. Nothing when it threw.
    std::optional<Answer> TakeAnswer() { return std::exchange(shared_->answer, std::nullopt); }

private:
    struct sShared {
        std::optional<Answer> answer;
        cSignal ended{cSignal::eReset::Manual};
    };

    std::shared_ptr<sShared> shared_ = std::make_shared<sShared>();
};

// Nothing when the caller's job is asked to stop first, when patience is over, or when the call throws.
template <class Call>
std::optional<std::invoke_result_t<Call>> CallAside(Call call,
                                                    std::optional<std::chrono::milliseconds> patience = {})
{
    cAsideCall<std::invoke_result_t<Call>> aside(std::move(call));
    return aside.Wait(patience) ? aside.TakeAnswer() : std::nullopt;
}

} // namespace tessaro
