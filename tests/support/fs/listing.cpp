/*
 * Turns a file system into lines of text and compares them with an expected list. ListFileSystem
 * walks from the root with sVisitor and writes tab-separated lines for objects and their streams,
 * with a SHA-256 of the content where there is data. HoldsExactly has Comparable split both lists
 * into sLine again and blank or drop what the rules leave out, then takes the differences in both
 * directions and joins those with the same path into one fault.
 */
#include "support/fs/listing.h"

#include "base/text/format.h"
#include "base/text/utf8.h"
#include "crypto/sha256.h"
#include "fs/core/walk.h"

#include <algorithm>
#include <sstream>

namespace tessaro {
namespace {

// The fields stand in the order of the columns, which Text writes and Comparable reads. The
// default comparison follows that order too, and both sorting and set_difference rely on it.
struct sLine {
    std::string state, kind, path, size, time, content;

    std::string Text() const
    {
        return state + "\t" + kind + "\t" + path + "\t" + size + "\t" + time + "\t" + content;
    }
    friend auto operator<=>(const sLine &, const sLine &) = default;
};

// Failures come back as text in place of the hash, so they show up as a wrong line and the rest of
// the listing still runs.
std::string HashOf(cObjectHandle *data)
{
    if (!data)
        return "does not open";
    // Above 64 GiB nothing is read, so a size made absurd by damage does not hold up the test.
    if (data->GetSize() > uint64_t{64} << 30)
        return "huge";
    cSha256 hash;
    std::vector<uint8_t> piece(size_t{1} << 18);
    for (uint64_t offset = 0; offset < data->GetSize();) {
        const size_t got = data->ReadAt(offset, piece);
        // A short read is fine, as the offset moves by what came, but an empty one would repeat
        // forever. A file of 4 bytes with 2 readable ends as "does not read at 2".
        if (got == 0)
            return "does not read at " + std::to_string(offset);
        hash.Update(cByteView(piece).Sub(0, got));
        offset += got;
    }
    std::string text;
    // The high half of the byte comes first: 0xAF gives "af".
    for (const uint8_t byte : hash.Final())
        text += {"0123456789abcdef"[byte >> 4], "0123456789abcdef"[byte & 15]};
    return text;
}

// Sorted, and with only what the rules compare.
std::vector<sLine> Comparable(const std::vector<std::string> &texts, const sListingRules &rules)
{
    std::vector<sLine> lines;
    for (const std::string &text : texts) {
        sLine line;
        // A text with fewer columns leaves the remaining fields empty.
        std::istringstream fields(text);
        for (std::string *field :
             {&line.state, &line.kind, &line.path, &line.size, &line.time, &line.content})
            std::getline(fields, *field, '\t');
        // Blanked on both sides, so the state cannot make a difference.
        if (!rules.isDeleted)
            line.state.clear();
        if (!rules.comparesTimes || line.kind != "file")
            line.time.clear();
        if (!rules.ignores || !rules.ignores(line.path))
            lines.push_back(std::move(line));
    }
    std::ranges::sort(lines);
    return lines;
}

// Both lists must be sorted, as Comparable leaves them. Duplicates count: a line held twice here
// and once in the others remains once.
std::vector<sLine> Without(const std::vector<sLine> &lines, const std::vector<sLine> &others)
{
    std::vector<sLine> rest;
    std::ranges::set_difference(lines, others, std::back_inserter(rest));
    return rest;
}

struct sVisitor : cFolderVisitor {
    eWalk Visit(const sWalkStep &step) override
    {
        visit(step);
        return eWalk::Continue;
    }
    bool Leave(const sWalkStep &, eListing ended) override
    {
        // One folder with an incomplete listing is enough to mark the whole walk.
        isDamaged |= ended != eListing::Complete;
        return true;
    }

