// A chunk store is a folder "{GUID}.ddp" in /System Volume Information/Dedup/ChunkStore. Its folders "stream"
// and "data" hold the containers, files named "0000001a.00000001.ccc" after their number. When Windows
// compacts a container, the stream maps keep the old places, and a table in the container tells the new ones:
//
//   0x3000  "Rrtl", u32 count at 8, u32 8 at 12; from 0x3020 on: u32 key, u32 place
//
// A chunk of a stream map                          An entry of it                 A chunk of data
//     0  "Ckhr"                                      0  u32  key                    0  "Ckhr"
//     8  u32  key                                    4  u32  data container         8  u32  key
//    12  u32  length from byte 104 on                8  u32  place in there        88  the data
//    40  u32  key of the chunk before it            16  u64  its end in the file
//   104  "Smap"                                     56  u64  its stored size
//   112  entries of 64 bytes

#include "fs/dedup/deduplication.h"

#include "base/rounding.h"
#include "base/text/letter_case.h"
#include "base/text/numbers.h"
#include "base/text/utf8.h"
#include "fs/core/reading/reader_tools.h"
#include "fs/dedup/dedup_obj.h"

#include <algorithm>
#include <array>
#include <map>
#include <mutex>

namespace tessaro {
namespace {

using cStoreId = std::array<uint8_t, 16>;

struct sContainer {
    // Where the chunk is now.
    uint64_t Redirect(uint32_t key, uint32_t offset) const
    {
        const auto moved = redirections.find(key);
        return moved == redirections.end() ? offset : moved->second;
    }
    bool Read(uint64_t offset, std::span<uint8_t> bytes) const
    {
        return file->ReadAt(offset, bytes) == bytes.size();
    }

