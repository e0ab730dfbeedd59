// The program's side of pictures/common/protocol.h.

#pragma once

#include "pictures/common/formats.h"
#include "pictures/pict_base.h"
#include "pictures/picture_source.h"

#include <atomic>

namespace tessaro {

// Beside the running program.
std::string GetDecoderPath();

class cConfinedPicture : public cPictBase {
public:
    cConfinedPicture(ePictureFormat format, std::shared_ptr<cFileIOTarget> stream,
                     std::string decoderPath = GetDecoderPath())
        : format_(format), source_(std::move(stream)), decoderPath_(std::move(decoderPath))
    {
    }

    int GetPageCount() override;
    sPixels Decode(int page, const cChooseCut &choose, eUse use = eUse::Page) override;
    bool IsOutOfOrder() const override { return isOutOfOrder_; }

private:
    class cTalk;

    const ePictureFormat format_;
    cPictureSource source_;
    const std::string decoderPath_;
    std::atomic<bool> isOutOfOrder_ = false;
};

} // namespace tessaro
