/*
 * Holds a question back with a signal and checks both ways out of the waiting dialog, in each
 * language: the answer 5 comes through, or the person gives up and there is none.
 */
#include "app/steps/common/ask_place.h"

#include "support/app/copy_stage.h"

namespace tessaro {
namespace {

class AskPlaceTest : public CopyStage {};

TEST_F(AskPlaceTest, SaysWhatItWaitsForUntilTheAnswerComesOrThePersonGivesUp)
{
    InBothLanguages([&](const std::string &language) {
        for (const bool answers : {true, false}) {
            const auto awake = std::make_shared<cSignal>();
            // Shares the signal, since a question that was given up may still wait for it.
            const auto question = [awake] { return awake->Wait() ? 5 : 0; };
            // The outer optional tells that AskPlace has returned, the inner one is its result.
            std::optional<std::optional<int>> answer;
            Post([&] { answer = AskPlace(GetForm(), HostToWideText(target), question); });
            const auto waiting = TextOf("nvw::cpdef", 48).substr(0, 10);
            Find(waiting);
            Screenshot("ask-place" + language);
            if (answers)
                awake->Signal();
            else
                Answer(waiting, TextOf("wyom::messages", 8));
            WaitFor([&] { return answer.has_value(); });
            EXPECT_EQ(*answer, answers ? std::optional(5) : std::nullopt);
            // After giving up, this lets the question end.
            awake->Signal();
        }
    });
}

} // namespace
} // namespace tessaro
