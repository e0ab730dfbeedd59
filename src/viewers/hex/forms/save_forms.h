// Asks what of the data to save and where, and makes the target.

#pragma once

#include "viewers/hex/jobs/data_saver.h"

namespace tessaro {

class sPartRecord;

struct sSavedData {
    int64_t size = 0;
    cGridCell::sSelection selection;
    const sPartRecord *source = nullptr; // see ConfirmTargets
};

// Nothing when the person cancelled, and after the message that the target cannot be made.
std::optional<sSaveOrder> AskSaveAsFile(cChildElement &owner, const sSavedData &data);
std::optional<sSaveOrder> AskSaveAsFragments(cChildElement &owner, const sSavedData &data);
// A selection is widened to whole sectors.
std::optional<sSaveOrder> AskSaveAsImage(cChildElement &owner, const sSavedData &data);

} // namespace tessaro
