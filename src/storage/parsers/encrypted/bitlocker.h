// Volumes of Windows' disk encryption. They are known and described, not opened.

#pragma once

#include "storage/tree_builder.h"

#include <array>

namespace tessaro {

class cBitLockerInfo : public cPartFact<cBitLockerInfo, eExtension::BitLocker> {
public:
    // One way to the volume's master key: a password, a recovery key, a TPM ...
    struct sProtector {
        std::array<uint8_t, 16> keyId = {};
        std::vector<uint8_t> encryptedKey;
        std::vector<uint8_t> keyData;
        uint16_t protection = 0;
    };

    std::vector<sProtector> protectors;
    std::vector<uint8_t> volumeKey; // encrypted with the master key
    _guardchar<char16_t> description;

    // Where the volume's own first sectors were moved to.
    uint64_t headerBlock = 0;
    uint32_t headerBlockCount = 0;
    uint32_t unitSize = kBlockSize;

    // Of a volume that is encrypted in part: the entries of its "FVE-EOW" list, or else -1 and the number of
    // blocks that are.
    std::vector<int64_t> encryptOnWrite;
};

bool DetectBitLockerVolume(const sPartStart &start);

} // namespace tessaro
