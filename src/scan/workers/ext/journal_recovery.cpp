#include "scan/workers/ext/journal_recovery.h"

#include "base/rounding.h"
#include "fs/ext/ext_inode.h"
#include "scan/workers/common/partial_progress.h"
#include "scan/workers/ext/journal_blocks.h"

#include <algorithm>
#include <unordered_map>

namespace tessaro::ext_scan {
namespace {

constexpr int64_t kNow = int64_t{1} << 32; // later than every transaction

// Tells, without a walk, that two copies of an inode show the same data. A file whose data was only moved, as
// when a volume is made smaller or defragmented, was last written at the same time.
struct sDataKey {
    uint32_t generation = 0;
    uint64_t firstBlock = 0; // or the first node of the tree
    uint64_t size = 0;
    uint64_t written = 0; // of a file: seconds, above the further field of that time

    static sDataKey Of(cByteView bytes, const sInodeInfo &info)
    {
        const uint64_t firstBlock = info.data == eInodeData::ExtentTree ? cExtentNode(info.area).GetBlock(0)
                                    : info.data == eInodeData::BlockMap ? cByteView(info.area).U32(0)
                                                                        : 0;
        const uint64_t written =
            info.type == eInodeType::File ? uint64_t{bytes.U32(16)} << 32 | bytes.U32(136) : 0;
        return {GetExtInodeGeneration(bytes), firstBlock, info.size, written};
    }
    friend bool operator==(const sDataKey &one, const sDataKey &other)
    {
        const bool isMoved = one.written != 0 && one.written == other.written && one.size == other.size;
        return one.generation == other.generation && (one.firstBlock == other.firstBlock || isMoved);
    }
};

// An object that looks for its name among the entries that the journal has for its inode.
struct sNameSearch {
    int64_t bornAfter = -kNow; // up to this time the inode was another file's
    int64_t time = kNow;
    bool isLastUser = true; // of the inode, so that later entries mean this object too
    int64_t bestRank = 0;
    uint64_t folder = kNoObject;
    std::string name = {};

    // Entries in use rank before slack. Of those the last before the object's time is best, of slack the
    // first behind it.
    void Offer(const sDirEntry &entry, uint64_t ofFolder, int64_t at, bool isSlack)
    {
        if (at <= bornAfter || (!isSlack && at > time && !isLastUser))
            return;
        const int grade = isSlack ? (at >= time ? 2 : 1) : (at <= time ? 4 : 3);
        const int64_t rank = grade * 4 * kNow - std::abs(at - time);
        if (rank <= bestRank)
            return;
        bestRank = rank;
        folder = ofFolder;
        name = entry.name;
    }
};

struct sNamelessVersion {
    uint64_t id = 0;
    uint32_t generation = 0;
    sNameSearch search = {};
};

// What the copies have shown so far of an inode that is not as it is on the disk.
struct sHistory {
    std::vector<sDataKey> keys;
    std::vector<sNamelessVersion> versions;
};

// A block of an inode table of which the journal has copies.
struct sTableBlock {
    struct sSlot {
        sDataKey key;
        bool wasEverUsed = false;
        uint64_t object = kNoObject;
    };

    uint64_t firstInode = 0;
    uint64_t firstId = 0;
    std::vector<sSlot> onDisk = {}; // none until the block was read
    int64_t newerCopy = kNow;       // the time of the copy that was taken last
};

struct sBlockOwner {
    uint64_t folderNumber = 0;
    uint64_t folderId = kNoObject;
};

class cJournalRecovery {
public:
    cJournalRecovery(cInodeConverter &converter, const cJournalBlocks &journal, const sIGrpInfo &geometry,
                     cFoundStructures &found)
        : converter_(converter), store_(converter.GetStore()), journal_(journal), found_(found),
          blockSize_(converter.GetTarget().format.blockSize), inodeSize_(geometry.inodeSize),
          block_(blockSize_), owners_(journal.GetCopies().size())
    {
        for (const sIGrpInfo::sTable &table : geometry.tables) {
            const uint64_t first = table.offset / blockSize_;
            const uint64_t blocks = DivideUp(uint64_t{table.inodeCount} * inodeSize_, blockSize_);
            for (const sJournalCopy &copy : journal.GetCopiesOf(first, first + blocks)) {
                const uint64_t before = (copy.block - first) * (blockSize_ / inodeSize_);
                tableBlocks_[copy.block] = {table.firstInode + before, table.firstId + before};
            }
        }
    }

