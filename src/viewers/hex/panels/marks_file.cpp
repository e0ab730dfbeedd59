/*
 * Writes marks as a signature and a run of records, and reads them back. ReadMarksSignature has to
 * run before ReadMarks, which simply goes on from where the file stands.
 */
#include "viewers/hex/panels/marks_file.h"

#include "base/text/utf8.h"

#include <array>

namespace tessaro {
namespace {

constexpr std::string_view kSignature = "HPLST001";
constexpr size_t kLongestComment = 4095;

void AppendNumber(std::string &bytes, uint64_t number, int size)
{
    // Lowest byte first: 0x1234 in 2 bytes becomes 34 12.
    for (int i = 0; i < size; ++i)
        bytes += char(number >> 8 * i);
}

std::string EncodeComment(std::u16string_view comment)
{
    comment = comment.substr(0, kLongestComment);
    std::string bytes = WideToUtf8Text(comment);
    const auto endsInPair = [&] { return !comment.empty() && (comment.back() & 0xFC00) == 0xD800; };
    // Drops one UTF-16 unit at a time, which works because each unit is encoded by itself. 4095
    // units of 2 bytes shrink from 8190 to 4094 bytes. After a cut, a first half of a pair left at
    // the end goes too.
    for (bool isCut = false; bytes.size() > kLongestComment || (isCut && endsInPair()); isCut = true) {
        bytes.resize(bytes.size() - WideToUtf8Text(comment.substr(comment.size() - 1)).size());
        comment.remove_suffix(1);
    }
    return bytes;
}

} // namespace

bool WriteMarks(cFileIOTarget &file, const cMarkedPositions &marks)
{
    std::string bytes(kSignature);
    for (const auto &[position, comment] : marks) {
        const std::string text = EncodeComment(comment);
        AppendNumber(bytes, position, 8);
        AppendNumber(bytes, text.size(), 2);
        bytes += text;
    }
    return file.WriteExact(bytes);
}

bool ReadMarksSignature(cFileIOTarget &file)
{
    std::array<uint8_t, kSignature.size()> bytes{};
    return file.ReadExact(bytes) && cByteView(bytes) == kSignature;
}

bool ReadMarks(cFileIOTarget &file, cMarkedPositions &marks)
{
    std::array<uint8_t, 10> head{};
    // Fewer than 8 bytes count as the end; 8 or 9 are a head cut short and fail below.
    for (size_t came = 0; (came = file.Read(head)) >= 8;) {
        std::vector<uint8_t> comment(cByteView(head).U16(8));
        if (came < head.size() || comment.size() > kLongestComment || !file.ReadExact(comment))
            return false;
        marks[cByteView(head).U64(0)] = Utf8ToWideText(cByteView(comment).Text());
    }
    return true;
}

} // namespace tessaro
