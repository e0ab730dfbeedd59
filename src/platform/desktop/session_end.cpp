/*
 * Turns SIGTERM and SIGHUP into a flag that Take reads and clears, and puts the former handlers
 * back at the end.
 */
#include "platform/desktop/session_end.h"

#include "platform/desktop/wake_up.h"

namespace tessaro::platform {
namespace {

volatile std::sig_atomic_t isWanted = 0;

void Note(int)
{
    // The flag goes first, so that a loop woken by Signal finds it set.
    isWanted = 1;
    cWakeUp::Get().Signal();
}

} // namespace

cSessionEnd::cSessionEnd()
{
    isWanted = 0;
    struct sigaction action {};
    action.sa_handler = Note;
    action.sa_flags = SA_RESTART;
    for (size_t i = 0; i < kSignals.size(); ++i) {
        sigaction(kSignals[i], &action, &former_[i]);
        if (former_[i].sa_handler == SIG_IGN) // as nohup wants it
            sigaction(kSignals[i], &former_[i], nullptr);
    }
}

cSessionEnd::~cSessionEnd()
{
    for (size_t i = 0; i < kSignals.size(); ++i)
        sigaction(kSignals[i], &former_[i], nullptr);
}

bool cSessionEnd::Take()
{
    const bool wasWanted = isWanted != 0;
    // Cleared only when seen set, so a signal that comes right after the read is kept for the next
    // call.
    if (wasWanted)
        isWanted = 0;
    return wasWanted;
}

} // namespace tessaro::platform
