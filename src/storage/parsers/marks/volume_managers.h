// Partitions that belong to a volume manager whose volumes are not read. They are only told from unknown
// ones.

#pragma once

#include "storage/tree_builder.h"

#include <array>
#include <optional>
#include <string>

namespace tessaro {

// One partition of a VMFS datastore.
class cVMFSComponentInfo : public cPartFact<cVMFSComponentInfo, eExtension::VmfsComponent> {
public:
    std::array<uint8_t, 16> id{};
    std::string idText;
    uint32_t numberA = 0;
    uint32_t numberB = 0;
    bool isFromHeader = true;
};

// The metadata volume of an LVM2 thin pool.
class cLVM2ThinDBMD : public cPartFact<cLVM2ThinDBMD, eExtension::LvmThinPool> {
public:
    explicit cLVM2ThinDBMD(uint64_t transaction) : transactionId(transaction) {}

    uint64_t transactionId;
};

// A member of a pool of Windows' Storage Spaces.
class cStorServDBMD : public cPartFact<cStorServDBMD, eExtension::StorageSpaces> {
public:
    std::string firstId; // 16 bytes each
    std::string secondId;
    uint64_t value = 0;
};

bool DetectVMFSComponent(const sPartStart &start);
bool DetectLVM2ThinPool(const sPartStart &start);
bool DetectStorageSpacesDB(const sPartStart &start);

// "00112233-44556677-8899-aabbccddeeff", in which the first three groups are little-endian numbers.
std::optional<std::array<uint8_t, 16>> ParseVMFSIdentifierText(std::string_view text);

} // namespace tessaro
