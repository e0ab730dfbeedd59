/*
 * Builds the trees of known kinds from one table of rows and finds the kind that data is of.
 * BuildTrees links each row to its group, and GetRawTypes keeps the result for the rest of the
 * program, since groups and sieves hold pointers into it. DetectRawType picks one of three trees
 * by the content; the members right below its top are spread over sieves. A sieve drops members by
 * a few bytes and asks the others in the order of the table, and the first that accepts decides.
 * ClassifyOoxmlContentTypes enters lower down, with a text that it inflates itself.
 */
#include "rawdetect/types/type_table.h"

#include "base/codecs/decompress.h"
#include "rawdetect/types/checks.h"
#include "rawdetect/types/chunk_search.h"

#include <algorithm>
#include <array>
#include <bit>

namespace tessaro {
namespace {

namespace check = raw_check;

// Has to stay the id of the row with check::OfficeOpenXml. ClassifyOoxmlContentTypes looks that
// row up and uses the result without a test for null.
constexpr uint32_t kOfficeOpenXml = 5;

// Id, group, extensions, description, naming category, marks, check: see sRow. Kinds are tried in this order,
// and each follows its group. Saved scans hold the ids: a new kind takes a new one.
// clang-format off
constexpr cIRawDetectType::sRow kRows[] = {
    {1, 0, u"", u"$Common", 0, {}},
    {2, 1, u"cab", u"CAB archives", 0, {{0, "MSCF\0\0\0\0"}}},
    {3, 1, u"7z", u"7-zip archives", 0, {{0, "7z\xBC\xAF"}}},
    {4, 1, u"zip", u"ZIP archives", 0, {{0, "PK\3\4"}}},
    {5, 4, u"", u"DocX family documents", 0, {}, check::OfficeOpenXml},
    {6, 5, u"dotx", u"Word Document Template (dotx)", 2,
     {}, check::ContentType<"/vnd.openxmlformats-officedocument.wordprocessingml.template.main+xml">},
    {7, 5, u"xlsx", u"Excel Documents (xlsx)", 4,
     {}, check::ContentType<"/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml">},
    {8, 5, u"ppsx", u"PowerPoint SlideShow (ppsx)", 4,
     {}, check::ContentType<"/vnd.openxmlformats-officedocument.presentationml.slideshow.main+xml">},
    {9, 5, u"pptx", u"PowerPoint Presentation (pptx)", 0,
     {}, check::ContentType<"/vnd.openxmlformats-officedocument.presentationml.presentation.main+xml">},
    {10, 5, u"docm", u"Word MacroEnabled Documents (docm)", 2,
     {}, check::ContentType<"/vnd.ms-word.document.macroEnabled.main+xml">},
    {11, 5, u"ppsm", u"PowerPoint MacroEnabled SlideShow (ppsm)", 0,
     {}, check::ContentType<"/vnd.ms-powerpoint.slideshow.macroEnabled.main+xml">},
    {12, 5, u"docx", u"Word Documents (docx)", 2,
     {}, check::ContentType<"/vnd.openxmlformats-officedocument.wordprocessingml.document.main+xml">},
    {13, 5, u"xps", u"XPS Document", 0, {{30, "Metadata/Job_PT.xml"}}},
    {14, 5, u"xlsm", u"MacroEnabled Excel Documents (xlsm)", 4,
     {}, check::ContentType<"/vnd.ms-excel.sheet.macroEnabled.main+xml">},
    {15, 5, u"xltm", u"MacroEnabled Excel Templates (xltm)", 0,
     {}, check::ContentType<"/vnd.ms-excel.template.macroEnabled.main+xml">},
    {16, 5, u"xlsb", u"Binary Excel Documents (xlsb)", 0,
     {}, check::ContentType<"/vnd.ms-excel.sheet.binary.macroEnabled.main">},
    {17, 5, u"potx", u"PowerPoint Templates (potx)", 4,
     {}, check::ContentType<"/vnd.openxmlformats-officedocument.presentationml.template.main+xml">},
    {18, 5, u"potm", u"PowerPoint MacroEnabled Templates (potm)", 0,
     {}, check::ContentType<"/vnd.ms-powerpoint.template.macroEnabled.main+xml">},
    {19, 4, u"odt", u"Open Document Text", 6, {{30, "mimetypeapplication/vnd.oasis.opendocument.text"}}},
    {20, 4, u"ods", u"Open Document Spreadsheet", 6,
     {{30, "mimetypeapplication/vnd.oasis.opendocument.spre"}}},
    {21, 4, u"odp", u"Open Document Presentation", 6,
     {{30, "mimetypeapplication/vnd.oasis.opendocument.presentation"}}},
    {22, 4, u"jar", u"Java Archive", 0, {{30, "META-INF/"}}},
    {23, 4, u"xps", u"XPS Document", 0, {{30, "Metadata/Job_PT.xml"}}},
    {24, 4, u"pages", u"Pages Document files", 0, {{30, "QuickLook/"}}},
    {25, 1, u"rar", u"RAR archives", 0, {{0, "Rar!"}}},
    {26, 1, u"ole", u"OLE Documents", 0, {{0, "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1"}}, check::CompoundFile},
    {27, 26, u"doc", u"Word Documents", 0, {}, check::Ole<eOleKind::Word>},
    {28, 26, u"xls", u"Excel Documents", 0, {}, check::Ole<eOleKind::Excel>},
    {29, 26, u"ppt", u"PowerPoint Documents", 0, {}, check::Ole<eOleKind::PowerPoint>},
    {30, 26, u"db", u"Thumbnails", 0, {}, check::Ole<eOleKind::Thumbnails>},
    {31, 26, u"msi", u"Microsoft Software Installers", 0, {}, check::Ole<eOleKind::Installer>},
    {32, 26, u"hwp", u"Hancom Office Documents (HWP)", 0, {}, check::Ole<eOleKind::Hancom>},
    {33, 26, u"jtd", u"Justsystem Text Documents (JTD)", 0, {}, check::Ole<eOleKind::JustSystem>},
    {34, 26, u"jtdc", u"Justsystem Text Documents (Compressed)", 0,
     {}, check::Ole<eOleKind::JustSystemCompressed>},
    {35, 26, u"msg", u"Outlook Email Messages (MSG)", 0, {}, check::Ole<eOleKind::Message>},
    {36, 26, u"suo", u"MSVS Solution User Options", 0, {}, check::Ole<eOleKind::SolutionOptions>},
    {37, 1, u"", u"Windows executables", 0, {{0, "MZ"}}, check::WindowsImage},
    {38, 37, u"exe", u"Windows Executables", 6, {}, check::WindowsProgram},
    {39, 37, u"dll", u"Windows DLL", 6, {}, check::WindowsLibrary},
    {40, 1, u"", u"RIFF files", 0, {{0, "RIFF"}}, check::Riff},
    {41, 40, u"wav", u"WAV Audio", 0, {{8, "WAVEfmt "}}},
    {42, 40, u"ani", u"Simple Animation (ani)", 0, {{8, "ACONanih"}}},
    {43, 40, u"avi", u"Video Files (avi)", 0, {{8, "AVI LIST"}}},
    {44, 1, u"", u"MOV files", 0, {{4, "ftyp|mdat"}}, check::IsoMedia},
    {45, 44, u"3gp", u"3GP Video Files", 0, {}, check::ThirdGeneration},
    {46, 44, u"mov", u"Movie Files (mov)", 0, {}, check::QuickTime},
    {47, 44, u"mp4", u"Movie Files (mp4)", 0, {{8, "isom|iso4|mp41|mp42|avc1|M4V |XAVC|MSNV|dash"}}},
    {48, 44, u"cr3", u"CANON Raw Photos (cr3)", 0, {{8, "crx "}}},
    {49, 44, u"heic", u"High Efficiency Image (heic)", 0,
     {{8, "heic|heis|heix|mif1|mif2|msf1"}, {12, "\0\0\0\0"}}},
    {50, 1, u"mp3", u"MP3 Audio", 0, {{0, "ID3|\xFF\xFB"}}, check::Mp3},
    {51, 1, u"s3m", u"ScreamTracker Audio", 0, {{28, "\x1A\x10\0\0|\x1A\x11\0\0"}, {44, "SCRM"}}},
    {52, 1, u"dwg", u"DWG files", 0, {{0, "AC10"}, {4, "09|12|14|15|18|21|24|27|32"}, {6, "\0\0"}}},
    {53, 1, u"ps", u"Adobe Postscript", 0, {{0, "%!PS-Ado"}}},
    {54, 53, u"ps-ai", u"Adobe Illustrator Postscript", 0, {}, check::IllustratorPostScript},
    {55, 53, u"ps-eps", u"Adobe Encapsulated Postscript (plain)", 0, {{14, " EPSF-"}}},
    {56, 1, u"eps", u"Adobe Encapsulated Postscript (EPS)", 0, {{32, "%!PS-Ado|PS-Adobe"}}, check::BinaryEps},
    {57, 1, u"ogg", u"Ogg files", 0, {{0, "OggS\0\2\0\0"}}},
    {58, 1, u"indd", u"Adobe InDesign (INDD)", 0, {{16, "DOCUMENT"}, {4112, "DOCUMENT"}}},
    {59, 1, u"xdw", u"Xerox DocuWork (XDW)", 0, {{0, "\x60\x0E\x82\x01\x07\x80\x03\0"}}},
    {60, 1, u"", u"ELF Executables", 0, {{0, "\177ELF"}, {4, "\1|\2"}, {5, "\1\1\0"}}},
    {61, 60, u"elf", u"ELF Executables", 0, {{16, "\2\0|\3\0"}}, check::ElfProgram},
    {62, 60, u"so", u"ELF Shared Objects", 0, {{16, "\3\0"}}},
    {63, 1, u"macho", u"Mac Executable", 0, {{0, "\xCA\xFE\xBA\xBE"}}, check::MachO},
    {64, 1, u"jpg thm", u"JPEG Images", 6, {{0, "\xFF\xD8\xFF"}}, check::Jpeg},
    {65, 1, u"png", u"PNG Images", 0, {{0, "\x89PNG\r\n\x1A\n"}}},
    {66, 1, u"xcf", u"GIMP XCF Images", 0, {{0, "gimp xcf file"}}},
    {67, 1, u"psd", u"Photoshop PSD Images", 0, {{0, "8BPS\0\1\0\0"}}},
    {68, 1, u"accdb", u"Microsoft Access Database (accdb)", 0, {{4, "Standard ACE "}}},
    {69, 1, u"mdb", u"Microsoft Access Database (mdb)", 0, {{4, "Standard Jet "}}},
    {70, 1, u"", u"Advanced Systems Format (asf)", 0,
     {{0, "\x30\x26\xB2\x75\x8E\x66\xCF\x11\xA6\xD9\x00\xAA\x00\x62\xCE\x6C"}}, check::Asf},
    {71, 70, u"wma", u"Windows Media Audio", 0, {{0, "\2"}}},
    {72, 70, u"wmv", u"Windows Media Video", 0, {{0, "\3"}}},
    {73, 1, u"mts", u"MPEG Video Transport Streams (MTS)", 0,
     {{4, "\x47\x40\0"}, {8, "\0\0\xB0\x11"}, {196, "\x47"}, {388, "\x47"}}, check::TransportStream},
    {74, 1, u"m2t", u"MPEG-2 Video Transport (M2T)", 0, {{0, "\x47\x48\x10\x1D\0\0\1\xE0"}}},
    {75, 1, u"mpg", u"MPEG Video Files", 0, {{0, "\0\0\1\xB3|\0\0\1\xBA"}}, check::Mpeg},
    {76, 1, u"dxf", u"Drawing eXchange Format (DXF)", 0, {{0, " |0"}}, check::Dxf},
    {77, 1, u"pdf", u"PDF Documents", 0, {{0, "%PDF-"}}, check::Pdf},
    {78, 77, u"ai", u"Adobe Illustrator Documents", 0, {}, check::IllustratorPdf},
    {79, 1, u"djvu", u"DJVU Documents", 0, {{0, "AT&TFORM"}}},
    {80, 1, u"chm", u"Compiled HTML Help files (chm)", 0, {{0, "ITSF"}}, check::Chm},
    {81, 1, u"deb", u"Debian Packages", 0, {{0, "!<arch>\ndebian-b"}}},
    {82, 1, u"lib", u"Code Libraries", 0, {{0, "!<arch>\n/       "}}},
    {83, 1, u"bmp", u"BMP Images", 0, {{0, "BM"}, {6, "\0\0\0\0"}, {26, "\1\0"}}, check::Bmp},
    {84, 1, u"gif", u"GIF Images", 0, {{0, "GIF87a|GIF89a"}}},
    {85, 1, u"tiff tif", u"Tagged Image Format (tiff)", 4,
     {{0, "II*\0|IIRO|IIRS|MM\0*|MMOR|MMSR"}}, check::Tiff},
    {86, 85, u"raw", u"Camera Raw Photos", 6, {{0, "\0|\1|\2"}}},
    {87, 86, u"nef nrw", u"Nikon Raw Photos", 6, {{1, "Nikon"}}},
    {88, 86, u"erf", u"EPSON Raw Photos", 6, {{1, "EPSON"}}},
    {89, 86, u"dng", u"Digital Negative Photos (dng)", 6, {{1, "LEICA|Ricoh"}}},
    {90, 86, u"pef", u"Pentax Raw Photos", 6, {{1, "AOC"}}},
    {91, 86, u"orf", u"OLYMPUS Raw Photos", 6, {}, check::Never},
    {92, 86, u"cr2", u"CANON Raw Photos", 6, {}, check::Never},
    {93, 86, u"srw", u"SAMSUNG Raw Photos", 6, {}, check::Never},
    {94, 86, u"arw", u"SONY Raw Photos", 6, {}, check::Never},
    {95, 86, u"kdc", u"KODAK Raw Photos", 6, {}, check::Never},
    {96, 1, u"mkv", u"Matroska Video Files (MKV)", 0, {{0, "\x1A\x45\xDF\xA3"}}, check::Matroska},
    {97, 1, u"ds_store", u"Apple Folder Configuration", 0, {{0, "\0\0\0\1Bud1"}}},
    {98, 1, u"icns", u"Apple Icons Collection", 0, {{0, "icns"}}, check::Icns},
    {99, 1, u"gz", u"GZip Archives", 0, {{0, "\x1F\x8B\x08"}, {3, "\0|\x08"}}},
    {100, 1, u"jww", u"JWW CAD", 0, {{0, "JwwData."}}},
    {101, 1, u"mxf", u"Material Exchange Format", 0, {{0, "\x06\x0E\x2B\x34\2\5\1\1"}, {28, "\0\0\0\0"}}},
    {102, 1, u"wim", u"Windows Installation files (WIM)", 0, {{0, "MSWIM\0\0\0"}}},
    {103, 1, u"bim", u"RealTime Camera Metadata (BIM)", 0, {{56, "\x1C./RealTimeMetaCameraMet"}}},
    {104, 1, u"dsk", u"Disk images", 0, {{508, "\0\0\x55\xAA"}}, check::DiskImage},
    {105, 1, u"vhdx", u"Microsoft VHDX virtual disks", 0, {{0, "vhdxfile"}}},
    {106, 1, u"e01", u"EnCase E01 files", 0, {{0, "EVF\x09"}, {12, "\0hea"}}},
    {107, 1, u"vhd", u"Microsoft VHD virtual disks", 0, {{0, "conectix"}}},
    {108, 1, u"vmdk", u"VMware VMDK virtual disks", 0, {{0, "KDMV\1\0\0\0"}}},
    {109, 1, u"lnk", u"Microsoft link files", 0, {{4, "\x01\x14\x02\0\0\0\0\0\xC0\0\0\0\0\0\0\x46"}}},
    {110, 1, u"crw", u"Canon CRW files", 0, {{0, "II\x1A\0\0\0HEAPCCDR\2\0"}}},
    {111, 1, u"raf", u"Fujifilm RAF files", 6, {{0, "FUJIFILMCCD-RAW "}}},
    {112, 1, u"rwl", u"Panasonic RWL files", 0, {{0, "IIU\0\x18\0\0\0"}}},
    {113, 1, u"x3f", u"X3F Raw photos", 0, {{0, "FOVb"}, {4, "\1\0|\2\0"}}},
    {114, 1, u"mrw", u"MRW Raw Photos", 0, {{0, "\0MRM|\0MRI"}}},
    {115, 1, u"db", u"SQLite databases", 0, {{0, "SQLite forma"}}},
    {116, 1, u"bplist", u"Binary properties lists", 0, {{0, "bplist00"}}},
    {117, 1, u"jwc", u"JW CAD Data", 0, {{0, "jw_cad(c)dat"}}},
    {118, 1, u"lzh", u"LZH Archives", 0, {{2, "-lh5-"}}},
    {119, 1, u"pst", u"PST database", 0, {{0, "!BDN"}, {8, "SM"}}},
    {120, 1, u"ost", u"OST database", 0, {{0, "!BDN"}, {8, "SO"}}},
    {121, 1, u"r3d", u"REDCODE Video files", 6, {{4, "RED2\x05\x10R2"}}},

    {2000, 0, u"", u"$TextFiles", 0, {}},
    {2001, 2000, u"xml", u"XML Files", 0, {{0, "<?xml|\xEF\xBB\xBF<?xml"}}},
    {2002, 2001, u"xsd", u"XML Schema Definitions", 0, {}, check::XmlRoot<"xs:schema">},
    {2003, 2001, u"xsl", u"XML Style Definitions", 0, {}, check::XmlRoot<"xsl:stylesheet">},
    {2004, 2001, u"manifest", u"Application Manifest Files", 0, {}, check::XmlRoot<"assembly">},
    {2005, 2001, u"contact", u"Contact Files", 6, {}, check::XmlRoot<"c:contact">},
    {2006, 2001, u"fb2", u"Electronic Books (fb2)", 6, {}, check::XmlRoot<"FictionBook">},
    {2007, 2001, u"svg", u"SVG graphics", 0, {}, check::Svg},
    {2008, 2001, u"xhtml", u"HTML Files (XML)", 2, {}, check::Xhtml},
    {2009, 2000, u"rtf", u"Rich Text Documents (rtf)", 0, {{0, "{\\rtf1\\"}}},
    {2010, 2000, u"html htm", u"HTML Files", 2, {{0, "<| |\t|\r|\n|\xEF\xBB\xBF"}}, check::Html},
    {2011, 2000, u"eml", u"Email Messages (EML)", 6, {{0, "From|X-From|Re|\xEF\xBB\xBF"}}, check::Mail},
    {2012, 2000, u"reg", u"Registry Keys", 0, {{0, "REGEDIT4|\xEF\xBB\xBFREGEDIT4"}}},
    {2013, 2000, u"wpl", u"Media PlayList Files", 0, {{0, "<?wpl|\xEF\xBB\xBF<?wpl"}}},
    {2014, 2000, u"sh", u"Shell Scripts", 0, {{0, "#!/bin/sh|#!/bin/bash|#! /bin/sh|#! /bin/bash"}}},
    {2015, 2000, u"pl", u"Perl Scripts", 0, {{0, "#!/usr/bin/perl|#! /usr/bin/perl"}}},
    {2016, 2000, u"vcf", u"vCard Files", 6, {{0, "BEGIN:VCARD"}}},
    {2017, 2000, u"vcal", u"vCalendar Files", 0, {{0, "BEGIN:VCALEN"}}},
    {2018, 2000, u"vmdkt", u"VMware VMDK text descriptor files", 0, {{0, "# Disk Descripto"}}},

    {1000, 0, u"", u"$UnicodeTextFiles", 0, {}},
    {1001, 1000, u"xml", u"XML Files (Unicode)", 0, {{0, "\xFF\xFE<\0?\0x\0m\0l\0"}}},
    {1002, 1001, u"xsd", u"XML Schema Definitions (Unicode)", 0, {}, check::WideXmlRoot<"xs:schema">},
    {1003, 1001, u"xsl", u"XML Style Definitions (Unicode)", 0, {}, check::WideXmlRoot<"xsl:stylesheet">},
    {1004, 1001, u"manifest", u"Application Manifest Files (Unicode)", 0, {}, check::WideXmlRoot<"assembly">},
    {1005, 1000, u"reg", u"Registry Keys (Unicode)", 0, {{0, "\xFF\xFE"}}, check::WideRegistry},
};
// clang-format on

using cMembers = std::span<const cIRawDetectType *const>;

// Nearly no sector begins a file, and it would be slow to show each to all the kinds. A few of its bytes rule
// out almost all of them at once.
class cSieve {
public:
    // Each member has one bit of a uint64_t, so a sieve can hold no more than this; a shift by 64
    // would be undefined. The table has 63 rows right below group 1, which still fit into one
    // sieve. One more fills it, and the next after that makes MakeSieves begin a second.
    static constexpr size_t kMostMembers = 64;

