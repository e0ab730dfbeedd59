#include "viewers/preview/text_page.h"

#include "base/text/code_pages.h"
#include "gui/draw/artwork.h"
#include "gui/draw/canvas.h"
#include "viewers/text/text_content.h"
#include "viewers/text/text_viewer.h"

#include <array>

namespace tessaro {
namespace {

constexpr uint32_t kWhite = 0xFFFFFF;
constexpr int kMargin = 15;
constexpr int kFold = 34; // the upper right corner

std::unique_ptr<cWOffscreenCanvas> CreateWhiteCanvas(sSize size)
{
    std::unique_ptr<cWOffscreenCanvas> canvas = CreateOffscreenCanvas(size);
    canvas->Fill(sRect::At({}, size), kWhite);
    return canvas;
}

// Written large and then reduced, because fonts so small are mere spots.
cPicture WriteSmall(const cPicture &paper, std::u16string_view text)
{
    const auto large = [](sSize size) { return sSize{size.width * 8 / 5, size.height * 8 / 5}; };
    const sSize size{paper.GetWidth() - 2 * kMargin, paper.GetHeight() - 62};
    const std::unique_ptr<cWOffscreenCanvas> canvas = CreateWhiteCanvas(large(size));
    canvas->DrawPictureBlended({-kMargin * 8 / 5, -kMargin * 8 / 5}, paper, large(paper.GetSize()));
    canvas->SelectFont(&GetPlainTextFont());
    canvas->SetTextColours(0x554F4C);
    canvas->DrawWrappedText(sRect::At({}, canvas->GetSize()), text, eAlign::Left, 1.1);
    return canvas->CopyToPicture().MakeForScreen(size);
}

} // namespace

_guardchar<char16_t> ReadTextOfPage(cFileIOTarget &stream)
{
    if (const std::optional<sTextContent> text = DetectTextContent(stream, 512))
        return text->wide.empty() ? MultiByteToWideText(text->bytes, kUtf8CodePage) : text->wide;

    std::array<uint8_t, 160> bytes;
    const size_t count = stream.Seek(0) ? stream.Read(bytes) : 0;
    std::string dump;
    for (size_t i = 0; i < count; ++i) {
        dump += bytes[i] < ' ' ? '.' : char(bytes[i]);
        if (i % 16 == 15)
            dump += '\n';
    }
    return MultiByteToWideText(dump, 1250);
}

cPicture BuildTextPage(std::u16string_view text)
{
    const cPictureRef paper = GetArtwork(eArt::PreviewFile);
    const std::unique_ptr<cWOffscreenCanvas> page = CreateWhiteCanvas(paper->GetSize());
    page->DrawPictureBlended({}, *paper);
    page->ExcludeClipRect({paper->GetWidth() - kFold, 0, paper->GetWidth(), kFold});
    page->DrawPicture({kMargin, kMargin}, WriteSmall(*paper, text));
    return page->CopyToPicture();
}

} // namespace tessaro
