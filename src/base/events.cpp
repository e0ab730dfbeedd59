#include "base/events.h"

#include <atomic>
#include <mutex>

namespace tessaro {
namespace {

// Outlives every sink, and whatever the end of the program still tells.
constinit std::recursive_mutex g_dispatching;
constinit std::atomic<cEventSink *> g_sink = nullptr;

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

void DispatchGlobalEvent(const sEvent &event)
{
    if (g_sink == nullptr)
        return;
    const std::lock_guard lock(g_dispatching);
    if (cEventSink *sink = g_sink)
        sink->AddEvent(event);
}

} // namespace tessaro
