// Listing a folder. Its index has the names in their order, but what else is known of a file stands in its
// record, anywhere in the master file table. So the names are collected first and then taken in the order of
// the records: the table is read once from its start to its end, instead of here and there for every name.

#include "base/rounding.h"
#include "fs/core/reading/reader_tools.h"
#include "fs/ntfs/folder_index.h"
#include "fs/ntfs/vntfs.h"

#include <algorithm>

namespace tessaro {
namespace {

// The files of the volume itself come first in the table.
constexpr uint64_t kFirstUserRecord = 16;

// Of all files in a folder together: each one of a made-up disk may name the same long list. Where backups
// share their files by hard links, a file has some kilobytes for its names. Files behind the limit are listed
// as their names and base records tell.
constexpr uint64_t kMostBytesOfLists = 512 << 20;

// Names of a folder, each with the copy of the file's $FILE_NAME that the index holds.
class cListedNames {
public:
    // Enough for nearly every folder; a larger one is listed in several rounds.
    static constexpr size_t kMostBytes = size_t{64} << 20;

    void Add(uint64_t reference, const cNtfsFileName &name, uint64_t firstRecord);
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

void cListedNames::Add(uint64_t reference, const cNtfsFileName &name, uint64_t firstRecord)
{
    if (name.GetNameSpace() == cNtfsFileName::Dos || RecordNumberOf(reference) < firstRecord)
        return;
    const cByteView bytes = name.GetBytes();
    names_.push_back({reference, static_cast<uint32_t>(bytes_.size()), static_cast<uint32_t>(bytes.Size())});
    bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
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

// A lost sector in the index leaves zeros in a name, or in place of its length.
bool IsCut(const cNtfsFileName &name)
{
    const auto text = name.GetName();
    return text.empty() || text.find(u'\0') != std::u16string_view::npos;
}

// Shows the names that a record gives a file in this folder. An extension record has some of the file's.
template <class Visitor>
void VisitNamesIn(uint64_t folder, uint64_t number, const cNtfsMftRecord &record, Visitor visit)
{
    constexpr uint16_t kInUse = 1;
    const cByteView head = record.GetBytes();
    const uint64_t base = head.U64(32);
    const uint64_t reference = base != 0 ? base : number | uint64_t{head.U16(16)} << 48;
    for (const cNtfsAttribute &attribute : record.GetAttributes()) {
        const cNtfsFileName name(attribute.GetValue());
        if ((head.U16(22) & kInUse) != 0 && attribute.GetType() == eNtfsAttribute::FileName &&
            name.IsWhole() && name.GetParent() == folder)
            visit(reference, name);
    }
}

} // namespace

const std::vector<uint64_t> &cVNTFS::FindRecordsOfRoot()
{
    if (recordsOfRoot_)
        return *recordsOfRoot_;
    constexpr uint64_t kMostLost = 1 << 18; // records in a row: behind them the table only claims to go on
    std::vector<uint64_t> found; // kept only when it is whole, for a stopped job may be thrown out of a read
    cNtfsMftRecord record;
    const uint64_t recordSize = mft_->GetRecordSize();
    uint64_t lost = 0;
    // Where a table that was taken to go on ends, nobody knows.
    const cExtentMap table =
        mft_->IsAssumed() ? cExtentMap() : mft_->MapPieces(GetPartitionSectors() * kBlockSize);
    for (const sExtent &piece : table.GetExtents()) {
        uint64_t number = DivideUp(piece.fileOffset, recordSize);
        for (; number * recordSize < piece.End() && lost < kMostLost; ++number) {
            const bool isRecord = mft_->ReadRecord(number, record);
            lost = isRecord ? 0 : lost + 1;
            bool isInRoot = false;
            if (isRecord)
                VisitNamesIn(GetRootId(), number, record, [&](uint64_t, const auto &) { isInRoot = true; });
            if (isInRoot)
                found.push_back(number);
        }
    }
    return recordsOfRoot_.emplace(std::move(found));
}

eListing cVNTFS::EnumerateFolder(const cFSObject &folder, const cFolderCallback &callback)
{
    // Not the MFT's cached record, which the callback may replace by looking at other files.
    cNtfsMftRecord record;
    mft_->ReadRecord(folder.id, record);
    cNtfsFileRecords file(*mft_, folder.id, record);
    const std::optional<cNtfsFileName> ownName = file.FindFileName();
    const bool isLostRoot = !ownName && folder.id == GetRootId();
    if (!isLostRoot && (!ownName || !ownName->IsFolder())) {
        ReportDamagedFolder(folder, mft_->MapRecord(folder.id));
        return eListing::NotFolder;
    }

    const std::optional<cFSObject> parent = GetObjectById(folder.parentId);
    if (!DeliverDots(folder, parent, callback))
        return eListing::Stopped;

    cListedNames names;
    std::optional<int64_t> lostRecord;
    uint64_t roomForLists = kMostBytesOfLists;
    const auto deliver = [&] {
        return names.TakeAll([&](uint64_t reference, const cNtfsFileName &name) {
            const std::optional<cFSObject> object = CreateListedObject(folder, reference, name, roomForLists);
            if (!lostRecord && object && object->kind == eFsObject::Bad)
                lostRecord = mft_->MapRecord(object->id);
            // The root has an entry for itself, which was delivered above.
            return !object || object->IsDotEntry() || callback(*object);
        });
    };
    const uint64_t firstRecord = listsMetadata_ ? 0 : kFirstUserRecord;
    // Adds the names that a file's own record has in this folder; those that the index has, too, are listed
    // once. Answers whether there is more than a short (DOS) name, which alone lists no file.
    const auto addFromRecord = [&](uint64_t number) {
        cNtfsMftRecord named;
        bool isNamed = false;
        if (mft_->ReadRecord(number, named))
            VisitNamesIn(folder.id, number, named, [&](uint64_t reference, const cNtfsFileName &name) {
                names.Add(reference, name, firstRecord);
                isNamed |= name.GetNameSpace() != cNtfsFileName::Dos;
            });
        return isNamed;
    };
    bool isStopped = false;
    std::optional<int64_t> damage;
    if (isLostRoot) {
        damage = mft_->MapRecord(folder.id);
    } else {
        damage = VisitFolderIndex(file, [&](const cNtfsIndexEntries &entries) {
            for (const cNtfsIndexEntry &entry : entries) {
                if (!IsCut(entry.GetFileName()) || !addFromRecord(entry.GetRecord()))
                    names.Add(entry.GetReference(), entry.GetFileName(), firstRecord);
            }
            isStopped = names.IsFull() && !deliver();
            return !isStopped;
        });
    }
    if (damage && !isStopped && folder.id == GetRootId())
        std::ranges::for_each(FindRecordsOfRoot(), addFromRecord);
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
                                                    const cNtfsFileName &name, uint64_t &roomForLists)
{
    const uint64_t number = RecordNumberOf(reference);
    const cNtfsMftRecord *record = mft_->GetRecord(number);
    if (!record || !record->IsMeantBy(reference, folder.id, name)) {
        // The index's copy of $FILE_NAME is all that is left.
        cFSObject lost = MakeFsObject(*this, eFsObject::Bad, number, folder.id, name.GetName());
        lost.size = name.GetSize();
        return lost;
    }
    cNtfsFileRecords file(*mft_, number, *record,
                          std::min<uint64_t>(roomForLists, kLongestNtfsAttributeList));
    std::optional<cFSObject> object = CreateObject(file, record->FindFileName().value_or(name));
    roomForLists -= file.GetListSize();
    if (object) {
        if (!IsCut(name))
            object->name = name.GetName();
        object->parentId = folder.id;
        // The folder mostly knows the size of a file that has lost its runs. It is listed, and does not open.
        if (object->kind == eFsObject::Bad && name.GetSize() != 0) {
            object->kind = eFsObject::File;
            object->size = name.GetSize();
        }
    }
    return object;
}

} // namespace tessaro
