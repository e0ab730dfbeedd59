// The two small forms of the log's window. Both are modal.

#pragma once

#include "copyout/log/system_log.h"
#include "gui/core/child_element.h"

namespace tessaro {

namespace log_text { // of the section "qrnl::logui"
enum : int {
    kTitle,
    kTime,
    kMessage,
    kViewMessage,
    kSaveLog,
    kConfigureLogging,
    kClearLog,
    kReallyClear,
    kSeverity,
    kDetails,
    kSaveLogAs,
    kLogFiles,
    kKeepLogging,
    kNotCreated,
    kOverwrite,
    kOk,
    kCancel,
    kMostEntries,
    kLeastSeverity,
    kSeverityNames, // four, from the notice on
};
} // namespace log_text

// By eSeverity.
const cPictureMap &GetSeverityPictures();

void ShowMessageDetails(cChildElement &owner, eSeverity severity, std::u16string_view time,
                        std::u16string_view text);

// How much the log keeps, and from which severity on. What is accepted also goes into the settings.
void ShowLogConfig(cChildElement &owner, cQRNLSysLog &log);

} // namespace tessaro
