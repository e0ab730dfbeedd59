// One reader for each format. A reader tells the sink the size of the page and gives it as many rows as the
// file has; where the file fails, it just returns.

#pragma once

#include "pictures/common/formats.h"
#include "pictures/decoder/input.h"
#include "pictures/decoder/row_sink.h"

namespace tessaro {

int CountPages(ePictureFormat format, cPictureInput &input);
void ReadPage(ePictureFormat format, cPictureInput &input, int page, cRowSink &sink);

// --- Formats of one page

void ReadJpeg(cPictureInput &input, cRowSink &sink);
void ReadPng(cPictureInput &input, cRowSink &sink);
void ReadJpeg2000(cPictureInput &input, cRowSink &sink);
void ReadBmp(cPictureInput &input, cRowSink &sink);
void ReadDib(cPictureInput &input, cRowSink &sink);
// A DIB of twice the height, whose second half is a mask.
void ReadIconBitmap(cPictureInput &input, cRowSink &sink);
void ReadIco(cPictureInput &input, cRowSink &sink);
void ReadIcns(cPictureInput &input, cRowSink &sink);
void ReadPcx(cPictureInput &input, cRowSink &sink);
void ReadTga(cPictureInput &input, cRowSink &sink);
void ReadPnm(cPictureInput &input, cRowSink &sink);
void ReadXpm(cPictureInput &input, cRowSink &sink);
void ReadCameraRaw(cPictureInput &input, cRowSink &sink);

// --- Formats of several

int CountGifPages(cPictureInput &input);
void ReadGif(cPictureInput &input, int page, cRowSink &sink);
int CountTiffPages(cPictureInput &input);
void ReadTiff(cPictureInput &input, int page, cRowSink &sink);
int CountJbig2Pages(cPictureInput &input);
void ReadJbig2(cPictureInput &input, int page, cRowSink &sink);
int CountDicomPages(cPictureInput &input);
void ReadDicom(cPictureInput &input, int page, cRowSink &sink);

// --- What one reader needs of another

// What the file around a JPEG says of it.
struct sJpegHints {
    std::optional<int> orientation{}; // holds over its own
    bool isRgb = false;               // where it does not name its colours itself
};
// From the input's position on.
void ReadEmbeddedJpeg(cPictureInput &input, cRowSink &sink, const sJpegHints &hints);
// Whether a file that begins like a TIFF holds the data of a sensor.
bool IsCameraTiff(cPictureInput &input);
// The numbers of a code stream of that size, pixel by pixel. None when it has another size or cannot be
// decoded.
std::vector<int64_t> DecodeJpeg2000Samples(cPictureInput &input, sPageSize size, int components);

} // namespace tessaro
