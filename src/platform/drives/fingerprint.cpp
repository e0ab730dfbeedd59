#include "platform/drives/fingerprint.h"

#include <algorithm>
#include <functional>

namespace tessaro::platform {
namespace {

constexpr size_t kPieceSize = 512;
constexpr size_t kMostPieces = 32;
constexpr int kMostFailures = 3; // on a dying disk each takes long
constexpr int kLeastSame = 7;    // for each that differs

} // namespace

void cFingerprint::Note(uint64_t offset, std::span<const uint8_t> read)
{
    const std::span<const uint8_t> bytes = read.first(std::min(read.size(), kPieceSize));
    if (std::ranges::adjacent_find(bytes, std::not_equal_to()) == bytes.end())
        return; // empty space looks like this on every disk

    const std::lock_guard lock(mutex_);
    const auto known = std::ranges::find(pieces_, offset, &sPiece::offset);
    if (known != pieces_.end()) {
        known->bytes.assign(bytes.begin(), bytes.end());
        return;
    }
    // Each place that was read has the same chance to be among those that stay.
    ++noted_;
    const auto place = pieces_.size() < kMostPieces ? pieces_.size() : random_() % noted_;
    if (place < kMostPieces) {
        pieces_.resize(std::max(pieces_.size(), place + 1));
        pieces_[place] = {offset, {bytes.begin(), bytes.end()}};
    }
}

bool cFingerprint::Fits(const cFile &drive) const
{
    std::unique_lock lock(mutex_);
    const std::vector<sPiece> pieces = pieces_;
    lock.unlock();

    int same = 0, different = 0, failures = 0;
    for (const sPiece &piece : pieces) {
        std::vector<uint8_t> now(piece.bytes.size());
        if (drive.ReadAt(now, piece.offset).error)
            ++failures;
        else
            ++(now == piece.bytes ? same : different);
        if (failures == kMostFailures)
            break;
    }
    return same > 0 && same >= kLeastSame * different;
}

} // namespace tessaro::platform
