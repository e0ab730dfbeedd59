#include "scan/workers/raw/result_tree.h"

#include "base/text/format.h"
#include "base/text/utf8.h"

namespace tessaro::raw_scan {
namespace {

// Counted from the number of sectors on, as the folders of the types are.
constexpr uint64_t kPhotosFolder = UINT32_MAX;
constexpr uint64_t kFirstCameraFolder = kPhotosFolder + 1;

// These makers have written their names in many ways.
constexpr std::pair<std::string_view, std::string_view> kMakes[] = {
    {"SAMSUNG", "Samsung"}, {"PENTAX", "Pentax"},   {"EASTMAN KODAK", "Kodak"},
    {"CASIO", "Casio"},     {"OLYMPUS", "Olympus"}, {"NIKON", "Nikon"},
};

std::string_view NameOfMake(std::string_view make)
{
    for (const auto &[written, name] : kMakes) {
        if (make.starts_with(written))
            return name;
    }
    return make;
}

// A title may hold anything, but a name is one line and no path.
_guardchar<char16_t> AsName(_guardchar<char16_t> text)
{
    for (char16_t &character : text)
        character = character < u' ' ? u' ' : character == u'/' ? u'_' : character;
    return text;
}

_guardchar<char16_t> NameOfFile(uint64_t sector, const sNaming &naming)
{
    if (naming.extension.empty())
        return FormatWideText(u"%08llX", sector);
    if (naming.content.name.empty())
        return FormatWideText(u"%08llX.%s", sector, naming.extension);
    return FormatWideText(u"%s (%08llX).%s", naming.content.name, sector, naming.extension);
}

} // namespace

void cResultTree::AddFile(uint64_t sector, const cExtentMap &extents, const sNaming &naming)
{
    const bool hasCamera = !naming.camera.make.empty() || !naming.camera.model.empty();
    const sVRFSEntry entry{hasCamera ? FolderOfCamera(naming.camera) : FolderOfType(naming.type),
                           AsName(NameOfFile(sector, naming)),
                           naming.content.time != 0 ? sVRFSTimes(naming.content.time) : sVRFSTimes()};
    if (cVRFSObjPtr *file = store_.PutFile(sector, entry, extents))
        file->flags |=
            naming.isDoubtful ? vrfs_flag::kIncomplete | vrfs_flag::kOverwritten : vrfs_flag::kIncomplete;
}

uint64_t cResultTree::FolderOfType(uint32_t type)
{
    for (uint32_t missing = type; missing != 0 && !store_.FindObject(sectorCount_ + missing);) {
        const uint32_t parent = detector_.GetCustomParentId(missing);
        store_.PutFolder(sectorCount_ + missing, {parent != 0 ? sectorCount_ + parent : kRootId,
                                                  detector_.GetDescriptionById(missing)});
        missing = parent;
    }
    return sectorCount_ + type;
}

uint64_t cResultTree::FolderOfCamera(const sPhotoNames &camera)
{
    const uint64_t photos = sectorCount_ + kPhotosFolder;
    if (!store_.FindObject(photos))
        store_.PutFolder(photos, {kRootId, u"Photos"});
    return FolderNamed(camera.model, FolderNamed(NameOfMake(camera.make), photos, makes_), models_);
}

// The parent itself when the name is blank.
uint64_t cResultTree::FolderNamed(std::string_view name, uint64_t parent, cCameraFolders &known)
{
    name = TrimEnd(TrimStart(name));
    if (name.empty())
        return parent;
    const uint64_t nextId = sectorCount_ + kFirstCameraFolder + makes_.size() + models_.size();
    const auto [folder, isNew] = known.emplace(name, nextId);
    if (isNew)
        store_.PutFolder(nextId, {parent, AsName(Utf8ToWideText(name))});
    return folder->second;
}

} // namespace tessaro::raw_scan
