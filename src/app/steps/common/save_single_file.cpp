#include "app/steps/common/save_single_file.h"

#include "app/steps/common/ask_place.h"
#include "app/steps/common/source_guard.h"
#include "app/widgets/wizard_message.h"
#include "base/guards/exit_deadline.h"
#include "base/settings/keys.h"
#include "copyout/screens/copy_files_child.h"
#include "copyout/target/target_checks.h"
#include "copyout/target/target_names.h"
#include "fs/core/vfs.h"
#include "gui/core/application.h"
#include "gui/forms/file_chooser.h"
#include "gui/forms/host_paths.h"
#include "gui/language/language.h"

namespace tessaro {

bool SaveSingleFile(cChildElement &owner, const cFSObject *file)
{
    enum eText { kAllFiles = 14, kTitle, kOverwrite, kNameTaken, kCloseWizard };
    if (!file)
        return false;
    const cFSObject object = *file; // the caller's may go while the person thinks
    const cLangStringTable &texts = *FindLangSection("nvw::savefile");
    cApplicationConfig &config = GetApplication()->GetConfig();

    const auto mayWrite = [&](cChildElement &asker, std::u16string_view path) {
        return MayWriteTo(asker, path, object.fileSystem->GetRecord());
    };
    sFileChooseRequest request{.path = ProposeFileName(object.name, object.id),
                               .initialFolder = config.GetString(settings::kCopyTarget).value_or(u""),
                               .filters = {{_guardchar<char16_t>(texts.GetString(kAllFiles)), u"*"}},
                               .mayWrite = mayWrite};
    if (!ChooseFileToSave(owner, texts.GetString(kTitle), request))
        return false;
    const std::optional<std::optional<sTargetVolume>> volume = AskPlace(
        owner, request.path, [folder = FolderOf(request.path)] { return GetTargetVolumeInfo(folder); });
    if (!volume)
        return false;
    const eNamesFor namesFor = *volume ? (*volume)->namesFor : eNamesFor::Anyone;
    request.path = FolderOf(request.path) + MakeTargetFileName(LastNameOf(request.path), object.id, namesFor);
    config.SetString(settings::kCopyTarget, GetFolderOfPath(request.path));
    config.Save();

    const std::optional<ePathKind> kind =
        AskPlace(owner, request.path, [path = request.path] { return GetPathKind(path); });
    if (!kind)
        return false;
    if (kind != ePathKind::Missing && kind != ePathKind::File) {
        ShowWizardError(owner, texts.GetString(kNameTaken));
        return false;
    }
    // A read that never returns holds the dialog, and the only way out is to end the program.
    std::optional<cExitDeadline> deadline;
    const auto givesUp = [&](cChildElement &asker) {
        if (!AskWizardQuestion(asker, texts.GetString(kCloseWizard)))
            return false;
        deadline.emplace();
        owner.EndModal(0);
        return true;
    };
    return mayWrite(owner, request.path) &&
           (kind == ePathKind::Missing ||
            AskWizardQuestion(owner, texts.GetString(kOverwrite), eMessageIcon::Question)) &&
           ShowCopyFilesDialog(owner, {object}, request.path, mayWrite, givesUp);
}

} // namespace tessaro
