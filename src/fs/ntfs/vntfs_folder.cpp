// Listing a folder. Its index has the names in their order, but what else is known of a file stands in its
// record, anywhere in the master file table. So the names are collected first and then taken in the order of
// the records: the table is read once from its start to its end, instead of here and there for every name.

#include "fs/core/reading/reader_tools.h"
#include "fs/ntfs/folder_index.h"
#include "fs/ntfs/vntfs.h"

#include <algorithm>

namespace tessaro {
namespace {

// The files of the volume itself come first in the table.
constexpr uint64_t kFirstUserRecord = 16;

// Names of a folder, each with the copy of the file's $FILE_NAME that the index holds.
class cListedNames {
public:
    // Enough for nearly every folder; a larger one is listed in several rounds.
    static constexpr size_t kMostBytes = size_t{64} << 20;

    void Add(const cNtfsIndexEntries &entries, uint64_t firstRecord);
    bool IsFull() const { return bytes_.size() >= kMostBytes; }

    // Shows every name once, until the visitor answers false, and forgets them.
    template <class Visitor> bool TakeAll(Visitor visit);

private:
    struct sListed {
        uint64_t reference;
        uint32_t start;
        uint32_t length;
    };

    cNtfsFileName NameOf(const sListed &listed) const
    {
        return cNtfsFileName(cByteView(bytes_).Sub(listed.start, listed.length));
    }

    std::vector<sListed> names_;
    std::vector<uint8_t> bytes_;
};

void cListedNames::Add(const cNtfsIndexEntries &entries, uint64_t firstRecord)
{
    for (const cNtfsIndexEntry &entry : entries) {
        const cNtfsFileName name = entry.GetFileName();
        if (name.GetNameSpace() == cNtfsFileName::Dos || entry.GetRecord() < firstRecord)
            continue;
        const cByteView bytes = name.GetBytes();
        names_.push_back({entry.GetReference(), static_cast<uint32_t>(bytes_.size()),
                          static_cast<uint32_t>(bytes.Size())});
        bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
    }
}

template <class Visitor> bool cListedNames::TakeAll(Visitor visit)
{
    // A damaged index may have a name twice, of which the newer one counts.
    const auto keyOf = [this](const sListed &listed) {
        return std::pair(RecordNumberOf(listed.reference), NameOf(listed).GetNameBytes().Text());
    };
    std::ranges::sort(names_, [&](const sListed &a, const sListed &b) {
        const auto keyOfA = keyOf(a), keyOfB = keyOf(b);
        return keyOfA != keyOfB ? keyOfA < keyOfB : a.reference > b.reference;
    });
    const auto repeated = std::ranges::unique(names_, {}, keyOf);
    names_.erase(repeated.begin(), repeated.end());

    const bool isVisited = std::ranges::all_of(
        names_, [&](const sListed &listed) { return visit(listed.reference, NameOf(listed)); });
    names_.clear();
    bytes_.clear();
    return isVisited;
}

} // namespace

eListing cVNTFS::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    // Not the MFT's cached record, which the callback may replace by looking at other files.
    cNtfsMftRecord record;
    mft_->ReadRecord(folder.id, record);
    cNtfsFileRecords file(*mft_, folder.id, record);
    const std::optional<cNtfsFileName> ownName = file.FindFileName();
    if (!ownName || !ownName->IsFolder()) {
        ReportDamagedFolder(folder, mft_->MapRecord(folder.id));
        return eListing::NotFolder;
    }

    const std::optional<cFSObject> parent = GetObjectById(folder.parentId);
    if (!DeliverDots(folder, parent, callback))
        return eListing::Stopped;

    cListedNames names;
    std::optional<int64_t> lostRecord;
    const auto deliver = [&] {
        return names.TakeAll([&](uint64_t reference, const cNtfsFileName &name) {
            const std::optional<cFSObject> object = CreateListedObject(folder, reference, name);
            if (!lostRecord && object && object->kind == eFsObject::Bad)
                lostRecord = mft_->MapRecord(object->id);
            // The root has an entry for itself, which was delivered above.
            return !object || object->IsDotEntry() || callback(*object);
        });
    };
    bool isStopped = false;
    std::optional<int64_t> damage = VisitFolderIndex(file, [&](const cNtfsIndexEntries &entries) {
        names.Add(entries, listsMetadata_ ? 0 : kFirstUserRecord);
        isStopped = names.IsFull() && !deliver();
        return !isStopped;
    });
    if (isStopped || !deliver())
        return eListing::Stopped;

    if (!damage && !parent)
        damage = mft_->MapRecord(folder.parentId);
    if (!damage)
        damage = lostRecord;
    if (damage)
        ReportDamagedFolder(folder, *damage);
    return damage ? eListing::Damaged : eListing::Complete;
}

std::optional<cFSObject> cVNTFS::CreateListedObject(const cFSObject &folder, uint64_t reference,
                                                    const cNtfsFileName &name)
{
    const uint64_t number = RecordNumberOf(reference);
    const cNtfsMftRecord *record = mft_->GetRecord(number);
    if (!record || !record->IsMeantBy(reference, folder.id, name)) {
        // The index's copy of $FILE_NAME is all that is left.
        cFSObject lost = MakeFsObject(*this, eFsObject::Bad, number, folder.id, name.GetName());
        lost.size = name.GetSize();
        return lost;
    }
    cNtfsFileRecords file(*mft_, number, *record);
    std::optional<cFSObject> object = CreateObject(file, record->FindFileName().value_or(name));
    if (object) {
        object->name = name.GetName();
        object->parentId = folder.id;
    }
    return object;
}

} // namespace tessaro
