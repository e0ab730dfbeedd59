/*
 * Turns an event into the sentence that the log shows for it. FormatEvent passes a ready text
 * through, and otherwise lets the category choose a formatter, which finds the concrete type by
 * dynamic_cast and fills a numbered text from cLogTexts with the fields of the event. An empty
 * result travels back unchanged and means that there is nothing to write. No state is kept between
 * calls.
 */
#include "copyout/log/event_texts.h"

#include "base/text/format.h"
#include "copyout/events.h"
#include "fs/core/events.h"
#include "fs/core/vfs.h"
#include "io/events.h"
#include "platform/program.h"
#include "storage/events.h"

#include <array>

namespace tessaro {
namespace {

_guardchar<char16_t> FormatSoftwareEvent(const sEvent &event, const cLogTexts &texts)
{
    const auto *caught = dynamic_cast<const sCaughtException *>(&event);
    // The category alone does not prove the type, so an event of another class ends here with an
    // empty text instead of a bad cast.
    if (!caught)
        return {};
    const _guardchar<char16_t> text =
        FormatWideText(texts(event.code == sCaughtException::kInJob ? 3 : 1),
                       static_cast<uint32_t>(caught->fault), caught->address, platform::ProgramBase());
    // An empty first part is returned as it is, so that the bracketed description never stands
    // alone in the log.
    return text.empty() ? text : FormatWideText(u"%s [%s]", text, caught->what);
}

std::u16string_view NameOf(eIOProtocol protocol)
{
    constexpr std::array<std::u16string_view, 3> kNames = {u"SYS", u"SCSI", u"ATA"};
    // As size_t a negative value would become huge, so the one comparison below covers both ends:
    // 1 gives "SCSI", 3 gives "n/a".
    const auto number = static_cast<size_t>(protocol);
    return number < kNames.size() ? kNames[number] : u"n/a";
}

// Shared by failed reads and writes, which carry the same fields. The number is the text for the
// ordinary case, 13 or 15; the two special SCSI results replace it with a text that names only the
// device.
template <class Failure>
_guardchar<char16_t> FormatFailure(const Failure &failed, int number, const cLogTexts &texts)
{
    const std::u16string &name = failed.device.GetName();
    // The protocol has to be tested as well, because the same number under another protocol is an
    // ordinary error code. The constants of sReadFailed serve for writes too.
    if (failed.protocol == eIOProtocol::Scsi && failed.error == sReadFailed::kLost)
        return FormatWideText(texts(24), name);
    if (failed.protocol == eIOProtocol::Scsi && failed.error == sReadFailed::kFoundAgain)
        return FormatWideText(texts(25), name);
    return FormatWideText(texts(number), name, failed.block, NameOf(failed.protocol), failed.error);
}

// Tries the types one after another; the first cast that succeeds decides the text. A type that is
// not listed falls through to the empty result, so a new IO event needs a branch here to be
// logged.
_guardchar<char16_t> FormatIOEvent(const sEvent &event, const cLogTexts &texts)
{
    if (const auto *read = dynamic_cast<const sReadFailed *>(&event))
        return FormatFailure(*read, 13, texts);
    if (const auto *write = dynamic_cast<const sWriteFailed *>(&event))
        return FormatFailure(*write, 15, texts);
    if (const auto *part = dynamic_cast<const sPartialRead *>(&event))
        return FormatWideText(texts(14), part->device.GetName(), part->block, part->asked, part->delivered,
                              NameOf(part->protocol), part->error);
    if (const auto *odd = dynamic_cast<const sOddSectorSize *>(&event))
        return FormatWideText(texts(16), odd->sectorSize, odd->device.GetName());
    if (const auto *resize = dynamic_cast<const sResizeFailed *>(&event))
        return FormatWideText(texts(23), resize->device.GetName(), resize->error, resize->blockCount);
    // The argument order is set here and differs between texts: the count comes before the device
    // in 38 and 40, but the device comes first in 23. A changed text has to keep to it.
    if (const auto *area = dynamic_cast<const sPassedOver *>(&event))
        return FormatWideText(texts(38), area->count, area->device.GetName(), area->first);
    if (const auto *missing = dynamic_cast<const sNotRescued *>(&event))
        return FormatWideText(texts(40), missing->count, missing->device.GetName(), missing->first);
    if (const auto *refused = dynamic_cast<const sRescueMapRefused *>(&event))
        return FormatWideText(texts(39), refused->device.GetName());
    return {};
}

_guardchar<char16_t> FormatFileSystemEvent(const sEvent &event, const cLogTexts &texts)
{
    const auto *told = dynamic_cast<const sFileSystemEvent *>(&event);
    if (!told)
        return {};
    const sPartRecord &record = told->fileSystem.GetRecord();
    const std::u16string_view type = GetFsTypeName(told->fileSystem.GetTypeCode());
    const std::u16string &device = record.GetIO()->GetName();
    // A negative offset stands for an unknown place and gets text 21, which takes no number. Zero
    // is a real offset: -1 gives text 21, while 0 and 4096 give text 22 with the number filled in.
    const auto placeOf = [&texts](int64_t offset) {
        return offset < 0 ? _guardchar<char16_t>(texts(21)) : FormatWideText(texts(22), offset);
    };
    if (const auto *lost = dynamic_cast<const sMetadataLost *>(&event))
        return FormatWideText(texts(19), type, record.GetFirstBlock(), device, placeOf(lost->offset));
    if (const auto *damaged = dynamic_cast<const sFolderDamaged *>(&event)) {
        const std::u16string_view name = damaged->folder.name;
        // A folder without a name is still told apart by its id, which is written in either case.
        return FormatWideText(texts(20), name.empty() ? u"n/a" : name, damaged->folder.id, type,
                              record.GetFirstBlock(), device, placeOf(damaged->offset));
    }
    // Reached by events that are neither lost metadata nor a damaged folder. Any code other than
    // the two tested here gets text 17.
    const int number = event.code == sFileSystemEvent::kDetectedByBackup   ? 18
                       : event.code == sFileSystemEvent::kLacksLastChanges ? 37
                                                                           : 17;
    return FormatWideText(texts(number), type, record.GetFirstBlock(), device);
}

_guardchar<char16_t> FormatStorageEvent(const sEvent &event, const cLogTexts &texts)
{
    const auto *told = dynamic_cast<const sStorageEvent *>(&event);
    if (!told)
        return {};
    // A lambda, so that told->storage is touched only in the cases that call it, for added and
    // removed storages. The other cases use the device and error fields or nothing at all.
    const auto nameOrNull = [&]() -> std::u16string_view {
        return told->storage->GetName().empty() ? u"null" : std::u16string_view(told->storage->GetName());
    };
    switch (event.code) {
    case sStorageEvent::kRescanStarted:
        return _guardchar<char16_t>(texts(5));
    case sStorageEvent::kRescanFinished:
        return _guardchar<char16_t>(texts(6));
    case sStorageEvent::kCannotEnumerate:
        return _guardchar<char16_t>(texts(7));
    // Only this case has an error to show; kCannotOpen below uses a text with the device alone.
    case sStorageEvent::kOpenRefused:
        return FormatWideText(texts(9), told->device, told->error);
    case sStorageEvent::kCannotOpen:
        return FormatWideText(texts(8), told->device);
    case sStorageEvent::kCannotRead:
        return FormatWideText(texts(10), told->device);
    case sStorageEvent::kAdded: {
        const std::u16string_view path = told->storage->GetPath();
        return FormatWideText(texts(11), nameOrNull(), GetIOKindName(told->storage->GetIOKind()),
                              path.empty() ? u"[n/a]" : path);
    }
    case sStorageEvent::kRemoved:
        return FormatWideText(texts(12), nameOrNull(), GetIOKindName(told->storage->GetIOKind()));
    default:
        return {};
    }
}

_guardchar<char16_t> FormatActivityEvent(const sEvent &event, const cLogTexts &texts)
{
    // Both numbers are offsets into the texts: code 1 with state 2 joins texts 27 and 30. The
    // codes have only 26 and 27, since 28 begins the states, and the states must end before 35,
    // which the copy events use.
    if (const auto *activity = dynamic_cast<const sActivityEvent *>(&event))
        return FormatWideText(u"%s: %s", texts(26 + activity->code),
                              texts(28 + static_cast<int>(activity->state)));
    const auto *copy = dynamic_cast<const sCopyEvent *>(&event);
    if (!copy)
        return {};
    // Only a lost stream has a stream name to write; every other copy code gets text 36 with the
    // path.
    return copy->code == sCopyEvent::kStreamLost ? FormatWideText(texts(35), copy->stream, copy->path)
                                                 : FormatWideText(texts(36), copy->path);
}

} // namespace

_guardchar<char16_t> FormatEvent(const sEvent &event, const cLogTexts &texts)
{
    // Tested before the category, so an event that brings its own text is written word for word
    // whatever category it has, and without asking texts.
    if (const auto *message = dynamic_cast<const sTextEvent *>(&event))
        return message->text;
    switch (event.category) {
    case eEventCategory::Software:
        return FormatSoftwareEvent(event, texts);
    case eEventCategory::IO:
        return FormatIOEvent(event, texts);
    case eEventCategory::FileSystems:
        return FormatFileSystemEvent(event, texts);
    case eEventCategory::Storages:
        return FormatStorageEvent(event, texts);
    case eEventCategory::Activities:
        return FormatActivityEvent(event, texts);
    }
    // Reached by a category without a case above; its events are left out of the log.
    return {};
}

} // namespace tessaro