    std::vector<sVersion> Run(std::span<const cInodeConverter::sFolder> folders,
                              cProgressNotifyTarget &progress)
    {
        for (const cInodeConverter::sFolder &folder : folders)
            NoteOwner(folder.runs, {folder.number, folder.id}, kNow);

        // From the newest to the oldest, which is backwards through the ring and so nearly the disk's order.
        std::vector<const sJournalCopy *> copies;
        for (const sJournalCopy &copy : journal_.GetCopies())
            copies.push_back(&copy);
        std::ranges::sort(copies, std::greater(),
                          [](auto *copy) { return std::pair(copy->time, copy->index); });

        const auto percent = [&](size_t done) {
            return 50.0 * static_cast<double>(done) / static_cast<double>(copies.size());
        };
        for (size_t i = 0; i < copies.size() && progress.ReportPercent(percent(i)); ++i) {
            if (const auto table = tableBlocks_.find(copies[i]->block); table != tableBlocks_.end())
                TakeInodes(*copies[i], table->second);
        }
        PutRemnants();
        for (size_t i = 0; i < copies.size() && progress.ReportPercent(50 + percent(i)); ++i) {
            if (!tableBlocks_.contains(copies[i]->block))
                TakeOtherBlock(*copies[i]);
        }
        GiveNames();
        return std::move(versions_);
    }

private:
    using sInode = cInodeConverter::sInode;

    // --- Inodes

    void TakeInodes(const sJournalCopy &copy, sTableBlock &table)
    {
        if (table.onDisk.empty())
            ReadOnDisk(copy.block, table);
        if (!journal_.Read(copy, block_))
            return;
        for (uint32_t slot = 0; slot < table.onDisk.size(); ++slot) {
            const cByteView bytes = cByteView(block_).Sub(slot * inodeSize_, inodeSize_);
            const uint64_t number = table.firstInode + slot;
            const sInode inode{ReadExtInode(bytes), bytes, number, converter_.IdOf(number), true};
            NoteFormerUser(inode, copy.time);
            if (inode.info.IsObject() && inode.info.linkCount != 0 && inode.info.size != 0)
                ConvertJournalInode(inode, table.onDisk[slot], copy.time, table.newerCopy);
            else
                KeepRemnant(inode, copy.time);
        }
        table.newerCopy = copy.time;
    }

    // A block that cannot be read has no inodes, and its copies are all that is left.
    void ReadOnDisk(uint64_t block, sTableBlock &table)
    {
        table.onDisk.resize(blockSize_ / inodeSize_);
        if (!converter_.GetReader()(block * blockSize_, block_))
            std::ranges::fill(block_, 0);
        for (uint32_t slot = 0; slot < table.onDisk.size(); ++slot) {
            const cByteView bytes = cByteView(block_).Sub(slot * inodeSize_, inodeSize_);
            const uint64_t id = table.firstId + slot;
            table.onDisk[slot] = {sDataKey::Of(bytes, ReadExtInode(bytes)),
                                  bytes.U16(0) != 0 && IsPlausibleExtInode(bytes),
                                  store_.FindObject(id) ? id : kNoObject};
        }
    }

    void NoteFormerUser(const sInode &inode, int64_t time)
    {
        const auto history = histories_.find(inode.number);
        if (history == histories_.end())
            return;
        for (sNamelessVersion &version : history->second.versions) {
            if (version.generation != GetExtInodeGeneration(inode.bytes))
                version.search.bornAfter = std::max(version.search.bornAfter, time);
        }
    }

    // The volume as it was then, as far as the journal knows.
    cReadVolume ReaderAt(int64_t time) const
    {
        return [this, time](uint64_t offset, std::span<uint8_t> buffer) {
            const sJournalCopy *copy = journal_.FindCopy(offset / blockSize_, time);
            return copy ? journal_.Read(*copy, buffer) : converter_.GetReader()(offset, buffer);
        };
    }

