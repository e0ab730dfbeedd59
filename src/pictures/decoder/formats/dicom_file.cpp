/*
 * Walks once through the elements of a DICOM file, keeps the short values that describe the
 * picture, and stops at the pixel data. The constructor does this, and how it reads each head
 * depends on the transfer syntax it has kept by then. Afterwards the getters answer from the kept
 * values alone. Frames are read from the input only when asked for, from the place that was noted,
 * so the input must outlive the object.
 */
#include "pictures/decoder/formats/dicom_file.h"

#include "pictures/common/page.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace tessaro {
namespace {

constexpr uint32_t kTransferSyntax = 0x0002'0010;
constexpr uint32_t kFrameCount = 0x0028'0008;
constexpr uint32_t kPixelData = 0x7FE0'0010;
constexpr uint32_t kItem = 0xFFFE'E000;
constexpr uint32_t kSequenceEnd = 0xFFFE'E0DD;
constexpr uint32_t kUpToDelimiter = 0xFFFFFFFF;

constexpr std::string_view kWithoutTypes = "1.2.840.10008.1.2";
constexpr std::string_view kBigEndian = "1.2.840.10008.1.2.2";

} // namespace

cDicomFile::cDicomFile(cPictureInput &input) : input_(input)
{
    // 131072 bytes, enough for 65536 entries of two bytes. Longer values are skipped whole, not
    // cut.
    constexpr uint32_t kLongestValue = 2 << 16; // a palette
    input.Seek(132);
    // Counts the open sequences without a length. One that has a length is skipped as a whole and
    // never counts.
    int depth = 0;
    while (const std::optional<sElement> element = ReadElementHead()) {
        const auto [tag, length] = *element;
        // Pixel data within a sequence is not that of the picture.
        if (tag == kPixelData && depth == 0) {
            pixelsAt_ = input.Tell();
            hasFragments_ = length == kUpToDelimiter;
            return;
        }
        if (length == kUpToDelimiter) {
            // Going on without a skip leads into the content. Items do not count, as only the end
            // of a sequence lowers the depth.
            depth += tag != kItem;
            continue;
        }
        // A stray delimiter must not take the depth below 0, or nothing after it would be kept.
        depth -= tag == kSequenceEnd && depth > 0;
        if (depth == 0 && (tag == kTransferSyntax || tag >> 16 == 0x28) && length <= kLongestValue)
            values_[tag] = input.Copy(input.Tell(), length);
        input.Skip(length);
    }
}

std::optional<cDicomFile::sElement> cDicomFile::ReadElementHead()
{
    const cByteView head = input_.Get(input_.Tell(), 12);
    if (!head.Has(0, 8))
        return std::nullopt;
    // Group 2 is little-endian in any file, so this is settled anew for each head. The last head
    // read is that of the pixel data, and its order then holds for GetWord and the samples.
    isBigEndian_ = head.U16(0) != 2 && GetText(kTransferSyntax) == kBigEndian;
    const auto word = [&](size_t at) -> uint32_t { return isBigEndian_ ? head.U16Be(at) : head.U16(at); };
    const auto number = [&](size_t at) { return isBigEndian_ ? head.U32Be(at) : head.U32(at); };
    const uint32_t tag = word(0) << 16 | word(2);

    // Whatever the syntax says, the content of a sequence of unknown type has no types.
    const std::string_view type = head.Sub(4, 2).Text();
    const bool hasType =
        word(0) != 0xFFFE && (word(0) == 2 || GetText(kTransferSyntax) != kWithoutTypes) &&
        std::ranges::all_of(type, [](char letter) { return letter >= 'A' && letter <= 'Z'; });
    // The type has two capital letters by now, so it cannot match across a blank of the list.
    const bool isLong =
        hasType && std::string_view("OB OD OF OL OV OW SQ SV UC UN UR UT UV").find(type) != type.npos;
    input_.Skip(isLong ? 12 : 8);
    return sElement{tag, isLong ? number(8) : hasType ? word(6) : number(4)};
}

