#include "app/steps/common/source_guard.h"

#include "app/steps/common/ask_place.h"
#include "app/widgets/wizard_message.h"
#include "copyout/target/target_checks.h"
#include "gui/language/language.h"

namespace tessaro {

bool MayWriteTo(cChildElement &asker, std::u16string_view path, const sPartRecord &source)
{
    constexpr int kOnTheSource = 36;
    constexpr int kIsTheSource = 43;
    constexpr int kOnAnyDisk = 44;
    constexpr int kInMemory = 47;
    const cLangStringTable &texts = *FindLangSection("nvw::cpdef");
    // All that follows would wait for good where nothing answers.
    const auto ask = [own = _guardchar<char16_t>(path)] { return GetTargetVolumeInfo(own); };
    const std::optional<std::optional<sTargetVolume>> volume = AskPlace(asker, path, ask);
    if (!volume)
        return false;
    if (IsSourceFile(path, source)) {
        ShowWizardError(asker, texts.GetString(kIsTheSource));
        return false;
    }
    if (*volume && (*volume)->isInMemory && !AskWizardQuestion(asker, texts.GetString(kInMemory)))
        return false;
    const eTargetDisk disk = CheckTargetOffSourceDisks(path, source);
    return disk == eTargetDisk::Other ||
           AskWizardQuestion(asker, texts.GetString(disk == eTargetDisk::Source ? kOnTheSource : kOnAnyDisk));
}

} // namespace tessaro