    void ConvertJournalInode(sInode inode, const sTableBlock::sSlot &onDisk, int64_t time, int64_t knownUntil)
    {
        const sDataKey key = sDataKey::Of(inode.bytes, inode.info);
        if (onDisk.object != kNoObject && key == onDisk.key && inode.info.type != eInodeType::Folder)
            return;
        sHistory &history = histories_[inode.number];
        if (std::ranges::count(history.keys, key) != 0 || history.keys.size() == kMostVersions)
            return;
        cExtentMap nodes;
        const cReadVolume reader = ReaderAt(time);
        const cReadVolume read = [&](uint64_t offset, std::span<uint8_t> buffer) {
            nodes.AppendRun(converter_.GetTarget().start + static_cast<int64_t>(offset), buffer.size());
            return reader(offset, buffer);
        };
        const std::optional<cExtentMap> runs = converter_.MapInode(inode, read);
        if (!runs)
            return;
        history.keys.push_back(key);

        const auto isSame = [&](const sNamelessVersion &newer) {
            return newer.generation == key.generation && IsEarlierStateOf(newer.id, *runs);
        };
        if (std::ranges::any_of(history.versions, isSame))
            return;

        const bool mayBeOnDisk = !onDisk.wasEverUsed || onDisk.key.generation == key.generation;
        if (inode.number != kRootInode && onDisk.object != kNoObject && mayBeOnDisk &&
            IsEarlierStateOf(onDisk.object, *runs)) {
            inode.id = onDisk.object;
        } else if (inode.number != kRootInode) {
            // The names that the store has for the number are those of its last user.
            const bool isLastUser = history.versions.empty() && mayBeOnDisk;
            if (!isLastUser || store_.FindObject(inode.id))
                inode.id += (history.versions.size() + 1) * kVersionStep;
            converter_.PutInodeObject(inode, *runs, read);
            history.versions.push_back({inode.id, key.generation, {.time = time, .isLastUser = isLastUser}});
            versions_.push_back({inode.id, time, std::move(nodes)});
            converter_.NoteVersion(inode.id, onDisk.wasEverUsed);
        }
        if (inode.info.type == eInodeType::Folder)
            NoteOwner(*runs, {inode.number, inode.id}, knownUntil);
    }

    // Of an object of the same generation. A file that has only grown still has its first data where it was.
    bool IsEarlierStateOf(uint64_t id, const cExtentMap &runs) const
    {
        const cVRFSObjPtr *object = store_.FindObject(id);
        const cExtentMap placed = PlaceRuns(runs, converter_.GetTarget().start);
        const auto first = std::ranges::find_if_not(placed.GetExtents(), &sExtent::IsSparse);
        return object && (object->IsFolder() || first == placed.GetExtents().end() ||
                          object->GetRunList().MapOffset(first->fileOffset) == first->volumeOffset);
    }

    // A file that was caught between the loss of its last name and that of its extents.
    void KeepRemnant(const sInode &inode, int64_t time)
    {
        if (inode.info.type == eInodeType::File && inode.info.data == eInodeData::ExtentTree &&
            cExtentNode(inode.info.area).GetCount() != 0 && !store_.FindObject(inode.id))
            remnants_.emplace(inode.number, std::pair(inode.info, time));
    }

    void PutRemnants()
    {
        for (const auto &[number, remnant] : remnants_) {
            sInode inode{remnant.first, {}, number, converter_.IdOf(number), true};
            const cReadVolume read = ReaderAt(remnant.second);
            const uint64_t most = inode.info.size != 0 ? inode.info.size : cExtentMap::kLongest;
            const auto runs = MapExtentTree(inode.info, most, converter_.GetTarget().format, read);
            if (store_.FindObject(inode.id) || !runs || runs->GetGaps() == eGaps::Lost ||
                std::ranges::all_of(runs->GetExtents(), &sExtent::IsSparse))
                continue;
            inode.info.size = runs->GetEnd();
            converter_.PutInodeObject(inode, *runs, read);
            versions_.push_back({inode.id, remnant.second});
            converter_.NoteVersion(inode.id, true);
        }
    }

    // --- Names

    // Only the first block of a folder says whose it is. An older folder is noted later, and takes the copies
    // up to its end.
    void NoteOwner(const cExtentMap &runs, sBlockOwner owner, int64_t until)
    {
        for (const sExtent &run : runs.GetExtents()) {
            const uint64_t first = static_cast<uint64_t>(run.volumeOffset) / blockSize_;
            const uint64_t count = run.IsSparse() ? 0 : run.length / blockSize_;
            for (const sJournalCopy &copy : journal_.GetCopiesOf(first, first + count)) {
                if (copy.time <= until)
                    OwnerOf(copy) = owner;
            }
        }
    }

    sBlockOwner &OwnerOf(const sJournalCopy &copy)
    {
        return owners_[static_cast<size_t>(&copy - journal_.GetCopies().data())];
    }

