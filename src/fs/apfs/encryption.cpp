// A keybag:
//
//    24  u32 type   32  u16 version, 2   34  u16 entries   36  u32 their bytes
//    48  entries, in steps of 16 bytes: UUID, u16 tag, u16 length, 4 bytes, the data
//
// A key is in DER:
//
//   SEQUENCE {[0] integer, [1] HMAC, [2] salt,
//             [3] {[0] integer, [1] UUID, [2] flags, [3] wrapped key,
//                  and for a password [4] rounds, [5] salt}}

#include "fs/apfs/encryption.h"

#include "base/rounding.h"
#include "crypto/ciphers/aes.h"
#include "fs/core/reading/requests.h"

#include <algorithm>

namespace tessaro {

bool cAPFSDecrypt::SetKey(cByteView key)
{
    if (key.Size() != kKeySize)
        return false;
    auto cipher = std::make_unique<cAESCipher>();
    cipher->SetKey(key.Sub(0, kKeySize / 2));
    auto chaining = std::make_unique<cBlockXTS>();
    chaining->AttachCipher(std::move(cipher));
    chaining->GetTweakCipher()->SetKey(key.Sub(kKeySize / 2));
    key_.Assign(key);
    return AttachChaining(std::move(chaining));
}

bool cAPFSDecrypt::DecryptSectors(std::span<uint8_t> bytes, uint64_t firstSector)
{
    for (size_t i = 0; i < bytes.size() / kBlockSize; ++i) {
        const std::span<uint8_t> sector = bytes.subspan(i * kBlockSize, kBlockSize);
        if (!DecryptSector(sector, sector, firstSector + i))
            return false;
    }
    return true;
}

cVRAPFSHandle::cVRAPFSHandle(std::shared_ptr<cBaseIO> volume, apfs::sDataStream stream, uint64_t size,
                             cByteView key)
    : cDirectlyMappedObjectHandle(std::move(volume), std::move(stream.runs), size),
      tweaks_(std::move(stream.tweaks))
{
    decrypt_.SetKey(key);
}

size_t cVRAPFSHandle::ReadAt(uint64_t offset, std::span<uint8_t> buffer)
{
    buffer = CutAtSize(buffer, offset, size_);
    size_t done = 0;
    for (size_t came = 1; came > 0 && done < buffer.size(); done += came)
        came = ReadPiece(offset + done, buffer.subspan(done));
    return done;
}

// As far as place and tweak both continue.
size_t cVRAPFSHandle::ReadPiece(uint64_t offset, std::span<uint8_t> buffer)
{
    const sExtent *run = extents_.FindFloor(offset);
    if (!run || offset >= run->End())
        return 0;
    buffer = AtMost(buffer, run->End() - offset);
    if (run->IsSparse()) {
        std::ranges::fill(buffer, uint8_t{0});
        return buffer.size();
    }
    const sExtent *tweaked = tweaks_.FindFloor(offset);
    if (!tweaked || tweaked->IsSparse() || offset >= tweaked->End())
        return 0;
    buffer = AtMost(buffer, tweaked->End() - offset);

    const auto position = static_cast<uint64_t>(extents_.MapOffset(offset));
    const auto tweak = static_cast<uint64_t>(tweaks_.MapOffset(offset));
    const size_t inSector = tweak % kBlockSize;
    if (inSector == 0 && buffer.size() >= kBlockSize)
        return ReadSectors(position, tweak, buffer.first(buffer.size() / kBlockSize * kBlockSize));

    std::array<uint8_t, kBlockSize> sector;
    if (position < inSector || ReadSectors(position - inSector, tweak, sector) == 0)
        return 0;
    const size_t length = std::min(buffer.size(), kBlockSize - inSector);
    std::copy_n(sector.data() + inSector, length, buffer.data());
    return length;
}

size_t cVRAPFSHandle::ReadSectors(uint64_t position, uint64_t tweak, std::span<uint8_t> buffer)
{
    const size_t came = ReadBytesTolerant(*volume_, position, buffer, eBadSectors::Short);
    buffer = buffer.first(came / kBlockSize * kBlockSize);
    return decrypt_.DecryptSectors(buffer, tweak / kBlockSize) ? buffer.size() : 0;
}

namespace apfs {
namespace {

constexpr uint32_t kContainerKeybag = 0x6B657973; // "keys"
constexpr uint32_t kVolumeKeybag = 0x72656373;    // "recs"
constexpr uint64_t kMostKeybagBlocks = 255;
constexpr uint16_t kVolumeKeyTag = 2;
constexpr uint16_t kUnlockTag = 3; // of a container: where a volume's keybag lies; in that: a key

// Takes the elements of DER one after the other. A failure is remembered.
class cDerReader {
public:
    explicit cDerReader(cByteView bytes) : rest_(bytes) {}

