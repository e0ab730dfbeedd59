#include "fs/core/reading/reader_tools.h"

#include <algorithm>

namespace tessaro {

std::vector<uint8_t> IdentityByPlace(const cVFS &fileSystem)
{
    return fileSystem.MakeIdentity({fileSystem.GetRecord().GetFirstBlock()});
}

void LabelPartition(sPartRecord &record, std::u16string_view label)
{
    if (!label.empty())
        record.SetExtension(std::make_unique<cPartNameData>(_guardchar<char16_t>(label)));
}

cFSObject MakeFsObject(cVFS &fileSystem, eFsObject kind, uint64_t id, uint64_t parentId,
                       std::u16string_view name)
{
    cFSObject object;
    object.kind = kind;
    object.id = id;
    object.parentId = parentId;
    object.name = name;
    object.fileSystem = &fileSystem;
    return object;
}

cFSObject Renamed(cFSObject object, std::u16string_view name)
{
    object.name = name;
    return object;
}

bool DeliverDots(const cFSObject &folder, const std::optional<cFSObject> &parent,
                 const cFolderCallback &callback)
{
    return callback(Renamed(folder, u".")) &&
           (!parent || !parent->IsFolder() || callback(Renamed(*parent, u"..")));
}

void PlaceFolder(cVFS &fileSystem, cFSObject &folder)
{
    if (fileSystem.IsRoot(folder))
        return;
    const std::optional<cFSObject> parent = fileSystem.FindChildByName(folder, u"..");
    if (!parent)
        return;
    folder.parentId = parent->id;
    if (const std::optional<cFSObject> entry = fileSystem.FindChildById(*parent, folder.id))
        folder.name = entry->name;
}

bool InsertHostedRuns(cExtentMap &file, uint64_t fileOffset, const cExtentMap &host, uint64_t hostOffset,
                      uint64_t length)
{
    for (uint64_t done = 0; done < length;) {
        const uint64_t at = hostOffset + done;
        const sExtent *run = host.FindFloor(at);
        if (!run || run->IsSparse() || at >= run->End())
            return false;
        const uint64_t piece = std::min(length - done, run->End() - at);
        if (!file.InsertRun(fileOffset + done, host.MapOffset(at), piece))
            return false;
        done += piece;
    }
    return true;
}

} // namespace tessaro
