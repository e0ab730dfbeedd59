/*
 * Does the part of a file system that does not depend on its format. It opens the views that
 * derived readers read through, and it finds objects by name, id or path with nothing but their
 * EnumerateFolder and GetObjectById. Mounting has a fixed order: OpenVolume, then MountVolume,
 * which needs the views, and last the question about the log. A copy does not mount again; it
 * takes over the settings and opens new views over a device and a partition record of its own.
 */
#include "fs/core/vfs.h"

#include "base/text/letter_case.h"
#include "fs/core/events.h"
#include "fs/core/reading/tolerant_read.h"
#include "io/views/cached_io.h"
#include "io/views/subrange_io.h"

#include <algorithm>

namespace tessaro {
namespace {

// Metadata lies together but is asked for record by record, so a disk is read in pieces that take it no
// longer than the seek. Readers go through it in order and gain nothing from a larger cache; one that does
// not fit into the processor's own cache makes them slower.
constexpr uint32_t kCacheUnitBlocks = 128;
constexpr uint32_t kCacheMegabytes = 2;

} // namespace

// --- Mounting

bool cVFS::Mount(sPartRecord &record)
{
    if (!OpenVolume(record) || !MountVolume())
        return false;
    lacksLastChanges_ = HasChangesInLog();
    return true;
}

bool cVFS::OpenVolume(sPartRecord &record)
{
    // The record is kept by address and has to outlive this object's use of it.
    record_ = &record;
    std::unique_ptr<cBaseIO> device = record.GetIO() ? record.GetIO()->Clone() : nullptr;
    std::unique_ptr<cBaseIO> probed = record.CloneProbedIO(cProbeIO::eBadAreas::Asked);
    // Nothing is opened unless both devices are there, so after a failure on a new object
    // metadata_ is still null, which is how CloneOf recognizes a failed copy.
    if (!device || !probed)
        return false;
    const auto firstBlock = static_cast<int64_t>(record.GetFirstBlock());
    volume_ = std::make_shared<cSubrangeIO>(std::move(device), firstBlock);
    auto uncached = std::make_unique<cSubrangeIO>(std::move(probed), firstBlock);
    // Only metadata goes through the probed device and the cache; the data of objects is read from
    // volume_ directly.
    metadata_ = std::make_shared<cCachedIO>(std::move(uncached), kCacheUnitBlocks, kCacheMegabytes);
    return true;
}

// Copies neither the views nor the record pointer, because they belong to the other thread's
// object. The log's state has to be copied, since Mount, which asks for it, does not run here.
cVFS::cVFS(const cVFS &other)
    : cPartExtension(other), codePage_(other.codePage_), listsMetadata_(other.listsMetadata_),
      lacksLastChanges_(other.lacksLastChanges_)
{
    std::unique_ptr<cBaseIO> device = other.volume_ ? other.record_->GetIO()->Clone() : nullptr;
    if (!device)
        return;
    own_ = std::make_unique<sOwnPartition>(std::move(device), *other.record_);
    OpenVolume(own_->record);
}

// The record is built on *io, so io has to be declared ahead of it in the struct; that order also
// destroys the record first.
cVFS::sOwnPartition::sOwnPartition(std::unique_ptr<cBaseIO> device, const sPartRecord &original)
    : io(std::move(device)),
      record(*io, original.GetFirstBlock(), original.GetBlockCount(), original.GetType())
{
    original.CloneExtensionsTo(record);
}

bool cVFS::ReadMetadata(uint64_t offset, std::span<uint8_t> buffer) const
{
    return ReadBytesTolerant(*metadata_, offset, buffer, eBadSectors::Zeros) == buffer.size();
}

bool cVFS::ReadWholeMetadata(uint64_t offset, std::span<uint8_t> buffer) const
{
    // Short is named outright, so that a process-wide Mark policy cannot put marker bytes into
    // metadata.
    return ReadBytesTolerant(*metadata_, offset, buffer, eBadSectors::Short) == buffer.size();
}

void cVFS::ReportDamagedFolder(const cFSObject &folder, int64_t offset) const
{
    DispatchGlobalEvent(sFolderDamaged(*this, folder, offset));
}

std::vector<uint8_t> cVFS::GetIdentity() const { return MakeIdentity({GetBlockCount()}); }

std::vector<uint8_t> cVFS::MakeIdentity(std::initializer_list<uint64_t> numbers) const
{
    std::vector<uint8_t> identity{static_cast<uint8_t>(GetTypeCode())};
    for (const uint64_t number : numbers) {
        // The lowest byte goes first: 0x1234 becomes 34 12 and six zeros. The default identity
        // therefore has 9 bytes, one for the type and 8 for the number of units.
        for (int shift = 0; shift < 64; shift += 8)
            identity.push_back(static_cast<uint8_t>(number >> shift));
    }
    return identity;
}

// --- Looking for objects

std::optional<cFSObject> cVFS::FindChildByName(const cFSObject &folder, std::u16string_view name)
{
    std::optional<cFSObject> found;
    // How the listing ended is not looked at, so a name that is missing and a folder that cannot
    // be read both answer nothing.
    EnumerateFolder(folder, [&](const cFSObject &child) {
        const bool isIt =
            IsCaseSensitive() ? child.name == name : CompareWideTextNoCase(child.name, name) == 0;
        if (isIt)
            found = child;
        return !isIt;
    });
    return found;
}

std::optional<cFSObject> cVFS::FindChildById(const cFSObject &folder, uint64_t id)
{
    std::optional<cFSObject> found;
    EnumerateFolder(folder, [&](const cFSObject &child) {
        // Links and other special entries do not count, nor do dot entries, which stand for this
        // folder or its parent under an id that belongs elsewhere.
        if (child.id == id && (child.IsFolder() || child.kind == eFsObject::File) && !child.IsDotEntry())
            found = child;
        return !found;
    });
    return found;
}

std::optional<cFSObject> cVFS::FindObjectByPath(std::u16string_view path, uint64_t startFolderId)
{
    const auto skipSeparators = [&path] {
        // Where only separators are left, the search gives npos, and the minimum then empties the
        // path.
        path.remove_prefix(std::min(path.find_first_not_of(u'/'), path.size()));
    };

    // Has to be asked before the separators are skipped, or every path would look relative.
    const bool isAbsolute = path.starts_with(u'/');
    skipSeparators();
    std::optional<cFSObject> current =
        GetObjectById(isAbsolute || path.empty() ? GetRootId() : startFolderId);
    while (current && !path.empty()) {
        if (!current->IsFolder())
            return std::nullopt;
        const std::u16string_view name = path.substr(0, path.find(u'/'));
        current = FindChildByName(*current, name);
        path.remove_prefix(name.size());
        // What is left of the path begins with a separator here, so the object just found has to
        // be a folder: "a/" finds nothing when a is a file, while "/a//b/" finds the folder b.
        if (current && !path.empty() && !current->IsFolder())
            return std::nullopt;
        skipSeparators();
    }
    return current;
}

std::optional<_guardchar<char16_t>> cVFS::GetObjectPath(const cFSObject &object)
{
    std::vector<_guardchar<char16_t>> names; // from the object up
    std::optional<cFSObject> current = object;
    while (!IsRoot(*current)) {
        names.push_back(current->name);
        current = GetObjectById(current->parentId);
        // The limit on levels ends a climb through parents that form a circle. It is tested before
        // the root is, so an object 451 names deep gets no path even if its chain is sound.
        if (!current || !current->IsFolder() || names.size() > kMostFolderLevels)
            return std::nullopt;
    }

    _guardchar<char16_t> path;
    // The names were gathered from the object upwards, so they are joined from the back.
    for (auto name = names.rbegin(); name != names.rend(); ++name)
        path.append(u"/").append(*name);
    return names.empty() ? u"/" : path;
}

} // namespace tessaro
