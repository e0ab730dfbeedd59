/*
 * Sorts file names into kinds by their extension alone, without looking at the file. The first
 * lookup turns a table of space-separated lists into a hash map, which later calls share. A lookup
 * folds the extension of the name and needs an exact match; whatever is not found counts as a
 * plain File.
 */
#include "gui/look/file_kinds.h"

#include "base/text/letter_case.h"

#include <ranges>
#include <unordered_map>

namespace tessaro {
namespace {

// One space between two extensions: a second one would enter an empty extension into the map.
constexpr std::pair<eFileKind, std::u16string_view> kExtensions[] = {
    {eFileKind::Archive, u"arj zip rar 7z gz tar bz2 bzip2 cab gzip tbz tbz2 tgz wim xar xz z"},
    {eFileKind::Audio, u"aac flac wav mp3 wma m4a m4p ogg oga wox s3m"},
    {eFileKind::Document,
     u"doc xls ppt docx xlsx pptx odt ods odp pdf rtf html htm xml wps sxw txt fb2 jtd hwp cell show"},
    {eFileKind::Executable, u"exe dll bat sh pl php so dylib"},
    {eFileKind::Image, u"bmp ico cur tif tiff jpg jpeg jp2 psd png gif crw cr2 cr3 heic dng nef nrw pef icns "
                       u"tga xcf j2k jpf mos iiq eip raf raw rwl rw2 srw arw sr2 mrw orf x3f ppm pbm pcx ai "
                       u"ps-ai erf kdc 3fr mef gpr"},
    {eFileKind::Video, u"avi aaf 3gp flv m4v mp4 mkv mov mpeg mpg wmv ogv mj2 mts m2t"},
    {eFileKind::DiskImage, u"dsk vhd vhdx vmdk e01 img dmg aff4 ex01 qcow vdi vymsp"},
};

} // namespace

eFileKind GetFileKindByExtension(std::u16string_view name)
{
    // The keys are views into the literals above, which last as long as the program. An extension
    // listed twice keeps the kind that comes first, as emplace does not overwrite.
    static const auto kinds = [] {
        std::unordered_map<std::u16string_view, eFileKind> byExtension;
        for (const auto &[kind, extensions] : kExtensions) {
            for (const auto extension : std::views::split(extensions, u' '))
                byExtension.emplace(std::u16string_view(extension.begin(), extension.end()), kind);
        }
        return byExtension;
    }();
    const auto found = kinds.find(GetFoldedExtension(name));
    return found == kinds.end() ? eFileKind::File : found->second;
}

} // namespace tessaro
