#include "app/steps/common/ask_place.h"

#include "app/widgets/wizard_message.h"
#include "gui/forms/host_paths.h"
#include "gui/language/language.h"

namespace tessaro {

bool WaitForPlace(cChildElement &asker, std::u16string_view path, const cHasAnswer &hasAnswer)
{
    using namespace std::chrono_literals;
    constexpr int kWaiting = 48;
    constexpr int kNoAnswer = 49;
    constexpr std::chrono::milliseconds kMoment{250}; // nearly all answer at once, and spare people a flicker
    if (hasAnswer(kMoment))
        return true;
    const cLangStringTable &texts = *FindLangSection("nvw::cpdef");
    const auto end = std::chrono::steady_clock::now() + PatienceWith(path);
    const auto isOver = [&] { return hasAnswer(0ms) || std::chrono::steady_clock::now() > end; };
    if (!ShowWizardWait(asker, texts.GetString(kWaiting), isOver))
        return false;
    const bool isAnswered = hasAnswer(0ms);
    if (!isAnswered)
        ShowWizardError(asker, texts.GetString(kNoAnswer));
    return isAnswered;
}

} // namespace tessaro
