#include "copyout/target/target_metadata.h"

#include "base/text/utf8.h"
#include "copyout/events.h"
#include "copyout/source_facts.h"
#include "copyout/target/apple_double.h"
#include "copyout/target/copy_target.h"
#include "fs/core/reading/apple_streams.h"
#include "fs/core/vfs.h"

#include <algorithm>

namespace tessaro {
namespace {

// What Windows notes for itself: at each file that was downloaded, and at those of the volume, like
// "$UpCase". Were it told of, what a person has lost would drown among it.
bool IsMissedByNobody(const cFSObject &object, const sFsStream &stream)
{
    return stream.name == u"Zone.Identifier" ||
           (object.name.starts_with(u'$') && stream.name.starts_with(u'$'));
}

std::optional<int64_t> KnownTime(uint32_t time)
{
    return time == 0 || time == kNoTime ? std::nullopt : std::optional<int64_t>(time);
}

constexpr uint64_t kLongestStream = 65536; // that an extended attribute can hold

bool SetStream(platform::cFile &target, std::string name, std::span<const uint8_t> value)
{
    // The name of a stream cannot have a colon. Macs write this character in its place.
    if (platform::HoldsNamedStreams(target))
        for (size_t at = 0; (at = name.find(':', at)) != name.npos;)
            name.replace(at, 1, "\uF022");
    return !target.SetExtendedAttribute(name.starts_with("user.") ? name : "user." + name, value);
}

void TellLost(std::u16string_view path, const std::vector<sFsStream> &streams)
{
    for (const sFsStream &stream : streams)
        DispatchGlobalEvent(sCopyEvent(sCopyEvent::kStreamLost, path, stream.name));
}

std::optional<std::vector<uint8_t>> ReadStream(const cFSObject &object, std::u16string_view name,
                                               uint64_t most)
{
    const auto stream = object.fileSystem->OpenStream(object, name);
    return stream ? stream->ReadAll(most) : std::nullopt;
}

// Behind the head that has been written.
bool CopyResourceFork(cObjectHandle &fork, platform::cFile &target, uint64_t start)
{
    std::vector<uint8_t> buffer(size_t{1} << 18);
    for (uint64_t offset = 0; offset < fork.GetSize();) {
        const size_t came = fork.ReadAt(offset, buffer);
        if (came == 0 || target.WriteAt(std::span(buffer).first(came), start + offset).bytes < came)
            return false;
        offset += came;
    }
    return true;
}

// The streams of an object, sorted by their places in an AppleDouble file.
struct sAppleStreams {
    std::vector<uint8_t> finderInfo;
    std::vector<sAppleAttribute> attributes;
    std::unique_ptr<cObjectHandle> resourceFork;
    std::vector<sFsStream> unreadable;
};

sAppleStreams ReadAppleStreams(const cFSObject &object, const std::vector<sFsStream> &streams)
{
    constexpr uint64_t kMostInHead = uint64_t{1} << 26;
    uint64_t left = kMostInHead;
    sAppleStreams read;
    for (const sFsStream &stream : streams) {
        if (stream.name == kResourceForkStream) {
            read.resourceFork = object.fileSystem->OpenStream(object, stream.name);
            if (!read.resourceFork)
                read.unreadable.push_back(stream);
            continue;
        }
        std::optional<std::vector<uint8_t>> value = ReadStream(object, stream.name, left);
        if (!value) {
            read.unreadable.push_back(stream);
            continue;
        }
        left -= value->size();
        if (stream.name == kFinderInfoStream)
            read.finderInfo = std::move(*value);
        else
            read.attributes.push_back({WideToHostText(stream.name), std::move(*value)});
    }
    return read;
}

// Most files have Finder information that no person has set. The type and the creator, which are "????" where
// nobody knows them, and the flags come first; what follows the system notes for itself.
bool HoldsNothing(const sAppleStreams &streams)
{
    constexpr size_t kTypeCreatorFlags = 10;
    const auto set =
        std::span(streams.finderInfo).first(std::min(streams.finderInfo.size(), kTypeCreatorFlags));
    return !streams.resourceFork && streams.attributes.empty() && streams.unreadable.empty() &&
           std::ranges::all_of(set, [](uint8_t byte) { return byte == 0 || byte == '?'; });
}

bool WriteAppleDouble(const sAppleStreams &streams, platform::cFile &target)
{
    const std::vector<uint8_t> emptyFork = MakeEmptyResourceFork();
    const uint64_t forkSize = streams.resourceFork ? streams.resourceFork->GetSize() : emptyFork.size();
    const auto head = MakeAppleDoubleHead(streams.finderInfo, streams.attributes, forkSize);
    if (!head || target.WriteAt(*head, 0).bytes < head->size())
        return false;
    if (streams.resourceFork)
        return CopyResourceFork(*streams.resourceFork, target, head->size());
    return target.WriteAt(emptyFork, head->size()).bytes == emptyFork.size();
}

} // namespace

platform::sFileTimes TimesOf(const cFSObject &object)
{
    return {KnownTime(object.modified), KnownTime(object.accessed)};
}

void SetTimesAndAttributes(platform::cFile &copy, const cFSObject &object, uint32_t dosAttributes)
{
    // The order is that of ntfs-3g. Once a file has its time of creation, no other time reaches the disk; and
    // a system file may turn out to be a link or a pipe, to which the kernel refuses all else.
    copy.SetTimes(TimesOf(object));
    if (const auto created = KnownTime(object.created))
        platform::SetCreationTime(copy, *created);
    if (dosAttributes != 0)
        copy.SetDosAttributes(dosAttributes);
}

uint32_t DosAttributesOf(const cFSObject &object)
{
    const bool isHidden = (object.attributes & fs_attribute::kHidden) != 0 ||
                          (object.name.starts_with(u'.') && !IsFromWindows(object));
    const bool isSystem = (object.attributes & fs_attribute::kSystem) != 0;
    return (isHidden ? platform::kDosHidden : 0) | (isSystem ? platform::kDosSystem : 0);
}

bool CopyStreams(const cFSObject &object, platform::cFile &target, std::u16string_view path)
{
    std::vector<sFsStream> lost;
    for (const sFsStream &stream : object.fileSystem->GetStreams(object)) {
        const auto value = ReadStream(object, stream.name, kLongestStream);
        const bool isHeld = value && SetStream(target, WideToHostText(stream.name), *value);
        if (!isHeld && !IsMissedByNobody(object, stream))
            lost.push_back(stream);
    }
    TellLost(path, lost);
    return lost.empty();
}

bool CopyAppleToStreams(const cFSObject &object, platform::cFile &target)
{
    if (!platform::HoldsNamedStreams(target))
        return false;
    const sAppleStreams read = ReadAppleStreams(object, object.fileSystem->GetStreams(object));
    if (HoldsNothing(read))
        return true;
    const auto info = MakeAfpInfo(read.finderInfo);
    const auto fork = read.resourceFork ? read.resourceFork->ReadAll(kLongestStream) : std::vector<uint8_t>();
    return read.unreadable.empty() && info && fork && SetStream(target, "AFP_AfpInfo", *info) &&
           (fork->empty() || SetStream(target, "AFP_Resource", *fork)) &&
           std::ranges::all_of(read.attributes, [&target](const sAppleAttribute &attribute) {
               return SetStream(target, attribute.name, attribute.value);
           });
}

bool CopyAppleStreams(const cFSObject &object, const platform::cFolder &folder, const std::string &name,
                      bool hasReplaced, std::u16string_view path)
{
    const std::vector<sFsStream> streams = object.fileSystem->GetStreams(object);
    if (streams.empty())
        return true;
    const std::string fileName = "._" + name;
    if (hasReplaced && folder.InfoOf(fileName).kind == platform::eKind::File)
        folder.RemoveFile(fileName);

    const sAppleStreams read = ReadAppleStreams(object, streams);
    if (HoldsNothing(read))
        return true;
    platform::cFile target;
    std::string partial;
    const std::error_code error = MakePartialFile(folder, fileName, target, partial);
    const bool isWritten = !error && WriteAppleDouble(read, target) && !target.Close() &&
                           !folder.Rename(partial, folder, fileName);
    if (!error && !isWritten)
        folder.RemoveFile(partial);
    TellLost(path, isWritten ? read.unreadable : streams);
    return isWritten && read.unreadable.empty();
}

} // namespace tessaro