cByteView cDicomFile::GetValue(uint32_t tag) const
{
    const auto found = values_.find(tag);
    return found != values_.end() ? cByteView(found->second) : cByteView();
}

std::string_view cDicomFile::GetText(uint32_t tag) const
{
    const std::string_view text = GetValue(tag).Text();
    // Values are padded with a blank or a zero byte. If nothing else is there, npos + 1 is 0 and
    // the text is empty.
    return text.substr(0, text.find_last_not_of(std::string_view(" \0", 2)) + 1);
}

std::optional<double> cDicomFile::GetDecimal(uint32_t tag) const
{
    std::string_view text = GetText(tag);
    // from_chars accepts neither leading blanks nor a plus.
    text.remove_prefix(std::min(text.find_first_not_of(" +"), text.size()));
    double number = 0;
    const bool isNumber = std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc();
    // The limit also turns away infinity and NaN, which from_chars can read.
    return isNumber && std::abs(number) < 1e12 ? std::optional(number) : std::nullopt;
}

uint16_t cDicomFile::GetWord(uint32_t tag, size_t index) const
{
    return isBigEndian_ ? GetValue(tag).U16Be(2 * index) : GetValue(tag).U16(2 * index);
}

cDicomFile::eCoding cDicomFile::GetCoding() const
{
    constexpr std::pair<std::string_view, eCoding> kCodings[] = {{".5", eCoding::Runs},
                                                                 {".4.50", eCoding::Jpeg},
                                                                 {".4.51", eCoding::Jpeg},
                                                                 {".4.90", eCoding::Jpeg2000},
                                                                 {".4.91", eCoding::Jpeg2000}};
    // Without fragments the samples are plain, whatever the syntax says.
    if (!hasFragments_)
        return eCoding::Plain;
    for (const auto &[ending, coding] : kCodings) {
        if (GetText(kTransferSyntax) == std::string(kWithoutTypes).append(ending))
            return coding;
    }
    return eCoding::Unknown;
}

int cDicomFile::GetFrameCount() const
{
    // Clamped while still a double, as the number may be too large for an int.
    return pixelsAt_ == 0 ? 0 : int(std::clamp<double>(GetDecimal(kFrameCount).value_or(1), 1, kMostPages));
}

std::vector<uint8_t> cDicomFile::ReadFrame(int frame, uint64_t plainLength) const
{
    if (!hasFragments_)
        return input_.Copy(pixelsAt_ + uint64_t(frame) * plainLength, plainLength);

    // The first item is a table of offsets that may be empty. A frame goes on until a fragment begins as one
    // does.
    const bool isOneEach = GetCoding() == eCoding::Runs;
    std::vector<uint8_t> bytes;
    // Before the first fragment, which opens frame 0 whatever it holds.
    int current = -1;
    for (uint64_t at = pixelsAt_ + 8 + input_.Get(pixelsAt_, 8).U32(4); current <= frame;) {
        const cByteView head = input_.Get(at, 12);
        // A tag is two little-endian words, so read as one number its halves are swapped. The
        // delimiter behind the last fragment ends the loop here.
        if (std::rotl(head.U32(0), 16) != kItem)
            break;
        const uint32_t length = head.U32(4);
        // Run-length frames have one fragment each. Others may be split, and a new one is known by
        // the first bytes of a JPEG or JPEG 2000 picture.
        current += current < 0 || isOneEach || head.U16Be(8) == 0xFFD8 || head.U32Be(8) == 0xFF4FFF51 ||
                   head.U32Be(8) == 12;
        if (current == frame)
            std::ranges::copy(input_.Get(at + 8, length), std::back_inserter(bytes));
        // In 64 bits, so that a huge length cannot wrap and lead backwards.
        at += 8 + uint64_t{length};
    }
    return bytes;
}

} // namespace tessaro
