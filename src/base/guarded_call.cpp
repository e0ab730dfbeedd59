#include "base/guarded_call.h"

#include "base/exception.h"
#include "base/text/format.h"

namespace tessaro {
namespace {

std::string TextOfCaughtException()
{
    try {
        throw;
    } catch (const cException &failure) {
        const std::string_view path = failure.Where().file_name();
        return FormatText("%s:%d: %s", path.substr(path.rfind('/') + 1), failure.Where().line(),
                          failure.what());
    } catch (const std::exception &failure) {
        return failure.what();
    } catch (...) {
        return "unknown exception";
    }
}

} // namespace

std::string ReportCaughtException(int where)
{
    const sCaughtException event(where, TextOfCaughtException());
    DispatchGlobalEvent(event);
    return event.what;
}

} // namespace tessaro
