#include "base/events.h"

#include <atomic>
#include <mutex>
#include <utility>

namespace tessaro {
namespace {

// Outlives every sink, and whatever the end of the program still tells.
constinit std::recursive_mutex g_dispatching;
constinit std::atomic<cEventSink *> g_sink = nullptr;
constinit thread_local bool t_areHeard = true;

} // namespace

void InstallEventSink(cEventSink *sink)
{
    const std::lock_guard lock(g_dispatching);
    g_sink = sink;
}

void UninstallEventSink(const cEventSink &sink)
{
    const std::lock_guard lock(g_dispatching);
    if (g_sink == &sink)
        g_sink = nullptr;
}

cUnheardEvents::cUnheardEvents() : wereHeard_(std::exchange(t_areHeard, false)) {}
cUnheardEvents::~cUnheardEvents() { t_areHeard = wereHeard_; }

void DispatchGlobalEvent(const sEvent &event)
{
    if (g_sink == nullptr || !t_areHeard)
        return;
    const std::lock_guard lock(g_dispatching);
    if (cEventSink *sink = g_sink)
        sink->AddEvent(event);
}

} // namespace tessaro
