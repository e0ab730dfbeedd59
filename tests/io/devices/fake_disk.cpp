#include "fake_disk.h"

#include "base/byte_view.h"

#include <algorithm>
#include <cstring>
#include <thread>

namespace tessaro {
namespace {

std::error_code SystemError(int number) { return {number, std::system_category()}; }

void FillWithNumbers(std::span<uint8_t> buffer, uint64_t first)
{
    for (size_t at = 0; at < buffer.size(); at += 512)
        std::ranges::fill(std::span(reinterpret_cast<uint64_t *>(&buffer[at]), 64), first + at / 512);
}

platform::sScsiAnswer Refusal(uint8_t key, uint8_t code, uint8_t qualifier)
{
    platform::sScsiAnswer answer;
    answer.status = 2;
    answer.sense = {0x70, 0, key, 0, 0, 0, 0, 10, 0, 0, 0, 0, code, qualifier};
    answer.senseLength = 18;
    return answer;
}

} // namespace

cFakeDisk::cFakeDisk(uint64_t blocks, uint32_t sectorSize, uint32_t physicalSectorSize)
{
    state->info.path = "/dev/fake";
    state->info.size = blocks * 512;
    state->info.sectorSize = sectorSize;
    state->info.physicalSectorSize = physicalSectorSize;
}

std::optional<uint64_t> cFakeDisk::FirstBadBlock(uint64_t first, uint64_t count) const
{
    const uint64_t sectorBlocks = state->info.physicalSectorSize / 512;
    const auto bad = state->badSectors.lower_bound(first / sectorBlocks);
    if (bad == state->badSectors.end() || *bad * sectorBlocks >= first + count)
        return {};
    return std::max(first, *bad * sectorBlocks);
}

platform::sTransfer cFakeDisk::ReadAt(std::span<uint8_t> buffer, uint64_t offset, eCache cache) const
{
    const uint64_t alignment = cache == eCache::Bypass ? state->info.sectorSize : 512;
    if (offset % alignment != 0 || buffer.size() % alignment != 0 ||
        (cache == eCache::Bypass && reinterpret_cast<uintptr_t>(buffer.data()) % 512 != 0))
        return {0, SystemError(EINVAL)};

    ++state->reads;
    std::this_thread::sleep_for(state->delay.load());
    std::memset(buffer.data(), 0xEE, buffer.size());
    if (state->isGone)
        return {0, SystemError(ENODEV)};
    const uint64_t first = offset / 512;
    const uint64_t count = buffer.size() / 512;
    state->lastBlock = std::max(state->lastBlock, first + count - 1);

    // The cache reads whole pages, and gives those before the one that failed.
    const uint64_t page = cache == eCache::Use ? 8 : 1;
    const std::optional<uint64_t> bad =
        FirstBadBlock(first / page * page, (first + count + page - 1) / page * page - first / page * page);
    if (!bad) {
        FillWithNumbers(buffer, first);
        return {buffer.size(), {}};
    }
    ++state->failedReads;
    const uint64_t good = cache == eCache::Use ? std::max(first, *bad / page * page) - first : 0;
    FillWithNumbers(buffer.first(good * 512), first);
    return {good * 512, SystemError(EIO)};
}

platform::sTransfer cFakeDisk::WriteAt(std::span<const uint8_t> data, uint64_t offset)
{
    for (size_t at = 0; at < data.size(); at += 512)
        state->written[(offset + at) / 512] = static_cast<uint64_t>(NumberInBlock(data.data() + at));
    return {data.size(), {}};
}

platform::sScsiAnswer cFakeDisk::SendScsi(const platform::sScsiRequest &request) const
{
    const cByteView command(request.command);
    state->commands.emplace_back(request.command.begin(), request.command.end());
    std::ranges::fill(request.fromDrive, uint8_t{0xEE});
    if (state->isGone)
        return {.error = SystemError(ENODEV)};
    if (state->isSilent)
        return {.error = SystemError(ETIMEDOUT)};
    if (state->isSpunDown && command.U8(0) != 0x1B)
        return Refusal(2, 0x04, 0x02);

    const uint32_t sectorBlocks = state->info.sectorSize / 512;
    for (const sFakeState::sAnswer &recorded : state->answers) {
        if (!std::ranges::equal(recorded.start, request.command.first(
                                                    std::min(recorded.start.size(), request.command.size()))))
            continue;
        platform::sScsiAnswer answer;
        answer.transferred = std::min(recorded.data.size(), request.fromDrive.size());
        std::copy_n(recorded.data.begin(), answer.transferred, request.fromDrive.begin());
        answer.status = recorded.sense.empty() ? 0 : 2;
        answer.senseLength = static_cast<uint8_t>(recorded.sense.size());
        std::ranges::copy(recorded.sense, answer.sense.begin());
        return answer;
    }
    switch (command.U8(0)) {
    case 0x1B: // START STOP UNIT
        state->isSpunDown = command.U8(4) == 0;
        return {};
    case 0x28: // READ(10)
        return ReadByCommand(request, uint64_t{command.U32Be(2)} * sectorBlocks,
                             uint64_t{command.U16Be(7)} * sectorBlocks, false);
    case 0x88: // READ(16)
        return ReadByCommand(request, command.U64Be(2) * sectorBlocks,
                             uint64_t{command.U32Be(10)} * sectorBlocks, false);
    case 0x85: // ATA PASS-THROUGH(16)
        if (command.U8(14) == 0x24)
            return ReadByCommand(request,
                                 command.U8(8) | uint64_t{command.U8(10)} << 8 |
                                     uint64_t{command.U8(12)} << 16 | uint64_t{command.U8(7)} << 24,
                                 uint64_t{command.U8(5)} << 8 | command.U8(6), true);
        if (command.U8(14) == 0)
            return Refusal(11, 0, 0);
        break;
    default:
        break;
    }
    return Refusal(5, 0x20, 0);
}

platform::sScsiAnswer cFakeDisk::ReadByCommand(const platform::sScsiRequest &request, uint64_t first,
                                               uint64_t blocks, bool isAta) const
{
    ++state->reads;
    platform::sScsiAnswer answer;
    answer.transferred = request.fromDrive.size();
    const std::optional<uint64_t> bad = FirstBadBlock(first, blocks);
    if (!bad) {
        FillWithNumbers(request.fromDrive, first);
        return answer;
    }

    ++state->failedReads;
    answer.status = 2;
    answer.senseLength = 22;
    const uint64_t sector = *bad / (state->info.sectorSize / 512);
    const auto byte = [&](int index) { return static_cast<uint8_t>(sector >> (8 * index)); };
    if (isAta) {
        // A status return descriptor: error, count, address, device, status.
        answer.sense = {0x72, 11, 0, 0, 0, 0, 0, 14, 0x09, 12, 1, 0x40, 0, 0};
        if (state->marksFailedSector) {
            FillWithNumbers(request.fromDrive.first((*bad - first) * 512), first);
            const uint8_t address[] = {byte(3), byte(0), byte(4), byte(1), byte(5), byte(2)};
            std::ranges::copy(address, answer.sense.begin() + 14);
        }
        answer.sense[20] = 0x40;
        answer.sense[21] = 0x51;
        return answer;
    }
    answer.sense = {0x70, 0, 3, 0, 0, 0, 0, 10, 0, 0, 0, 0, 0x11, 0x04};
    if (state->marksFailedSector) {
        FillWithNumbers(request.fromDrive.first((*bad - first) * 512), first);
        answer.sense[0] = 0xF0;
        for (int i = 0; i < 4; ++i)
            answer.sense[static_cast<size_t>(3 + i)] = byte(3 - i);
    }
    return answer;
}

std::vector<uint8_t> cFakeDisk::ReadNvmePage(platform::eNvmePage page) const
{
    const auto found = state->pages.find(page);
    return found == state->pages.end() ? std::vector<uint8_t>() : found->second;
}

std::shared_ptr<platform::cDrive> cFakeDisk::OpenForWriting(bool unmount, platform::eVolumes &volumes) const
{
    volumes = unmount ? state->volumes : platform::eVolumes::None;
    return volumes == platform::eVolumes::InUse ? nullptr : std::make_shared<cFakeDisk>(*this);
}

int64_t NumberInBlock(const uint8_t *block)
{
    const bool isOneNumber = std::memcmp(block, block + 8, 512 - 8) == 0;
    return isOneNumber ? static_cast<int64_t>(cByteView(block, 8).U64(0)) : -1;
}

void cHeardEvents::AddEvent(const sEvent &event)
{
    if (const auto *failed = dynamic_cast<const sReadFailed *>(&event))
        heard.push_back("read failed at " + std::to_string(failed->block) + " (" +
                        std::to_string(static_cast<int>(failed->protocol)) + ": " +
                        std::to_string(failed->error) + ")");
    else if (const auto *partial = dynamic_cast<const sPartialRead *>(&event))
        heard.push_back("got " + std::to_string(partial->delivered) + " of " +
                        std::to_string(partial->asked));
    else if (const auto *odd = dynamic_cast<const sOddSectorSize *>(&event))
        heard.push_back("odd sectors of " + std::to_string(odd->sectorSize));
    else
        heard.push_back("event " + std::to_string(event.code));
}

} // namespace tessaro
