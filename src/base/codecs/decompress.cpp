/*
 * Inflates data with zlib, into a buffer of fixed size or a vector that grows. An inflater keeps
 * the unread input, the zlib state and the last status, so a further read goes on where the one
 * before stopped. The functions with a fixed buffer read once; the growing one enlarges its output
 * and reads again while each read fills it.
 */
#include "base/codecs/decompress.h"

#include <algorithm>

#define ZLIB_CONST
#include <zlib.h>

namespace tessaro {
namespace {

// One stream, read in as many steps as its reader likes.
class cInflater {
public:
    cInflater(cByteView input, eDeflate format) : input_(input)
    {
        // Negative window bits announce bare data without header or checksum. If this fails, the
        // status keeps Read from running and it answers 0.
        status_ = inflateInit2(&stream_, format == eDeflate::Raw ? -MAX_WBITS : MAX_WBITS);
    }
    ~cInflater() { inflateEnd(&stream_); }
    cInflater(const cInflater &) = delete;
    cInflater &operator=(const cInflater &) = delete;

    bool IsAtEnd() const { return status_ == Z_STREAM_END; }

    // Fills the buffer as far as the stream goes.
    size_t Read(std::span<uint8_t> buffer)
    {
        size_t filled = 0;
        bool moves = true;
        // With Z_FINISH, Z_BUF_ERROR means that input or room ran out, which is no damage. A turn
        // that neither takes nor gives a byte ends the loop; otherwise a cut stream would spin
        // here forever.
        while (moves && (status_ == Z_OK || status_ == Z_BUF_ERROR)) {
            const uInt given = Piece(input_.Size());
            const uInt room = Piece(buffer.size() - filled);
            stream_.next_in = input_.Data();
            stream_.avail_in = given;
            stream_.next_out = buffer.data() + filled;
            stream_.avail_out = room;
            status_ = inflate(&stream_, Z_FINISH);
            input_ = input_.Sub(given - stream_.avail_in);
            filled += room - stream_.avail_out;
            moves = stream_.avail_in < given || stream_.avail_out < room;
        }
        return filled;
    }

private:
    // zlib counts in 32 bits.
    static uInt Piece(size_t size) { return static_cast<uInt>(std::min(size, size_t{1} << 30)); }

    cByteView input_;
    z_stream stream_ = {};
    int status_;
};

} // namespace

void cDecompress::Grow(std::vector<uint8_t> &output, size_t limit)
{
    output.resize(std::min(limit, std::max(output.size() * 2, size_t{65536})));
}

bool cZDecompress::Decompress(cByteView input, std::vector<uint8_t> &output, size_t limit)
{
    cInflater inflater(input, eDeflate::Zlib);
    output.clear();
    size_t size = 0;
    // A read that leaves room has met the end, damage or a cut, so growing further would bring
    // nothing.
    while (size == output.size() && size < limit && !inflater.IsAtEnd()) {
        Grow(output, limit);
        size += inflater.Read(std::span(output).subspan(size));
    }
    output.resize(size);
    // Below the limit even a damaged stream counts as success; at the limit, its end must have
    // been reached.
    return size < limit || inflater.IsAtEnd();
}

size_t InflateAll(cByteView input, std::span<uint8_t> output, eDeflate format)
{
    return cInflater(input, format).Read(output);
}

sDecoded DecodeZlib(cByteView input, std::span<uint8_t> output)
{
    cInflater inflater(input, eDeflate::Zlib);
    const size_t size = inflater.Read(output);
    return {size, inflater.IsAtEnd()};
}

size_t InflateVerified(cByteView input, std::span<uint8_t> output)
{
    const sDecoded decoded = DecodeZlib(input, output);
    // zlib reports the end of the stream after the checksum has matched, so isWhole covers that
    // too.
    return decoded.isWhole ? decoded.size : 0;
}

} // namespace tessaro
