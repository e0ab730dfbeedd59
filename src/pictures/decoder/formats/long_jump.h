// For libraries that leave a failed call by longjmp.

#pragma once

#include <csetjmp>

namespace tessaro {

// False when the call was left that way. No variable inside it may need its destructor.
template <class Call> bool RunsThrough(std::jmp_buf &target, const Call &call)
{
    if (setjmp(target) != 0)
        return false;
    call();
    return true;
}

} // namespace tessaro
