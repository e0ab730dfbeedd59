/*
 * Finds the viewer's texts and decides whether files may be written. ConfirmTargets goes from
 * refusals to questions: a path that is unfit ends it at once, then comes the question about the
 * source's disk, and last the one about replacing files. MakePathCheck wraps the same decision for
 * a single path.
 */
#include "viewers/hex/hex_basics.h"

#include "base/host_files.h"
#include "copyout/target/target_checks.h"
#include "gui/forms/host_paths.h"
#include "gui/forms/message_form.h"
#include "gui/language/language.h"

namespace tessaro {
namespace {

enum eText { kCannotCreate = 31, kOverwrite = 32, kOnSource = 75 };

// An Enter too many in the chooser must not answer it with Yes.
bool AskToWriteOnSource(cChildElement &owner)
{
    return cMessageForm::ShowMessage(owner, HexText(kOnSource), {}, cMessageForm::eTitle::Confirm,
                                     cMessageForm::eIcon::Warning,
                                     cMessageForm::eButtons::YesNoWithNoFocused) == 1;
}

} // namespace

std::u16string_view HexText(int n, std::string_view section)
{
    const cLangStringTable *texts = FindLangSection(section);
    return texts ? texts->GetString(n) : std::u16string_view();
}

bool ConfirmTargets(cChildElement &owner, std::span<const _guardchar<char16_t>> paths,
                    const sPartRecord *source)
{
    bool replaces = false;
    for (const _guardchar<char16_t> &path : paths) {
        const ePathKind kind = GetPathKind(path);
        if (kind == ePathKind::Missing && !path.empty()) // no file can have an empty one
            continue;
        // An empty path gets here even when its kind is Missing, and is refused because that is
        // not File.
        if (kind != ePathKind::File || (source && IsSourceFile(path, *source))) {
            cCustomForm::ShowError(owner, HexText(kCannotCreate));
            return false;
        }
        replaces = true;
    }
    // The first path speaks for all, as they share a folder.
    if (source && !paths.empty() &&
        CheckTargetOffSourceDisks(GetFolderOfPath(paths.front()), *source) != eTargetDisk::Other &&
        !AskToWriteOnSource(owner))
        return false;
    return !replaces || cCustomForm::AskConfirmWarning(owner, HexText(kOverwrite));
}

cPathCheck MakePathCheck(const sPartRecord *source)
{
    return [source](cChildElement &asker, std::u16string_view path) {
        // ConfirmTargets wants a span of strings, so the view is copied into one. The source is
        // captured as a bare pointer and must outlive the check.
        const _guardchar<char16_t> target(path);
        return ConfirmTargets(asker, {&target, 1}, source);
    };
}

} // namespace tessaro
