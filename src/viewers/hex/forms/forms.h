// The questions that the hex viewer asks, each in a modal form. Nothing is the answer when it was cancelled.
// What was entered comes up again the next time, in any hex view, until the program ends.

#pragma once

#include "viewers/hex/jobs/pattern_search.h"

namespace tessaro {

struct sGoTo {
    int64_t position = 0;
    int64_t step = 0; // of a move that counts from the cursor, to be repeated
};
std::optional<sGoTo> RunGotoForm(cChildElement &owner, int64_t cursor, int64_t size,
                                 std::optional<uint64_t> preset = {});

std::optional<cGridCell::sSelection> RunSelectionRangeForm(cChildElement &owner, int64_t cursor,
                                                           int64_t size);

struct sFindRequest {
    sHexSearchRecord search;
    bool isInSelection = false;
};
std::optional<sFindRequest> RunFindForm(cChildElement &owner, bool hasSelection);

// Never empty.
std::optional<_guardchar<char16_t>> RunMarkPosForm(cChildElement &owner, std::u16string_view comment);
// 1 to 1 MiB.
std::optional<int64_t> AskBlockSize(cChildElement &owner, int64_t size);
std::optional<int64_t> RunGetVOffsForm(cChildElement &owner, int64_t maximum);

// The rows of the data inspector: bits of a mask, with their names.
std::optional<uint64_t> RunInspectorTypesForm(cChildElement &owner, uint64_t mask);

} // namespace tessaro
