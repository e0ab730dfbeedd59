/*
 * Keeps the further file systems of a partition beside the mounted one, and picks the one that
 * stands for it. AttachFileSystemToItem fills the mounted place first and creates the list of
 * others when a second type arrives. FindItemFileSystem prefers the selection and falls back to
 * the mounted one.
 */
#include "fs/core/partition/alt_file_systems.h"

#include <algorithm>

namespace tessaro {
namespace {

auto IsOfType(eFsType type)
{
    return [type](const std::unique_ptr<cVFS> &one) { return one->GetTypeCode() == type; };
}

} // namespace

void cAltFileSystems::AddOrReplace(std::unique_ptr<cVFS> fileSystem)
{
    // Erasing first keeps one entry per type, which selection by type relies on. It also destroys
    // the old object, so pointers to it from GetSelected end here.
    std::erase_if(fileSystems_, IsOfType(fileSystem->GetTypeCode()));
    fileSystems_.push_back(std::move(fileSystem));
}

cVFS *cAltFileSystems::GetSelected() const
{
    if (!selected_)
        return nullptr;
    const auto found = std::ranges::find_if(fileSystems_, IsOfType(*selected_));
    return found == fileSystems_.end() ? nullptr : found->get();
}

bool AttachFileSystemToItem(sPartRecord &record, std::unique_ptr<cVFS> fileSystem)
{
    if (!fileSystem || !fileSystem->IsMountedOn(record))
        return false;
    const cVFS *mounted = record.Find<cVFS>();
    if (!mounted) {
        record.SetExtension(std::move(fileSystem));
        return true;
    }
    if (mounted->GetTypeCode() == fileSystem->GetTypeCode())
        return false;
    if (!record.Find<cAltFileSystems>())
        record.SetExtension(std::make_unique<cAltFileSystems>());
    record.Find<cAltFileSystems>()->AddOrReplace(std::move(fileSystem));
    return true;
}

cVFS *FindItemFileSystem(const sPartRecord &record)
{
    const auto *others = record.Find<cAltFileSystems>();
    cVFS *selected = others ? others->GetSelected() : nullptr;
    return selected ? selected : record.Find<cVFS>();
}

} // namespace tessaro
