/*
 * Leads each question about a file to the functions for its format. CountPages and ReadPage both
 * go through FindReader, which may correct the format, rewinds the input and picks the entry of a
 * table.
 */
#include "pictures/decoder/readers.h"

#include <algorithm>

namespace tessaro {
namespace {

using enum ePictureFormat;

struct sReader {
    ePictureFormat format;
    void (*read)(cPictureInput &, int page, cRowSink &);
    int (*count)(cPictureInput &) = [](cPictureInput &) { return 1; };
};

// Gives a reader of one page the signature of the table. For another page the sink is never begun,
// so no rows come.
template <void Read(cPictureInput &, cRowSink &)>
void OnlyPage(cPictureInput &input, int page, cRowSink &sink)
{
    if (page == 0)
        Read(input, sink);
}

// FindReader uses what it finds unchecked, so a format that can arrive there needs an entry.
const sReader kReaders[] = {
    {Jpeg, OnlyPage<ReadJpeg>},
    {Png, OnlyPage<ReadPng>},
    {Gif, ReadGif, CountGifPages},
    {Bmp, OnlyPage<ReadBmp>},
    {Dib, OnlyPage<ReadDib>},
    {Tiff, ReadTiff, CountTiffPages},
    {CameraRaw, OnlyPage<ReadCameraRaw>},
    {Jpeg2000, OnlyPage<ReadJpeg2000>},
    {Jbig2, ReadJbig2, CountJbig2Pages},
    {Ico, OnlyPage<ReadIco>},
    {Icns, OnlyPage<ReadIcns>},
    {Dicom, ReadDicom, CountDicomPages},
    {Pcx, OnlyPage<ReadPcx>},
    {Tga, OnlyPage<ReadTga>},
    {Pnm, OnlyPage<ReadPnm>},
    {Xpm, OnlyPage<ReadXpm>},
};

const sReader &FindReader(ePictureFormat format, cPictureInput &input)
{
    // As a TIFF, a camera's file would show its small preview for the picture.
    if (format == Tiff && IsCameraTiff(input))
        format = CameraRaw;
    // The check above may have moved the position, and readers start from the beginning.
    input.Seek(0);
    return *std::ranges::find(kReaders, format, &sReader::format);
}

} // namespace

int CountPages(ePictureFormat format, cPictureInput &input) { return FindReader(format, input).count(input); }

void ReadPage(ePictureFormat format, cPictureInput &input, int page, cRowSink &sink)
{
    FindReader(format, input).read(input, page, sink);
    // Also after a reader that gave up early, so that output rows with only part of their sums
    // still go out.
    sink.Finish();
}

} // namespace tessaro