    std::unique_ptr<cObjectHandle> file; // of a clone of the volume that no thread has for itself
    std::map<uint32_t, uint32_t> redirections = {};
};
using cContainers = std::map<uint32_t, sContainer>;

struct sChunkStore {
    cContainers streams;
    cContainers data;
};

// --- Finding the containers

std::optional<cStoreId> ParseGuidFolderName(std::u16string_view wide)
{
    const _guardchar<char> bytes = WideToUtf8Text(wide);
    const std::string_view name = bytes;
    if (name.size() != 42 || name[0] != '{' || name[9] != '-' ||
        CompareTextNoCase(name.substr(37), "}.ddp") != 0)
        return std::nullopt;
    std::optional<cStoreId> id = ParseGuidText(name.substr(1));
    if (id) {
        std::reverse(id->begin(), id->begin() + 4);
        std::swap((*id)[4], (*id)[5]);
        std::swap((*id)[6], (*id)[7]);
    }
    return id;
}

std::optional<uint32_t> ParseContainerName(std::u16string_view wide, bool isAnyCase)
{
    const _guardchar<char> bytes = WideToUtf8Text(wide);
    const std::string_view name = bytes;
    if (name.size() != 21 || name[8] != '.' ||
        (isAnyCase ? CompareTextNoCase(name.substr(17), ".ccc") != 0 : !name.ends_with(".ccc")))
        return std::nullopt;
    uint32_t number = 0;
    for (size_t at = 0; at < 8; at += 2) {
        const std::optional<uint8_t> byte = ParseHexByte(name.substr(at));
        if (!byte)
            return std::nullopt;
        number = number << 8 | *byte;
    }
    return number;
}

// Until the callback answers false.
void ListChunkStores(cVFS &volume, const std::function<bool(const cFSObject &, const cStoreId &)> &callback)
{
    const auto stores = volume.FindObjectByPath(u"/System Volume Information/Dedup/ChunkStore", 0);
    if (!stores || !stores->IsFolder())
        return;
    volume.EnumerateFolder(*stores, [&](const cFSObject &entry) {
        const std::optional<cStoreId> id = entry.IsFolder() ? ParseGuidFolderName(entry.name) : std::nullopt;
        return !id || callback(entry, *id);
    });
}

enum class eContainer { Stream, Data };

bool ReadRedirections(sContainer &container, eContainer kind)
{
    constexpr uint64_t kTable = 0x3000;
    std::array<uint8_t, 32> bytes = {};
    const cByteView head(bytes);
    if (!container.Read(kTable, bytes) || !head.StartsWith("Rrtl") || head.U32(12) != 8)
        return false;
    const uint64_t length = uint64_t{head.U32(8)} * 8;
    // Chunks of data are checked by their keys, so none is mistaken for another without the table.
    if (length >= container.file->GetSize() - kTable)
        return kind == eContainer::Data;

    constexpr uint64_t kLongest = uint64_t{1} << 24; // a container has room for no more chunks
    std::vector<uint8_t> table(std::min(length, kLongest));
    const cByteView came = cByteView(table).Sub(0, container.file->ReadAt(kTable + head.Size(), table));
    for (size_t at = 0; came.Has(at, 8); at += 8)
        container.redirections[came.U32(at)] = came.U32(at + 4);
    return true;
}

void AddContainers(cVFS &volume, const cFSObject &folder, eContainer kind, cContainers &containers)
{
    volume.EnumerateFolder(folder, [&](const cFSObject &file) {
        const std::optional<uint32_t> number = ParseContainerName(file.name, kind == eContainer::Data);
        if (file.kind != eFsObject::File || !number || containers.contains(*number))
            return true;
        sContainer container{volume.OpenObject(file)};
        if (container.file && ReadRedirections(container, kind))
            containers.emplace(*number, std::move(container));
        return true;
    });
}

void AddChunkStoreFolder(cVFS &volume, const cFSObject &folder, sChunkStore &store)
{
    std::optional<cFSObject> streams;
    std::optional<cFSObject> data;
    volume.EnumerateFolder(folder, [&](const cFSObject &entry) {
        if (entry.IsFolder() && CompareWideTextNoCase(entry.name, u"stream") == 0)
            streams = entry;
        if (entry.IsFolder() && CompareWideTextNoCase(entry.name, u"data") == 0)
            data = entry;
        return !streams || !data;
    });
    if (!streams || !data)
        return;
    AddContainers(volume, *streams, eContainer::Stream, store.streams);
    if (!store.streams.empty())
        AddContainers(volume, *data, eContainer::Data, store.data);
}

std::map<cStoreId, sChunkStore> FindChunkStores(const cVFS &volume)
{
    std::map<cStoreId, sChunkStore> stores;
    const std::unique_ptr<cVFS> plain = volume.Clone();
    if (!plain)
        return stores;
    // A container that claims to be deduplicated itself must not lead back here.
    if (auto *deduplicated = dynamic_cast<cVFSwithMSDedup *>(plain.get()))
        deduplicated->SetDedupStore(nullptr);
    ListChunkStores(*plain, [&](const cFSObject &folder, const cStoreId &id) {
        AddChunkStoreFolder(*plain, folder, stores[id]);
        return true;
    });
    return stores;
}

// --- From a stream map to runs

class cStreamMapReader {
public:
    explicit cStreamMapReader(const sChunkStore &store) : store_(store) {}

    std::optional<cExtentMap> Read(const sDedupDescriptor &file)
    {
        const std::vector<sChunkLocation> locations = file.GetLocations();
        for (const auto &[number, key, offset] : locations) {
            const auto stream = store_.streams.find(number);
            // Where the map of a deleted file stood, that of another file may stand by now.
            if (stream == store_.streams.end() ||
                !ReadHead(stream->second, stream->second.Redirect(key, offset)) ||
                (key != kNoKey && Head().U32(8) != key) || !AddEntries(stream->second))
                return std::nullopt;
            lastKey_ = key;
        }
        const sContainer &stream = store_.streams.at(locations.front().container);
        while (runs_.GetEnd() < file.GetFileSize()) {
            if (runs_.GetEnd() == 0 || !FindNextChunk(stream) || !AddEntries(stream))
                return std::nullopt;
            lastKey_ = Head().U32(8);
        }
        return std::move(runs_);
    }

private:
    static constexpr size_t kEntrySize = 64;
    static constexpr uint32_t kNoKey = UINT32_MAX;

    cByteView Head() const { return head_; }
    uint64_t GetChunkEnd() const { return chunkStart_ + 104 + Head().U32(12); }

    bool ReadHead(const sContainer &stream, uint64_t offset)
    {
        chunkStart_ = offset;
        return stream.Read(offset, head_) && Head().StartsWith("Ckhr") &&
               Head().Sub(104).StartsWith("Smap") && Head().U32(12) >= 8;
    }

    // It stands right behind the last one, or at the next multiple of 4096.
    bool FindNextChunk(const sContainer &stream)
    {
        const auto isAt = [&](uint64_t offset) {
            return ReadHead(stream, offset) && Head().U32(40) == lastKey_;
        };
        const uint64_t end = GetChunkEnd();
        return isAt(end) || isAt(RoundUp(end, 4096));
    }

