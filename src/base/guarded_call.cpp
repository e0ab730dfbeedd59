#include "base/guarded_call.h"

#include "base/exception.h"

namespace tessaro {
namespace {

std::string TextOfCaughtException()
{
    try {
        throw;
    } catch (const cException &failure) {
        return std::string(failure.Where().file_name()) + ":" + std::to_string(failure.Where().line()) +
               ": " + failure.what();
    } catch (const std::exception &failure) {
        return failure.what();
    } catch (...) {
        return "unknown exception";
    }
}

} // namespace

void ReportCaughtException(int where)
{
    DispatchGlobalEvent(sCaughtException(where, TextOfCaughtException()));
}

} // namespace tessaro
