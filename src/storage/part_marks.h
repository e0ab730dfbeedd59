// What the search for partitions notes on the record of a partition.

#pragma once

#include "storage/part_extension.h"

#include <cstdint>

namespace tessaro {

// A fact without further data.
template <eExtension kind> class cPartMark : public cPartExtension {
public:
    static constexpr eExtension kKind = kind;
    eExtension GetKind() const override { return kind; }
    std::unique_ptr<cPartExtension> CloneExtension() const override { return std::make_unique<cPartMark>(); }
};

using cSWAPIndicator = cPartMark<eExtension::Swap>;
using cDroboIndicator = cPartMark<eExtension::Drobo>;
// No table names the partition: its volume was found where one used to be.
using cDeletedPartIndication = cPartMark<eExtension::DeletedPartition>;

// The table or volume manager that the item's children come from.
enum class ePartParser { Mbr = 2, Gpt = 5, Snap = 11 };
class cPartParser : public cPartExtension {
public:
    static constexpr eExtension kKind = eExtension::Parser;

    explicit cPartParser(ePartParser which) : id(which) {}
    eExtension GetKind() const override { return kKind; }

    ePartParser id;
};

// A GPT partition that holds no files of a person.
enum class eGptRole { EfiSystem = 1, MicrosoftReserved = 2, Boot = 3 };
class cGPTPartInfo : public cPartExtension {
public:
    static constexpr eExtension kKind = eExtension::GptPartition;

    explicit cGPTPartInfo(eGptRole what) : role(what) {}
    eExtension GetKind() const override { return kKind; }
    std::unique_ptr<cPartExtension> CloneExtension() const override
    {
        return std::make_unique<cGPTPartInfo>(role);
    }

    eGptRole role;
};

} // namespace tessaro
