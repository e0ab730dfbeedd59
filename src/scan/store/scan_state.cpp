/*
 * Numbers, byte strings and short texts become one flat run of bytes and are read back in the same
 * order. The writer gathers them in pending_ and passes them on once 32768 bytes have come
 * together, so Finish must be the last call: it sends the rest. On both sides the first failure
 * sets hasFailed_, and from then on the stream is not touched again.
 */
#include "scan/store/scan_state.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr size_t kWriteBytes = 32768;
constexpr size_t kMostShortText = 255;

bool IsContinuation(char byte) { return (byte & 0xC0) == 0x80; }

} // namespace

void cScanStateWriter::Number(uint64_t value, int bytes)
{
    for (int i = 0; i < bytes; ++i)
        pending_.push_back(static_cast<uint8_t>(value >> 8 * i));
    if (pending_.size() >= kWriteBytes)
        Flush();
}

void cScanStateWriter::Bytes(cByteView bytes)
{
    pending_.insert(pending_.end(), bytes.begin(), bytes.end());
    if (pending_.size() >= kWriteBytes)
        Flush();
}

void cScanStateWriter::ShortText(std::string_view text)
{
    size_t length = std::min(text.size(), kMostShortText);
    // A UTF-8 character has at most three continuation bytes, so three steps back reach its start.
    // With a two-byte character at 254 and 255 of a longer text, length goes from 255 to 254.
    for (int i = 0; i < 3 && length < text.size() && IsContinuation(text[length]); ++i)
        --length;
    Number(length, 1);
    Bytes(text.substr(0, length));
}

void cScanStateWriter::Flush()
{
    hasFailed_ = hasFailed_ || !stream_.WriteExact(pending_);
    pending_.clear();
}

bool cScanStateWriter::Finish()
{
    Flush();
    return !hasFailed_;
}

uint64_t cScanStateReader::Number(int bytes)
{
    uint8_t buffer[8] = {};
    hasFailed_ = hasFailed_ || !stream_.ReadExact({buffer, static_cast<size_t>(bytes)});
    // Bytes that were not asked for are still zero, which widens a short number. More than 8 do
    // not fit the buffer.
    return hasFailed_ ? 0 : cByteView(buffer).U64(0);
}

std::vector<uint8_t> cScanStateReader::Bytes(uint64_t length)
{
    std::vector<uint8_t> bytes;
    while (bytes.size() < length && !hasFailed_) {
        const size_t start = bytes.size();
        const auto piece = static_cast<size_t>(std::min<uint64_t>(length - start, kBatchBytes));
        bytes.resize(start + piece);
        hasFailed_ = !stream_.ReadExact(std::span(bytes).subspan(start));
    }
    if (hasFailed_)
        bytes.clear();
    return bytes;
}

_guardchar<char> cScanStateReader::ShortText()
{
    const std::vector<uint8_t> bytes = Bytes(Number(1));
    return {bytes.begin(), bytes.end()};
}

} // namespace tessaro
