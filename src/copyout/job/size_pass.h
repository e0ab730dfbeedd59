#pragma once

#include "copyout/job/copy_dialogue.h"

namespace tessaro {

// Tells the owner how much the task will copy. False when it was stopped.
bool SumUpSizes(const sCopyTask &task, cCopyDialogue &dialogue);

} // namespace tessaro
