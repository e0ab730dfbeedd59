// All readers of the contents of files at once, for bytes of any kind.

#pragma once

#include "rawdetect/metadata/compound_file.h"
#include "rawdetect/metadata/file_length.h"
#include "rawdetect/metadata/films.h"
#include "rawdetect/metadata/jpeg.h"
#include "rawdetect/metadata/office.h"
#include "rawdetect/metadata/pe_image.h"
#include "rawdetect/metadata/text_names.h"
#include "rawdetect/metadata/tiff.h"
#include "rawdetect/metadata/zip.h"
#include "rawdetect/types/type_table.h"

#include <gtest/gtest.h>

namespace tessaro {

// Runs readers of many formats over one stream, whatever its bytes are, so that each also meets
// input made for the others. Nearly all results are dropped, as what counts is that the calls
// return; only the length of a name is checked, against kLongestContentName. FindJpegEnd starts
// from the scan that ReadJpegSegments found.
inline void ReadInEveryWay(cFileIOTarget &stream)
{
    FindJpegEnd(stream, ReadJpegSegments(stream).scanStart);
    ReadTiffInfo(stream);
    WalkIsoBoxes(stream);
    cTransportWalk().Walk(stream);
    PeImageSize(stream);
    ClassifyCompoundFile(stream);
    ZipArchiveSize(stream);
    for (const auto length :
         {SongLength, AviLength, MatroskaLength, PngLength, GifLength, PhotoshopLength, RarLength,
          CabinetLength, SevenZipLength, SqliteLength, CompoundFileLength, VmdkLength, VhdLength, VhdxLength})
        length(stream);
    EndsWithPdfStreamHead(stream);
    PdfSize(stream);
    for (const auto readName :
         {ReadPeVersionName, ReadMailName, ReadContactName, ReadVCardName, ReadFictionBookName, ReadHtmlName})
        EXPECT_LE(readName(stream).name.size(), kLongestContentName);
    for (const char *name : {"[Content_Types].xml", "meta.xml", "word/document.xml", "docProps/core.xml"}) {
        if (const std::optional<sZipEntry> entry = ZipFindEntry(stream, name)) {
            // At most 4096 bytes go on, still packed. Each entry found is given to all four
            // readers, whichever of the names matched, so they also meet text of the wrong kind.
            const std::vector<uint8_t> packed = ReadUpTo(stream, entry->start, 4096);
            ClassifyOoxmlContentTypes(packed, entry->size);
            ReadOdfMeta(packed);
            ReadDocxFirstText(packed);
            ReadOoxmlModifiedTime(packed);
        }
    }
}

} // namespace tessaro
