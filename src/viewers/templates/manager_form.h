// The list of templates, in which they are imported, looked at, deleted, and chosen to be bound.

#pragma once

#include "viewers/templates/definition_store.h"

namespace tessaro {

class cChildElement;

struct sStructChoice {
    cStructPtr applied;       // null when the form was closed
    bool hasImported = false; // or has tried to, which may leave new definitions too
};

// Modal.
sStructChoice RunStructManager(cChildElement &owner, cStructDefinitionStore &store = StructDefinitionStore());

} // namespace tessaro
