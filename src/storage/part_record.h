// A range of blocks of an I/O object, and everything that is known about it.

#pragma once

#include "base/text/text.h"
#include "io/base_io.h"
#include "storage/part_extension.h"
#include "storage/probe_io.h"

#include <cstdint>
#include <memory>
#include <vector>

namespace tessaro {

class sPartRecord {
public:
    sPartRecord() = default;
    sPartRecord(cBaseIO &io, uint64_t firstBlock, uint64_t blockCount, uint16_t type = 0);

    // The device that holds the range; it belongs to the storage, or to the extension that made it. Null in a
    // record that was never set.
    cBaseIO *GetIO() const { return io_; }
    uint64_t GetFirstBlock() const { return firstBlock_; }
    uint64_t GetBlockCount() const { return blockCount_; }

    // The device for reading metadata, or null. For as long as the probe lives, it is read through that, and
    // so knows what the search for partitions has read and failed to read.
    std::unique_ptr<cBaseIO> CloneProbedIO(cProbeIO::eBadAreas badAreas) const;
    void SetProbe(std::weak_ptr<cProbeIO> probe) { probe_ = std::move(probe); }

    // The kind of partition. Its name is that of GetPartitionTypeName, unless a table tells more.
    uint16_t GetType() const { return type_; }
    void SetType(uint16_t type) { type_ = type; }
    std::u16string_view GetTypeName() const;
    void SetTypeName(std::u16string_view name) { typeName_ = name; }

    // Moves the range, cut at the device's end; a range with nothing in front of that end changes nothing.
    void SetRange(uint64_t firstBlock, uint64_t blockCount);

    // A record has one extension of a kind: a new one takes the place of the old.
    void SetExtension(std::unique_ptr<cPartExtension> extension);
    cPartExtension *FindExtension(eExtension kind) const;
    // The same with its type, for classes that say their kind: Find<cPartNameData>().
    template <class Extension> Extension *Find() const
    {
        return static_cast<Extension *>(FindExtension(Extension::kKind));
    }
    void RemoveExtension(eExtension kind);
    void CloneExtensionsTo(sPartRecord &target) const;

private:
    cBaseIO *io_ = nullptr;
    std::weak_ptr<cProbeIO> probe_;
    uint64_t firstBlock_ = 0;
    uint64_t blockCount_ = 0;
    uint16_t type_ = 0;
    _guardchar<char16_t> typeName_;
    std::vector<std::unique_ptr<cPartExtension>> extensions_;
};

// The partition's name, or its volume's label.
class cPartNameData : public cPartExtension {
public:
    static constexpr eExtension kKind = eExtension::Name;

    explicit cPartNameData(_guardchar<char16_t> text) : name(std::move(text)) {}
    eExtension GetKind() const override { return kKind; }
    std::unique_ptr<cPartExtension> CloneExtension() const override
    {
        return std::make_unique<cPartNameData>(*this);
    }

    _guardchar<char16_t> name;
};

// Of a whole storage that is to be scanned: its partitions, which belong to the tree. So the scan can ask the
// volumes on them what they use.
class cPartitionsWithin : public cPartExtension {
public:
    static constexpr eExtension kKind = eExtension::PartitionsWithin;

    explicit cPartitionsWithin(std::vector<sPartRecord *> all) : records(std::move(all)) {}
    eExtension GetKind() const override { return kKind; }

    const std::vector<sPartRecord *> records;
};

} // namespace tessaro
