// Questions to the system about a place where something is to be saved. Its disk may sleep, as it does after
// a long scan of another one, and takes up to half a minute to answer the first of them; a network may never
// answer. The window goes on meanwhile and says what it waits for.

#pragma once

#include "base/guards/aside.h"
#include "gui/core/child_element.h"

#include <functional>

namespace tessaro {

// Whether the answer is there after that time.
using cHasAnswer = std::function<bool(std::chrono::milliseconds)>;
// False when the person has given up, or was told that the place does not answer.
bool WaitForPlace(cChildElement &asker, std::u16string_view path, const cHasAnswer &hasAnswer);

// Nothing in the same cases: then there is nothing left to say. The question is left behind on a thread, so
// it owns all that it uses. Actions are delivered before it is answered.
template <class Question>
std::optional<std::invoke_result_t<Question>> AskPlace(cChildElement &asker, std::u16string_view path,
                                                       Question question)
{
    cAsideCall<std::invoke_result_t<Question>> aside(std::move(question));
    const auto hasAnswer = [&aside](std::chrono::milliseconds time) { return aside.Wait(time); };
    return WaitForPlace(asker, path, hasAnswer) ? aside.TakeAnswer() : std::nullopt;
}

} // namespace tessaro
