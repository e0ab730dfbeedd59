// What other folders know about a partition: its name, the parser that found its children, its mounted file
// system, its place in an array. Each kind of knowledge is a class of its own, attached to the partition's
// record.

#pragma once

#include <memory>

namespace tessaro {

enum class eExtension {
    Parser = 1,
    NetWareData = 5,
    FileSystem = 6,
    Name = 7,
    AltFileSystems = 9,
    SoftRaidInfo = 11,
    LegacyOffset = 12,
    Luks = 13,
    Luks2 = 14,
    Deduplication = 15,
    BtrfsVolume = 16,
    StorageSpaces = 17,
    SymphonySan = 18,
    LeftHandSan = 20,
    HpEvaSan = 21,
    LvmThinPool = 22,
    CoreStorageVolume = 23,
    CoreStorageComponent = 24,
    GptPartition = 25,
    BitLocker = 26,
    VmfsComponent = 27,
    Enmotus = 28,
    ZfsComponent = 29,
    ZfsPool = 30,
    Swap = 31,
    Drobo = 32,
    LvmName = 33,
    LvmPhysicalVolume = 34,
    LvmLogicalVolume = 35,
    LvmDrive = 36,
    VirtualDisk = 37,
    MyCloud = 39,
    DeletedPartition = 40,
    IntelCache = 41,
    RawFileHeaders = 42,
    SsdCache = 43,
    AppleDmgEncryption = 44,
    FsDiagnostics = 45,
    PartitionsWithin = 46,
};

class cPartExtension {
public:
    virtual ~cPartExtension() = default;
    virtual eExtension GetKind() const = 0;
    // A copy for another record over the same blocks; null for what belongs to one record alone.
    virtual std::unique_ptr<cPartExtension> CloneExtension() const { return nullptr; }
};

} // namespace tessaro
