// For a question to the system that may never be answered, such as one to a network share whose server is
// gone or to a disk that hangs. It is asked on a thread of its own, which is left behind when patience is
// over. So the question owns all that it uses.

#pragma once

#include <chrono>
#include <future>
#include <optional>
#include <thread>
#include <type_traits>
#include <utility>

namespace tessaro::platform {

// Nothing when there is no answer in time.
template <class Question>
std::optional<std::invoke_result_t<Question>> AskInTime(std::chrono::milliseconds patience, Question question)
{
    std::packaged_task<std::invoke_result_t<Question>()> task(std::move(question));
    auto answer = task.get_future();
    std::thread(std::move(task)).detach();
    return answer.wait_for(patience) == std::future_status::ready ? std::optional(answer.get())
                                                                  : std::nullopt;
}

} // namespace tessaro::platform
