#include "listing.h"

#include "disk_text.h"

#include "base/guards/guarded_call.h"
#include "crypto/sha256.h"
#include "fs/core/walk.h"
#include "scan/store/virtual_rfs.h"

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace tessaro::engine {
namespace {

struct sRow {
    cFSObject object;
    bool isDeleted;
    const char *mark;            // the seventh field with its tab, in the list of a scan
    _guardchar<char16_t> stream; // of the object, or empty for the object itself
    _guardchar<char16_t> path;
    uint64_t size = 0;
    std::string content; // digest or link target
};

const char *KindName(const sRow &row)
{
    if (!row.stream.empty())
        return "stream";
    if (row.object.kind == eFsObject::Link)
        return "link";
    const bool isFolder = row.object.IsFolder() ||
                          (row.object.kind == eFsObject::Deleted && row.object.target == eFsTarget::Folder);
    return isFolder ? "folder" : "file";
}

constexpr const char *kUnreadable = "unreadable";

// As the copy does, this opens neither a damaged entry nor an empty file, for which some readers have no
// handle.
std::unique_ptr<cObjectHandle> OpenData(cVFS &fileSystem, const sRow &row)
{
    if (!row.stream.empty())
        return fileSystem.OpenStream(row.object, row.stream);
    if (row.object.kind == eFsObject::Bad)
        return nullptr;
    if (row.object.kind == eFsObject::File && row.size == 0)
        return std::make_unique<cStoredObjectHandle>(std::vector<uint8_t>());
    return fileSystem.OpenObject(row.object);
}

std::string DigestOf(cObjectHandle &handle, const cBaseIO &source, std::vector<uint8_t> &buffer)
{
    if (handle.GetSize() / 16 > static_cast<uint64_t>(source.GetByteSize()))
        return "huge";
    cSha256 hash;
    for (uint64_t at = 0; at < handle.GetSize();) {
        const size_t read = handle.ReadAt(at, buffer);
        if (read == 0)
            return kUnreadable;
        hash.Update({buffer.data(), read});
        at += read;
    }
    std::string text;
    for (const uint8_t byte : hash.Final())
        for (const int shift : {4, 0})
            text += "0123456789abcdef"[byte >> shift & 15];
    return text;
}

void Print(const sRow &row)
{
    const std::string_view kind = KindName(row);
    const bool hasData = kind == "file" || kind == "stream";
    std::string line = row.isDeleted ? "deleted\t" : "live\t";
    line.append(kind).append("\t").append(DiskText(row.path)).append("\t");
    if (hasData)
        line += std::to_string(row.size);
    line += '\t';
    if (kind == "file" && row.object.modified != kNoTime)
        line += std::to_string(row.object.modified);
    line.append("\t").append(row.content).append(row.mark).append("\n");
    std::fwrite(line.data(), 1, line.size(), stdout);
}

// Prints rows in the order in which they come. With readers, their files are read first: by several threads,
// each with a file system of its own, while the walk goes on.
class cPrinter {
public:
    cPrinter(cVFS &fileSystem, int readers)
    {
        for (int i = 0; i < readers; ++i)
            if (auto clone = fileSystem.Clone())
                readers_.emplace_back([this, own = std::move(clone)] { ReadFiles(*own); });
    }
    ~cPrinter()
    {
        Flush();
        WaitUntilPrinted(0);
        const std::lock_guard lock(mutex_);
        isEnding_ = true;
        changed_.notify_all();
    }

    void Add(sRow row)
    {
        rows_.push_back(std::move(row));
        if (rows_.size() == kRowsAtOnce)
            Flush();
    }

private:
    static constexpr size_t kRowsAtOnce = 512;
    static constexpr size_t kMostAhead = 64;

    struct sBatch {
        std::vector<sRow> rows;
        bool isRead = false;
    };

    void Flush()
    {
        if (readers_.empty()) {
            std::ranges::for_each(rows_, Print);
        } else {
            const std::lock_guard lock(mutex_);
            unprinted_.push_back(std::make_shared<sBatch>(std::move(rows_)));
            unread_.push_back(unprinted_.back());
            changed_.notify_all();
        }
        rows_.clear();
        WaitUntilPrinted(kMostAhead);
    }

    void WaitUntilPrinted(size_t mostLeft)
    {
        std::unique_lock lock(mutex_);
        while (!unprinted_.empty() && (unprinted_.size() > mostLeft || unprinted_.front()->isRead)) {
            changed_.wait(lock, [this] { return unprinted_.front()->isRead; });
            const std::shared_ptr<sBatch> batch = std::move(unprinted_.front());
            unprinted_.pop_front();
            lock.unlock();
            std::ranges::for_each(batch->rows, Print);
            lock.lock();
        }
    }

    void ReadFiles(cVFS &fileSystem)
    {
        std::vector<uint8_t> buffer(1 << 20);
        std::unique_lock lock(mutex_);
        while (true) {
            changed_.wait(lock, [this] { return isEnding_ || !unread_.empty(); });
            if (unread_.empty())
                return;
            const std::shared_ptr<sBatch> batch = std::move(unread_.front());
            unread_.pop_front();
            lock.unlock();
            for (sRow &row : batch->rows)
                ReadFile(fileSystem, row, buffer);
            lock.lock();
            batch->isRead = true;
            changed_.notify_all();
        }
    }

    static void ReadFile(cVFS &fileSystem, sRow &row, std::vector<uint8_t> &buffer)
    {
        const std::string_view kind = KindName(row);
        if (kind == "folder" || kind == "link")
            return;
        row.content = kUnreadable;
        GuardedCall([&] {
            if (const std::unique_ptr<cObjectHandle> handle = OpenData(fileSystem, row))
                row.content = DigestOf(*handle, *fileSystem.GetRecord().GetIO(), buffer);
        });
    }

    std::vector<sRow> rows_; // of the next batch

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<std::shared_ptr<sBatch>> unprinted_;
    std::deque<std::shared_ptr<sBatch>> unread_;
    bool isEnding_ = false;
    std::vector<std::jthread> readers_; // the last member, so it ends before the others
};

void AddRows(const sWalkStep &step, cVFS &fileSystem, cPrinter &printer)
{
    const cFSObject &object = step.object;
    if (object.kind == eFsObject::VolumeName)
        return;
    std::u16string path(step.folder);
    if (!path.empty())
        path += u'/';
    path += object.name;

    // What a scan found can be read, deleted or not, so it is listed as files are.
    const auto *found = dynamic_cast<const cVirtualRFS *>(&fileSystem);
    const uint16_t flags = found ? found->GetObjectFlags(object) : uint16_t{0};
    const bool isDeleted = found ? (flags & vrfs_flag::kDeleted) != 0 : object.kind == eFsObject::Deleted;
    const char *const mark = !found ? "" : flags & vrfs_flag::kOverwritten ? "\toverwritten" : "\t";
    if (fileSystem.HasStreams() && object.kind != eFsObject::Deleted)
        for (const sFsStream &stream : fileSystem.GetStreams(object))
            printer.Add({object, isDeleted, mark, stream.name, path + u':' + stream.name, stream.size, ""});
    printer.Add({object, isDeleted, mark, {}, std::move(path), object.size, DiskText(object.linkTarget)});
}

} // namespace

void ListObjects(cVFS &fileSystem, const sListingOptions &options)
{
    const auto root = fileSystem.GetObjectById(fileSystem.GetRootId());
    if (!root)
        return;
    cPrinter printer(fileSystem, options.hash ? options.threads : 0);
    WalkFolders(fileSystem, *root, [&](const sWalkStep &step) {
        AddRows(step, fileSystem, printer);
        return eWalk::Continue;
    });
}

} // namespace tessaro::engine
