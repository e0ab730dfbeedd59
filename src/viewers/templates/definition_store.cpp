#include "viewers/templates/definition_store.h"

namespace tessaro {

std::shared_ptr<cRawDataStructFieldStruct> cStructDefinitionStore::Create(std::string_view name)
{
    const auto definition = std::make_shared<cRawDataStructFieldStruct>();
    definition->name = name;
    return definitions_.emplace(name, definition).second ? definition : nullptr;
}

cStructPtr cStructDefinitionStore::Find(std::string_view name) const
{
    const auto found = definitions_.find(name);
    return found == definitions_.end() ? nullptr : found->second;
}

void cStructDefinitionStore::Remove(std::string_view name) { definitions_.erase(std::string(name)); }

std::vector<cStructPtr> cStructDefinitionStore::Enumerate() const
{
    std::vector<cStructPtr> all;
    for (const auto &[name, definition] : definitions_)
        all.push_back(definition);
    return all;
}

int64_t cStructDefinitionStore::GetTextSize() const
{
    int64_t size = 0;
    for (const auto &[name, definition] : definitions_)
        size += definition->textSize;
    return size;
}

cFieldPtr cStructDefinitionStore::ResolveStructTypeName(std::string_view name) const
{
    if (const std::optional<eStructType> type = FindStructType(name))
        return std::make_shared<cRawDataStructField>(*type);
    return Find(name);
}

cStructDefinitionStore &StructDefinitionStore()
{
    static cStructDefinitionStore store;
    return store;
}

} // namespace tessaro
