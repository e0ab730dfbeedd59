// What the rows of the table of types cannot say by marks alone. A check runs when the marks of its row are
// there, and does not look at them again.

#pragma once

#include "rawdetect/metadata/compound_file.h"
#include "rawdetect/types/detect_type.h"

namespace tessaro::raw_check {

// For kinds that only the naming of a found file tells apart.
inline bool Never(sRawProbe &) { return false; }

// --- Archives, programs and disks (system_checks.cpp)

bool MachO(sRawProbe &probe);
bool WindowsImage(sRawProbe &probe); // hands on the two bytes of its characteristics
bool WindowsProgram(sRawProbe &probe);
bool WindowsLibrary(sRawProbe &probe);
bool ElfProgram(sRawProbe &probe);
bool DiskImage(sRawProbe &probe);

// --- Documents (document_checks.cpp)

bool OfficeOpenXml(sRawProbe &probe); // hands on the text of its content types
bool CompoundFile(sRawProbe &probe);  // hands on its kind
bool IllustratorPostScript(sRawProbe &probe);
bool BinaryEps(sRawProbe &probe);
bool Pdf(sRawProbe &probe);
bool IllustratorPdf(sRawProbe &probe);
bool Dxf(sRawProbe &probe);
bool Chm(sRawProbe &probe);

template <eOleKind Kind> bool Ole(sRawProbe &probe) { return probe.data.U8(0) == static_cast<uint8_t>(Kind); }

// A text as the argument of a template.
template <size_t Size> struct sText {
    constexpr sText(const char (&text)[Size]) { std::char_traits<char>::copy(bytes, text, Size); }
    constexpr operator std::string_view() const { return {bytes, Size - 1}; }
    char bytes[Size];
};

template <sText Type> bool ContentType(sRawProbe &probe)
{
    return probe.data.Text().find(std::string_view(Type)) != std::string_view::npos;
}

// --- Pictures, sound and films (media_checks.cpp)

bool Riff(sRawProbe &probe);
bool IsoMedia(sRawProbe &probe);
bool ThirdGeneration(sRawProbe &probe);
bool QuickTime(sRawProbe &probe);
bool Mp3(sRawProbe &probe);
bool Jpeg(sRawProbe &probe);
bool Asf(sRawProbe &probe); // hands on one byte: 1 other streams only, 2 audio, 3 video
bool TransportStream(sRawProbe &probe);
bool Mpeg(sRawProbe &probe);
bool Bmp(sRawProbe &probe);
// Hands on a maker note, if there is one: 1 or 2 for the byte order and its first bytes, or 0 alone when it
// lies behind the data.
bool Tiff(sRawProbe &probe);
bool Matroska(sRawProbe &probe);
bool Icns(sRawProbe &probe);

// --- Texts (text_checks.cpp)

// Whether the first element behind the XML declaration begins so.
bool HasXmlRoot(cByteView text, std::string_view name);
bool HasWideXmlRoot(cByteView text, std::string_view name);
template <sText Name> bool XmlRoot(sRawProbe &probe) { return HasXmlRoot(probe.data, Name); }
template <sText Name> bool WideXmlRoot(sRawProbe &probe) { return HasWideXmlRoot(probe.data, Name); }

bool Svg(sRawProbe &probe);
bool Xhtml(sRawProbe &probe);
bool Html(sRawProbe &probe);
bool Mail(sRawProbe &probe);
bool WideRegistry(sRawProbe &probe);

} // namespace tessaro::raw_check
