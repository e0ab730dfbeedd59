#include "rawdetect/name_check.h"

#include "base/text/letter_case.h"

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
    {u"mp4", u"m4v m4a"},
    {u"mkv", u"mka"},
    {u"mpg", u"mpeg vob"},
    {u"mts", u"m2ts"},
    {u"ogg", u"oga ogv opus"},
    {u"rwl", u"rw2"},
    {u"heic", u"heif hif avif"},
    {u"tiff", u"tif nef cr2 dng gpr arw nrw orf iiq mos"},
    {u"raw", u"cr2 3fr kdc mef nef orf tif nrw srw"},
    {u"zip", u"docx xlsx pptx docm xlsm pptm vsdx odg pages numbers key jar apk epub kmz"},
    {u"pages", u"numbers key"},
    {u"gz", u"tgz"},
    {u"db", u"sqlite"},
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

} // namespace

bool IsCompatible(std::u16string_view name, std::u16string_view detectedExtension)
{
    const _guardchar<char16_t> extension = GetFoldedExtension(name);
    if (extension.empty())
        return false;
    const auto *row = std::ranges::find_if(kOtherExtensions,
                                           [&](const auto &one) { return one.first == detectedExtension; });
    const auto isIt = [&](const auto &other) { return std::ranges::equal(other, extension); };
    return extension == detectedExtension ||
           (row != std::end(kOtherExtensions) &&
            std::ranges::any_of(std::views::split(row->second, u' '), isIt));
}

} // namespace tessaro
