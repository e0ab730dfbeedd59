#include "rawdetect/header_storage.h"

namespace tessaro {

cRunMap::const_iterator FindRunAt(const cRunMap &runs, uint64_t place)
{
    auto run = runs.upper_bound(place);
    if (run == runs.begin())
        return runs.end();
    --run;
    return place - run->first < run->second ? run : runs.end();
}

cIRawUniStorage::sHeader cIRawUniStorage::GetHeaderType(uint64_t sector) const
{
    const std::lock_guard lock(mutex_);
    if (const auto header = headers_.find(sector); header != headers_.end())
        return {header->second, true};
    return {0, FindRunAt(scannedRuns_, sector) != scannedRuns_.end()};
}

bool cIRawUniStorage::SetHeaderType(uint64_t sector, uint32_t type)
{
    if (type != 0 && !extensionsByType_.contains(type))
        return false;
    const std::lock_guard lock(mutex_);
    headers_[sector] = type;
    return true;
}

std::u16string_view cIRawUniStorage::GetExtensionById(uint32_t type) const
{
    const auto found = extensionsByType_.find(type);
    return found == extensionsByType_.end() ? std::u16string_view() : found->second;
}

uint32_t cIRawUniStorage::TypeIdByExtension(std::u16string_view extension) const
{
    const auto found = typesByExtension_.find(extension);
    return found == typesByExtension_.end() ? 0 : found->second;
}

std::unique_ptr<cPartExtension> cRawFileHeaderMapStorageExtension::CloneExtension() const
{
    return storage_ ? std::make_unique<cRawFileHeaderMapStorageExtension>(*this) : nullptr;
}

cIRawUniStorage &cRawFileHeaderMapStorageExtension::CreateStorage()
{
    storage_ = std::make_shared<cIRawUniStorage>();
    return *storage_;
}

} // namespace tessaro
