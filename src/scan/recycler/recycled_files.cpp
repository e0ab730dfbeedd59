// Up to Windows XP a bin is a folder "Recycled" or "Recycler", with one more for each person in it,
// "S-1-...". The file that was number 7 is called "Dc7.txt" there, with the letter of its drive. "INFO2", or
// "INFO", knows it:
//
//     0  4         version, at most 5
//    12  4         size of a record: 280, or 800 with the wide path
//    20  records
//           0  260      the former path, up to a zero
//         260  4        the number
//         280  2 x 260  the same path in UTF-16
//
// Later "$Recycle.Bin" has a folder for each person, and each file a companion: "$IA1B2C3.txt" knows where
// "$RA1B2C3.txt" came from. FAT and exFAT know no owners: there the files lie in the bin itself.
//
//     0  8  version: 1, or 2 with the length of the path at 24
//    24, or 28: the former path in UTF-16, up to a zero

#include "scan/recycler/recycled_files.h"

#include "base/text/code_pages.h"
#include "base/text/letter_case.h"
#include "base/text/numbers.h"
#include "scan/store/virtual_rfs.h"

#include <algorithm>
#include <map>
#include <set>
#include <vector>

namespace tessaro {
namespace {

constexpr uint64_t kIndexHead = 20;
constexpr uint64_t kLargestIndex = 16 << 20; // a hundred times what a bin ever held
constexpr uint64_t kSmallestCompanion = 38;
constexpr uint64_t kLargestCompanion = 32792;

// Deeper than Windows lets anyone go, and more than anyone has: such paths were made up.
constexpr size_t kMostLevels = 260;
constexpr size_t kMostNewFolders = 1'000'000;

using cName = _guardchar<char16_t>;

bool IsOldBin(std::u16string_view name) { return name == u"recycled" || name == u"recycler"; }
bool IsNewBin(std::u16string_view name) { return name == u"$recycle.bin"; }

// "Dc7.txt" is number 7.
std::optional<uint32_t> NumberOfRecycled(std::u16string_view name)
{
    if (name.size() < 3 || name[0] != u'd' || name[1] < u'a' || name[1] > u'z')
        return std::nullopt;
    const std::u16string_view digits = name.substr(2, name.find(u'.', 2) - 2);
    const bool isNumber =
        !digits.empty() && digits.size() <= 10 && digits.find_first_not_of(u"0123456789") == digits.npos;
    const uint64_t number = isNumber ? *ParseWideUnsigned(digits) : UINT64_MAX;
    return number <= UINT32_MAX ? std::optional(static_cast<uint32_t>(number)) : std::nullopt;
}

// "C:\Docs\a.txt" and "\\?\C:\Docs\a.txt" are "Docs\a.txt" on their drive.
std::u16string_view WithoutDrive(std::u16string_view path)
{
    if (path.size() > 2 && path[1] == u':' && path[2] == u'\\')
        return path.substr(3);
    if (path.size() > 6 && path.starts_with(u"\\\\?\\") && path[5] == u':')
        return path.substr(7);
    return path;
}

// The folders above the file, and its name. Nothing for a path that no recycled file ever had.
std::vector<cName> SplitPath(std::u16string_view path)
{
    std::vector<cName> names;
    for (size_t at = 0; at <= path.size() && names.size() <= kMostLevels;) {
        const size_t end = std::min(path.find(u'\\', at), path.size());
        names.emplace_back(path.substr(at, end - at));
        at = end + 1;
    }
    const cName first = FoldWideText(names.front());
    const bool isPath = names.size() <= kMostLevels && !IsOldBin(first) && !IsNewBin(first) &&
                        std::ranges::none_of(names, [](const cName &name) {
                            return name.empty() || name == u"." || name == u"..";
                        });
    return isPath ? names : std::vector<cName>();
}

class cWinRecyclerRecoveryProc {
public:
    cWinRecyclerRecoveryProc(cVirtualRFS &result, int codePage)
        : result_(result), store_(result.GetStore()), codePage_(codePage)
    {
    }

