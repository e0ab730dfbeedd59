// What a template consists of. Members that are structures lead to the details of their own templates.

#pragma once

#include "viewers/templates/definition_store.h"

namespace tessaro {

class cChildElement;

// Modal.
void ShowStructDetails(cChildElement &owner, cStructPtr definition, const cStructDefinitionStore &store);

} // namespace tessaro
