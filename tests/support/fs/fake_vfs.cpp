/*
 * Keeps a tree of files and folders in a map from id to entry and answers the calls of a volume
 * from it. Add builds the tree from paths, EnumerateFolder follows the child ids of a folder, and
 * OpenObject and OpenStream give handles to the bytes. The map is held by a shared pointer, so a
 * copy of the file system works on the same entries, while plain fields such as identity are its
 * own.
 */
#include "support/fs/fake_vfs.h"

#include <algorithm>

namespace tessaro {
namespace {

class cFakeHandle : public cObjectHandle {
public:
    cFakeHandle(std::string data, size_t readableBytes) : data_(std::move(data)), readable_(readableBytes) {}

    uint64_t GetSize() const override { return data_.size(); }
    // Stops at the readable limit though GetSize tells the full length: of "Dear" with a limit of
    // 2, a read at 0 gives 2 bytes and a read at 2 gives none.
    size_t ReadAt(uint64_t offset, std::span<uint8_t> buffer) override
    {
        const size_t end = std::min(data_.size(), readable_);
        // An offset past the end is pulled back to it, so the subtraction below gives 0 and cannot
        // wrap.
        const size_t start = std::min<uint64_t>(offset, end);
        const size_t length = std::min(end - start, buffer.size());
        std::copy_n(data_.begin() + static_cast<ptrdiff_t>(start), length, buffer.begin());
        return length;
    }
    std::unique_ptr<cObjectHandle> Clone() const override { return std::make_unique<cFakeHandle>(*this); }

private:
    std::string data_;
    size_t readable_;
};

} // namespace

cFakeVFS::cFakeVFS() : entries_(std::make_shared<std::map<uint64_t, sEntry>>())
{
    cFSObject &root = (*entries_)[kRootId].object;
    root.kind = eFsObject::Folder;
    // The root is its own parent, so ".." in it leads back to the root.
    root.id = root.parentId = kRootId;
    root.fileSystem = this;
}

cFakeVFS::sEntry &cFakeVFS::AddBelow(uint64_t parent, std::u16string_view name, eFsObject kind)
{
    // One above the highest id in use, so the first object added gets 6. The root, made by the
    // constructor, keeps the map from being empty here.
    const uint64_t id = entries_->rbegin()->first + 1;
    sEntry &entry = (*entries_)[id];
    entry.object.kind = kind;
    entry.object.id = id;
    entry.object.parentId = parent;
    entry.object.name = name;
    entry.object.fileSystem = this;
    (*entries_)[parent].children.push_back(id);
    return entry;
}

// For "Documents/letter.txt" the first round finds or makes the folder, and the second, with no
// separator left, makes the file. Files are not looked up: the same path added twice gives two
// entries.
cFakeVFS::sEntry &cFakeVFS::Add(std::u16string_view path, std::string data)
{
    uint64_t folder = kRootId;
    while (true) {
        const size_t separator = path.find(u'/');
        const std::u16string_view name = path.substr(0, separator);
        if (separator == std::u16string_view::npos) {
            sEntry &file = AddBelow(folder, name, eFsObject::File);
            // Taken before the data is moved away. A test that changes the data later has to
            // change this size too if they are to agree.
            file.object.size = data.size();
            file.data = std::move(data);
            return file;
        }
        const std::vector<uint64_t> &children = Entry(folder).children;
        const auto found =
            std::ranges::find_if(children, [&](uint64_t id) { return Entry(id).object.name == name; });
        // The search result is read before AddBelow runs, which appends to the same vector and may
        // move it.
        folder = found != children.end() ? *found : AddBelow(folder, name, eFsObject::Folder).object.id;
        path.remove_prefix(separator + 1);
        if (path.empty())
            return Entry(folder);
    }
}

std::unique_ptr<cVFS> cFakeVFS::Clone() const { return CloneOf(*this); }

std::vector<uint8_t> cFakeVFS::GetIdentity() const { return {static_cast<uint8_t>(type), identity}; }

std::optional<cFSObject> cFakeVFS::GetObjectById(uint64_t id)
{
    const auto found = entries_->find(id);
    if (found == entries_->end())
        return std::nullopt;
    cFSObject object = found->second.object;
    // The stored pointer names the file system that added the entry, which need not be the one
    // asked now.
    object.fileSystem = this;
    return object;
}

eListing cFakeVFS::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    const auto found = entries_->find(folder.id);
    if (found == entries_->end() || !found->second.object.IsFolder())
        return eListing::NotFolder;

    cFSObject dots = found->second.object;
    dots.name = u".";
    if (!callback(dots))
        return eListing::Stopped;
    dots.name = u"..";
    dots.id = dots.parentId;
    if (!callback(dots))
        return eListing::Stopped;
    // Each child id needs an entry, as the result is used unchecked. The callback must not add to
    // this folder while the loop runs over its vector.
    for (const uint64_t child : found->second.children) {
        if (!callback(*GetObjectById(child)))
            return eListing::Stopped;
    }
    // Lets a test have a listing end as damaged after its children were given.
    return found->second.ends;
}

std::unique_ptr<cObjectHandle> cFakeVFS::OpenObject(const cFSObject &object)
{
    const auto found = entries_->find(object.id);
    if (found == entries_->end())
        return nullptr;
    // The handle gets its own copy of the data, so later changes to the entry do not reach it.
    return std::make_unique<cFakeHandle>(found->second.data, found->second.readableBytes);
}

// The object must be one of this file system: Entry adds an empty entry for an id it does not
// know.
std::vector<sFsStream> cFakeVFS::GetStreams(const cFSObject &object)
{
    std::vector<sFsStream> streams;
    for (const auto &[name, data] : Entry(object.id).streams)
        streams.push_back({name, data.size()});
    return streams;
}

std::unique_ptr<cObjectHandle> cFakeVFS::OpenStream(const cFSObject &object, std::u16string_view name)
{
    const auto &streams = Entry(object.id).streams;
    const auto found = streams.find(_guardchar<char16_t>(name));
    // The limit of readableBytes holds for the main data; streams read to their end.
    return found == streams.end() ? nullptr : std::make_unique<cFakeHandle>(found->second, SIZE_MAX);
}

} // namespace tessaro
