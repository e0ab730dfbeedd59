// For calls that nothing can interrupt, such as any that touches a network mount whose server is gone. They
// are made on a thread of their own, which is left behind when the caller stops waiting: the only threads of
// the program that are not joined. So the call owns all that it uses.

#pragma once

#include "base/job.h"

#include <memory>
#include <optional>

namespace tessaro {

// Nothing when the caller's job is asked to stop first, when patience is over, or when the call throws.
template <class Call>
std::optional<std::invoke_result_t<Call>> CallAside(Call call,
                                                    std::optional<std::chrono::milliseconds> patience = {})
{
    struct sShared {
        std::optional<std::invoke_result_t<Call>> answer;
        cSignal ended;
    };
    const auto shared = std::make_shared<sShared>();
    std::thread([shared, made = std::move(call)] {
        try {
            shared->answer = made();
        } catch (const std::exception &) { // out of memory, in all likelihood: no answer
        }
        shared->ended.Signal();
    }).detach();
    const bool hasEnded = patience ? shared->ended.WaitFor(*patience) : shared->ended.Wait();
    return hasEnded ? std::move(shared->answer) : std::nullopt;
}

} // namespace tessaro
