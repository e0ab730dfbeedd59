#include "base/guards/guarded_call.h"

#include "base/guards/exception.h"
#include "base/text/format.h"

#include <new>

namespace tessaro {
namespace {

void DescribeCaughtException(sCaughtException &event)
{
    using eFault = sCaughtException::eFault;
    try {
        throw;
    } catch (const cException &failure) {
        const std::string_view path = failure.Where().file_name();
        event.fault = eFault::FailedCheck;
        event.what =
            FormatText("%s:%d: %s", path.substr(path.rfind('/') + 1), failure.Where().line(), failure.what());
    } catch (const std::exception &failure) {
        event.fault = dynamic_cast<const std::bad_alloc *>(&failure) ? eFault::NoMemory : eFault::OfLibrary;
        event.what = failure.what();
    } catch (...) {
        event.fault = eFault::Unknown;
        event.what = "unknown exception";
    }
}

} // namespace

std::string ReportCaughtException(int where)
{
    sCaughtException event(where, {});
    event.address = reinterpret_cast<uintptr_t>(__builtin_return_address(0));
    DescribeCaughtException(event);
    DispatchGlobalEvent(event);
    return event.what;
}

} // namespace tessaro
