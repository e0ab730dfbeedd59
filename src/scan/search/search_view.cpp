#include "scan/search/search_view.h"

#include "platform/machine.h"

namespace tessaro {
namespace {

cVFS &BaseOf(cVFS &fileSystem)
{
    const auto *view = dynamic_cast<const cVSearchRFS *>(&fileSystem);
    return view ? view->GetBaseFS() : fileSystem;
}

} // namespace

cVSearchRFS::cVSearchRFS(cVFS &searched, std::u16string_view name)
    : base_(&BaseOf(searched)), name_(name), created_(platform::MonotonicMicroseconds())
{
    OpenVolume(base_->GetRecord());
}

cVSearchRFS::cVSearchRFS(const cVSearchRFS &other)
    : cVFS(other), ownBase_(other.base_->Clone()), base_(ownBase_ ? ownBase_.get() : other.base_),
      name_(other.name_), created_(other.created_), originals_(other.originals_),
      folderIds_(other.folderIds_), results_(other.results_)
{
}

std::vector<uint8_t> cVSearchRFS::GetIdentity() const
{
    std::vector<uint8_t> identity = MakeIdentity({created_});
    identity.front() = 0; // it is no volume of any type
    return identity;
}

// --- What was found

void cVSearchRFS::AddResult(const cFSObject &object)
{
    results_.push_back(Enter(FindOriginal(object).value_or(object)));
}

// A folder keeps its id, so that walks see when they come to it again.
uint64_t cVSearchRFS::Enter(const cFSObject &original)
{
    const uint64_t next = kFirstFoundId + originals_.size();
    const uint64_t id = original.IsFolder() ? folderIds_.try_emplace(original.id, next).first->second : next;
    if (id == next)
        originals_.push_back(original);
    return id;
}

std::optional<cFSObject> cVSearchRFS::GetOriginal(uint64_t id) const
{
    if (id < kFirstFoundId || id - kFirstFoundId >= originals_.size())
        return std::nullopt;
    cFSObject original = originals_[id - kFirstFoundId];
    original.fileSystem = base_;
    return original;
}

uint64_t cVSearchRFS::MapToBaseObjectId(uint64_t id) const
{
    const std::optional<cFSObject> original = GetOriginal(id);
    return original ? original->id : kNoId;
}

std::optional<cFSObject> cVSearchRFS::FindOriginal(const cFSObject &object)
{
    const auto *view = dynamic_cast<const cVSearchRFS *>(object.fileSystem);
    return view ? view->GetOriginal(object.id) : std::nullopt;
}

// --- As a file system

cFSObject cVSearchRFS::MakeFolder(uint64_t id, std::u16string_view name)
{
    cFSObject folder;
    folder.kind = eFsObject::Folder;
    folder.name = name;
    return InView(std::move(folder), id, GetRootId());
}

cFSObject cVSearchRFS::InView(cFSObject original, uint64_t id, uint64_t parent)
{
    original.id = id;
    original.parentId = parent;
    original.fileSystem = this;
    return original;
}

std::optional<cFSObject> cVSearchRFS::GetObjectById(uint64_t id)
{
    if (id < kFirstFoundId)
        return MakeFolder(id, id == kResultsId ? name_ : u"");
    return GetOriginal(id);
}

eListing cVSearchRFS::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    if (folder.id >= kFirstFoundId)
        return EnumerateFoundFolder(folder.id, callback);
    if (!callback(MakeFolder(folder.id, u".")) || !callback(MakeFolder(GetRootId(), u"..")))
        return eListing::Stopped;
    if (folder.id == GetRootId())
        return callback(MakeFolder(kResultsId, name_)) ? eListing::Complete : eListing::Stopped;
    for (const uint64_t id : results_) {
        if (!callback(InView(*GetOriginal(id), id, kResultsId)))
            return eListing::Stopped;
    }
    return eListing::Complete;
}

// Its folders lead back into the view; all else stays as it is.
eListing cVSearchRFS::EnumerateFoundFolder(uint64_t id, const cFolderCallback &callback)
{
    const std::optional<cFSObject> original = GetOriginal(id);
    if (!original || !original->IsFolder())
        return eListing::NotFolder;
    return base_->EnumerateFolder(*original, [&](cFSObject child) {
        if (child.IsFolder() && !child.IsDotEntry())
            return callback(InView(child, Enter(child), id));
        child.parentId = id;
        return callback(child);
    });
}

std::unique_ptr<cObjectHandle> cVSearchRFS::OpenObject(const cFSObject &object)
{
    const std::optional<cFSObject> original =
        object.fileSystem == this ? GetOriginal(object.id) : std::nullopt;
    return original ? base_->OpenObject(*original) : nullptr;
}

} // namespace tessaro
