/*
 * Checks the streams that live in memory or wrap another stream: one that grows, one that buffers,
 * one that shows a part of its parent, and one over a fixed array of bytes. The tests follow the
 * position and the size, above all at the ends, where reads and writes are cut short and seeks
 * fail. Bytes that count upwards show from which offset data came.
 */
#include "io/streams/buf_wrapper_io.h"
#include "io/streams/file_io_sub_range.h"
#include "io/streams/mem_buffered_io.h"
#include "io/streams/mem_io_target.h"

#include <gtest/gtest.h>

#include <numeric>

using namespace tessaro;
using namespace std::literals;

namespace {

// Counts how often it is read.
class cCountingStream : public cBufWrapperIO {
public:
    using cBufWrapperIO::cBufWrapperIO;
    size_t Read(std::span<uint8_t> buffer) override
    {
        // Counts calls, not bytes, so the tests can tell a buffered read from one that reached the
        // source.
        ++reads;
        return cBufWrapperIO::Read(buffer);
    }
    int reads = 0;
};

// The values wrap after 255, so byte i holds i % 256.
std::vector<uint8_t> Numbers(size_t count)
{
    std::vector<uint8_t> bytes(count);
    std::iota(bytes.begin(), bytes.end(), uint8_t{0});
    return bytes;
}

} // namespace

TEST(MemIOTarget, KeepsOnlyWhatWasWritten)
{
    cMemIOTarget stream;
    // Unlike a file, this stream has no positions past its end; it has to be enlarged first.
    EXPECT_FALSE(stream.Seek(70000));
    // A size of 2^60 bytes can only succeed if space isn't allocated until it is written to.
    EXPECT_TRUE(stream.SetSize(uint64_t{1} << 60));
    EXPECT_TRUE(stream.SetSize(70000));
    EXPECT_TRUE(stream.Seek(70000));
    EXPECT_TRUE(stream.WriteExact("0123456789"sv));
    EXPECT_EQ(stream.GetSize(), 70010u);

    std::vector<uint8_t> expected(70010);
    std::copy_n("0123456789", 10, expected.begin() + 70000);
    std::vector<uint8_t> all(80000, 0xFF);
    EXPECT_TRUE(stream.Seek(0));
    all.resize(stream.Read(all));
    EXPECT_EQ(all, expected);
    EXPECT_EQ(stream.CopyToBuffer(), expected);

    // The failed seek leaves the position at 70010, where the read ended, so "x" is appended.
    EXPECT_FALSE(stream.Seek(70011));
    EXPECT_TRUE(stream.WriteExact("x"sv));
    EXPECT_EQ(stream.GetSize(), 70011u);
}

TEST(MemIOTarget, ForgetsWhatIsCutOff)
{
    const std::vector<uint8_t> bytes = Numbers(200000);
    // The cut falls inside the first chunk, exactly on its edge, and one byte into the second.
    for (const size_t kept : {size_t{100}, cMemIOTarget::kChunkSize, cMemIOTarget::kChunkSize + 1}) {
        cMemIOTarget stream;
        stream.Write(bytes);
        EXPECT_TRUE(stream.SetSize(kept));
        // Shrinking brings the position back from 200000 to the new end.
        EXPECT_EQ(stream.Write("x"sv), 1u) << "at the new end";
        // Growing again must show zeros behind the "x", not the old bytes that a kept chunk might
        // still hold.
        EXPECT_TRUE(stream.SetSize(200000));
        std::vector<uint8_t> expected = bytes;
        std::fill(expected.begin() + static_cast<ptrdiff_t>(kept), expected.end(), uint8_t{0});
        expected[kept] = 'x';
        EXPECT_EQ(stream.CopyToBuffer(), expected);
    }
}

