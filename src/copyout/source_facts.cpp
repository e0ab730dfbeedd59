#include "copyout/source_facts.h"

#include "base/text/letter_case.h"
#include "io/devices/writes.h"
#include "rawdetect/header_storage.h"
#include "scan/search/search_view.h"
#include "scan/store/virtual_rfs.h"

#include <algorithm>

namespace tessaro {
namespace {

const cVirtualRFS *FoundByScan(const cFSObject &object)
{
    return dynamic_cast<const cVirtualRFS *>(object.fileSystem);
}

} // namespace

eFsType OriginOf(const cFSObject &object)
{
    const cVirtualRFS *found = FoundByScan(object);
    return found ? found->GetScannedType() : object.fileSystem->GetTypeCode();
}

bool WasDeleted(const cFSObject &object)
{
    const cVirtualRFS *found = FoundByScan(object);
    return found && (found->GetObjectFlags(object) & vrfs_flag::kAnyDeleted) != 0;
}

bool HeldMoreThanZeros(const cFSObject &object)
{
    if (!FoundByScan(object))
        return false;
    if (WasDeleted(object))
        return true;
    const auto *types = object.fileSystem->GetRecord().Find<cRawFileHeaderMapStorageExtension>();
    return types && types->GetStorage() &&
           types->GetStorage()->TypeIdByExtension(GetFoldedExtension(object.name)) != 0;
}

bool IsOverwritten(const cFSObject &object)
{
    const cVirtualRFS *found = FoundByScan(object);
    return found && (found->GetObjectFlags(object) & vrfs_flag::kOverwritten) != 0;
}

bool IsFromApple(const cFSObject &object)
{
    const eFsType type = OriginOf(object);
    return type == eFsType::HfsPlus || type == eFsType::Apfs;
}

bool IsFromWindows(eFsType origin)
{
    constexpr eFsType kOfWindows[] = {eFsType::Ntfs,  eFsType::Fat,  eFsType::Fat32,
                                      eFsType::ExFat, eFsType::ReFs, eFsType::ReFs3};
    return std::ranges::count(kOfWindows, origin) != 0;
}

bool IsFromWindows(const cFSObject &object) { return IsFromWindows(OriginOf(object)); }

bool WasWrittenSinceScan(const cVFS &source)
{
    const auto *view = dynamic_cast<const cVSearchRFS *>(&source);
    const auto *found = dynamic_cast<const cVirtualRFS *>(view ? &view->GetBaseFS() : &source);
    if (!found)
        return false;
    const sPartRecord &range = found->GetRecord();
    return CountWrites(*range.GetIO(), static_cast<int64_t>(range.GetFirstBlock()),
                       static_cast<int64_t>(range.GetBlockCount()))
        .HasGrownSince(found->scan.writesBefore);
}

bool IsSourceGone(const cFSObject &object) { return object.fileSystem->GetRecord().GetIO()->IsGone(); }

} // namespace tessaro
