#include "platform/memory.h"

#include <sys/mman.h>

namespace tessaro::platform {

void AskForLargePages(void *block, size_t size) { madvise(block, size, MADV_HUGEPAGE); }

} // namespace tessaro::platform