    std::function<void(const sWalkStep &)> visit;
    bool isDamaged = false;
};

} // namespace

std::vector<std::string> ListFileSystem(cVFS &fileSystem, const cIsDeleted &isDeleted)
{
    std::vector<sLine> lines;
    sVisitor visitor;
    visitor.visit = [&](const sWalkStep &step) {
        const cFSObject &object = step.object;
        // An empty function must not be called, so without one everything counts as live.
        const std::string state = isDeleted && isDeleted(object) ? "deleted" : "live";
        // The folder is empty for objects directly in the root, whose paths thus get no leading
        // slash.
        const std::string path = WideToHostText(_guardchar<char16_t>(step.folder) +
                                                (step.folder.empty() ? u"" : u"/") + object.name);
        const std::string time = std::to_string(object.modified);
        if (object.IsFolder())
            lines.push_back({state, "folder", path, "", "", ""});
        else if (object.kind == eFsObject::Link)
            lines.push_back({state, "link", path, "", "", WideToHostText(object.linkTarget)});
        else if (object.kind == eFsObject::File)
            lines.push_back({state, "file", path, std::to_string(object.size), time,
                             HashOf(fileSystem.OpenObject(object).get())});
        else if (object.kind == eFsObject::Bad)
            lines.push_back({state, "bad", path, "", "", ""});
        // Runs for folders and links as well as files; a stream is listed as the object's path, a
        // colon and its name.
        for (const sFsStream &stream : fileSystem.GetStreams(object))
            lines.push_back({state, "stream", path + ":" + WideToHostText(stream.name),
                             std::to_string(stream.size), "",
                             HashOf(fileSystem.OpenStream(object, stream.name).get())});
    };
    const cFSObject root = *fileSystem.GetObjectById(fileSystem.GetRootId());
    // This line has an empty path, which IsMetadataPath does not ignore, so by default
    // HoldsExactly reports it as surplus unless the list has it too.
    if (WalkFolders(fileSystem, root, visitor) != eListing::Complete || visitor.isDamaged)
        lines.push_back({"live", "damaged", "", "", "", ""});

    // Sorts by path alone; lines with equal paths have no fixed order among themselves.
    std::ranges::sort(lines, {}, &sLine::path);
    std::vector<std::string> texts;
    for (const sLine &line : lines)
        texts.push_back(line.Text());
    return texts;
}

bool IsMetadataPath(std::string_view path)
{
    // Looks only at the start of the whole path: "$Boot" counts, "a/$Boot" does not.
    return path.starts_with('$') && !path.starts_with("$LostFiles");
}

testing::AssertionResult HoldsExactly(cVFS &fileSystem, const std::vector<std::string> &list,
                                      const sListingRules &rules)
{
    const std::vector<sLine> expected = Comparable(list, rules);
    const std::vector<sLine> found = Comparable(ListFileSystem(fileSystem, rules.isDeleted), rules);
    std::vector<sLine> surplus = Without(found, expected);
    std::vector<std::string> faults;
    for (const sLine &line : Without(expected, found)) {
        // An object listed with size 8 but found with size 4 is in both differences. It is
        // reported once as wrong and taken out of the surplus, so the loop below does not name it
        // again.
        if (const auto other = std::ranges::find(surplus, line.path, &sLine::path); other != surplus.end()) {
            faults.push_back("wrong:     " + other->Text() + "\n instead of " + line.Text());
            surplus.erase(other);
        } else {
            faults.push_back("missing:   " + line.Text());
        }
    }
    for (const sLine &line : surplus)
        faults.push_back("surplus:   " + line.Text());
    if (faults.empty())
        return testing::AssertionSuccess();

    // Limits the lines shown; the count in the message covers all faults.
    constexpr size_t kMostShown = 30;
    testing::AssertionResult failure = testing::AssertionFailure();
    failure << faults.size() << " faults among " << expected.size() << " objects";
    for (size_t i = 0; i < std::min(faults.size(), kMostShown); ++i)
        failure << "\n" << faults[i];
    return failure;
}

} // namespace tessaro
