#include "copyout/job/copy_control.h"

namespace tessaro {

void cCopyControl::Pause()
{
    goesOn_.Reset();
    isPaused_ = true;
}

void cCopyControl::Resume()
{
    isPaused_ = false;
    goesOn_.Signal();
}

void cCopyControl::SkipCurrentFile()
{
    skips_ = true;
    Resume();
}

void cCopyControl::Reset()
{
    holds_ = false;
    skips_ = false;
    Resume();
}

} // namespace tessaro