    // Asks every member about all 256 bytes at each of the places once, so that Detect needs only
    // a look-up for each place. The table takes 9 * 256 entries of 8 bytes, about 18 KB for a
    // sieve. At place 0 the entry for 'P' has the bit of "zip", whose mark begins with "PK", but
    // not that of "7z". It also has the bit of "lzh", whose mark begins at 2 and so allows any
    // byte at 0.
    explicit cSieve(cMembers members) : members_(members)
    {
        for (size_t i = 0; i < kPlaces.size(); ++i) {
            for (size_t byte = 0; byte < 256; ++byte)
                possible_[i][byte] = MembersThatAllow(kPlaces[i], static_cast<uint8_t>(byte));
        }
    }

    sRawMatch Detect(cByteView data, cChunkSearch &search) const
    {
        // Begins with all bits set, even those that have no member. The first entry clears the
        // latter, because MembersThatAllow sets bits only for members that exist; without that,
        // the index below could run past the end of members_.
        uint64_t left = UINT64_MAX;
        for (size_t i = 0; i < kPlaces.size(); ++i)
            left &= possible_[i][data.U8(kPlaces[i])];
        // Takes the lowest bit first and then clears it: with 10100 in binary, member 2 is asked,
        // 10000 is left, and then member 4 is asked. Low bits are early rows, so this keeps the
        // order of the table, on which the result depends when two kinds accept the same data.
        for (; left != 0; left &= left - 1) {
            const sRawMatch match =
                members_[static_cast<size_t>(std::countr_zero(left))]->Detect(data, search);
            if (match.type != 0)
                return match;
        }
        return {};
    }

private:
    // The offsets that are looked at first. A type without a fixed byte at any of them would be shown every
    // sector.
    static constexpr std::array<uint32_t, 9> kPlaces = {0, 2, 3, 4, 16, 28, 32, 56, 510};

