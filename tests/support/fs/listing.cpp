#include "support/fs/listing.h"

#include "base/text/format.h"
#include "base/text/utf8.h"
#include "crypto/sha256.h"
#include "fs/core/walk.h"

#include <algorithm>
#include <tuple>

namespace tessaro {
namespace {

struct sLine {
    std::string kind, path, size, time, content;
    friend auto operator<=>(const sLine &, const sLine &) = default;
};

std::string HashOf(cObjectHandle *data)
{
    if (!data)
        return "does not open";
    cSha256 hash;
    std::vector<uint8_t> piece(size_t{1} << 18);
    for (uint64_t offset = 0; offset < data->GetSize();) {
        const size_t got = data->ReadAt(offset, piece);
        if (got == 0)
            return "does not read at " + std::to_string(offset);
        hash.Update(cByteView(piece).Sub(0, got));
        offset += got;
    }
    std::string text;
    for (const uint8_t byte : hash.Final())
        text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    return text;
}

} // namespace

std::vector<std::string> ListFileSystem(cVFS &fileSystem)
{
    std::vector<sLine> lines;
    const eListing ended = WalkFolders(
        fileSystem, *fileSystem.GetObjectById(fileSystem.GetRootId()), [&](const sWalkStep &step) {
            const cFSObject &object = step.object;
            const std::string path = WideToHostText(_guardchar<char16_t>(step.folder) +
                                                    (step.folder.empty() ? u"" : u"/") + object.name);
            const std::string time = std::to_string(object.modified);
            if (object.IsFolder())
                lines.push_back({"folder", path, "", "", ""});
            else if (object.kind == eFsObject::Link)
                lines.push_back({"link", path, "", "", WideToHostText(object.linkTarget)});
            else if (object.kind == eFsObject::File)
                lines.push_back({"file", path, std::to_string(object.size), time,
                                 HashOf(fileSystem.OpenObject(object).get())});
            for (const sFsStream &stream : fileSystem.GetStreams(object))
                lines.push_back({"stream", path + ":" + WideToHostText(stream.name),
                                 std::to_string(stream.size), "",
                                 HashOf(fileSystem.OpenStream(object, stream.name).get())});
            return eWalk::Continue;
        });
    if (ended != eListing::Complete)
        lines.push_back({"damaged", "", "", "", ""});

    std::ranges::sort(lines, {}, &sLine::path);
    std::vector<std::string> texts;
    for (const auto &[kind, path, size, time, content] : lines)
        texts.push_back("live\t" + kind + "\t" + path + "\t" + size + "\t" + time + "\t" + content);
    return texts;
}

} // namespace tessaro
