#include "copyout/source_facts.h"

#include <algorithm>

namespace tessaro {
namespace {

eFsType OriginOf(const cFSObject &object) { return object.fileSystem->GetTypeCode(); }

} // namespace

bool WasDeleted(const cFSObject &object) { return object.kind == eFsObject::Deleted; }

bool IsFromApple(const cFSObject &object)
{
    const eFsType type = OriginOf(object);
    return type == eFsType::HfsPlus || type == eFsType::Apfs;
}

bool HasHiddenMark(const cFSObject &object)
{
    constexpr eFsType kOfWindows[] = {eFsType::Ntfs,  eFsType::Fat,  eFsType::Fat32,
                                      eFsType::ExFat, eFsType::ReFs, eFsType::ReFs3};
    return std::ranges::count(kOfWindows, OriginOf(object)) != 0;
}

bool IsSourceGone(const cFSObject &object) { return object.fileSystem->GetRecord().GetIO()->IsGone(); }

} // namespace tessaro
