/*
 * Checks the file stream and the text layer above it. The file tests follow one position through
 * reads, writes and seeks and then compare the bytes on disk; the text tests go from text to bytes
 * and from bytes to lines. The text layer works over any stream, so several of its tests use
 * memory instead of a file. Strings with zero bytes inside are given with their length, since they
 * would otherwise end at the first zero.
 */
#include "io/streams/text_file.h"

#include "io/streams/buf_wrapper_io.h"
#include "io/streams/mem_io_target.h"
#include "platform/machine.h"
#include "support/temporary_folder.h"

#include <future>
#include <gtest/gtest.h>

using namespace tessaro;
using namespace std::literals;

namespace {

// Widens char by char without decoding, so it is right for ASCII only.
std::u16string Wide(const std::string &ascii) { return {ascii.begin(), ascii.end()}; }

std::vector<std::u16string> LinesOf(std::string_view bytes, cTextFile::eEncoding encoding)
{
    // Has to outlive the text file, which works on this stream.
    cBufWrapperIO stream(bytes);
    cTextFile text(stream, encoding, 0);
    std::vector<std::u16string> lines;
    while (const auto line = text.ReadLine())
        lines.push_back(*line);
    return lines;
}

} // namespace

TEST(FileIO, ReadsAndWritesAtItsPosition)
{
    const cTemporaryFolder folder;
    const std::u16string path = Wide(folder / "file");
    cFileIO file;
    EXPECT_FALSE(file.Open(path, cFileIO::eAccess::ReadWrite));
    EXPECT_EQ(file.GetSize(), 0u);
    ASSERT_TRUE(file.Create(path));
    EXPECT_TRUE(file.WriteExact("0123456789"sv));
    EXPECT_TRUE(file.SeekFromEnd(3));
    uint8_t buffer[5];
    EXPECT_EQ(file.Read(buffer), 3u);
    // A seek to before the start fails but leaves the position at 0, which is why the next read
    // gets "01234".
    EXPECT_FALSE(file.SeekFromEnd(11));
    EXPECT_TRUE(file.ReadExact(buffer));
    EXPECT_EQ(cByteView(buffer).Text(), "01234");
    // A seek past the end succeeds. Nothing can be read there, but a write fills the gap with
    // zeros: "x" lands at 12 after two of them.
    EXPECT_TRUE(file.Seek(12));
    EXPECT_EQ(file.Read(buffer), 0u);
    EXPECT_TRUE(file.WriteExact("x"sv));
    // Also moves the position to the new end, so "y" becomes byte 20 and not byte 13.
    EXPECT_TRUE(file.SetSize(20));
    EXPECT_TRUE(file.WriteExact("y"sv));
    EXPECT_TRUE(file.Close());
    EXPECT_EQ(ContentOf(folder / "file"), std::string("0123456789\0\0x\0\0\0\0\0\0\0y", 21));
    EXPECT_EQ(file.GetPath(), path);
    EXPECT_FALSE(file.WriteExact("z"sv));

    EXPECT_TRUE(file.Open(path, cFileIO::eAccess::Read));
    EXPECT_EQ(file.Write("z"sv), 0u);
}

TEST(FileIO, SetsTimes)
{
    const cTemporaryFolder folder;
    cFileIO file;
    ASSERT_TRUE(file.Create(Wide(folder / "file")));
    const auto before = platform::InfoOf(folder / "file");
    // With neither time given there is nothing to set, and the call reports failure.
    EXPECT_FALSE(file.SetTimes(kNoTime, kNoTime));
    EXPECT_TRUE(file.SetTimes(1425374430, kNoTime));
    const auto after = platform::InfoOf(folder / "file");
    // SetTimes takes local time, while a time passed as kNoTime keeps its value in the file.
    EXPECT_EQ(after.modified, platform::LocalToUtc(1425374430));
    EXPECT_EQ(after.accessed, before.accessed);

    // These fields are taken as UTC, in which they are second 1,000,000,000 of the Unix epoch.
    EXPECT_TRUE(file.SetFileDateTime({2001, 9, 9, 1, 46, 40}));
    EXPECT_EQ(platform::InfoOf(folder / "file").modified, 1000000000);
}

TEST(FileIO, KeepsLockedBytesFromOthersUntilItIsClosed)
{
    const cTemporaryFolder folder;
    cFileIO one, other;
    EXPECT_FALSE(one.LockRange(0, 1));
    ASSERT_TRUE(one.Create(Wide(folder / "file")) && other.Create(Wide(folder / "file")));
    EXPECT_TRUE(one.TryLockRange(10, 10));
    // Bytes 10 to 19 are locked, so a range from 19 collides in its first byte and one from 20
    // doesn't. A length that runs past the largest offset is accepted.
    EXPECT_FALSE(other.TryLockRange(19, UINT64_MAX));
    EXPECT_TRUE(other.TryLockRange(20, UINT64_MAX));
    // The range overlaps bytes 10 to 14, so the call blocks until the first file is closed. If the
    // close comes before the call, the lock is simply free; if closing did not release it, get()
    // would never return.
    auto waiting = std::async(std::launch::async, [&] { return other.LockRange(0, 15); });
    one.Close();
    EXPECT_TRUE(waiting.get());
}

