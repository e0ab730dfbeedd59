// The questions of a copy that runs. Each is modal, on the UI thread, while the copy waits for the answer.

#pragma once

#include "copyout/job/copy_owner.h"
#include "gui/forms/host_paths.h"

namespace tessaro {

// Lets the person choose another target, which the check has to pass if there is one. False changes nothing.
bool ChooseNewTarget(cChildElement &parent, std::u16string_view title, _guardchar<char16_t> &target,
                     const cPathCheck &check);

enum class eHoldChoice { None, Continue, ChangeDestination, Stop };
eHoldChoice RunHoldActionForm(cChildElement &parent);

// The path is that of the file that is in the way. A window that was closed, or not shown, answers Abort.
sOverwriteAnswer ShowOverwriteDialog(cChildElement &parent, std::u16string_view path, uint64_t newSize);

// After Retry the target or the name may be another. A window that was closed, or not shown, answers Skip.
eSaveFailedAnswer ShowSaveFailedDialog(cChildElement &parent, _guardchar<char16_t> &targetRoot,
                                       _guardchar<char16_t> &objectName, std::u16string_view relativePath,
                                       eCopyResult result, const cPathCheck &check);

} // namespace tessaro
