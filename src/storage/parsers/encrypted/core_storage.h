// Physical volumes of Apple's Core Storage, on which FileVault 2 stands, and Apple's encrypted disk images.
// They are known and described, not opened: only the metadata is decrypted, whose key lies beside it.

#pragma once

#include "storage/tree_builder.h"

#include <array>
#include <map>
#include <set>

namespace tessaro {

using cAppleDMG2Encrypt = cPartMark<eExtension::AppleDmgEncryption>;

// The physical volume.
class cAppleCoreStorageComponetInfo
    : public cPartFact<cAppleCoreStorageComponetInfo, eExtension::CoreStorageComponent> {
public:
    std::array<uint8_t, 16> keyData = {};
    std::array<uint8_t, 16> groupId = {};
    std::array<uint8_t, 16> volumeId = {};
    uint32_t blockSize = 0;
    uint16_t index = 0; // in its group
};

// What a passphrase opens: it unwraps a key-encrypting key, and that one the volume's key.
struct sCoreStorageKeys {
    using cWrappedKey = std::array<uint8_t, 24>;
    struct sPassphrase {
        std::array<uint8_t, 16> salt;
        cWrappedKey wrappedKey;
        uint32_t iterations;
    };

    std::vector<sPassphrase> passphrases;
    std::vector<cWrappedKey> volumeKeys;
};

// The logical volume.
class cAppleCoreStorageInfo : public cPartFact<cAppleCoreStorageInfo, eExtension::CoreStorageVolume> {
public:
    // In blocks of blockSize.
    struct sSegment {
        uint64_t physicalStart;
        uint64_t length;
        uint16_t physicalVolume;
        int kind; // 0 to 2

        bool operator==(const sSegment &) const = default;
    };
    using cSegments = std::map<uint64_t, sSegment>; // by their first logical block

    bool IsEncrypted() const { return !keys.passphrases.empty() || !keys.volumeKeys.empty(); }
    bool HasSegmentOfKind(int kind) const;
    std::set<uint16_t> GetUsedPhysicalVolumes() const;

    std::array<uint8_t, 16> familyId = {};
    cSegments segments;
    std::map<uint16_t, std::array<uint8_t, 32>> physicalVolumes;
    sCoreStorageKeys keys;
    std::string name;
    uint32_t blockSize = 0;
    uint64_t size = 0; // in bytes
};

bool DetectCoreStorageVolume(const sPartStart &start);

} // namespace tessaro
