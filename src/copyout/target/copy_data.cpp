#include "copyout/target/copy_data.h"

#include "base/zeros.h"
#include "copyout/source_facts.h"
#include "fs/core/reading/tolerant_read.h"

#include <algorithm>
#include <cerrno>
#include <optional>
#include <string_view>

namespace tessaro {
namespace {

// Answers how much of the place it took.
size_t PutMarker(std::span<uint8_t> place)
{
    constexpr std::string_view kText = "*BadData IsHere*";
    constexpr size_t kSize = 512;
    place = place.first(std::min(place.size(), kSize));
    std::ranges::fill(place, uint8_t{0});
    std::copy_n(kText.begin(), std::min(kText.size(), place.size()), place.begin());
    return place.size();
}

bool Report(cProgressNotifyTarget &progress, uint64_t done, uint64_t size)
{
    return progress.ReportPercent(100.0 * static_cast<double>(done) / static_cast<double>(size));
}

// A target that is too small says so before hours have passed.
bool FindRoom(const cObjectHandle &data, platform::cFile &target)
{
    for (uint64_t offset = 0; offset < data.GetSize();) {
        const sHole hole = data.FindHole(offset);
        const std::error_code error =
            hole.first > offset ? target.Reserve(offset, hole.first - offset) : std::error_code();
        if (error) // not every file system can tell
            return error != std::errc::no_space_on_device && error != std::errc::file_too_large &&
                   error.value() != EDQUOT;
        offset = hole.end;
    }
    return true;
}

} // namespace

eCopyResult cDataCopier::Copy(const cFSObject &object, cObjectHandle &data, platform::cFile &target,
                              cProgressNotifyTarget &progress)
{
    const uint64_t size = data.GetSize();
    if (size > kPiece && !FindRoom(data, target))
        return eCopyResult::TargetNotWritten;

    found_ = eFound::Nothing;
    eCopyResult result = eCopyResult::Done;
    for (uint64_t offset = 0; offset < size;) {
        const sHole hole = data.FindHole(offset);
        const eCopyResult ofRange = CopyRange(object, data, offset, hole.first, target, progress);
        if (ofRange == eCopyResult::DoneWithReadErrors)
            result = ofRange;
        else if (ofRange != eCopyResult::Done)
            return ofRange;
        const bool endsInHole = hole.first < size && hole.end == size;
        if (endsInHole && target.Resize(size))
            return eCopyResult::TargetNotWritten;
        offset = hole.end;
    }
    return result;
}

eCopyResult cDataCopier::CopyRange(const cFSObject &object, cObjectHandle &data, uint64_t offset,
                                   uint64_t end, platform::cFile &target, cProgressNotifyTarget &progress)
{
    eCopyResult result = eCopyResult::Done;
    while (offset < end) {
        const sRead read =
            ReadPiece(object, data, offset, std::min<uint64_t>(end - offset, kPiece), progress);
        if (read.result == eCopyResult::Aborted)
            return read.result;
        if (found_ != eFound::Content && read.bytes > 0)
            found_ = IsZeroFilled(cByteView(buffer_).Sub(0, read.bytes)) ? eFound::Zeros : eFound::Content;
        if (target.WriteAt(std::span(buffer_).first(read.bytes), offset).bytes < read.bytes)
            return eCopyResult::TargetNotWritten;
        if (read.result != eCopyResult::Done)
            result = read.result;
        if (result == eCopyResult::SourceNotRead)
            return result;

        offset += read.bytes;
        if (data.GetSize() > kPiece && !Report(progress, offset, data.GetSize()))
            return eCopyResult::Aborted;
    }
    return result;
}

// Into the buffer: all of it, or what came before a place that cannot be read.
cDataCopier::sRead cDataCopier::ReadPiece(const cFSObject &object, cObjectHandle &data, uint64_t offset,
                                          size_t length, cProgressNotifyTarget &progress)
{
    std::optional<cEndAtBadSectors> unmarked;
    if (isTolerant_)
        unmarked.emplace();

    const std::span<uint8_t> piece = std::span(buffer_).first(length);
    size_t came = data.ReadAt(offset, piece);
    if (came == length)
        return {came, data.HasGivenFiller() ? eCopyResult::DoneWithReadErrors : eCopyResult::Done};
    while (came < length) {
        if (!isTolerant_ || IsSourceGone(object))
            return {came, eCopyResult::SourceNotRead};
        came += PutMarker(piece.subspan(came));
        if (!Report(progress, offset + came, data.GetSize())) // a bad area can take longer than anyone waits
            return {came, eCopyResult::Aborted};
        came += data.ReadAt(offset + came, piece.subspan(came));
    }
    return {came, eCopyResult::DoneWithReadErrors};
}

} // namespace tessaro
