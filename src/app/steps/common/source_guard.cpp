#include "app/steps/common/source_guard.h"

#include "app/widgets/wizard_message.h"
#include "base/guards/aside.h"
#include "copyout/target/target_checks.h"
#include "gui/forms/host_paths.h"
#include "gui/language/language.h"

namespace tessaro {

bool MayWriteTo(cChildElement &asker, std::u16string_view path, const sPartRecord &source)
{
    constexpr int kOnTheSource = 36;
    constexpr int kUselessPlace = 38;
    constexpr int kIsTheSource = 43;
    constexpr int kOnAnyDisk = 44;
    constexpr int kInMemory = 47;
    const std::chrono::seconds patience = PatienceWith(path);
    const cLangStringTable &texts = *FindLangSection("nvw::cpdef");
    // All that follows would wait for good where nothing answers.
    if (!ProbePath(path, patience)) {
        ShowWizardError(asker, texts.GetString(kUselessPlace));
        return false;
    }
    if (IsSourceFile(path, source)) {
        ShowWizardError(asker, texts.GetString(kIsTheSource));
        return false;
    }
    const auto ask = [own = _guardchar<char16_t>(path)] { return GetTargetVolumeInfo(own); };
    const std::optional<sTargetVolume> volume = CallAside(ask, patience).value_or(std::nullopt);
    if (volume && volume->isInMemory && !AskWizardQuestion(asker, texts.GetString(kInMemory)))
        return false;
    const eTargetDisk disk = CheckTargetOffSourceDisks(path, source);
    return disk == eTargetDisk::Other ||
           AskWizardQuestion(asker, texts.GetString(disk == eTargetDisk::Source ? kOnTheSource : kOnAnyDisk));
}

} // namespace tessaro