TEST(MemBufferedIO, ReadsTheSourceInWindows)
{
    const std::vector<uint8_t> bytes = Numbers(5000);
    cCountingStream source(bytes);
    cMemBufferedIO stream(source);
    std::vector<uint8_t> buffer(4096);

    EXPECT_EQ(stream.Read(std::span(buffer).first(1)), 1u);
    EXPECT_TRUE(stream.Seek(0));
    // The one-byte read has already filled the window, so these 4090 bytes cost no second read of
    // the source.
    EXPECT_EQ(stream.Read(std::span(buffer).first(4090)), 4090u);
    EXPECT_EQ(source.reads, 1);

    EXPECT_EQ(stream.Read(buffer), 910u);
    EXPECT_TRUE(std::equal(buffer.begin(), buffer.begin() + 910, bytes.begin() + 4090));
    EXPECT_EQ(source.reads, 2);

    // The failed seek puts the position at 0, so the next read returns the whole content. It is
    // larger than the window and still takes one call to the source.
    EXPECT_FALSE(stream.SeekFromEnd(5001));
    buffer.resize(10000);
    EXPECT_EQ(stream.Read(buffer), 5000u);
    EXPECT_TRUE(std::equal(bytes.begin(), bytes.end(), buffer.begin()));
    EXPECT_EQ(source.reads, 3);
}

TEST(MemBufferedIO, SeesWhatIsWrittenThroughIt)
{
    cMemBufferedIO stream;
    uint8_t byte = 0;
    EXPECT_EQ(stream.Read({&byte, 1}), 0u);
    EXPECT_FALSE(stream.Seek(0));

    auto memory = std::make_unique<cMemIOTarget>();
    memory->Write("abc"sv);
    // Reading starts at byte 0, although the memory stream itself stands at 3 after its write.
    stream.AttachTarget(std::move(memory));
    EXPECT_TRUE(stream.ReadExact({&byte, 1}));
    // Must go to byte 1, where the reader stands, and not to where the buffering has left the
    // target. The content becomes "aXYZ", hence the size of 4.
    EXPECT_TRUE(stream.WriteExact("XYZ"sv));
    EXPECT_EQ(stream.GetSize(), 4u);
    EXPECT_TRUE(stream.Seek(1));
    EXPECT_TRUE(stream.ReadExact({&byte, 1}));
    EXPECT_EQ(byte, 'X');
    // The bytes "YZ" may still be buffered, but they must not be returned once they are cut off.
    EXPECT_TRUE(stream.SetSize(2));
    EXPECT_EQ(stream.Read({&byte, 1}), 0u);
    EXPECT_TRUE(stream.Close());
    EXPECT_FALSE(stream.IsOpen());
}

TEST(FileIOSubRange, StaysInsideItsParentAndItself)
{
    cMemIOTarget parent;
    parent.Write(Numbers(100));
    // A range that is too long is clipped to its parent, while one that starts behind the parent's
    // end isn't open at all.
    EXPECT_EQ(cFileIOSubRange(parent, 90, 50).GetSize(), 10u);
    EXPECT_EQ(cFileIOSubRange(parent, 90).GetSize(), 10u);
    EXPECT_FALSE(cFileIOSubRange(parent, 101, 1).IsOpen());

    cFileIOSubRange part(parent, 10, 5);
    uint8_t buffer[10];
    EXPECT_TRUE(part.SeekFromEnd(2));
    EXPECT_EQ(part.Read(buffer), 2u);
    EXPECT_EQ(buffer[0], 13);
    // Position 5 would be the end and still valid. The failed seek leaves the stream there, so the
    // next write has no room.
    EXPECT_FALSE(part.Seek(6));
    EXPECT_EQ(part.Write("x"sv), 0u);
    EXPECT_TRUE(part.Seek(4));
    // Only one byte fits, so "x" replaces parent byte 14 and byte 15 keeps its value.
    EXPECT_EQ(part.Write("xy"sv), 1u);
    EXPECT_TRUE(parent.Seek(14));
    EXPECT_TRUE(parent.ReadExact(std::span(buffer).first(2)));
    EXPECT_EQ(cByteView(buffer).Sub(0, 2).Text(), "x\x0F");
}

TEST(BufWrapperIO, WritesOnlyWhenAllowedAndInsideItsBytes)
{
    uint8_t bytes[] = {'a', 'b', 'c', 'd'};
    EXPECT_EQ(cBufWrapperIO(bytes).Write("x"sv), 0u);
    auto stream = cBufWrapperIO::Writable(bytes);
    stream.Seek(2);
    // The bytes can't grow, so the write stops after the two that fit.
    EXPECT_EQ(stream.Write("xyz"sv), 2u);
    EXPECT_FALSE(stream.SetSize(5));
    EXPECT_EQ(cByteView(bytes).Text(), "abxy");
}