    void TakeOtherBlock(const sJournalCopy &copy)
    {
        const cByteView block(block_);
        if (!journal_.Read(copy, block_) ||
            found_.RecordExtentLeaf(static_cast<uint64_t>(journal_.PlaceOf(copy.index)) / kBlockSize, block))
            return;
        uint64_t folder = OwnerOf(copy).folderId;
        if (IsFirstDirBlock(block)) {
            if (OwnerOf(copy).folderNumber != block.U32(0))
                folder = converter_.IdOf(block.U32(0));
            converter_.SuggestParent(folder, converter_.IdOf(block.U32(12)));
        }
        if (folder == kNoObject)
            return;
        cByteView rest = block;
        while (const std::optional<sDirEntry> entry = ReadDirEntry(rest, eFsType::Ext)) {
            OfferName(*entry, folder, copy.time, false);
            CollectSlackEntries(entry->slack,
                                [&](const sDirEntry &old) { OfferName(old, folder, copy.time, true); });
            rest = rest.Sub(entry->length);
        }
    }

    void OfferName(const sDirEntry &entry, uint64_t folder, int64_t time, bool isSlack)
    {
        if (entry.inode <= kRootInode || entry.name.empty() || entry.IsDots())
            return;
        if (const auto history = histories_.find(entry.inode); history != histories_.end()) {
            for (sNamelessVersion &version : history->second.versions)
                version.search.Offer(entry, folder, time, isSlack);
        }
        const uint64_t id = converter_.IdOf(entry.inode);
        const cVRFSObjPtr *object = store_.FindObject(id);
        if (!object || object->GetName().empty())
            nameless_[id].Offer(entry, folder, time, isSlack);
    }

    void GiveNames()
    {
        for (const auto &[number, history] : histories_) {
            for (const sNamelessVersion &version : history.versions) {
                cVRFSObjPtr *object = store_.FindObject(version.id);
                nameless_.erase(version.id);
                if (!object || version.search.name.empty())
                    continue;
                store_.SetName(*object, cVRFSName(version.search.name).UpToControl());
                object->parent = version.search.folder;
            }
        }
        for (const auto &[id, search] : nameless_)
            store_.AddDirEntry(id, search.folder, search.name, eDirEntry::Secondary);
    }

    cInodeConverter &converter_;
    cVFSRSharedMemoryStorageV4 &store_;
    const cJournalBlocks &journal_;
    cFoundStructures &found_;
    const uint32_t blockSize_;
    const uint32_t inodeSize_;
    std::vector<uint8_t> block_;

    std::unordered_map<uint64_t, sTableBlock> tableBlocks_;
    std::unordered_map<uint64_t, sHistory> histories_;            // by inode number
    std::map<uint64_t, std::pair<sInodeInfo, int64_t>> remnants_; // the same; with their times
    std::vector<sBlockOwner> owners_;                             // for each copy
    std::unordered_map<uint64_t, sNameSearch> nameless_;          // by id
    std::vector<sVersion> versions_;
};

} // namespace

void RestoreJournalFile(cInodeConverter &converter, const sExtSuperblock &superblock)
{
    const sTarget &target = converter.GetTarget();
    if (!superblock.journal || converter.GetStore().FindObject(converter.IdOf(superblock.journalInode)))
        return;
    const std::optional<cExtentMap> runs =
        converter.MapInode({*superblock.journal, {}}, converter.GetReader());
    if (runs && cJournalBlocks(converter.GetSource(), PlaceRuns(*runs, target.start), target.format.blockSize)
                    .ReadSuperblock())
        converter.ConvertRecord(*superblock.journal, superblock.journalInode);
}

std::vector<sVersion> RecoverFromJournal(cInodeConverter &converter, uint32_t journalInode,
                                         const sIGrpInfo &geometry,
                                         std::span<const cInodeConverter::sFolder> folders,
                                         cFoundStructures &found, cProgressNotifyTarget &progress)
{
    const cVRFSObjPtr *file = converter.GetStore().FindObject(converter.IdOf(journalInode));
    if (journalInode == 0 || !file || !file->IsFile())
        return {};
    cJournalBlocks journal(converter.GetSource(), file->GetRunList(), converter.GetTarget().format.blockSize);
    cPartialProgress finding(progress, 0, 50);
    cPartialProgress taking(progress, 50, 100);
    if (!journal.FindCopies(finding))
        return {};
    std::vector<sVersion> versions =
        cJournalRecovery(converter, journal, geometry, found).Run(folders, taking);
    converter.ReadFolders();
    return versions;
}

} // namespace tessaro::ext_scan
