#include "fs/core/reading/decoding_handle.h"

#include "fs/core/reading/requests.h"

#include <algorithm>

namespace tessaro {

size_t cDecodingHandle::ReadAt(uint64_t offset, std::span<uint8_t> buffer)
{
    buffer = CutAtSize(buffer, offset, size_);
    size_t done = 0;
    for (bool goesOn = true; goesOn && done < buffer.size();) {
        const sRead read = ReadPiece(offset + done, buffer.subspan(done));
        done += read.bytes;
        goesOn = read.goesOn && read.bytes > 0;
    }
    return done;
}

cDecodingHandle::sRead cDecodingHandle::ReadHole(uint64_t length, std::span<uint8_t> buffer)
{
    buffer = AtMost(buffer, length);
    std::fill(buffer.begin(), buffer.end(), uint8_t{0});
    return {buffer.size(), true};
}

cDecodingHandle::sRead cDecodingHandle::ReadPlain(cBaseIO &device, uint64_t place, uint64_t length,
                                                  std::span<uint8_t> buffer)
{
    buffer = AtMost(buffer, length);
    const size_t came = ReadBytesTolerant(device, place, buffer);
    return {came, came == buffer.size()};
}

cDecodingHandle::sRead cDecodingHandle::ReadDecoded(const sBlock &block, uint64_t offset,
                                                    std::span<uint8_t> buffer, const cDecode &decode)
{
    const uint64_t length = std::min(block.length, size_ - block.first);
    if (decodedFirst_ != block.first) {
        decodedFirst_.reset();
        decoded_.resize(block.decodedSize);
        const sDecoded decoded = decode(decoded_);
        if (decoded.isWhole)
            std::fill_n(decoded_.data() + decoded.size, decoded_.size() - decoded.size, uint8_t{0});
        const size_t good = decoded.isWhole ? decoded_.size() : decoded.size;
        goodBytes_ = std::min<uint64_t>(length, good - std::min(good, block.skipped));
        // Damage shows some way behind the first wrong byte. A block that gave all its bytes would pass for
        // sound.
        if (!decoded.isWhole && goodBytes_ == length)
            goodBytes_ = 0;
        decodedFirst_ = block.first;
    }

    const uint64_t into = offset - block.first;
    if (into >= goodBytes_)
        return {};
    buffer = AtMost(buffer, goodBytes_ - into);
    std::copy_n(&decoded_[block.skipped + into], buffer.size(), buffer.begin());
    return {buffer.size(), goodBytes_ == length};
}

std::vector<uint8_t> ReadStoredBytes(cBaseIO &device, uint64_t place, size_t length)
{
    std::vector<uint8_t> bytes(length);
    bytes.resize(ReadBytesTolerant(device, place, bytes, eBadSectors::Short));
    return bytes;
}

} // namespace tessaro
