#include "listing.h"

#include "base/guarded_call.h"
#include "base/utf8.h"
#include "crypto/sha256.h"
#include "fs/core/walk.h"

#include <atomic>
#include <cstdio>
#include <string>
#include <thread>
#include <vector>

namespace tessaro::engine {
namespace {

struct sRow {
    cFSObject object;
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

// As one field of a line.
std::string FieldText(std::u16string_view text)
{
    std::string field = WideToHostText(text);
    for (char &character : field)
        if (character == '\t' || character == '\n')
            character = ' ';
    return field;
}

std::string DigestOf(cObjectHandle &handle, std::vector<uint8_t> &buffer)
{
    cSha256 hash;
    uint64_t at = 0;
    while (const size_t read = handle.ReadAt(at, buffer)) {
        hash.Update({buffer.data(), read});
        at += read;
    }
    std::string text;
    for (const uint8_t byte : hash.Final())
        for (const int shift : {4, 0})
            text += "0123456789abcdef"[byte >> shift & 15];
    return text;
}

class cLister {
public:
    cLister(cVFS &fileSystem, const sListingOptions &options) : fileSystem_(fileSystem), options_(options)
    {
        if (options_.hash)
            for (int i = 0; i < options_.threads; ++i)
                readers_.push_back(fileSystem.Clone());
    }

    void Add(const sWalkStep &step)
    {
        const cFSObject &object = step.object;
        if (object.kind == eFsObject::VolumeName || object.kind == eFsObject::Bad)
            return;
        std::u16string path(step.folder);
        if (!path.empty())
            path += u'/';
        path += object.name;

        if (fileSystem_.HasStreams() && object.kind != eFsObject::Deleted)
            for (const sFsStream &stream : fileSystem_.GetStreams(object))
                rows_.push_back({object, stream.name, path + u':' + stream.name, stream.size, ""});
        rows_.push_back({object, {}, std::move(path), object.size, WideToHostText(object.linkTarget)});
        if (rows_.size() >= kRowsAtOnce)
            Flush();
    }

    void Flush()
    {
        if (options_.hash)
            HashRows();
        for (const sRow &row : rows_)
            Print(row);
        rows_.clear();
    }

private:
    static constexpr size_t kRowsAtOnce = 16384;

    static void Print(const sRow &row)
    {
        const std::string_view kind = KindName(row);
        const bool hasData = kind == "file" || kind == "stream";
        std::string line = row.object.kind == eFsObject::Deleted ? "deleted\t" : "live\t";
        line.append(kind).append("\t").append(FieldText(row.path)).append("\t");
        if (hasData)
            line += std::to_string(row.size);
        line += '\t';
        if (kind == "file" && row.object.modified != kNoTime)
            line += std::to_string(row.object.modified);
        line.append("\t").append(row.content).append("\n");
        std::fwrite(line.data(), 1, line.size(), stdout);
    }

    void HashRows()
    {
        std::atomic<size_t> next = 0;
        const auto read = [&](cVFS &fileSystem) {
            std::vector<uint8_t> buffer(1 << 20);
            for (size_t i = next++; i < rows_.size(); i = next++) {
                sRow &row = rows_[i];
                const std::string_view kind = KindName(row);
                if (kind == "folder" || kind == "link")
                    continue;
                GuardedCall([&] {
                    const auto handle = row.stream.empty() ? fileSystem.OpenObject(row.object)
                                                           : fileSystem.OpenStream(row.object, row.stream);
                    row.content = handle ? DigestOf(*handle, buffer) : "unreadable";
                });
            }
        };
        std::vector<std::jthread> threads;
        for (const auto &reader : readers_)
            if (reader)
                threads.emplace_back([&read, &reader] { read(*reader); });
        if (threads.empty())
            read(fileSystem_);
    }

    cVFS &fileSystem_;
    const sListingOptions options_;
    std::vector<std::unique_ptr<cVFS>> readers_;
    std::vector<sRow> rows_;
};

} // namespace

void ListObjects(cVFS &fileSystem, const sListingOptions &options)
{
    const auto root = fileSystem.GetObjectById(fileSystem.GetRootId());
    if (!root)
        return;
    cLister lister(fileSystem, options);
    WalkFolders(fileSystem, *root, [&lister](const sWalkStep &step) {
        lister.Add(step);
        return eWalk::Continue;
    });
    lister.Flush();
}

} // namespace tessaro::engine