    bool AddEntries(const sContainer &stream)
    {
        constexpr uint64_t kAtOnce = 1024 * kEntrySize;
        std::vector<uint8_t> entries;
        for (uint64_t at = chunkStart_ + head_.size(); at < GetChunkEnd(); at += entries.size()) {
            entries.resize(std::min(kAtOnce, GetChunkEnd() - at));
            if (entries.size() % kEntrySize != 0 || !stream.Read(at, entries))
                return false;
            for (cByteView entry(entries); !entry.IsEmpty(); entry = entry.Sub(kEntrySize)) {
                if (!AddChunk(entry))
                    return false;
            }
        }
        return true;
    }

    bool AddChunk(cByteView entry)
    {
        const auto found = store_.data.find(entry.U32(4));
        if (found == store_.data.end() || entry.U64(16) <= runs_.GetEnd())
            return false;
        const sContainer &container = found->second;
        const uint64_t offset = container.Redirect(entry.U32(0), entry.U32(8));
        std::array<uint8_t, 88> head = {};
        if (!container.Read(offset, head) || !cByteView(head).StartsWith("Ckhr") ||
            cByteView(head).U32(8) != entry.U32(0))
            return false;

        const uint64_t size = entry.U64(16) - runs_.GetEnd();
        const uint64_t storedSize = entry.U64(56);
        return (storedSize == size || cMSDeduplicationObj::AppendMarker(runs_, size, storedSize)) &&
               AddRuns(*container.file, offset + head.size(), storedSize);
    }

    bool AddRuns(const cObjectHandle &container, uint64_t offset, uint64_t length)
    {
        const cExtentMap *places = container.GetPlainRuns();
        return places && length <= container.GetSize() - offset &&
               InsertHostedRuns(runs_, runs_.GetEnd(), *places, offset, length);
    }

    const sChunkStore &store_;
    cExtentMap runs_{eGaps::Lost};
    std::array<uint8_t, 112> head_ = {}; // of the chunk of the stream map that is being read
    uint64_t chunkStart_ = 0;
    uint32_t lastKey_ = 0;
};

} // namespace

bool HasDedupChunkStore(cVFS &volume)
{
    bool hasOne = false;
    if (volume.GetTypeCode() == eFsType::Ntfs || volume.GetTypeCode() == eFsType::ReFs3) {
        ListChunkStores(volume, [&](const cFSObject &, const cStoreId &) {
            hasOne = true;
            return false;
        });
    }
    return hasOne;
}

struct cMSDeduplication::cSharedGroups {
    std::mutex lock; // around every use of the containers
    std::optional<std::map<cStoreId, sChunkStore>> stores;
};

cMSDeduplication::cMSDeduplication() : groups_(std::make_shared<cSharedGroups>()) {}

std::unique_ptr<cObjectHandle> cMSDeduplication::OpenDedupObject(const cVFS &volume,
                                                                 std::shared_ptr<cBaseIO> view,
                                                                 const sDedupDescriptor &file) const
{
    const std::scoped_lock lock(groups_->lock);
    const cEndAtBadSectors strict;
    if (!groups_->stores)
        groups_->stores = FindChunkStores(volume);

    cStoreId id = {};
    std::ranges::copy(file.GetStoreId(), id.begin());
    const auto store = groups_->stores->find(id);
    auto runs = store == groups_->stores->end() ? std::nullopt : cStreamMapReader(store->second).Read(file);
    if (!runs)
        return nullptr;
    if (file.GetFileSize() == 0)
        return std::make_unique<cStoredObjectHandle>();
    return RestoreDedupObjHandle(std::move(view), std::move(*runs), file.GetFileSize());
}

void cVFSwithMSDedup::SetDedupStore(const cMSDeduplication *store)
{
    store_ = store ? std::optional(*store) : std::nullopt;
}

void AttachDedupStore(cVFS &volume)
{
    auto *deduplicated = dynamic_cast<cVFSwithMSDedup *>(&volume);
    if (!deduplicated || !deduplicated->HasChunkStore())
        return;
    auto store = std::make_unique<cMSDeduplication>();
    deduplicated->SetDedupStore(store.get());
    volume.GetRecord().SetExtension(std::move(store));
}

} // namespace tessaro
