// What a scan knows, written to a stream so that it can go on in a later session. Numbers are little-endian
// and stand side by side; nothing is aligned.
//
// The workers write their notes with these two, and their results with VRFSSaveState:
//
//   cScanStateWriter out(stream);
//   out.Records(clusters_, [&](const auto &cluster) { out.Fields(cluster.first, cluster.second); });
//   return out.Finish();

#pragma once

#include "base/text/text.h"
#include "io/streams/file_io_target.h"

#include <algorithm>
#include <cstdint>
#include <string_view>
#include <vector>

namespace tessaro {

// A failure is remembered: it is enough to ask at the end.
class cScanStateWriter {
public:
    explicit cScanStateWriter(cFileIOTarget &stream) : stream_(stream) {}

    // The lowest bytes of a number.
    void Number(uint64_t value, int bytes);
    // Numbers, flags and enumerations, each in as many bytes as its type has.
    template <class... Types> void Fields(Types... values)
    {
        (Number(static_cast<uint64_t>(values), sizeof(Types)), ...);
    }
    void Bytes(cByteView bytes);
    // At most 255 bytes, behind their number. What is longer is cut between two characters.
    void ShortText(std::string_view text);
    // Their number, and then each one as `write` writes it; at most as many as that number can count.
    template <class Container, class Write>
    void Records(const Container &records, const Write &write, int countBytes = 8)
    {
        uint64_t left = std::min<uint64_t>(records.size(), UINT64_MAX >> (64 - 8 * countBytes));
        Number(left, countBytes);
        for (auto record = records.begin(); left > 0; ++record, --left)
            write(*record);
    }

    // True when everything has arrived.
    bool Finish();
    bool HasFailed() const { return hasFailed_; }

private:
    void Flush();

    cFileIOTarget &stream_;
    std::vector<uint8_t> pending_;
    bool hasFailed_ = false;
};

// Takes no byte of the stream that it does not need, so what follows may be read by others. It reads in small
// pieces: a file wants a buffer in front of it.
class cScanStateReader {
public:
    explicit cScanStateReader(cFileIOTarget &stream) : stream_(stream) {}

    // All of these answer zeros or nothing after a failure.
    uint64_t Number(int bytes);
    // As the writer's.
    template <class... Types> void Fields(Types &...values)
    {
        ((values = static_cast<Types>(Number(sizeof(Types)))), ...);
    }
    // Memory is taken only for what arrives.
    std::vector<uint8_t> Bytes(uint64_t length);
    _guardchar<char> ShortText();
    // Their number, and then records of `width` bytes each. Stops when `take` refuses one, as it does with a
    // key that came before. False when that happened or the stream was too short.
    template <class Take> bool Records(size_t width, const Take &take)
    {
        for (uint64_t left = Number(8); left > 0 && !hasFailed_;) {
            const uint64_t inBatch = std::min<uint64_t>(left, kBatchBytes / width);
            const std::vector<uint8_t> batch = Bytes(inBatch * width);
            for (size_t at = 0; at < batch.size(); at += width) {
                if (!take(cByteView(batch).Sub(at, width)))
                    return false;
            }
            left -= inBatch;
        }
        return !hasFailed_;
    }

    // The same for records of different lengths: `read` reads one, and answers whether it is good.
    template <class Read> bool Records(const Read &read, int countBytes = 8)
    {
        for (uint64_t left = Number(countBytes); left > 0; --left) {
            if (!read() || hasFailed_)
                return false;
        }
        return !hasFailed_;
    }

    bool HasFailed() const { return hasFailed_; }

private:
    static constexpr size_t kBatchBytes = 32768;

    cFileIOTarget &stream_;
    bool hasFailed_ = false;
};

class cVFSRSharedMemoryStorageV4;

enum class eScanState {
    Done = 0,
    Impossible = 1, // an object that the format has no room for, or a kind that it does not know
    StreamFailed = 2,
    Damaged = 5,
    OutOfStep = 8, // a record is missing, or one too many
    IdTwice = 9,
};

// The objects of a store and their attributes. The store has to be linked; its folder sizes are not kept.
eScanState VRFSSaveState(const cVFSRSharedMemoryStorageV4 &store, cScanStateWriter &out);
// Takes the place of everything that the store holds. After a failure it holds what had been read.
eScanState VRFSLoadState(cVFSRSharedMemoryStorageV4 &store, cScanStateReader &in);

} // namespace tessaro
