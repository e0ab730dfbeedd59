/*
 * Decides from header fields what the marks of picture, sound and video kinds leave open. A check
 * returns whether it accepts the data, and may leave two things in the probe: the size of the
 * file, where 0 means unknown, and a digest that the members are matched against in place of the
 * data. Asf hands on one byte for the media it found, Tiff the byte order and the start of the
 * maker's note.
 */
#include "rawdetect/metadata/tiff.h"
#include "rawdetect/types/checks.h"

#include <algorithm>

namespace tessaro::raw_check {
namespace {

// The GUIDs of ASF, as they are stored.
constexpr cRawMark kAsfFileProperties{0, "\xA1\xDC\xAB\x8C\x47\xA9\xCF\x11\x8E\xE4\x00\xC0\x0C\x20\x53\x65"};
constexpr cRawMark kAsfStreamProperties{0,
                                        "\x91\x07\xDC\xB7\xB7\xA9\xCF\x11\x8E\xE6\x00\xC0\x0C\x20\x53\x65"};
constexpr cRawMark kAsfVideoMedia{24, "\xC0\xEF\x19\xBC\x4D\x5B\xCF\x11\xA8\xFD\x00\x80\x5F\x5C\x44\x2B"};
constexpr cRawMark kAsfAudioMedia{24, "\x40\x9E\x69\xF8\x4D\x5B\xCF\x11\xA8\xFD\x00\x80\x5F\x5C\x44\x2B"};

// The entries of a TIFF directory, as far as the data goes.
std::vector<sTiffEntry> EntriesAt(cOrderedView file, uint64_t directory)
{
    std::vector<sTiffEntry> entries;
    const uint16_t count = file.U16(directory);
    for (uint64_t at = directory + 2; entries.size() < count && file.bytes.Has(at, sTiffEntry::kSize);
         at += sTiffEntry::kSize)
        entries.emplace_back(file.Sub(at));
    return entries;
}

// The digest is one byte, 1 for little-endian, 2 for big-endian or 0 for a note outside the data,
// and then up to 128 bytes of the note. A big-endian note of Nikon becomes "\2Nikon", which is why
// the camera rows have their marks at 1. Without a note nothing is handed on; the members then see
// the TIFF itself, whose 'I' or 'M' fits none of the three values.
void HandOnMakerNote(sRawProbe &probe, cOrderedView file, uint64_t exifDirectory)
{
    const std::vector<sTiffEntry> entries = EntriesAt(file, exifDirectory);
    const auto entry = std::ranges::find(entries, sTiffEntry::kMakerNote, &sTiffEntry::tag);
    if (entry == entries.end())
        return;
    const cByteView note = file.bytes.Sub(entry->value, std::min<uint32_t>(entry->count, 128));
    const uint8_t byteOrder = file.isBigEndian ? 2 : 1;
    probe.nested.assign(note.Size() + 1, entry->value < file.bytes.Size() ? byteOrder : 0);
    std::ranges::copy(note, probe.nested.begin() + 1);
}

} // namespace

// A recording that was streamed or interrupted has all bits of its size set, or none.
bool Riff(sRawProbe &probe)
{
    // The sum wraps in 32 bits: a size with all bits set becomes 7 and one of 0 becomes 8, so both
    // fall below 16 and count as unknown.
    const uint32_t size = probe.data.U32(4) + 8;
    probe.size = size < 16 ? 0 : size;
    return true;
}

bool IsoMedia(sRawProbe &probe)
{
    // Behind "ftyp" the whole box and 8 bytes more have to be in the data. An "mdat" box may go on
    // far beyond it, so there only a size below 16 MB is asked for. The 64 bits keep the sum from
    // wrapping.
    const uint64_t boxSize = probe.data.U32Be(0);
    return probe.data.Sub(4).StartsWith("ftyp") ? boxSize + 8 <= probe.data.Size() : boxSize < 0x1000000;
}

bool ThirdGeneration(sRawProbe &probe)
{
    return probe.data.Sub(4).StartsWith("ftyp3gp") || probe.data.StartsWith("3gp");
}

bool QuickTime(sRawProbe &probe)
{
    return probe.data.Sub(4).StartsWith("mdat") || probe.data.Sub(8).StartsWith("qt  ");
}

// Every frame of a song begins like the first. Without a tag, that is told by the encoder's block in it.
bool Mp3(sRawProbe &probe)
{
    const cByteView data = probe.data;
    if (data.StartsWith("ID3"))
        return data.U8(3) < 5 && (data.U8(5) & 0x0F) == 0 && data.U8(6) == 0;
    constexpr cRawMark kBlockOfMono{21, "Xing|Info"}, kBlockOfStereo{36, "Xing|Info"};
    // The block follows the 4 bytes of the frame header and the side information, which takes 17
    // bytes in mono and 32 in stereo: hence 21 and 36.
    if ((data.U8(3) >> 6 == 3 ? kBlockOfMono : kBlockOfStereo).IsIn(data))
        return true;
    return (data.U16Be(2) == 0x9000 || data.U16Be(2) == 0xB000) && data.Sub(156).StartsWith("LAME");
}

bool Jpeg(sRawProbe &probe)
{
    const cByteView data = probe.data;
    const cByteView name = data.Sub(6);
    switch (data.U8(3)) {
    case 0xDB: // a quantization table, and the next marker behind it
        // The length at 4 counts its own two bytes, so a table of length 67 has the next marker at
        // 71.
        return data.U16Be(4) <= 256 && data.U8(4u + data.U16Be(4)) == 0xFF;
    case 0xE0:
        return name.StartsWith("JFIF");
    case 0xE1:
        return name.StartsWith("Exif");
    case 0xE2:
        return name.StartsWith("ICC_");
    case 0xE6:
        return name.StartsWith("NITF");
    default:
        return false;
    }
}

// The header holds objects: a GUID, a size of 8 bytes, and what the GUID says.
bool Asf(sRawProbe &probe)
{
    constexpr uint8_t kOther = 1, kAudio = 2, kVideo = 3;

    const uint64_t headerSize = probe.data.U64(16);
    if (headerSize > 0x10000)
        return false;
    uint8_t media = 0;
    cByteView rest = probe.data.Sub(0, headerSize).Sub(30);
    for (uint32_t left = probe.data.U32(24); left > 0 && rest.Size() > 24; --left) {
        if (kAsfFileProperties.IsIn(rest)) {
            if (rest.Size() < 48)
                return false;
            // The size ends at byte 48 of the object, and the media GUID of a stream ends at byte
            // 40; the tests before them ask for just that much.
            probe.size = rest.U64(40);
        } else if (kAsfStreamProperties.IsIn(rest)) {
            if (rest.Size() < 40)
                return false;
            // Video outranks audio, and audio outranks other streams, in whatever order they
            // stand. With kOther alone the check passes, but neither member accepts the digest.
            media = kAsfVideoMedia.IsIn(rest) ? kVideo
                                              : std::max(media, kAsfAudioMedia.IsIn(rest) ? kAudio : kOther);
        }
        const uint64_t objectSize = rest.U64(16);
        // Nothing outranks video, so the walk can end there. An object of size 0 would leave rest
        // where it is.
        if (media == kVideo || objectSize == 0)
            break;
        if (objectSize > rest.Size())
            return false;
        rest = rest.Sub(objectSize);
    }
    probe.nested = {media};
    return media != 0;
}

// The first packet has a payload and nothing else; its counter may have any value.
bool TransportStream(sRawProbe &probe) { return probe.data.U8(7) >> 4 == 1; }

bool Mpeg(sRawProbe &probe)
{
    constexpr uint32_t kSequenceExtension = 0x1B5, kSystemHeader = 0x1BB;

    const cByteView data = probe.data;
    // Byte 4 holds the upper 8 of the 12 bits of the width: 720 is 0x2D0, which gives 0x2D. Widths
    // up to 735 share that byte.
    if (data.U8(3) == 0xB3) // bare video, 720 pixels wide
        return data.U8(4) == 0x2D && data.U32Be(12) == kSequenceExtension && data.U8(47) < 0x80;
    if (data.U8(4) == 0x21) // a pack of MPEG-1
        return data.U32Be(12) == kSystemHeader;
    // A pack header takes 14 bytes in MPEG-2 and 12 in MPEG-1, and the system header is expected
    // right behind it.
    return data.U8(4) == 0x44 && data.U16Be(6) == 0x0400 && data.U32Be(14) == kSystemHeader;
}

bool Bmp(sRawProbe &probe)
{
    const cByteView data = probe.data;
    const uint32_t pixelsAt = data.U32(10);
    const uint32_t headerSize = data.U32(14);
    probe.size = data.U32(2);
    // The least offset is 54, for a file header of 14 bytes and an info header of 40.
    return pixelsAt >= 54 && pixelsAt <= probe.size && pixelsAt <= data.Size() && headerSize >= 40 &&
           headerSize <= 124;
}

bool Tiff(sRawProbe &probe)
{
    const cOrderedView file{probe.data, probe.data.U8(0) == 'M'};
    const uint64_t directory = file.U32(4);
    // The TIFF header itself takes 8 bytes, so no directory can begin before that. One that lies
    // outside the data is accepted without a look at its entries.
    if (directory < 8 || (file.bytes.Has(directory, 3) && file.U16(directory) == 0))
        return false;
    for (const sTiffEntry &entry : EntriesAt(file, directory)) {
        if (!entry.HasKnownType())
            return false;
        if (entry.tag == sTiffEntry::kExifDirectory) {
            if (entry.type == sTiffEntry::kLong && entry.count == 1)
                HandOnMakerNote(probe, file, entry.value);
            break;
        }
    }
    return true;
}

bool Matroska(sRawProbe &probe)
{
    return probe.data.Sub(8, 120).Text().find("matroska") != std::string_view::npos;
}

bool Icns(sRawProbe &probe)
{
    const uint32_t size = probe.data.U32Be(4);
    probe.size = size < 8 ? 0 : size;
    return true;
}

} // namespace tessaro::raw_check
