// The templates that were imported in this run, by their exact names. Nothing of it is saved. For the UI
// thread.

#pragma once

#include "viewers/templates/fields.h"

namespace tessaro {

class cStructDefinitionStore {
public:
    // An empty definition, for the parser to fill. Null when the name is taken.
    std::shared_ptr<cRawDataStructFieldStruct> Create(std::string_view name);
    cStructPtr Find(std::string_view name) const;
    // It lives on in whatever contains it or was bound by it.
    void Remove(std::string_view name);
    // In the order of their names.
    std::vector<cStructPtr> Enumerate() const;
    // How long the texts of all definitions are together.
    int64_t GetTextSize() const;

    // A single value for the keyword of a type, else the definition of that name, else null.
    cFieldPtr ResolveStructTypeName(std::string_view name) const;

private:
    std::map<std::string, cStructPtr, std::less<>> definitions_;
};

// That of the program.
cStructDefinitionStore &StructDefinitionStore();

} // namespace tessaro
