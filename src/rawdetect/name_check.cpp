#include "rawdetect/name_check.h"

#include "base/text/letter_case.h"
#include "base/text/utf8.h"
#include "rawdetect/types/type_table.h"

#include <algorithm>
#include <ranges>
#include <span>
#include <utility>

namespace tessaro {
namespace {

// What was recognised, and the extensions that such content has too.
constexpr std::pair<std::u16string_view, std::u16string_view> kOtherExtensions[] = {
    {u"ole", u"doc xls ppt pps vsd msg db msm msi"},
    {u"ppt", u"pps"},
    {u"jpg", u"jpeg jpe jfif thm"},
    {u"mp4", u"m4v m4a 3gp"},
    {u"3gp", u"mp4"},
    {u"mkv", u"mka"},
    {u"mpg", u"mpeg vob"},
    {u"mts", u"m2ts"},
    {u"ogg", u"oga ogv opus"},
    {u"rwl", u"rw2"},
    {u"heic", u"heif hif avif"},
    {u"tiff", u"tif nef cr2 dng gpr arw nrw orf iiq mos"},
    {u"raw", u"cr2 3fr kdc mef nef orf tif nrw srw"},
    {u"zip", u"docx xlsx pptx ppsx docm xlsm pptm vsdx odg pages numbers key jar apk epub kmz"},
    {u"pages", u"numbers key"},
    {u"gz", u"tgz"},
    {u"db", u"sqlite sqlite3"},
    {u"rtf", u"doc"},
    {u"ps-eps", u"eps"},
    {u"ps-ai", u"ai"},
    {u"ai", u"pdf"},
    {u"vcal", u"ics vcs"},
    {u"bplist", u"plist"},
    {u"dll", u"mui sys exe efi ocx sfx"},
    {u"exe", u"mui sys dll efi ocx sfx"},
    {u"html", u"htm"},
    {u"xhtml", u"html htm"},
    {u"xml", u"plist manifest vmxf config vsixmanifest gpx kml"},
    {u"xsl", u"xslt"},
};

// A Mac keeps what FAT has no room for beside a file, in one whose name begins with "._".
constexpr uint32_t kMacCompanion = 0x07160500;

constexpr uint32_t kBinaryKinds = 1; // the top of their tree

// Programs do not mind when a picture has the extension of another format, and so people do not either.
constexpr std::u16string_view kPictures[] = {u"jpg", u"jpeg", u"png", u"gif"};
constexpr cRawMark kPictureMarks[] = {{0, "\xFF\xD8\xFF|\x89PNG|GIF8|RIFF|BM|II*\0|MM\0*"}, {4, "ftyp"}};

// These begin files that have the extension of a known kind, but so does much else: nothing is recognised by
// them alone. Songs without a tag, films and pieces of them, archives, old documents, databases.
constexpr cRawMark kWeakMarks[] = {
    {0, "\xFF\xFA|\xFF\xF3|\xFF\xF2|\xFF\xE3|\xFF\xE2|APETAGEX"},
    {4, "moov|wide|free|skip|pnot|styp|sidx|uuid"},
    {0, "\x47\x40|\0\0\1"},
    {4, "\x47\x40|\x47\x1F\xFF"},
    {0, "PK|\xC5\xD0\xD3\xC6|\xDB\xA5|\x31\xBE\0\0|\x09\0\4\0|\x09\2\6\0|\x09\4\6\0"},
    {0, "CMMM|\xCF\x9A\x57\x13|\0\6\x15\x61"},
};

// Extensions of binary kinds that plain text has too.
constexpr std::u16string_view kTextsToo[] = {u"doc", u"xls", u"msg", u"ps", u"dxf", u"key", u"so", u"plist"};

bool Has(std::span<const cRawMark> marks, cByteView start)
{
    return std::ranges::any_of(marks, [start](const cRawMark &mark) { return mark.IsIn(start); });
}

bool Fits(std::u16string_view extension, std::u16string_view detected)
{
    const auto *row =
        std::ranges::find_if(kOtherExtensions, [&](const auto &one) { return one.first == detected; });
    const std::u16string_view others = row == std::end(kOtherExtensions) ? u"" : row->second;
    const auto isIt = [&](const auto &other) { return std::ranges::equal(other, extension); };
    return !extension.empty() &&
           (extension == detected || std::ranges::any_of(std::views::split(others, u' '), isIt));
}

// Text may begin in many ways, as a letter does with any line of its head. It is in UTF-8, of which the last
// character may be cut, or in a code page with the letters of Europe.
bool IsText(cByteView start)
{
    const std::string_view text = start.Text().substr(0, start.Text().find_last_not_of('\0') + 1);
    const std::string_view whole = text.substr(0, text.size() - std::min<size_t>(text.size(), 3));
    const auto isControl = [](uint8_t byte) { return (byte < ' ' && !IsBlank(byte)) || byte == 0x7F; };
    const auto isNoLetter = [](uint8_t byte) { return byte >= 0x80 && byte < 0xC0; };
    return start.StartsWith("\xFF\xFE") || (!text.empty() && std::ranges::none_of(text, isControl) &&
                                            (std::ranges::none_of(text, isNoLetter) ||
                                             WideToUtf8Text(Utf8ToWideText(text)).starts_with(whole)));
}

} // namespace

bool IsCompatible(std::u16string_view name, std::u16string_view detectedExtension)
{
    return Fits(GetFoldedExtension(name), detectedExtension);
}

bool MayBeginWith(std::u16string_view name, cByteView start)
{
    if (name.starts_with(u"._"))
        return start.U32(0) == kMacCompanion;
    const _guardchar<char16_t> extension = GetFoldedExtension(name);
    if (std::ranges::count(kPictures, extension) > 0)
        return Has(kPictureMarks, start);
    if (extension == u"pdf") // readers do not mind what stands in front
        return start.Text().find("%PDF") != std::string_view::npos;

    // Other names are often given to a related kind: a protected .docx is an OLE document, and an .avi any
    // film.
    start = start.Sub(0, kTellingBytes);
    if (Has(kWeakMarks, start) ||
        std::ranges::any_of(FindRawType(kBinaryKinds)->GetMembers(),
                            [start](const cIRawDetectType *kind) { return kind->HasFirstMark(start); }))
        return true;
    const std::span<const cIRawDetectType> kinds = GetRawTypes();
    const auto kind = std::ranges::find_if(
        kinds, [&](const cIRawDetectType &one) { return Fits(extension, one.GetExtension()); });
    const bool isText =
        std::ranges::count(kTextsToo, extension) > 0 || (kind != kinds.end() && kind->GetTextWidth() != 0);
    return kind == kinds.end() || (isText && IsText(start));
}

} // namespace tessaro