TEST(TextFile, WritesWhatAPatternMakes)
{
    cMemIOTarget stream;
    EXPECT_TRUE(cTextFile(stream, cTextFile::eEncoding::Utf8, 0).WriteFormatted(u"%s: %d", u"disk", 7));
    EXPECT_EQ(cByteView(stream.CopyToBuffer()).Text(), "disk: 7");
}

TEST(TextFile, WritesUtf16WithItsMark)
{
    const cTemporaryFolder folder;
    cTextFile text;
    EXPECT_FALSE(text.WriteText(u"a"));
    ASSERT_TRUE(text.CreateTextFile(Wide(folder / "log")));
    EXPECT_TRUE(text.WriteText(u"ab"));
    EXPECT_TRUE(text.WriteText(u""));
    EXPECT_TRUE(text.WriteText(u"é"));
    EXPECT_TRUE(text.Close());
    // The mark appears once, before the first text, and the empty text adds nothing: 2 + 4 + 2 = 8
    // bytes. The literal is split because the escape \xFE would otherwise take the following "a"
    // as another hex digit.
    EXPECT_EQ(ContentOf(folder / "log"), std::string("\xFF\xFE"
                                                     "a\0b\0\xE9\0",
                                                     8));
    EXPECT_FALSE(cTextFile().CreateTextFile(Wide(folder / "no/log")));
}

TEST(TextFile, WritesOtherEncodingsIntoAnyStream)
{
    // The last character lies outside the basic plane. Its two UTF-16 units have to be joined into
    // one four-byte UTF-8 sequence, not encoded one by one. No mark is written to these streams.
    const std::pair<cTextFile::eEncoding, std::string> cases[] = {
        {cTextFile::eEncoding::Utf8, "\xC3\xA9\xE2\x82\xAC\xF0\x9F\x98\x80"},
        {cTextFile::eEncoding::Utf16BigEndian, {"\0\xE9\x20\xAC\xD8\x3D\xDE\x00", 8}},
    };
    for (const auto &[encoding, bytes] : cases) {
        cMemIOTarget stream;
        EXPECT_TRUE(cTextFile(stream, encoding, 0).WriteText(u"é€😀"));
        EXPECT_EQ(cByteView(stream.CopyToBuffer()).Text(), bytes);
    }
}

TEST(TextFile, ReadsLineByLine)
{
    using eEncoding = cTextFile::eEncoding;
    using cLines = std::vector<std::u16string>;
    EXPECT_EQ(LinesOf("a\r\nb\rc\n", eEncoding::Utf8), (cLines{u"a", u"b", u"c"}));
    // CR, LF and CR LF each end one line, so these four bytes make three empty lines. A line end
    // at the very end of the text starts no further line.
    EXPECT_EQ(LinesOf("\n\r\r\n\xC3\xA9", eEncoding::Utf8), (cLines{u"", u"", u"", u"é"}));
    // U+0A0A consists of two bytes that look like line feeds, so ends must be sought in whole
    // units.
    EXPECT_EQ(LinesOf({"\0a\0\r\0\n\x0A\x0A\0\n\0b", 12}, eEncoding::Utf16BigEndian),
              (cLines{u"a", u"\u0A0A", u"b"}));
    // The odd byte at the end is half a unit and is dropped.
    EXPECT_EQ(LinesOf({"a\0\n\0b\0c", 7}, eEncoding::Utf16), (cLines{u"a", u"b"}));
    EXPECT_EQ(LinesOf("", eEncoding::Utf8), cLines{});
}

TEST(TextFile, LinesMayLieAcrossTheEdgesOfWhatIsReadAtOnce)
{
    const size_t window = cTextFile::kLongestLine;
    const std::string longest(window, 'x');
    using cLines = std::vector<std::u16string>;
    // Puts CR LF just before the edge of the first window, across it, and just behind it. The
    // split pair must still count as one line end.
    for (const size_t first : {window - 2, window - 1, window}) {
        const std::string bytes = std::string(first, 'a') + "\r\n" + longest + "\r\nend";
        EXPECT_EQ(LinesOf(bytes, cTextFile::eEncoding::Utf8),
                  (cLines{std::u16string(first, u'a'), Wide(longest), u"end"}));
    }
    // A line one character over the limit ends the reading, so even the "b" after it isn't
    // returned.
    EXPECT_EQ(LinesOf("a\n" + longest + "x\nb", cTextFile::eEncoding::Utf8), cLines{u"a"});
}
