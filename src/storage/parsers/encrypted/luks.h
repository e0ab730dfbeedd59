// Volumes of Linux's disk encryption. They are known and described, not opened.

#pragma once

#include "storage/tree_builder.h"

#include <array>

namespace tessaro {

// On the encrypted data of version 1, which is a child of the volume.
class cLUKSPartInfo : public cPartExtension {
public:
    static constexpr eExtension kKind = eExtension::Luks;
    eExtension GetKind() const override { return kKind; }

    std::string GetCipherText() const; // "aes-xts-plain64"

    std::array<uint8_t, 592> header = {};
    std::array<uint64_t, 8> keyBlocks = {}; // on the device; 0 for a slot that is not in use
};

// On a volume of version 2.
class cLUKS2PartInfo : public cPartFact<cLUKS2PartInfo, eExtension::Luks2> {
public:
    uint64_t headerSize = 0; // in bytes
};

extern const sPartFormat kLuksFormat;

} // namespace tessaro
