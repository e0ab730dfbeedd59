// The language of templates. A statement is one line; there are no comments.
//
//   strdefs                                              means nothing
//   struct NAME [inherits NAME] [descr "TEXT"]
//     field NAME type TYPE [[COUNT]] [color NAME] [fgcolor N] [bgcolor N] [descr "TEXT"]
//           {when (CONDITION)} [repeat (COUNT)]
//     level N                                            the layer of its colours
//     autodetect (BYTES) {at N [mod N]}                  where it binds itself
//     derives NAME at (OFFSET) [base abs|this|N] {when (CONDITION)}
//     derived when (CONDITION) {when (CONDITION)}        where others may derive it
//   end
//
// Both functions stop at the first error. What they entered before it stays in the store, the definition that
// they were in the middle of included.
//
// A short text may ask for much memory: each heir copies its base. So there is a limit to what the store
// holds, as if all of it were written out.

#pragma once

#include "viewers/templates/definition_store.h"

namespace tessaro {

struct sStructFailure {
    eStructError code;
    size_t position = 0; // in bytes, from 0, behind a byte-order mark

    friend bool operator==(const sStructFailure &, const sStructFailure &) = default;
};

std::optional<sStructFailure> ParseStructDefinitions(std::string_view text, cStructDefinitionStore &store);
// From a regular file in UTF-8 of at most 1 MiB.
std::optional<sStructFailure> LoadStructDefinitions(std::u16string_view path, cStructDefinitionStore &store);

} // namespace tessaro
