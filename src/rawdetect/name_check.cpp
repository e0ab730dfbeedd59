#include "rawdetect/name_check.h"

#include "base/text/letter_case.h"
#include "base/text/utf8.h"
#include "rawdetect/types/type_table.h"

#include <algorithm>
#include <ranges>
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
constexpr cRawMark kPictureMarks[] = {{0, "\xFF\xD8\xFF|\x89PNG|GIF8|RIFF|BM"}, {4, "ftyp"}};

// Films and songs without a tag begin so, too, but so does much else: nothing is recognised by them alone.
constexpr cRawMark kWeakMarks[] = {{4, "moov|wide|free|skip|pnot"}, {0, "\xFF\xFA|\xFF\xF3|\xFF\xF2"}};

std::u16string_view OtherExtensionsOf(std::u16string_view extension)
{
    const auto *row =
        std::ranges::find_if(kOtherExtensions, [&](const auto &one) { return one.first == extension; });
    return row == std::end(kOtherExtensions) ? u"" : row->second;
}

// Text may begin in many ways: a drawing with "<?xml" or "<svg", a letter with any line of its head. The
// last character may be cut.
bool IsText(cByteView start)
{
    const std::string_view text = start.Text().substr(0, start.Text().find_last_not_of('\0') + 1);
    const std::string_view whole = text.substr(0, text.size() - std::min<size_t>(text.size(), 3));
    const auto isControl = [](uint8_t byte) { return (byte < ' ' && !IsBlank(byte)) || byte == 0x7F; };
    return start.StartsWith("\xFF\xFE") || (!text.empty() && std::ranges::none_of(text, isControl) &&
                                            WideToUtf8Text(Utf8ToWideText(text)).starts_with(whole));
}

} // namespace

bool IsCompatible(std::u16string_view name, std::u16string_view detectedExtension)
{
    const _guardchar<char16_t> extension = GetFoldedExtension(name);
    const auto isIt = [&](const auto &other) { return std::ranges::equal(other, extension); };
    return !extension.empty() &&
           (extension == detectedExtension ||
            std::ranges::any_of(std::views::split(OtherExtensionsOf(detectedExtension), u' '), isIt));
}

bool MayBeginWith(std::u16string_view name, cByteView start)
{
    start = start.Sub(0, kTellingBytes);
    const auto isThere = [start](const cRawMark &mark) { return mark.IsIn(start); };
    if (name.starts_with(u"._"))
        return start.U32(0) == kMacCompanion;
    const _guardchar<char16_t> extension = GetFoldedExtension(name);
    if (std::ranges::count(kPictures, extension) > 0)
        return std::ranges::any_of(kPictureMarks, isThere);

    // Readers do not mind a byte order mark or a line break in front.
    const cByteView behind = TrimStart(start.Sub(start.StartsWith("\xEF\xBB\xBF") ? 3 : 0).Text());
    if (extension == u"pdf")
        return behind.StartsWith("%PDF");
    // Other names are often given to a related kind: a protected .docx is an OLE document, an .xls may be
    // plain text, and an .avi any film.
    return IsText(behind) || std::ranges::any_of(kWeakMarks, isThere) ||
           std::ranges::any_of(FindRawType(kBinaryKinds)->GetMembers(),
                               [&](const cIRawDetectType *kind) { return kind->HasFirstMark(start); }) ||
           std::ranges::none_of(GetRawTypes(), [&](const cIRawDetectType &kind) {
               return IsCompatible(name, kind.GetExtension());
           });
}

} // namespace tessaro
