#include "scan/workers/raw/content_naming.h"

#include "base/text/format.h"
#include "base/text/numbers.h"
#include "base/zeros.h"
#include "io/streams/file_io_sub_range.h"
#include "rawdetect/metadata/compound_file.h"
#include "rawdetect/metadata/file_length.h"
#include "rawdetect/metadata/films.h"
#include "rawdetect/metadata/jpeg.h"
#include "rawdetect/metadata/office.h"
#include "rawdetect/metadata/pe_image.h"
#include "rawdetect/metadata/text_names.h"
#include "rawdetect/metadata/zip.h"
#include "rawdetect/sector_text.h"
#include "rawdetect/types/type_table.h"

#include <algorithm>

namespace tessaro::raw_scan {
namespace {

// What every handler works on.
struct sWork {
    cFoundFile &file;
    sNaming &naming;
    const cIRawDetect &detector;

    // The file is of a finer kind than its header told. One that has no type stays in its folder.
    void Refine(std::u16string_view extension)
    {
        if (extension.empty())
            return;
        naming.extension = extension;
        if (const uint32_t type = detector.TypeIdByExtension(extension))
            naming.type = type;
    }
    bool IsFollowedBy(std::u16string_view extension) const
    {
        return detector.GetExtensionById(file.GetNextType()) == extension;
    }
    void JoinOwnHeader()
    {
        naming.innerHeaders.push_back(file.GetSize());
        file.JoinNext();
    }
};

// --- Where it ends

enum class eLastSector { Missing, Foreign, Unclear, Sound };

// What is left of a file's last sector is blank. Other data there is that of a file which was written over
// this one.
eLastSector LookAtLastSector(cFileIOTarget &stream, uint64_t size)
{
    constexpr uint64_t kTelling = 8, kLeastRest = 4;

    if (size < kTelling || size > stream.GetSize())
        return eLastSector::Missing;
    const uint64_t rest = (kBlockSize - size % kBlockSize) % kBlockSize;
    const std::vector<uint8_t> bytes = ReadAllOf(stream, size - kTelling, kTelling + rest);
    if (rest < kLeastRest || bytes.empty())
        return eLastSector::Unclear;
    if (!IsZeroFilled(cByteView(bytes).Sub(kTelling)))
        return eLastSector::Foreign;
    return IsZeroFilled(cByteView(bytes).Sub(0, kTelling)) ? eLastSector::Unclear : eLastSector::Sound;
}

// A header inside a file looks like the next file. It belongs to this one when a part of the file stands
// behind it, in the place that the structure names, or when the file ends there as files do. Where neither
// can be told, a file whose structure is sound up to the header keeps its length, and any other one ends at
// the header.
template <class Measure> void EndByStructure(sWork &work, const Measure &measure)
{
    cFoundFile &file = work.file;
    const uint64_t upToHeader = file.GetSize();
    sFileLength length = measure(file.Read());
    const auto endsBeforeHeader = [&] { return length.size != 0 && length.size <= upToHeader; };
    if (!endsBeforeHeader()) {
        file.ExtendOverHeaders();
        length = measure(file.Read());
    }
    if (endsBeforeHeader()) {
        work.naming.isDoubtful = length.isBroken;
        return file.CutTo(length.size);
    }

    const eLastSector end =
        length.isBroken ? eLastSector::Missing : LookAtLastSector(file.Read(), length.size);
    const bool goesOn = length.seen >= upToHeader;
    if (goesOn)
        work.naming.innerHeaders.push_back(length.seen);
    work.naming.isDoubtful =
        length.size != 0 && (end == eLastSector::Missing || (end != eLastSector::Sound && !goesOn));

    if (end == eLastSector::Sound || (end == eLastSector::Foreign && goesOn) ||
        (end == eLastSector::Unclear && length.seen != 0))
        file.CutTo(length.size);
    else if (goesOn)
        file.ReturnToHeaderBehind(length.seen);
    else
        file.ReturnTo(upToHeader);
}

template <sFileLength (*Measure)(cFileIOTarget &)> void Measured(sWork &work)
{
    EndByStructure(work, Measure);
}

void EndAtSize(sWork &work, uint64_t size)
{
    EndByStructure(work, [size](cFileIOTarget &) { return sFileLength{size}; });
}

// Many headers state the length.
void EndByHeader(sWork &work)
{
    if (const uint64_t size = work.detector.GetFindings().GetSizeAt(work.file.GetSectorOf(0)))
        EndAtSize(work, size);
}

// --- Photos

void NamePhoto(sNaming &naming, const sPhotoNames &names)
{
    naming.camera = names;
    const std::vector<int> date = ScanText(names.date, "%04d:%02d:%02d %02d:%02d:%02d");
    naming.content.time = TimeFromFields(date);
    if (naming.content.time != 0) {
        naming.content.name = FormatWideText(u"IMG_%04d%02d%02d_%02d%02d%02d", date[0], date[1], date[2],
                                             date[3], date[4], date[5]);
    }
}

void NameByInnerTiff(sWork &work, uint64_t start, uint64_t length)
{
    cFileIOSubRange tiff(work.file.Read(), start, length);
    if (const std::optional<sTiffInfo> info = ReadTiffInfo(tiff))
        NamePhoto(work.naming, info->names);
}

void Jpeg(sWork &work)
{
    sJpegSegments segments = ReadJpegSegments(work.file.Read());
    if (segments.result == eJpegWalk::EndsEarly) {
        // Its thumbnail begins a sector, or one of the lists that phones add.
        EndByStructure(work, [](cFileIOTarget &stream) {
            return sFileLength{0, ReadJpegSegments(stream).scanStart};
        });
        segments = ReadJpegSegments(work.file.Read());
    }
    if (segments.result != eJpegWalk::ScanFound) {
        work.naming.type = 0;
        return;
    }
    NameByInnerTiff(work, segments.exifStart, segments.exifLength);
    work.file.CutTo(FindJpegEnd(work.file.Read(), segments.scanStart).value_or(UINT64_MAX));
}

// Cameras put data into their raw photos that no directory points to, so a raw photo gets at least 4 MiB.
uint64_t SizeOfPhoto(const sTiffInfo &info)
{
    return info.kind == eRawKind::Tiff ? info.end : std::max<uint64_t>(info.end, 4 << 20);
}

void TiffPhoto(sWork &work)
{
    std::optional<sTiffInfo> info = ReadTiffInfo(work.file.Read());
    if (!info)
        return;
    while (info->appendedPage == work.file.GetSize() && work.IsFollowedBy(u"tiff")) {
        work.JoinOwnHeader();
        info = ReadTiffInfo(work.file.Read()).value_or(*info);
    }
    const auto lacksPreview = [&] {
        return work.file.GetSize() < SizeOfPhoto(*info) && work.IsFollowedBy(u"jpg");
    };
    while (lacksPreview()) {
        while (lacksPreview())
            work.file.JoinNext();
        info = ReadTiffInfo(work.file.Read()).value_or(*info); // further directories may have come into reach
    }
    if (info->kind != eRawKind::Tiff)
        work.Refine(RawKindExtension(info->kind));
    if (work.file.GetSize() < info->end)
        EndAtSize(work, info->end);
    work.file.CutTo(SizeOfPhoto(*info));
    NamePhoto(work.naming, info->names);
}

// The first directory names the preview.
void PanasonicPhoto(sWork &work)
{
    constexpr uint16_t kPreview = 0x2E;

    const std::vector<uint8_t> bytes = ReadUpTo(work.file.Read(), 0, kBlockSize);
    const cByteView header(bytes), directory = header.Sub(header.U32(4));
    for (uint64_t i = 0; i < directory.U16(0); ++i) {
        const cByteView entry = directory.Sub(2 + 12 * i, 12);
        if (entry.U16(0) == kPreview && entry.U32(8) == work.file.GetSize() && work.IsFollowedBy(u"jpg"))
            return work.file.JoinNext();
    }
}

// The header says where the sensor's data stands and how long it is, in one of two places. A preview with the
// EXIF data follows it.
void FujifilmPhoto(sWork &work)
{
    constexpr uint64_t kHeaderSize = 160;

    const std::vector<uint8_t> bytes = ReadAllOf(work.file.Read(), 0, kHeaderSize);
    const cByteView header(bytes);
    if (!header.StartsWith("FUJIFILMCCD-RAW "))
        return;
    const cByteView data = header.Sub(header.U32(128) != 0 && header.U32(132) != 0 ? 128 : 100);
    if (const uint64_t size = uint64_t{data.U32Be(0)} + data.U32Be(4); size >= kHeaderSize) {
        work.file.CutTo(size);
        work.file.ExtendAroundClaims(size);
    }
    NameByInnerTiff(work, kHeaderSize, cFileIOSubRange::kToTheEnd);
}

// --- Films and songs

// The table that tells a clip is repeated all through it, and now and then begins a sector.
void TransportStream(sWork &work)
{
    constexpr uint64_t kShortestClip = 4096;

    cTransportWalk walk;
    bool isRead = walk.Walk(work.file.Read());
    while (walk.GetValidLength() == work.file.GetSize() && work.file.GetNextType() == work.naming.type) {
        work.JoinOwnHeader();
        isRead = walk.Walk(work.file.Read());
    }
    if (isRead)
        work.file.CutTo(walk.GetValidLength());
    if (work.file.GetSize() < kShortestClip)
        work.naming.type = 0;
}

// Many cameras store frames as JPEGs. One in 512 happens to begin a sector, and then looks like the next
// file.
void IsoMedia(sWork &work)
{
    EndByStructure(work, [](cFileIOTarget &stream) {
        const sIsoBoxes boxes = WalkIsoBoxes(stream);
        return sFileLength{boxes.isWhole ? boxes.size : 0, boxes.lastBox};
    });
}

// Here the chunk header before such a frame shows that it belongs to the film.
void Avi(sWork &work)
{
    const uint64_t stated = work.detector.GetFindings().GetSizeAt(work.file.GetSectorOf(0));
    const uint64_t size = stated == 0 ? UINT64_MAX : stated;
    while (work.file.GetSize() < size && work.IsFollowedBy(u"jpg") && EndsWithAviFrameHead(work.file.Read()))
        work.JoinOwnHeader();
    work.file.CutTo(size);
    EndByStructure(work, AviLength);
}

void RedClip(sWork &work) { work.naming.content = ReadRedClip(ReadUpTo(work.file.Read(), 0, 4096)); }

// --- Documents and programs

// A database may end with pages that were cleared, a program for the Mac with the room that its signature has
// left. Neither opens when it is too short, and some zeros more do no harm.
void MayEndInZeros(sWork &work) { work.file.KeepZeros(16 << 20); }

// Thumbnails have this extension, too.
void Database(sWork &work)
{
    MayEndInZeros(work);
    EndByStructure(work, [](cFileIOTarget &stream) {
        const sFileLength length = CompoundFileLength(stream);
        return length == sFileLength() ? SqliteLength(stream) : length;
    });
}

// The first sector of the source tells how the source is partitioned: it is no image that was kept there.
void DiskImage(sWork &work)
{
    work.file.KeepZeros(UINT64_MAX);
    if (work.file.GetSectorOf(0) == 0)
        work.naming.type = 0;
}

// The end of a disk is often empty.
template <sFileLength (*Measure)(cFileIOTarget &)> void DiskThatGrows(sWork &work)
{
    work.file.KeepZeros(UINT64_MAX);
    EndByStructure(work, Measure);
}

// Its text descriptor begins a sector. One that stands elsewhere than the header says is a file of its own,
// for a disk in several parts.
void VirtualDisk(sWork &work)
{
    const std::vector<uint8_t> header = ReadAllOf(work.file.Read(), 0, kBlockSize);
    const uint64_t descriptorSector = cByteView(header).U64(28);
    if (descriptorSector == work.file.GetSize() / kBlockSize && work.IsFollowedBy(u"vmdkt"))
        work.JoinOwnHeader();
    DiskThatGrows<VmdkLength>(work);
}

// A sector is not taken for text when old data follows the text in it.
void AddLastSectorOfText(cFoundFile &file)
{
    const uint64_t size = file.GetSize();
    if (size == 0 || size % kBlockSize != 0)
        return;
    file.ExtendUpToHeader(size + kBlockSize);
    file.CutTo(size + MeasureLastText(ReadUpTo(file.Read(), size, kBlockSize)));
}

// A scanned page is a JPEG, and one in 512 happens to begin a sector. The word before it shows that it
// belongs to the document.
void Pdf(sWork &work)
{
    while (work.file.GetNextType() != 0 && EndsWithPdfStreamHead(work.file.Read()))
        work.file.JoinNext();
    const std::optional<uint64_t> size = PdfSize(work.file.Read());
    work.naming.isDoubtful = !size;
    work.file.CutTo(size.value_or(UINT64_MAX));
}

void CompoundFile(sWork &work)
{
    EndByStructure(work, CompoundFileLength);
    work.Refine(OleKindExtension(ClassifyCompoundFile(work.file.Read())));
}

template <sContentName (*ReadName)(cFileIOTarget &)> void Text(sWork &work)
{
    work.naming.content = ReadName(work.file.Read());
}

void Program(sWork &work)
{
    if (const std::optional<uint64_t> size = PeImageSize(work.file.Read())) {
        work.file.CutTo(*size);
        work.file.ExtendOverClaims(*size);
    }
    sContentName &content = work.naming.content = ReadPeVersionName(work.file.Read());
    if (const size_t dot = content.name.rfind(u'.'); dot != content.name.npos) {
        if (dot + 1 < content.name.size())
            work.naming.extension = content.name.substr(dot + 1);
        content.name.resize(dot);
    }
}

std::vector<uint8_t> ReadPacked(cFileIOTarget &archive, const std::optional<sZipEntry> &entry, uint64_t most)
{
    if (!entry || entry->size == 0)
        return {};
    return ReadUpTo(archive, entry->start, std::min<uint64_t>(entry->packedSize, most));
}

// Each entry begins with the signature that the archive begins with. An entry, or a file that is stored in
// one, may happen to begin a sector, and then looks like the next file. The records behind it show whether
// the archive goes on.
void MeasureArchive(sWork &work)
{
    cFoundFile &file = work.file;
    while (ZipFamilyKind(work.detector.GetExtensionById(file.GetNextType())) != 0 &&
           EndsWithZipDescriptor(file.Read()))
        work.JoinOwnHeader();
    if (const std::optional<uint64_t> size = ZipArchiveSize(file.Read()))
        return file.CutTo(*size);

    const uint64_t upToHeader = file.GetSize();
    file.ExtendOverHeaders();
    const sZipWalk walk = WalkZipRecords(file.Read());
    std::ranges::copy(walk.sectorHeaders, std::back_inserter(work.naming.innerHeaders));
    if (walk.end > upToHeader)
        return file.CutTo(walk.end);
    file.ReturnTo(upToHeader);
    work.naming.isDoubtful = true;
}

void ZipFamily(sWork &work)
{
    MeasureArchive(work);
    cFileIOTarget &archive = work.file.Read();
    const auto isAnyOf = [&work](std::initializer_list<std::u16string_view> extensions) {
        return std::ranges::count(extensions, work.naming.extension) > 0;
    };
    const auto beginningOf = [&archive](std::string_view name) {
        return ReadPacked(archive, ZipFindEntry(archive, name), 4096);
    };

    if (const auto types = isAnyOf({u"zip"}) ? ZipFindEntry(archive, kContentTypesEntry) : std::nullopt)
        work.Refine(ClassifyOoxmlContentTypes(ReadPacked(archive, types, kMostContentTypes), types->size));
    if (isAnyOf({u"odt", u"ods", u"odp"}))
        work.naming.content = ReadOdfMeta(beginningOf("meta.xml"));
    if (isAnyOf({u"docx", u"docm", u"dotx"}))
        work.naming.content.name = ReadDocxFirstText(beginningOf("word/document.xml"));
    if (isAnyOf({u"docx", u"docm", u"dotx", u"xlsx", u"xlsm", u"pptx", u"potx"}))
        work.naming.content.time = ReadOoxmlModifiedTime(beginningOf("docProps/core.xml"));
}

struct sHandler {
    std::u16string_view extension;
    void (*name)(sWork &work);
};
constexpr sHandler kHandlers[] = {
    {u"jpg", Jpeg},
    {u"tiff", TiffPhoto},
    {u"nef", TiffPhoto},
    {u"raw", TiffPhoto},
    {u"rwl", PanasonicPhoto},
    {u"raf", FujifilmPhoto},
    {u"mts", TransportStream},
    {u"mov", IsoMedia},
    {u"3gp", IsoMedia},
    {u"mp4", IsoMedia},
    {u"cr3", IsoMedia},
    {u"heic", IsoMedia},
    {u"avi", Avi},
    {u"r3d", RedClip},
    {u"mkv", Measured<MatroskaLength>},
    {u"mp3", Measured<SongLength>},
    {u"png", Measured<PngLength>},
    {u"gif", Measured<GifLength>},
    {u"psd", Measured<PhotoshopLength>},
    {u"cab", Measured<CabinetLength>},
    {u"rar", Measured<RarLength>},
    {u"7z", Measured<SevenZipLength>},
    {u"pdf", Pdf},
    {u"ai", Pdf},
    {u"dsk", DiskImage},
    {u"vhd", DiskThatGrows<VhdLength>},
    {u"vhdx", DiskThatGrows<VhdxLength>},
    {u"vmdk", VirtualDisk},
    {u"db", Database},
    {u"indd", MayEndInZeros},
    {u"mdb", MayEndInZeros},
    {u"accdb", MayEndInZeros},
    {u"pst", MayEndInZeros},
    {u"ost", MayEndInZeros},
    {u"macho", MayEndInZeros},
    {u"ole", CompoundFile},
    {u"doc", Measured<CompoundFileLength>},
    {u"xls", Measured<CompoundFileLength>},
    {u"ppt", Measured<CompoundFileLength>},
    {u"msi", Measured<CompoundFileLength>},
    {u"msg", Measured<CompoundFileLength>},
    {u"hwp", Measured<CompoundFileLength>},
    {u"jtd", Measured<CompoundFileLength>},
    {u"jtdc", Measured<CompoundFileLength>},
    {u"suo", Measured<CompoundFileLength>},
    {u"eml", Text<ReadMailName>},
    {u"contact", Text<ReadContactName>},
    {u"vcf", Text<ReadVCardName>},
    {u"fb2", Text<ReadFictionBookName>},
    {u"html", Text<ReadHtmlName>},
    {u"xhtml", Text<ReadHtmlName>},
    {u"wpl", Text<ReadHtmlName>},
    {u"exe", Program},
    {u"dll", Program},
};

} // namespace

void NameFromContent(cFoundFile &file, sNaming &naming, const cIRawDetect &detector)
{
    if (ContentOfType(naming.type) == eRawContent::Text && FindRawType(naming.type) != nullptr)
        AddLastSectorOfText(file);
    sWork work{file, naming, detector};
    const auto handler = std::ranges::find(kHandlers, naming.extension, &sHandler::extension);
    if (handler != std::end(kHandlers))
        handler->name(work);
    else if (ZipFamilyKind(naming.extension) != 0)
        ZipFamily(work);
    else
        EndByHeader(work);
    file.DropZerosBeforeHeader();
}

} // namespace tessaro::raw_scan