    void Run()
    {
        for (const cFSObject &bin : ListFolder(store_.GetRootId())) {
            const cName name = FoldWideText(bin.name);
            if (!bin.IsFolder() || (!IsOldBin(name) && !IsNewBin(name)))
                continue;
            const auto restoreFrom = IsOldBin(name) ? &cWinRecyclerRecoveryProc::RestoreByIndex
                                                    : &cWinRecyclerRecoveryProc::RestoreByCompanions;
            const auto restoreAll = [&](uint64_t folder) {
                (this->*restoreFrom)(folder);
                store_.DropMovedChildren(*store_.FindObject(folder));
            };
            restoreAll(bin.id);
            for (const cFSObject &person : ListFolder(bin.id)) {
                if (person.IsFolder() && FoldWideText(person.name).starts_with(u"s-1-"))
                    restoreAll(person.id);
            }
        }
    }

private:
    struct sRecycled {
        uint64_t id = kNoObject;
        cName path;
    };

    // A copy, since restoring changes folders.
    std::vector<cFSObject> ListFolder(uint64_t id)
    {
        std::vector<cFSObject> objects;
        if (const auto folder = result_.GetObjectById(id)) {
            result_.EnumerateFolder(*folder, [&](const cFSObject &object) {
                if (!object.IsDotEntry())
                    objects.push_back(object);
                return true;
            });
        }
        return objects;
    }

    // Up to the first byte that cannot be read; nothing when the file is too large.
    std::vector<uint8_t> ReadFile(const cFSObject &file, uint64_t largest)
    {
        std::vector<uint8_t> bytes;
        if (const auto handle = result_.OpenObject(file); handle && handle->GetSize() <= largest) {
            bytes.resize(static_cast<size_t>(handle->GetSize()));
            bytes.resize(handle->ReadAt(0, bytes));
        }
        return bytes;
    }

    void RestoreByIndex(uint64_t folder)
    {
        std::map<uint32_t, sRecycled> recycled;
        std::vector<cFSObject> indexes;
        for (const cFSObject &object : ListFolder(folder)) {
            const cName name = FoldWideText(object.name);
            if (const auto number = NumberOfRecycled(name))
                recycled[*number].id = object.id;
            else if (name == u"info" || name == u"info2")
                indexes.push_back(object);
        }
        for (const cFSObject &index : indexes)
            ReadIndex(index, recycled);
        for (const auto &[number, file] : recycled)
            Restore(file.id, file.path);
    }

    void ReadIndex(const cFSObject &index, std::map<uint32_t, sRecycled> &recycled)
    {
        const std::vector<uint8_t> bytes = ReadFile(index, kLargestIndex);
        const cByteView view(bytes);
        const uint32_t recordSize = view.U32(12);
        if (view.U32(0) > 5 || (recordSize != 280 && recordSize != 800))
            return;
        for (uint64_t at = kIndexHead; view.Has(at, recordSize); at += recordSize) {
            const cByteView record = view.Sub(at, recordSize);
            const auto file = recycled.find(record.U32(260));
            if (file == recycled.end())
                continue;
            const size_t drive = std::size("C:\\") - 1;
            file->second.path = recordSize == 800
                                    ? UpToZero(record.Sub(280 + 2 * drive).WideText())
                                    : MultiByteToWideText(record.Sub(drive, 260 - drive).Text(), codePage_);
        }
    }

    void RestoreByCompanions(uint64_t folder)
    {
        const std::vector<cFSObject> objects = ListFolder(folder);
        // On FAT a deleted file has lost its first letter, which reads "~" then.
        const auto isOfKind = [](const cFSObject &object, char16_t kind) {
            return object.name.size() > 1 && (object.name[0] == u'$' || object.name[0] == u'~') &&
                   FoldCharLower(object.name[1]) == kind;
        };
        std::map<std::u16string_view, uint64_t> recycled; // by what follows "$R"
        for (const cFSObject &object : objects) {
            if (isOfKind(object, u'r'))
                recycled[std::u16string_view(object.name).substr(2)] = object.id;
        }
        for (const cFSObject &object : objects) {
            if (!isOfKind(object, u'i'))
                continue;
            if (const auto file = recycled.find(object.name.substr(2)); file != recycled.end())
                Restore(file->second, ReadCompanion(object));
            else
                CompleteName(ReadCompanion(object));
        }
    }

    cName ReadCompanion(const cFSObject &companion)
    {
        const std::vector<uint8_t> bytes = ReadFile(companion, kLargestCompanion);
        const cByteView view(bytes);
        const uint64_t version = view.U64(0);
        if (bytes.size() < kSmallestCompanion || bytes.size() < companion.size || version < 1 || version > 2)
            return {};
        const cName path = view.Sub(version == 1 ? 24 : 28).WideText();
        return cName(WithoutDrive(UpToZero(path)));
    }

