#include "base/guards/exit_deadline.h"

#include "base/job.h"

#include <cstdio>
#include <cstdlib>

namespace tessaro {
namespace {

void Watch(std::stop_token dismissed)
{
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any().wait_for(lock, dismissed, 2 * cJob::kPatience, [] { return false; });
    if (dismissed.stop_requested())
        return;
    std::fputs("A disk does not answer. The program ends without waiting for it.\n", stderr);
    std::_Exit(cExitDeadline::kExitCode);
}

} // namespace

cExitDeadline::cExitDeadline() : watch_(Watch) {}

} // namespace tessaro
