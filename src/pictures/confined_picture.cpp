#include "pictures/confined_picture.h"

#include "base/job.h"
#include "pictures/common/protocol.h"
#include "platform/child_program.h"
#include "platform/program.h"

#include <algorithm>

namespace tessaro {
namespace {

using eKind = sDecoderMessage::eKind;

// How the stored page becomes the upright one: it is mirrored, and then rows and columns change places.
class cOrientation {
public:
    explicit cOrientation(int tag)
        : mirrorsX_(tag == 2 || tag == 3 || tag == 7 || tag == 8),
          mirrorsY_(tag == 3 || tag == 4 || tag == 6 || tag == 7), isTransposed_(tag >= 5 && tag <= 8)
    {
    }

    // From the stored to the upright size, and back.
    sPageSize Turned(sPageSize size) const
    {
        return isTransposed_ ? sPageSize{size.height, size.width} : size;
    }

    sPageCut ToStored(sPageCut cut, sPageSize stored) const
    {
        if (isTransposed_)
            cut = {cut.top, cut.left, Turned(cut.size), Turned(cut.output), cut.background};
        if (mirrorsX_)
            cut.left = stored.width - cut.left - cut.size.width;
        if (mirrorsY_)
            cut.top = stored.height - cut.top - cut.size.height;
        return cut;
    }

    void PutStoredRow(sPixels &upright, int y, std::span<const uint32_t> row) const
    {
        const auto [width, height] = upright.size;
        const sPageSize stored = Turned(upright.size);
        const int64_t down = mirrorsY_ ? stored.height - 1 - y : y;
        const int64_t along = mirrorsX_ ? stored.width - 1 : 0;
        int64_t at =
            isTransposed_ ? (height - 1 - along) * width + down : (height - 1 - down) * width + along;
        const int64_t step = (isTransposed_ ? -width : 1) * (mirrorsX_ ? -1 : 1);
        for (const uint32_t pixel : row) {
            upright.pixels[size_t(at)] = pixel;
            at += step;
        }
    }

private:
    bool mirrorsX_;
    bool mirrorsY_;
    bool isTransposed_;
};

bool Suits(const sPageCut &cut, sPageSize page)
{
    return cut.size.IsValid() && cut.output.IsValid() && cut.left >= 0 && cut.top >= 0 &&
           cut.size.width <= page.width - cut.left && cut.size.height <= page.height - cut.top &&
           cut.output.width <= cut.size.width && cut.output.height <= cut.size.height &&
           cut.output.Pixels() <= sPixels::kMost;
}

} // namespace

// One decoder process, with its one question. Everything fails once it has ended or the job is to stop.
class cConfinedPicture::cTalk {
public:
    cTalk(cConfinedPicture &picture, eQuestion kind, int page)
        // The developer of camera files ends when it cannot have the threads that it wants.
        : source_(picture.source_),
          decoder_(platform::cChildProgram::Start(picture.decoderPath_, "OMP_NUM_THREADS=1"))
    {
        sDecoderMessage first{};
        sQuestion question{source_.GetSize(), picture.format_, kind, page};
        if (Receive(BytesOfRecord(first)) && first.kind == eKind::Ready && Send(BytesOfRecord(question)))
            return;
        decoder_.reset();
        if (!cJob::IsCurrentStopRequested())
            picture.isOutOfOrder_ = true;
    }

    // The number of the next message that is no read, if it is of this kind.
    std::optional<uint32_t> Expect(eKind kind)
    {
        sDecoderMessage message{};
        while (Receive(BytesOfRecord(message))) {
            if (message.kind == kind)
                return message.number;
            if (message.kind != eKind::Read || !ServeRead(message.offset, message.number))
                break;
        }
        return std::nullopt;
    }

    bool Send(std::span<uint8_t> bytes) { return Move(bytes, &platform::cChildProgram::Send); }
    bool Receive(std::span<uint8_t> bytes) { return Move(bytes, &platform::cChildProgram::Receive); }

private:
    template <class Call> bool Move(std::span<uint8_t> bytes, Call call)
    {
        constexpr std::chrono::milliseconds kBetweenLooksAtStop{20};
        while (!bytes.empty()) {
            if (!decoder_ || cJob::IsCurrentStopRequested())
                return false;
            const std::optional<size_t> moved = std::invoke(call, *decoder_, bytes, kBetweenLooksAtStop);
            if (!moved)
                return false;
            bytes = bytes.subspan(*moved);
        }
        return true;
    }

    bool ServeRead(uint64_t offset, uint32_t length)
    {
        if (length > kLongestRead)
            return false;
        buffer_.resize(length);
        auto count = uint32_t(source_.ReadAt(offset, buffer_));
        return Send(BytesOfRecord(count)) && Send(std::span(buffer_).first(count));
    }

    cPictureSource &source_;
    std::unique_ptr<platform::cChildProgram> decoder_;
    std::vector<uint8_t> buffer_;
};

std::string GetDecoderPath() { return platform::FindCompanion("libexec", "tessaro-decoder"); }

int cConfinedPicture::GetPageCount()
{
    cTalk talk(*this, eQuestion::Count, 0);
    return int(std::min<uint32_t>(talk.Expect(eKind::Count).value_or(0), kMostPages));
}

sPixels cConfinedPicture::Decode(int page, const cChooseCut &choose, eUse use)
{
    constexpr eQuestion kOfUse[] = {eQuestion::Size, eQuestion::Page, eQuestion::Thumbnail};
    cTalk talk(*this, kOfUse[size_t(use)], page);
    sStoredPage stored;
    if (!talk.Expect(eKind::Page) || !talk.Receive(BytesOfRecord(stored)) || !stored.size.IsValid())
        return {};

    const cOrientation orientation(stored.orientation);
    const sPageInfo info{orientation.Turned(stored.size), stored.isStandard != 0};
    const std::optional<sPageCut> cut = choose(info);
    if (!cut || !Suits(*cut, info.size))
        return {};
    sPageCut storedCut = orientation.ToStored(*cut, stored.size);
    if (!talk.Send(BytesOfRecord(storedCut)))
        return {};

    sPixels result;
    std::vector<uint32_t> row(size_t(storedCut.output.width));
    for (int left = storedCut.output.height; left > 0; --left) {
        const std::optional<uint32_t> y = talk.Expect(eKind::Row);
        if (!y || *y >= uint32_t(storedCut.output.height) || !talk.Receive(BytesOf(std::span(row))))
            break;
        if (result.pixels.empty())
            result = {cut->output, std::vector(size_t(cut->output.Pixels()), kMissingPixel)};
        orientation.PutStoredRow(result, int(*y), row);
    }
    return result;
}

} // namespace tessaro
