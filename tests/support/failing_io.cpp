/*
 * Plays a disk that fails as a test demands, and fills and checks blocks that hold their own
 * number. ReadRange hands each read to a cCarefulReader, which calls back into Request for the
 * hardware's answer. Request counts what was asked, then applies the failures in order: gone,
 * dead, bad sectors. Good blocks come from content_ or, without it, are numbered. Clones share
 * hardware_, but each makes its own reader_.
 */
#include "support/failing_io.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <thread>

namespace tessaro {

void FillNumberedBlock(uint8_t *block, int64_t number)
{
    for (size_t i = 0; i < kBlockSize; i += sizeof(number))
        std::memcpy(block + i, &number, sizeof(number));
}

int64_t NumberOfBlock(cByteView block)
{
    // Each later word is compared with the first, so a block that was filled only in part or mixed
    // from two others gives -1.
    const uint64_t number = block.U64(0);
    for (uint64_t i = 0; i < kBlockSize; i += sizeof(number)) {
        if (block.U64(i) != number)
            return -1;
    }
    return static_cast<int64_t>(number);
}

std::vector<int64_t> NumbersRead(cBaseIO &io, int64_t first, uint32_t count)
{
    std::vector<uint8_t> buffer(size_t{count} * kBlockSize);
    std::vector<int64_t> numbers(io.ReadBlocksAt(first, buffer.data(), count));
    for (size_t i = 0; i < numbers.size(); ++i)
        numbers[i] = NumberOfBlock({&buffer[i * kBlockSize], kBlockSize});
    return numbers;
}

cFailingIO::cFailingIO(int64_t blockCount)
    : hardware_(std::make_shared<sHardware>(blockCount)), blockCount_(blockCount)
{
}

cFailingIO::cFailingIO(std::unique_ptr<cBaseIO> content) : cFailingIO(content->GetBlockCount())
{
    content_ = std::move(content);
}

cFailingIO::cFailingIO(const cFailingIO &other)
    : cBaseIO(other), hardware_(other.hardware_),
      content_(other.content_ ? other.content_->Clone() : nullptr), blockCount_(other.blockCount_)
{
}

cFailingIO::~cFailingIO()
{
    if (reader_)
        reader_->LeaveBadArea(*this);
}

bool cFailingIO::IsBad(int64_t block) const
{
    // The start of the sector that holds the block. With 8 blocks per sector and block 13 bad,
    // block 10 gives sector 8; the first bad block from 8 on is 13, below 16, so block 10 is bad
    // too.
    const int64_t sector = block / hardware_->fails.blocksPerSector * hardware_->fails.blocksPerSector;
    const auto found = hardware_->fails.badBlocks.lower_bound(sector);
    return found != hardware_->fails.badBlocks.end() && *found < sector + hardware_->fails.blocksPerSector;
}

std::unique_ptr<cBaseIO> cFailingIO::Clone() const { return std::unique_ptr<cBaseIO>(new cFailingIO(*this)); }

bool cFailingIO::IsSameSource(const cBaseIO &other) const
{
    const auto *disk = dynamic_cast<const cFailingIO *>(&other);
    return disk && disk->hardware_ == hardware_;
}

sGeometry cFailingIO::GetGeometry() const
{
    return {.bytesPerSector = hardware_->fails.blocksPerSector * kBlockSize};
}

uint32_t cFailingIO::ReadRange(int64_t first, uint8_t *buffer, uint32_t count, cBitMap * /*readMap*/)
{
    if (!reader_)
        reader_ = std::make_unique<cCarefulReader>(hardware_->fails.blocksPerSector);
    return reader_->Read(
        *this, hardware_.get(), first, buffer, count,
        [this](int64_t at, uint8_t *target, uint32_t blocks, bool) { return Request(at, target, blocks); });
}

cCarefulReader::sAnswer cFailingIO::Request(int64_t first, uint8_t *buffer, uint32_t count)
{
    sFailures &fails = hardware_->fails;
    sRequests &requests = hardware_->requests;
    ++requests.all;
    // Counted before any failure is applied, so refused requests count as well.
    for (uint32_t i = 0; i < count; ++i)
        ++requests.ofBlock[static_cast<size_t>(first + i)];

    if (first + count > fails.isGoneFrom)
        fails.isGone = true;
    if (fails.isGone)
        return {.error = ENODEV, .isGone = true};
    if (first + count > fails.isDeadFrom) {
        // From now on a request for one block or more reaches past the limit wherever it starts,
        // so it fails too.
        fails.isDeadFrom = 0;
        return {.error = EIO};
    }

    // With first 5, count 4 and block 7 bad in sectors of one block, good becomes 2. Blocks 5 and
    // 6 are given if givesWhatLiesBefore is set, otherwise none; the error is EIO either way.
    uint32_t good = 0;
    while (good < count && !IsBad(first + good))
        ++good;
    const bool hasFailed = good < count;
    if (hasFailed) {
        ++requests.failed;
        good = fails.givesWhatLiesBefore ? good : 0;
    }
    if (const auto delay = hasFailed ? fails.delay : fails.readDelay; delay.count() > 0)
        std::this_thread::sleep_for(delay);

    if (content_ && good > 0)
        content_->ReadBlocksAt(first, buffer, good);
    for (uint32_t i = 0; !content_ && i < good; ++i)
        FillNumberedBlock(buffer + size_t{i} * kBlockSize, first + i);
    return {.blocks = good, .error = hasFailed ? EIO : 0};
}

} // namespace tessaro
