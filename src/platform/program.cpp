#include "platform/program.h"

#include <dlfcn.h>

namespace tessaro::platform {

uint64_t ProgramBase()
{
    Dl_info info{};
    dladdr(reinterpret_cast<void *>(&ProgramBase), &info);
    return reinterpret_cast<uintptr_t>(info.dli_fbase);
}

} // namespace tessaro::platform