    // What was deleted from the bin too moves to its former place, so that nobody saves it twice.
    void Restore(uint64_t id, std::u16string_view formerPath)
    {
        cVRFSObjPtr *object = store_.FindObject(id);
        const std::vector<cName> path = SplitPath(formerPath);
        if (!object || path.empty() || newFolders_ > kMostNewFolders || !restored_.insert(id).second)
            return;
        uint64_t folder = store_.GetRootId();
        for (size_t i = 0; i + 1 < path.size(); ++i)
            folder = EnterFolder(folder, path[i]);

        cVRFSObjPtr &restored = (object->flags & vrfs_flag::kDeleted) != 0 ? *object : CopyTree(*object);
        store_.SetName(restored, path.back());
        restored.flags |= vrfs_flag::kDeleted;
        store_.AddChild(*store_.FindObject(folder), restored);
    }

    // What a folder holds is copied too: an object has one parent, and walks enter each folder once.
    cVRFSObjPtr &CopyTree(const cVRFSObjPtr &top)
    {
        cVRFSObjPtr &topCopy = store_.CopyRecord(top);
        std::vector<std::pair<const cVRFSObjPtr *, cVRFSObjPtr *>> folders{{&top, &topCopy}};
        while (!folders.empty()) {
            const auto [folder, folderCopy] = folders.back();
            folders.pop_back();
            for (const uint64_t id : folder->GetChildren()) {
                const cVRFSObjPtr *child = store_.FindObject(id);
                if (!child || (child->IsFolder() && !restored_.insert(id).second))
                    continue;
                cVRFSObjPtr &copy = store_.CopyRecord(*child);
                copy.flags |= vrfs_flag::kDeleted;
                store_.AddChild(*folderCopy, copy);
                if (child->IsFolder())
                    folders.emplace_back(child, &copy);
            }
        }
        return topCopy;
    }

    // On FAT a file that was deleted from the bin may still be listed at its former place, where it has lost
    // its first letter.
    void CompleteName(std::u16string_view formerPath)
    {
        const std::vector<cName> path = SplitPath(formerPath);
        if (path.empty())
            return;
        uint64_t folder = store_.GetRootId();
        for (size_t i = 0; i + 1 < path.size(); ++i) {
            const std::map<cName, uint64_t> &folders = GetListing(folder).folders;
            const auto next = folders.find(FoldWideText(path[i]));
            if (next == folders.end())
                return;
            folder = next->second;
        }
        const std::map<cName, uint64_t> &files = GetListing(folder).cutNames;
        if (const auto file = files.find(FoldWideText(path.back()).substr(1)); file != files.end())
            store_.SetName(*store_.FindObject(file->second), path.back());
    }

    struct sListing {
        std::map<cName, uint64_t> folders;  // in lower case
        std::map<cName, uint64_t> cutNames; // of deleted files, without the "~" for their first letter
    };

    sListing &GetListing(uint64_t folder)
    {
        const auto [listing, isNew] = listings_.try_emplace(folder);
        for (const cFSObject &object : isNew ? ListFolder(folder) : std::vector<cFSObject>()) {
            const cName name = FoldWideText(object.name);
            if (object.IsFolder())
                listing->second.folders.try_emplace(name, object.id);
            else if (name.starts_with(u'~') && (result_.GetObjectFlags(object) & vrfs_flag::kDeleted) != 0)
                listing->second.cutNames.try_emplace(name.substr(1), object.id);
        }
        return listing->second;
    }

    // The folder of that name; a new one where there is none.
    uint64_t EnterFolder(uint64_t parent, const cName &name)
    {
        const auto [folder, isMissing] =
            GetListing(parent).folders.try_emplace(FoldWideText(name), kNoObject);
        if (isMissing) {
            ++newFolders_;
            folder->second = store_.NewObjectId();
            store_.AddChild(*store_.FindObject(parent), *store_.PutFolder(folder->second, {.name = name}));
        }
        return folder->second;
    }

    cVirtualRFS &result_;
    cVFSRSharedMemoryStorageV4 &store_;
    const int codePage_;
    std::map<uint64_t, sListing> listings_; // of the folders that paths led through
    size_t newFolders_ = 0;
    std::set<uint64_t> restored_; // once each, so that no folder ever comes to lie in itself
};

} // namespace

void RestoreRecycledFiles(cVirtualRFS &result, int windowsCodePage)
{
    cWinRecyclerRecoveryProc(result, windowsCodePage).Run();
}

} // namespace tessaro
