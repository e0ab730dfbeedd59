#include "copyout/job/copy_task.h"

namespace tessaro {

cFileCopyFilter::eChosen ChoiceOf(const sCopyTask &task, const cFSObject &object, bool isInWhole)
{
    const auto chosen =
        task.selection ? task.selection->Accept(object, isInWhole) : cFileCopyFilter::eChosen::Whole;
    return PassesFilter(object, task.options) ? chosen : cFileCopyFilter::eChosen::No;
}

} // namespace tessaro
