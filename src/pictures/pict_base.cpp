/*
 * Puts the common questions about a page in terms of the virtual Decode, which hands the page's
 * size to a callback and learns from it which cut to make. The free functions recognise a stream
 * by its first bytes and put such questions to the document they get.
 */
#include "pictures/pict_base.h"

#include "io/streams/mem_io_target.h"
#include "pictures/confined_picture.h"

#include <array>

namespace tessaro {

std::optional<sPageInfo> cPictBase::ReadPageInfo(int page)
{
    std::optional<sPageInfo> found;
    // Notes the size and answers nothing, which leaves it at that without pixels. If Decode never
    // gets as far as a size, the result stays empty.
    const auto note = [&](const sPageInfo &info) {
        found = info;
        return std::nullopt;
    };
    Decode(page, note, eUse::Size);
    return found;
}

sPixels cPictBase::DecodePage(int page, uint32_t background)
{
    return Decode(page, [&](const sPageInfo &info) {
        // Cut and output are of the same size, so nothing is scaled.
        return sPageCut{0, 0, info.size, info.size, background};
    });
}

sPixels cPictBase::DecodeScaled(int page, sPageSize box)
{
    const auto whole = [&](const sPageInfo &info) {
        return sPageCut{0, 0, info.size, FitInto(info.size, box)};
    };
    return Decode(page, whole, eUse::Thumbnail);
}

std::unique_ptr<cPictBase> DetectPictureFormat(const std::shared_ptr<cFileIOTarget> &stream)
{
    if (!stream || !stream->Seek(0))
        return nullptr;
    std::array<uint8_t, kPictureHeadSize> head;
    // Only the bytes that were read are passed on, since the rest of the array is not initialised
    // in a short file.
    const std::optional<ePictureFormat> format = RecognisePicture({head.data(), stream->Read(head)});
    return format ? std::make_unique<cConfinedPicture>(*format, stream) : nullptr;
}

eThumbnail RenderPictureThumbnail(const std::shared_ptr<cFileIOTarget> &stream, sPixels &picture,
                                  sPageSize box)
{
    // Checked first, so that an empty stream is told apart from one of an unknown format.
    if (!stream || stream->GetSize() == 0)
        return eThumbnail::NoData;
    const std::unique_ptr<cPictBase> document = DetectPictureFormat(stream);
    if (!document)
        return eThumbnail::UnknownFormat;
    picture = document->DecodeScaled(0, box);
    return picture.pixels.empty() ? eThumbnail::Failed : eThumbnail::Done;
}

sPixels DecodePictureFile(cByteView file)
{
    const auto stream = std::make_shared<cMemIOTarget>();
    stream->Write(file);
    const std::unique_ptr<cPictBase> document = DetectPictureFormat(stream);
    return document ? document->DecodePage(0, kNoBackground) : sPixels{};
}

} // namespace tessaro