    // Bit i stands for members_[i]. Only the marks of the member's own row count here, not its
    // check or its members. A clear bit therefore proves that the member can't accept, while a set
    // one only means that Detect has to be asked.
    uint64_t MembersThatAllow(uint32_t place, uint8_t byte) const
    {
        // The bool is widened to 64 bits before the shift. As an int it could not be shifted to
        // the bits from 32 on.
        uint64_t bits = 0;
        for (size_t i = 0; i < members_.size(); ++i)
            bits |= uint64_t{members_[i]->Allows(place, byte)} << i;
        return bits;
    }

    // Only a view of the list in the group's cIRawDetectType. It stays valid because the trees
    // live as long as the program and get no more members once BuildTrees is done; a later
    // AddChild could move that list.
    cMembers members_;
    std::array<std::array<uint64_t, 256>, kPlaces.size()> possible_; // a bit for each member
};

// The id has to be in the table, since the result of FindRawType is used without a test. The top
// itself is not part of any sieve, only the members right below it are; finer kinds are reached
// through their Detect.
std::vector<cSieve> MakeSieves(uint32_t topId)
{
    std::vector<cSieve> sieves;
    for (cMembers left = FindRawType(topId)->GetMembers(); !left.empty();) {
        // Cuts the members into runs without changing their order: 100 of them would make one
        // sieve of 64 and one of 36. A group without members gives no sieve, and so never a match.
        const size_t count = std::min(left.size(), cSieve::kMostMembers);
        sieves.emplace_back(left.first(count));
        left = left.subspan(count);
    }
    return sieves;
}

// Makes an object of each row and enters it with its group. The objects refer to their rows
// instead of copying them, which works because kRows lasts as long as the program. This must not
// use GetRawTypes or FindRawType: they would enter the initialization of the static list that is
// waiting for this result.
std::vector<cIRawDetectType> BuildTrees()
{
    // All objects have to exist before the first link is made, because AddChild stores the address
    // of the member. Adding them one by one in the loop below could move the earlier ones and
    // leave those addresses dangling.
    std::vector<cIRawDetectType> types(std::begin(kRows), std::end(kRows));
    for (size_t i = 0; i < types.size(); ++i) {
        // A group other than 0 has to be the id of a row, since what find returns is used without
        // a test. Members are entered in the order of the table, and that order decides: an ELF
        // file with "\3\0" at 16 has the mark of "elf" and of "so", and only because "elf" is
        // asked first can its check pick out the programs. In the same way "exe" comes before
        // "dll".
        if (kRows[i].group != 0)
            std::ranges::find(types, kRows[i].group, &cIRawDetectType::GetId)->AddChild(types[i]);
    }
    // The vector is moved out, or built in place, so its elements keep their addresses. A copy
    // would hold members that point into the vector that is destroyed here.
    return types;
}

} // namespace

// The trees are built at the first call, and C++ lets just one thread do that while others wait.
// The list isn't changed afterwards, so pointers to its elements can be kept and compared for as
// long as the program runs.
std::span<const cIRawDetectType> GetRawTypes()
{
    static const std::vector<cIRawDetectType> types = BuildTrees();
    return types;
}

// Gives null for an id that no row has. The search goes through the rows one by one, as the ids
// aren't sorted: those from 2000 on stand before those from 1000 on.
const cIRawDetectType *FindRawType(uint32_t id)
{
    const std::span<const cIRawDetectType> types = GetRawTypes();
    const auto found = std::ranges::find(types, id, &cIRawDetectType::GetId);
    return found == types.end() ? nullptr : &*found;
}

// Gives the finest kind that the data is of, or an empty match with type 0. Only the tree for the
// given content is searched, so data passed with the wrong content isn't recognized by the kinds
// of another tree.
sRawMatch DetectRawType(eRawContent content, cByteView data, cChunkSearch &search)
{
    // The value of content is the index here, so the order has to follow eRawContent: 0 searches
    // below row 1, 1 below row 1000 and 2 below row 2000. A further value would need an entry of
    // its own. The sieves are made once, at the first call, which also builds the trees if nothing
    // has yet.
    static const std::array<std::vector<cSieve>, 3> sieves = {MakeSieves(1), MakeSieves(1000),
                                                              MakeSieves(2000)};
    // The sieves follow the order of the table too, so an early row goes before a later one even
    // when the two are in different sieves.
    for (const cSieve &sieve : sieves[static_cast<size_t>(content)]) {
        const sRawMatch match = sieve.Detect(data, search);
        if (match.type != 0)
            return match;
    }
    return {};
}

// Gives the extension for an Office file from its deflated content types, such as u"docx" when
// they name the main part of a Word document, or an empty view when no member accepts them. The
// view points into the literals of kRows, so it outlives the buffers used here.
std::u16string_view ClassifyOoxmlContentTypes(cByteView deflated, uint64_t inflatedSize)
{
    // The stated size comes from outside and is only an upper bound for the buffer;
    // kMostContentTypes limits what is allocated, however much is claimed.
    std::vector<uint8_t> text(std::min(inflatedSize, kMostContentTypes));
    // Cuts the buffer to what was really inflated, so that the members don't search the zeros
    // behind it. When nothing comes out, they get an empty text.
    text.resize(InflateAll(deflated, text, eDeflate::Raw));
    // No MoveTo is needed: the offset begins at 0, so places in the source and in the text are the
    // same. One object serves all members because they are all given this one text.
    cChunkSearch search;
    // Asks the members directly and not the group, whose check expects a ZIP entry and inflates
    // it. The text here is already what that check would hand on to them. They are asked in the
    // order of the table, and the first that accepts names the extension.
    for (const cIRawDetectType *member : FindRawType(kOfficeOpenXml)->GetMembers()) {
        if (member->Detect(text, search).type != 0)
            return member->GetExtension();
    }
    return {};
}

} // namespace tessaro
