// The database is a row of slots of one size, big-endian. A record that is too long for one takes several.
//
//   slot:     0  4  "VBLK"    8  u32  the record   12  u16  which part of it   14  u16  its parts; 0 is free
//   record:   2  u8  flags    3  u8   type          4  u32  the length of what follows
//             8  its number, its name, and the fields of its type
//
// Most fields are a length byte and as many bytes, so they can only be read one after the other.

#include "storage/parsers/volumes/ldm_database.h"

#include "base/text/numbers.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint64_t kSlotHeader = 16;
constexpr uint64_t kRecordHeader = 8;

class cLdmFields {
public:
    explicit cLdmFields(cByteView record) : record_(record) {}

    bool HasFlag(uint8_t flag) const { return (record_.U8(2) & flag) != 0; }
    cByteView Bytes(uint64_t length)
    {
        at_ += length;
        return record_.Sub(at_ - length, length);
    }
    void Skip(uint64_t length) { at_ += length; }
    uint8_t Byte() { return Bytes(1).U8(0); }
    cByteView Text() { return Bytes(Byte()); }
    uint64_t Number()
    {
        const cByteView bytes = Text();
        uint64_t number = 0;
        for (const uint8_t byte : bytes)
            number = number << 8 | byte;
        return bytes.Size() <= 8 ? number : 0;
    }

    // Of the fields that were read so far.
    bool AreInside() const { return at_ <= record_.Size(); }
    uint64_t GetLength() const { return at_ - kRecordHeader; }
    uint64_t GetStatedLength() const { return record_.U32Be(4); }

private:
    cByteView record_;
    uint64_t at_ = kRecordHeader;
};

cLdmGuid GuidOf(cByteView bytes)
{
    cLdmGuid guid{};
    std::ranges::copy(bytes.Sub(0, guid.size()), guid.begin());
    return guid;
}

sLdmVolume ReadVolume(cLdmFields &fields)
{
    sLdmVolume volume;
    fields.Text(); // "gen" or "raid5"
    fields.Text();
    fields.Skip(21);
    fields.Number(); // components
    fields.Skip(16);
    fields.Number(); // blocks
    fields.Skip(5);  // the last of these is the partition type
    volume.guid = GuidOf(fields.Bytes(16));
    for (const uint8_t optional : std::array<uint8_t, 3>{0x08, 0x20, 0x80})
        if (fields.HasFlag(optional))
            fields.Text();
    if (fields.HasFlag(0x02))
        volume.driveHint = UpToZero(fields.Text().Sub(0, 4).Text());
    return fields.AreInside() && fields.GetLength() <= fields.GetStatedLength() ? volume : sLdmVolume{};
}

sLdmComponent ReadComponent(cLdmFields &fields)
{
    sLdmComponent component;
    fields.Text(); // "ACTIVE"
    component.type = fields.Byte();
    fields.Skip(4);
    component.children = static_cast<uint8_t>(fields.Number());
    fields.Skip(16);
    component.volume = fields.Number();
    fields.Skip(1);
    if (fields.HasFlag(0x10)) {
        component.stripeBlocks = fields.Number();
        component.columns = fields.Number();
    }
    return fields.AreInside() && fields.GetLength() == fields.GetStatedLength() ? component : sLdmComponent{};
}

sLdmPartition ReadPartition(cLdmFields &fields)
{
    sLdmPartition partition;
    fields.Skip(12);
    partition.first = fields.Bytes(8).U64Be(0);
    partition.volumeOffset = fields.Bytes(8).U64Be(0);
    partition.blocks = fields.Number();
    partition.component = fields.Number();
    partition.disk = fields.Number();
    if (fields.HasFlag(0x08))
        partition.column = fields.Bytes(2).U8(1);
    return fields.AreInside() ? partition : sLdmPartition{};
}

void AddRecord(sLdmDatabase &database, cByteView record)
{
    cLdmFields fields(record);
    const uint64_t number = fields.Number();
    fields.Text(); // its name
    switch (record.U8(3)) {
    case 0x32:
        database.components[number] = ReadComponent(fields);
        break;
    case 0x33:
        database.partitions[number] = ReadPartition(fields);
        break;
    case 0x34:
        database.disks[number] = ParseLdmGuid(fields.Text());
        break;
    case 0x44:
        database.disks[number] = GuidOf(fields.Bytes(16));
        break;
    case 0x51:
        database.volumes[number] = ReadVolume(fields);
        break;
    }
}

} // namespace

std::optional<cLdmGuid> ParseLdmGuid(cByteView text)
{
    return text.U8(8) == '-' ? ParseGuidText(text.Text()) : std::nullopt;
}

bool sLdmDatabase::Describes(const sLdmPartition &partition) const
{
    const auto found = components.find(partition.component);
    if (found == components.end())
        return false;
    const sLdmComponent &component = found->second;
    return volumes.contains(component.volume) ||
           (component.type == sLdmComponent::kPlain && component.children < 2);
}

bool sLdmDatabase::Complete(sLdmDatabase other)
{
    const auto take = [](auto &records, auto &others) {
        const size_t before = records.size();
        records.merge(others);
        return records.size() > before;
    };
    const bool hadMore[] = {take(volumes, other.volumes), take(components, other.components),
                            take(partitions, other.partitions), take(disks, other.disks)};
    return std::ranges::count(hadMore, true) > 0;
}

sLdmDatabase ParseLdmDatabase(cByteView slots, uint32_t slotSize)
{
    sLdmDatabase database;
    std::map<uint32_t, std::map<uint16_t, cByteView>> unfinished; // by record and part
    for (; !slots.IsEmpty(); slots = slots.Sub(slotSize)) {
        const cByteView slot = slots.Sub(0, slotSize);
        if (!slot.StartsWith("VBLK")) {
            database.isDamaged = true;
            continue;
        }
        const uint16_t partCount = slot.U16Be(14);
        if (partCount == 1)
            AddRecord(database, slot.Sub(kSlotHeader));
        if (partCount <= 1)
            continue;

        auto &parts = unfinished[slot.U32Be(8)];
        parts[slot.U16Be(12)] = slot.Sub(kSlotHeader);
        if (parts.size() == partCount) {
            std::string record;
            for (const auto &[index, part] : parts)
                record += part.Text();
            AddRecord(database, record);
            parts.clear();
        }
    }
    return database;
}

} // namespace tessaro
