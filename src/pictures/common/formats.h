// Which format a picture file has. No library sees a file before this has said so.

#pragma once

#include "base/byte_view.h"

#include <optional>

namespace tessaro {

enum class ePictureFormat {
    Jpeg,
    Png,
    Gif,
    Bmp,
    Dib,
    Tiff, // and the camera formats that begin like it
    CameraRaw,
    Jpeg2000,
    Jbig2,
    Ico,
    Icns,
    Dicom,
    Pcx,
    Tga,
    Pnm,
    Xpm,
};

constexpr size_t kPictureHeadSize = 4096;

// By the first bytes of a file.
std::optional<ePictureFormat> RecognisePicture(cByteView head);

} // namespace tessaro
