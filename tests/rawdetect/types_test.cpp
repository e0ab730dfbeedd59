/*
 * Checks how the built-in kinds are told by content. Small builders patch samples or bare magic
 * numbers into files, six functions pair such data with the expected id, where 0 means that
 * nothing was recognised, and AllCases joins them, padded to whole sectors. One test runs them
 * through a detector and demands that they cover the table of kinds; another damages them and
 * compares two ways of detection. The others check the sizes taken from headers and the lookups by
 * extension and id.
 */
#include "rawdetect/raw_detect.h"
#include "rawdetect/types/type_table.h"
#include "support/samples.h"

#include <gtest/gtest.h>

#include <set>

namespace tessaro {
namespace {

struct sCase {
    std::string data;
    uint32_t type;
};

std::string At(size_t place, const std::string &bytes) { return Patched("", {{place, bytes}}); }
// A local file header of ZIP has 30 fixed bytes, and the name of the entry follows them.
std::string ZipOf(const std::string &name) { return Patched("PK\3\4", {{30, name}}); }

// An Office document whose content types are deflated as one stored block.
std::string OfficeOf(const std::string &type)
{
    const std::string text = "<Types><Override ContentType=\"application/vnd." + type + "\"/></Types>";
    // The 1 marks the last block, of the stored type; then come the length and its complement, two
    // bytes each. A text of 71 bytes, as for ms-package.xps, begins with 01 47 00 B8 FF and makes
    // 76 bytes packed.
    const std::string packed = "\1" + LittleEndian(text.size(), 2) + LittleEndian(~text.size(), 2) + text;
    // Offset 8 holds the method, here deflate, 18 the packed size, 22 the unpacked size and 26 the
    // length of the name, 0x13 for its 19 characters.
    return Patched(ZipOf("[Content_Types].xml" + packed), {{8, "\x08"},
                                                           {18, LittleEndian(packed.size(), 4)},
                                                           {22, LittleEndian(text.size(), 4)},
                                                           {26, "\x13"}});
}

// Renames the stream WordDocument of a.doc. A length of 0 asks for the right one, in bytes and
// with the terminator: 10 for Book. A stated 12 does not fit that name, and the file then counts
// as 26 instead of 28.
std::string OleOf(std::u16string_view stream, size_t length = 0)
{
    std::string file = Sample("a.doc");
    // A directory entry begins with its name, in a field of 64 bytes, and the length follows. The
    // sample has to contain this name, as both patches are placed relative to it.
    const size_t at = file.find(Wide(u"WordDocument"));
    return Patched(file, {{at, Wide(stream) + Literal("\0\0")},
                          {at + 64, LittleEndian(length != 0 ? length : 2 * stream.size() + 2, 2)}});
}

// Just behind the beginning of this object.
std::string CutAsfHeader(const std::string &object)
{
    // Offset 16 holds the size of the whole ASF header, behind its GUID. The new size ends it 30
    // bytes into the object, 6 past the object's own GUID and size.
    return Patched(Sample("a.wma"), {{16, LittleEndian(Sample("a.wma").find(object) + 30, 8)}});
}

// The text at 240 decides between kinds of raw photos: EPSON gives 88, while an unknown one such
// as other gives 86.
std::string PhotoWithNote(const std::string &note) { return Patched(Sample("a.nef"), {{240, note}}); }
std::string XmlOf(const std::string &rest) { return "<?xml version=\"1.0\"?>\r\n" + rest; }
std::string WideXmlOf(const std::u16string &rest)
{
    return Wide(u"\uFEFF<?xml version=\"1.0\"?>\r\n" + rest);
}

std::vector<sCase> WrittenByTools()
{
    const std::map<std::string, uint32_t> types = {
        {"a.cab", 2},      {"a.7z", 3},       {"large.zip", 4},   {"a.docx", 12},      {"a.odt", 19},
        {"a.ole", 26},     {"a.doc", 27},     {"a.xls", 28},      {"thumbs.db", 30},   {"a.msi", 31},
        {"a.exe", 38},     {"a.dll", 38},     {"a.wav", 41},      {"a.avi", 43},       {"a.3gp", 45},
        {"a.mov", 46},     {"a.mp4", 47},     {"lame.mp3", 50},   {"tagged.mp3", 50},  {"a.ps", 55},
        {"a.ogg", 57},     {"a.elf", 61},     {"a.so", 62},       {"plain.jpg", 64},   {"a.png", 65},
        {"a.wma", 71},     {"a.wmv", 72},     {"a.mts", 73},      {"a.mpg", 75},       {"a.pdf", 77},
        {"a.djvu", 79},    {"a.deb", 81},     {"a.lib", 82},      {"a.bmp", 83},       {"a.gif", 84},
        {"first.tif", 85}, {"last.tif", 85},  {"a.nef", 87},      {"a.mkv", 96},       {"a.icns", 98},
        {"a.gz", 99},      {"head.mxf", 101}, {"a.wim", 102},     {"head.dsk", 104},   {"head.vhdx", 105},
        {"head.e01", 106}, {"head.vhd", 107}, {"head.vmdk", 108}, {"a.raf", 111},      {"a.sqlite", 115},
        {"a.lzh", 118},    {"a.r3d", 121},    {"wide.xml", 1001}, {"a.contact", 2005}, {"a.fb2", 2006},
        {"a.html", 2010},  {"a.eml", 2011},   {"a.vcf", 2016},    {"a.vmdkt", 2018}};
    std::vector<sCase> cases;
    for (const auto &[name, type] : types)
        cases.push_back({Sample(name), type});
    return cases;
}

std::vector<sCase> Archives()
{
    const std::string open = "openxmlformats-officedocument.";
    return {
        {OfficeOf(open + "wordprocessingml.template.main+xml"), 6},
        {OfficeOf(open + "spreadsheetml.sheet.main+xml"), 7},
        {OfficeOf(open + "presentationml.slideshow.main+xml"), 8},
        {OfficeOf(open + "presentationml.presentation.main+xml"), 9},
        {OfficeOf("ms-word.document.macroEnabled.main+xml"), 10},
        {OfficeOf("ms-powerpoint.slideshow.macroEnabled.main+xml"), 11},
        {OfficeOf("ms-excel.sheet.macroEnabled.main+xml"), 14},
        {OfficeOf("ms-excel.template.macroEnabled.main+xml"), 15},
        {OfficeOf("ms-excel.sheet.binary.macroEnabled.main"), 16},
        {OfficeOf(open + "presentationml.template.main+xml"), 17},
        {OfficeOf("ms-powerpoint.template.macroEnabled.main+xml"), 18},
        {OfficeOf("ms-package.xps"), 4},
        {Patched(Sample("a.docx"), {{18, "\xF0\xFF\xFF\xFF"}}), 4}, // a packed size that wraps in 32 bits
        {Patched(Sample("a.docx"), {{24, "\1"}}), 4},
        {ZipOf("word/numbering.xml"), 12},
        {ZipOf("xl/worksheets/sheet1.xml"), 7},
        {ZipOf("mimetypeapplication/vnd.oasis.opendocument.spreadsheet-template"), 20},
        {ZipOf("mimetypeapplication/vnd.oasis.opendocument.presentation"), 21},
        {ZipOf("META-INF/"), 22},
        {ZipOf("Metadata/Job_PT.xml"), 23},
        {ZipOf("QuickLook/"), 24},
        {"Rar!\x1A", 25},
        {OleOf(u"PowerPoint Document"), 29},
        {OleOf(u"Book"), 28},
        {OleOf(u"Book", 12), 26},
        {OleOf(u"\5HwpSummaryInformation"), 32},
        {OleOf(u"\4JSRV_SummaryInformation"), 33},
        {OleOf(u"JSCompDocument"), 34},
        {OleOf(u"__nameid_version1.0"), 35},
        {OleOf(u"ProjInfoEx"), 36},
        {Sample("a.doc").substr(0, 1024), 26},
        {Patched(Sample("a.doc"), {{30, "\x11"}}), 0},
        {"\x1F\x8B\x08\x04", 0},
    };
}

// The character @ at 60 is the number 64, where the PE header lies. Byte 87 is the high byte of
// its characteristics, in which 0x20 marks a DLL. The program headers of the ELF sample begin at
// 64 and take 56 bytes each; type 3 there turns 62 into 61.
std::vector<sCase> Programs()
{
    return {
        {Patched("MZ", {{60, "@"}, {64, "PE"}, {87, "\x20"}}), 39},
        {Patched("MZ", {{60, "@"}, {64, "PE"}}), 0},
        {Patched("MZ", {{60, "\xF0\1"}, {496, "PE"}}), 0},
        {Patched(Sample("a.elf"), {{16, "\1"}}), 0},
        {Patched(Sample("a.so"), {{64, "\3"}}), 61},          // it names a loader
        {Patched(Sample("a.so"), {{64 + 7 * 56, "\3"}}), 62}, // behind its 7 entries
        {Literal("\xCA\xFE\xBA\xBE\0\0\0\2"), 63},
        {Literal("\xCA\xFE\xBA\xBE\0\0\0\x34"), 0},
        {Patched("\x33\xC0\x8E\xD0", {{510, "\x55\xAA"}}), 104},
        {Patched("\xEB\x52\x90NTFS", {{510, "\x55\xAA"}}), 0},
    };
}

// DOCUMENT has to stand at both 16 and 4112, which are 4096 apart. An Illustrator mark counts even
// at 9000, far behind the first sector, but not after a second PDF header, as that begins another
// file.
std::vector<sCase> Documents()
{
    return {
        {"AC1015", 52},
        {"AC1016", 0},
        {"%!PS-Adobe-3.0\n", 53},
        {"%!PS-Adobe-3.0 \r\n%%Creator: Adobe Illustrator", 54},
        {At(32, "%!PS-Adobe-3.1 EPSF-3.0"), 56},
        {At(32, "PS-Adobe-2.0 EPS"), 56},
        {Patched("", {{16, "DOCUMENT"}, {4112, "DOCUMENT"}}), 58},
        {At(16, "DOCUMENT"), 0},
        {"\x60\x0E\x82\x01\x07\x80\x03", 59},
        {At(4, "Standard ACE DB"), 68},
        {At(4, "Standard Jet DB"), 69},
        {"  0\r\nSECTION\r\n  2\r\nHEADER\r\n", 76},
        {"999\r\nmade\r\n  0\r\nSECTION\r\n  2\r\nHEADER\r\n", 0},
        {Patched("%PDF-1.5", {{9000, "<xmp:CreatorTool>Adobe Illustrator"}}), 78},
        {"%PDF-1.5 /PieceInfo<</Illustrator 11 0 R>>", 78},
        {"%PDF-1.5 /PieceInfo<</MarkedPDF 11 0 R>>", 77},
        {Patched("%PDF-1.5", {{512, "%PDF-1.5 /PieceInfo<</Illustrator 11 0 R>>"}}), 77},
        {"%PDF-2.0", 77},
        {"%PDF-3.0", 0},
        {"ITSF\3", 80},
        {"ITSF\x0B", 0},
        {At(3, "\1Bud1"), 97},
        {"JwwData.", 100},
        {Literal("L\0\0\0\1\x14\2\0\0\0\0\0\xC0\0\0\0\0\0\0F"), 109},
        {"bplist00", 116},
        {"jw_cad(c)data", 117},
        {"!BDN....SM", 119},
        {"!BDN....SO", 120},
    };
}

// A box begins with its size in four bytes, highest first: 0x10 before mdat is accepted, while 1
// and three dots read as some 19 million and are refused. Erasing 18 bytes at 2 removes the JFIF
// segment of the photo, 2 for the marker and 16 for its length.
std::vector<sCase> Media()
{
    return {
        {"RIFF....ACONanih", 42},
        {"RIFF....WEBPVP8 ", 0},
        {At(3, "\x10mdat"), 46},
        {"\1...mdat", 0},
        {At(3, "\x18"
               "ftypcrx "),
         48},
        {At(3, "\x18"
               "ftypheic"),
         49},
        {"\xFF\xFF\xFF\xFC"
         "ftypisom",
         0},
        {Literal("ID3\4\0\x80"), 50},
        {"\xFF\xFB\x90", 0},
        {Patched("", {{28, "\x1A\x10"}, {44, "SCRM"}}), 51},
        {std::string(Sample("plain.jpg")).erase(2, 18), 64}, // it begins with a table
        {"\xFF\xD8\xFF\xE1..Exif", 64},
        {"\xFF\xD8\xFF\xE2..ICC_", 64},
        {"\xFF\xD8\xFF\xE6..NITF", 64},
        {"\xFF\xD8\xFF\xE1..http", 0},
        {"gimp xcf file", 66},
        {Literal("8BPS\0\1"), 67},
        {Literal("\x47\x48\x10\x1D\0\0\1\xE0"), 74},
        {Patched("", {{2, "\1\xB3\x2D"}, {14, "\1\xB5"}}), 75},
        {Patched("", {{2, "\1\xBA\x44"}, {6, "\4"}, {16, "\1\xBB"}}), 75},
        {Patched(Sample("a.bmp"), {{14, "\x0C"}}), 0},
        {CutAsfHeader("\xA1\xDC\xAB\x8C"), 0}, // within the properties of the file, and of a stream
        {CutAsfHeader("\x91\x07\xDC\xB7"), 0},
        {PhotoWithNote("other"), 86},
        {PhotoWithNote("EPSON"), 88},
        {PhotoWithNote("Ricoh"), 89},
        {PhotoWithNote("AOC"), 90},
        {Patched(Sample("a.nef"), {{122, "\1"}}), 86}, // its note lies far behind
        {Patched(Sample("first.tif"), {{13, "\x0E"}}), 0},
        {At(56, "\x1C./RealTimeMetaCameraMet"), 103},
        {Literal("II\x1A\0\0\0HEAPCCDR\2"), 110},
        {Literal("IIU\0\x18"), 112},
        {"FOVb\2", 113},
        {At(1, "MRM"), 114},
    };
}

// A comment before the root hides a schema, leaving 2001, but not an svg, which is still 2007. A
// mail needs more than its From: line, and the To: line counts even behind 600 blanks, beyond the
// first sector.
std::vector<sCase> Texts()
{
    return {
        {"\xEF\xBB\xBF" + XmlOf("<a/>"), 2001},
        {XmlOf("<xs:schema>"), 2002},
        {XmlOf("<!-- --><xs:schema>"), 2001},
        {XmlOf("<xsl:stylesheet>"), 2003},
        {XmlOf("<assembly>"), 2004},
        {XmlOf("<!-- --><svg>"), 2007},
        {XmlOf("<!DOCTYPE x><HTML>"), 2008},
        {"{\\rtf1\\ansi ", 2009},
        {"\r\n <HTML lang=en>", 2010},
        {"<html xmlns:v=3D\"urn", 0},
        {"From: a\r\n" + std::string(600, ' ') + "\r\nTo: b", 2011},
        {"From: a\r\n", 0},
        {"From - Mon\r\nFrom: a", 2011},
        {"\xEF\xBB\xBFREGEDIT4\r\n", 2012},
        {"\xEF\xBB REGEDIT4\r\n", 0},
        {"<?wpl version", 2013},
        {"#! /bin/bash\n", 2014},
        {"#!/usr/bin/env bash\n", 0},
        {"#!/usr/bin/perl -w\n", 2015},
        {"BEGIN:VCALENDAR\r\n", 2017},
        {WideXmlOf(u"<xs:schema>"), 1002},
        {WideXmlOf(u"<xsl:stylesheet>"), 1003},
        {WideXmlOf(u"<assembly>"), 1004},
        {Wide(u"\uFEFFWindows Registry Editor Version 5.00\r\n"), 1005},
    };
}

std::vector<sCase> AllCases()
{
    std::vector<sCase> all;
    for (const auto cases : {WrittenByTools, Archives, Programs, Documents, Media, Texts}) {
        for (const sCase &one : cases())
            all.push_back({Sectors(one.data), one.type});
    }
    return all;
}

TEST(RawTypes, EveryKindIsToldByItsFirstBytes)
{
    cIRawDetect detector;
    std::set<uint32_t> seen;
    for (const sCase &one : AllCases()) {
        EXPECT_EQ(detector.ReportAtSector(one.data, 0), one.type)
            << testing::PrintToString(one.data.substr(0, 64));
        seen.insert(one.type);
    }
    // These have an extension, but no case yields them: the xps package above is told as 4, while
    // 13 is found by its extension. A new kind with an extension fails below until it has a case
    // or stands here.
    const std::set<uint32_t> toldOnlyByNaming = {13, 91, 92, 93, 94, 95};
    for (const cIRawDetectType &type : GetRawTypes()) {
        const uint32_t id = type.GetId();
        EXPECT_TRUE(seen.contains(id) || toldOnlyByNaming.contains(id) || type.GetExtension().empty()) << id;
    }
}

TEST(RawTypes, AHeaderStatesASizeOnlyWhenItIsBelievable)
{
    // Each file gets a search of its own, so that nothing remembered from one reaches the next. A
    // size of 0 means that none is stated.
    const auto sizeOf = [](const std::string &file) {
        cChunkSearch search;
        return DetectRawType(eRawContent::Binary, Sectors(file), search).size;
    };
    for (const char *name : {"a.wav", "a.avi", "a.bmp", "a.icns", "a.wma", "a.wmv"})
        EXPECT_EQ(sizeOf(Sample(name)), Sample(name).size()) << name;
    EXPECT_EQ(sizeOf(Sample("streamed.wav")), 0u);
    EXPECT_EQ(sizeOf(Patched(Sample("a.wav"), {{4, LittleEndian(0, 4)}})), 0u);
    // The magic and the length take 8 bytes by themselves, so a length of 7 is impossible.
    EXPECT_EQ(sizeOf(Patched(Sample("a.icns"), {{4, BigEndian(7, 4)}})), 0u);
    // A group that decides nothing leaves no size to the kind that does.
    EXPECT_EQ(sizeOf(Patched("RIFF....", {{56, "\x1C./RealTimeMetaCameraMet"}})), 0u);
}

TEST(RawTypes, TheSieveAnswersAsTheWalkOfTheWholeTree)
{
    std::mt19937_64 random(1);
    for (const sCase &one : AllCases()) {
        for (int round = DamageRounds(40); round > 0; --round) {
            const std::string data = Sectors(Damaged(one.data, random));
            // New for each damaged file, as what they remember belongs to its bytes, and two, so
            // that the walk gets no help from the sieve.
            cChunkSearch first, second;
            // The roots of the binary, wide and text kinds, each tried on data of the other sorts
            // too.
            for (const uint32_t top : {1u, 1000u, 2000u})
                ASSERT_EQ(DetectRawType(ContentOfType(top), data, first),
                          FindRawType(top)->Detect(data, second));
        }
    }
}

TEST(RawTypes, AnExtensionStandsForTheFirstKindThatHasIt)
{
    const cIRawDetect detector;
    // Where kinds share an extension one of them stands for it: db gives 30 and not 115. Letter
    // case is ignored, and thm leads to a kind whose own extension is jpg.
    const std::map<std::u16string, uint32_t> types = {{u"xml", 2001}, {u"db", 30},  {u"xps", 13},
                                                      {u"HTM", 2010}, {u"thm", 64}, {u"tif", 85},
                                                      {u"nrw", 87},   {u"txt", 0},  {u"", 0}};
    for (const auto &[extension, type] : types)
        EXPECT_EQ(detector.TypeIdByExtension(extension), type);
    EXPECT_EQ(detector.GetExtensionById(64), u"jpg");
    EXPECT_EQ(detector.GetDescriptionById(3000), u"$Custom");
    for (const uint32_t unknown : {0u, 999u, 3001u, 4000u, 7000u, UINT32_MAX})
        EXPECT_TRUE(detector.GetDescriptionById(unknown).empty() && detector.GetCustomParentId(unknown) == 0);

    // Bytes per character: 0 for a binary kind and for the group 2000, 1 for text, 2 for wide
    // text.
    for (const auto &[id, width] : std::map<uint32_t, int>{{64, 0}, {2000, 0}, {2006, 1}, {1005, 2}})
        EXPECT_EQ(FindRawType(id)->GetTextWidth(), width);
    EXPECT_EQ(FindRawType(64)->GetNamingCategory(), 6);
}

} // namespace
} // namespace tessaro
