// The one place that catches. It stands around everything that may go wrong on bad data without taking the
// rest with it: a job's body, each call of a scan worker, the copying of a file, a viewer, a window message.

#pragma once

#include "base/events.h"
#include "base/job.h"

namespace tessaro {

// Tells the log about the exception that is being handled, and answers what that is.
std::string ReportCaughtException(int where);

// Runs the call; false when it ended by an exception, which is then in the log. A job that is being thrown
// out passes through.
template <class Call> bool GuardedCall(Call &&call, int where = sCaughtException::kInCall)
{
    try {
        call();
        return true;
    } catch (const cJobAborted &) {
        throw;
    } catch (...) {
        ReportCaughtException(where);
        return false;
    }
}

} // namespace tessaro