    cByteView Take(uint8_t tag, size_t least = 0, size_t most = SIZE_MAX)
    {
        const uint8_t form = rest_.U8(1);
        const size_t lengthBytes = form > 0x80 && form <= 0x84 ? form - 0x80u : 0;
        const size_t length = form < 0x80 ? form : BigEndian(rest_.Sub(2, lengthBytes));
        hasFailed |=
            rest_.U8(0) != tag || !rest_.Has(2 + lengthBytes, length) || length < least || length > most;
        const cByteView content = rest_.Sub(2 + lengthBytes, length);
        rest_ = rest_.Sub(2 + lengthBytes + length);
        return content;
    }
    std::vector<uint8_t> TakeCopy(uint8_t tag)
    {
        const cByteView content = Take(tag);
        return {content.begin(), content.end()};
    }
    // Goes on inside the element.
    void Enter(uint8_t tag) { rest_ = Take(tag); }

    static uint64_t BigEndian(cByteView bytes)
    {
        uint64_t number = 0;
        for (const uint8_t byte : bytes)
            number = number << 8 | byte;
        return number;
    }

    bool hasFailed = false;

private:
    cByteView rest_;
};

// What both kinds of keys begin with. Answers the element that holds the UUID.
cByteView TakeWrappedKey(cDerReader &der, sVolKeyInfo::sWrappedKey &key)
{
    der.Enter(0x30);
    der.Take(0x80, 0, 8);
    key.hmac = der.TakeCopy(0x81);
    key.salt = der.TakeCopy(0x82);
    der.Enter(0xA3);
    der.Take(0x80, 0, 8);
    const cByteView uuid = der.Take(0x81);
    key.flags = der.Take(0x82, 4).U32(0);
    key.wrappedKey = der.TakeCopy(0x83);
    return uuid;
}

void AddVolumeKey(const sUuid &owner, cByteView blob, cEncryptionInfo &keys)
{
    cDerReader der(blob);
    sVolKeyInfo::sWrappedKey key;
    const cByteView uuid = TakeWrappedKey(der, key);
    if (der.hasFailed || uuid.Size() != 16 || !keys[owner].volumeKey.wrappedKey.empty())
        return;
    keys[owner].volumeKey = std::move(key);
    keys[owner].volumeKeyUuid = sUuid::At(uuid, 0);
}

void AddKeyEncryptionKey(const sUuid &owner, cByteView blob, cEncryptionInfo &keys)
{
    cDerReader der(blob);
    sVolKeyInfo::sWrappedKey key;
    TakeWrappedKey(der, key);
    const uint64_t iterations = cDerReader::BigEndian(der.Take(0x84, 0, 8));
    std::vector<uint8_t> salt = der.TakeCopy(0x85);
    if (der.hasFailed || !keys[owner].keyEncryptionKey.wrappedKey.empty())
        return;
    sVolKeyInfo &info = keys[owner];
    info.keyEncryptionKey = std::move(key);
    info.iterations = iterations;
    info.derivationSalt = std::move(salt);
}

struct sKeybagPlace {
    uint64_t block;
    uint64_t blockCount;
    sUuid owner;
    uint32_t type;
};

void ReadKeybag(const sBlockSource &blocks, const sKeybagPlace &place,
                const std::function<void(const sUuid &, uint16_t tag, cByteView data)> &onEntry)
{
    if (place.block == 0 || place.blockCount == 0 || place.blockCount > kMostKeybagBlocks)
        return;
    cAPFSDecrypt decrypt;
    decrypt.SetKey(
        std::bit_cast<std::array<uint8_t, cAPFSDecrypt::kKeySize>>(std::array{place.owner, place.owner}));
    std::vector<uint8_t> bytes(place.blockCount * blocks.blockSize);
    const cByteView bag(bytes);
    if (!blocks.read(place.block, bytes) ||
        !decrypt.DecryptSectors(bytes, place.block * (blocks.blockSize / kBlockSize)) ||
        cObject(bag).GetType() != place.type || bag.U16(32) != 2 || !bag.Has(48, bag.U32(36)))
        return;

    cByteView entries = bag.Sub(48, bag.U32(36));
    for (uint16_t left = bag.U16(34); left > 0 && entries.Has(24, entries.U16(18)); --left) {
        onEntry(sUuid::At(entries, 0), entries.U16(16), entries.Sub(24, entries.U16(18)));
        entries = entries.Sub(RoundUp(24u + entries.U16(18), 16));
    }
}

} // namespace

cEncryptionInfo ReadContainerKeybag(const sBlockSource &blocks, const cContainerSuperblock &superblock)
{
    cEncryptionInfo keys;
    const auto onVolumeEntry = [&](const sUuid &owner, uint16_t tag, cByteView data) {
        if (tag == kUnlockTag)
            AddKeyEncryptionKey(owner, data, keys);
    };
    ReadKeybag(blocks,
               {superblock.GetKeybag(), superblock.GetKeybagBlocks(), superblock.GetUuid(), kContainerKeybag},
               [&](const sUuid &owner, uint16_t tag, cByteView data) {
                   if (tag == kVolumeKeyTag)
                       AddVolumeKey(owner, data, keys);
                   else if (tag == kUnlockTag)
                       ReadKeybag(blocks, {data.U64(0), data.U64(8), owner, kVolumeKeybag}, onVolumeEntry);
               });
    return keys;
}

namespace {

constexpr size_t kTweakedRunSize = 32;

cExtentMap PlacesInContainer(const cExtentMap &runs, int64_t containerStart)
{
    cExtentMap places(eGaps::Lost);
    for (const sExtent &run : runs.GetExtents()) {
        const uint64_t place =
            static_cast<uint64_t>(run.volumeOffset) - static_cast<uint64_t>(containerStart);
        if (!run.IsSparse())
            places.InsertRun(run.fileOffset, static_cast<int64_t>(place), run.length);
    }
    return places;
}

} // namespace

std::optional<std::vector<uint8_t>> PackTweakedRuns(const sDataStream &stream, int64_t containerStart)
{
    if (stream.tweaks == PlacesInContainer(stream.runs, containerStart))
        return std::nullopt;
    std::vector<uint8_t> list;
    const auto add = [&](uint64_t offset, uint64_t length, int64_t tweak) {
        const auto bytes = std::bit_cast<std::array<uint8_t, kTweakedRunSize>>(
            std::array{offset, static_cast<uint64_t>(stream.runs.MapOffset(offset)), length,
                       static_cast<uint64_t>(tweak)});
        list.insert(list.end(), bytes.begin(), bytes.end());
    };
    for (const sExtent &run : stream.runs.GetExtents()) {
        if (run.IsSparse())
            add(run.fileOffset, run.length, kSparse);
        for (uint64_t at = run.fileOffset; !run.IsSparse() && at < run.End();) {
            const sExtent *tweaked = stream.tweaks.FindFloor(at);
            if (!tweaked || at >= tweaked->End())
                break;
            const uint64_t end = std::min(run.End(), tweaked->End());
            add(at, end - at, stream.tweaks.MapOffset(at));
            at = end;
        }
    }
    return list;
}

sDataStream UnpackTweakedRuns(cByteView list)
{
    sDataStream stream;
    for (; list.Has(0, kTweakedRunSize); list = list.Sub(kTweakedRunSize)) {
        const auto position = static_cast<int64_t>(list.U64(8));
        if (stream.runs.InsertRun(list.U64(0), position, list.U64(16)) && position != kSparse)
            stream.tweaks.InsertRun(list.U64(0), static_cast<int64_t>(list.U64(24)), list.U64(16));
    }
    return stream;
}

std::unique_ptr<cObjectHandle> OpenEncryptedFile(std::shared_ptr<cBaseIO> volume, const cExtentMap &runs,
                                                 cByteView list, uint64_t size, cByteView keys,
                                                 uint64_t keyIndex)
{
    constexpr size_t kKeySize = cAPFSDecrypt::kKeySize;
    if (keyIndex >= keys.Sub(8).Size() / kKeySize)
        return nullptr;
    const auto containerStart = static_cast<int64_t>(keys.U64(0) * kBlockSize);
    sDataStream stream =
        list.IsEmpty() ? sDataStream{runs, PlacesInContainer(runs, containerStart)} : UnpackTweakedRuns(list);
    return std::make_unique<cVRAPFSHandle>(std::move(volume), std::move(stream), size,
                                           keys.Sub(8 + keyIndex * kKeySize, kKeySize));
}

} // namespace apfs
} // namespace tessaro
