// Encrypted volumes: the keybags of a container, and the reading of files with a volume's key.
//
// All of it is AES-XTS with 128-bit keys over sectors of 512 bytes. A keybag is encrypted with the UUID of
// its owner, so anybody can read it; the keys in it are wrapped, and nothing here unwraps them.

#pragma once

#include "crypto/salted_cipher.h"
#include "fs/apfs/trees.h"

#include <map>

namespace tessaro {

// Serves one thread at a time.
class cAPFSDecrypt : public cPlain64SaltedCipher {
public:
    static constexpr size_t kKeySize = 32; // that of the data, then that of the tweak

    cAPFSDecrypt() = default;
    cAPFSDecrypt(const cAPFSDecrypt &other) : cPlain64SaltedCipher() { SetKey(other.key_.View()); }

    // False for a key of another size.
    bool SetKey(cByteView key);
    // Whole sectors in place, numbered from that one on.
    bool DecryptSectors(std::span<uint8_t> bytes, uint64_t firstSector);

private:
    cSecretBytes key_;
};

// The data of a file on an encrypted volume. A read ends before a bad sector, whose marker would decrypt to
// something that looks like data.
class cVRAPFSHandle : public cDirectlyMappedObjectHandle {
public:
    cVRAPFSHandle(std::shared_ptr<cBaseIO> volume, apfs::sDataStream stream, uint64_t size, cByteView key);

    size_t ReadAt(uint64_t offset, std::span<uint8_t> buffer) override;
    int64_t MapToDevice(uint64_t) const override { return kSparse; }
    sHole FindHole(uint64_t offset) const override { return FindHoleInRuns(offset); }
    std::unique_ptr<cObjectHandle> Clone() const override { return CloneOf(*this); }

private:
    size_t ReadPiece(uint64_t offset, std::span<uint8_t> buffer);
    size_t ReadSectors(uint64_t position, uint64_t tweak, std::span<uint8_t> buffer);

    cExtentMap tweaks_;
    cAPFSDecrypt decrypt_;
};

namespace apfs {

// --- Keybags

struct sVolKeyInfo {
    struct sWrappedKey {
        std::vector<uint8_t> hmac;
        std::vector<uint8_t> salt;
        std::vector<uint8_t> wrappedKey;
        uint32_t flags = 0;
    };
    // Wraps the volume's key, and is wrapped by one that is derived from a password.
    sWrappedKey keyEncryptionKey;
    std::vector<uint8_t> derivationSalt;
    uint64_t iterations = 0;

    sWrappedKey volumeKey;
    sUuid volumeKeyUuid;
};
using cEncryptionInfo = std::map<sUuid, sVolKeyInfo>;

// With the keybags of its volumes. What cannot be read or understood is left out.
cEncryptionInfo ReadContainerKeybag(const sBlockSource &blocks, const cContainerSuperblock &superblock);

// --- Encrypted files in the result of a scan
//
// The result keeps the keys as {u64 first sector of the container, the keys}. A file whose tweaks are its
// places in the container is stored as its runs; any other as a list of {offset in the file, position,
// length, tweak}, all u64.

// Nothing when the runs say it all.
std::optional<std::vector<uint8_t>> PackTweakedRuns(const sDataStream &stream, int64_t containerStart);
sDataStream UnpackTweakedRuns(cByteView list);
// From the list, or from the runs when that is empty. Null when there is no key of that index.
std::unique_ptr<cObjectHandle> OpenEncryptedFile(std::shared_ptr<cBaseIO> volume, const cExtentMap &runs,
                                                 cByteView list, uint64_t size, cByteView keys,
                                                 uint64_t keyIndex);

} // namespace apfs
} // namespace tessaro
