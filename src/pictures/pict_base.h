// A picture file of a known format, as a document of pages.
//
// Nothing is decoded in this program: each question starts a decoder process, whose death costs that answer
// and no more. Questions wait for it and for the disk, so they belong into jobs, and end when the job is
// asked to stop. Several may be asked at once. Pages are upright: turned as the camera noted it.

#pragma once

#include "io/streams/file_io_target.h"
#include "pictures/common/page.h"
#include "pictures/security.h"

#include <functional>
#include <memory>
#include <optional>
#include <vector>

namespace tessaro {

struct sPageInfo {
    sPageSize size;
    bool isStandardFormat = true; // false for camera RAW and JPEG 2000, which are best decoded only once
};

// The bottom row comes first. What the file did not give is kMissingPixel; without any row there are no
// pixels.
struct sPixels {
    static constexpr int64_t kMost = int64_t{64} << 20;

    sPageSize size;
    std::vector<uint32_t> pixels;
};

class cPictBase {
public:
    // Says what to make of a page once its size is known; nothing to leave it at that.
    using cChooseCut = std::function<std::optional<sPageCut>(const sPageInfo &)>;
    enum class eUse { Size, Page, Thumbnail };

    virtual ~cPictBase() = default;

    // 0 for a file that cannot be read; at most kMostPages.
    virtual int GetPageCount() = 0;
    virtual sPixels Decode(int page, const cChooseCut &choose, eUse use = eUse::Page) = 0;
    // Whether a question failed for want of a decoder, through no fault of the file.
    virtual bool IsOutOfOrder() const { return false; }

    // As the file states it. A camera file that has lost its sensor data decodes to a smaller picture, or
    // none.
    std::optional<sPageInfo> ReadPageInfo(int page);
    // At its full size.
    sPixels DecodePage(int page, uint32_t background);
    // All of the page, on white, as large as fits into the box.
    sPixels DecodeScaled(int page, sPageSize box);

    // Before the first question.
    void SetSecurityProvider(std::unique_ptr<cSecurityProviderRequestTarget> provider)
    {
        security_ = std::move(provider);
    }

protected:
    // Null while there is nobody to ask.
    cSecurityProviderRequestTarget *GetSecurityProvider() const { return security_.get(); }

private:
    std::unique_ptr<cSecurityProviderRequestTarget> security_;
};

// Null for a stream that is no picture. Otherwise the document uses it from now on, and nobody else may.
std::unique_ptr<cPictBase> DetectPictureFormat(const std::shared_ptr<cFileIOTarget> &stream);

enum class eThumbnail { Done = 0, NoData = 1, UnknownFormat = 3, Failed = 4 };
constexpr sPageSize kPreviewBox{240, 190};

// The first page as the preview shows it: on white, in a box of the usual size unless the screen is denser.
eThumbnail RenderPictureThumbnail(const std::shared_ptr<cFileIOTarget> &stream, sPixels &picture,
                                  sPageSize box = kPreviewBox);
// The first page of a file in memory, at its full size and with its alpha.
sPixels DecodePictureFile(cByteView file);

} // namespace tessaro
