// What the search for partitions notes on the record of a partition.

#pragma once

#include "base/text/text.h"
#include "storage/part_extension.h"

#include <array>
#include <cstdint>
#include <string>

namespace tessaro {

// A fact without further data.
template <eExtension kind> class cPartMark : public cPartExtension {
public:
    static constexpr eExtension kKind = kind;
    eExtension GetKind() const override { return kind; }
    std::unique_ptr<cPartExtension> CloneExtension() const override { return std::make_unique<cPartMark>(); }
};

// The base of a fact with data, which is copied whole: class cLabel : public cPartFact<cLabel, kind>.
template <class Fact, eExtension kind> class cPartFact : public cPartExtension {
public:
    static constexpr eExtension kKind = kind;
    eExtension GetKind() const override { return kind; }
    std::unique_ptr<cPartExtension> CloneExtension() const override
    {
        return std::make_unique<Fact>(static_cast<const Fact &>(*this));
    }
};

using cSWAPIndicator = cPartMark<eExtension::Swap>;
using cDroboIndicator = cPartMark<eExtension::Drobo>;
// No table names the partition: its volume was found where one used to be.
using cDeletedPartIndication = cPartMark<eExtension::DeletedPartition>;

// A disk of a Btrfs volume. Left also when the volume does not mount, as with several disks.
class cBtrfsVolumeInfo : public cPartFact<cBtrfsVolumeInfo, eExtension::BtrfsVolume> {
public:
    std::array<uint64_t, 2> volumeUuid = {};
    uint64_t deviceId = 0;
    _guardchar<char16_t> label;
    uint64_t generation = 0; // grows with every change
    std::string state;       // all that the disks say alike when they were last written to together
    bool isJoined = false;   // the item is all disks of the volume, one behind the other
    bool areHalves = false;  // each of them also mounts alone, and may have been used so
};

// The table or volume manager that the item's children come from.
enum class ePartParser {
    Mbr = 2,
    Apple = 3,
    Bsd = 4,
    Gpt = 5,
    Lvm2 = 6,
    NetWare = 7,
    Nss = 8,
    Ldm = 9,
    Solaris = 10,
    Snap = 11,
    LinuxMd = 12,
    Unix = 13,
    Luks = 14,
    IntelMatrix = 15,
    AppleRaid = 16,
    AixLvm = 17,
    HpUxLvm = 18,
};
class cPartParser : public cPartExtension {
public:
    static constexpr eExtension kKind = eExtension::Parser;

    explicit cPartParser(ePartParser which) : id(which) {}
    eExtension GetKind() const override { return kKind; }

    ePartParser id;
};

// A GPT partition that holds no files of a person.
enum class eGptRole { EfiSystem = 1, MicrosoftReserved = 2, Boot = 3 };
class cGPTPartInfo : public cPartFact<cGPTPartInfo, eExtension::GptPartition> {
public:
    explicit cGPTPartInfo(eGptRole what) : role(what) {}

    eGptRole role;
};

// The name of the logical volume that the item is, or is a segment of.
class cLVMPartName : public cPartFact<cLVMPartName, eExtension::LvmName> {
public:
    explicit cLVMPartName(_guardchar<char16_t> text) : name(std::move(text)) {}

    _guardchar<char16_t> name;
};

// A whole logical volume of LVM2.
class cLVMLVID : public cPartFact<cLVMLVID, eExtension::LvmLogicalVolume> {
public:
    explicit cLVMLVID(std::string_view volumeId, std::string_view volumeName = {})
        : id(volumeId), name(volumeName)
    {
    }

    std::string id;
    std::string name;
};

} // namespace tessaro
