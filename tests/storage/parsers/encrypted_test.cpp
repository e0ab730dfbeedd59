#include "crypto/decrypt_transform.h"
#include "storage/parsers/encrypted/bitlocker.h"
#include "storage/parsers/encrypted/core_storage.h"
#include "storage/parsers/encrypted/encryption.h"
#include "storage/parsers/encrypted/luks.h"
#include "support/damage_rounds.h"
#include "support/images.h"

#include <gtest/gtest.h>
#include <random>
#include <zlib.h>

namespace tessaro {
namespace {

using namespace std::string_literals;
using cBytes = std::vector<uint8_t>;

void Put(std::span<uint8_t> bytes, size_t at, cByteView text) { std::ranges::copy(text, &bytes[at]); }
void Put(std::span<uint8_t> bytes, size_t at, const char *text) { Put(bytes, at, std::string_view(text)); }

struct sField {
    size_t at;
    uint64_t value;
    size_t size = 4;
};
void Put(std::span<uint8_t> bytes, size_t base, std::initializer_list<sField> fields)
{
    for (const sField &field : fields)
        std::memcpy(&bytes[base + field.at], &field.value, field.size);
}

// A volume as a disk of its own, or in the one partition of an MBR.
class cParsed {
public:
    explicit cParsed(cBytes volume, uint32_t firstSector = 0)
        : disk_(Partitioned(std::move(volume), firstSector))
    {
        cPartTreeBuilder(tree_).BuildPartitionTree(disk_);
        tree_.ForEachItem([this](cPartTreeItem &item) { leaf_ = &item.record; });
    }

    const sPartRecord *operator->() const { return leaf_; }
    bool IsEncryptedWith(std::u16string_view name) const { return GetEncryptionName(*leaf_) == name; }
    bool IsPlain() const { return IsEncryptedWith(u""); }

private:
    static cBytes Partitioned(cBytes bytes, uint32_t first)
    {
        if (first != 0) {
            const size_t count = bytes.size() / kBlockSize;
            bytes.insert(bytes.begin(), first * kBlockSize, 0);
            Put(bytes, 446, {{4, 0x83, 1}, {8, first}, {12, count}, {64, 0xAA55, 2}});
        }
        return bytes;
    }

    cMemoryIO disk_;
    cPartTree tree_;
    const sPartRecord *leaf_ = nullptr;
};

cBytes With(cBytes bytes, std::initializer_list<sField> fields)
{
    Put(bytes, 0, fields);
    return bytes;
}

// --- LUKS

TEST(Luks, Version1HasItsDataAsAChild)
{
    const cBytes volume = OpenImage("luks1")->Bytes();
    const cParsed data(volume, 64);
    ASSERT_TRUE(data.IsEncryptedWith(u"LUKS"));
    EXPECT_EQ(data->GetFirstBlock(), 64u + 4096);
    EXPECT_EQ(data->GetBlockCount(), 4096u);
    EXPECT_EQ(data->Find<cLUKSPartInfo>()->GetCipherText(), "aes-xts-plain64");
    EXPECT_EQ(data->Find<cLUKSPartInfo>()->keyBlocks, (std::array<uint64_t, 8>{64 + 8}));

    // Key material in the data, no active slot, an unknown state, too long a key, data behind the end.
    for (const sField fault : {sField{249, 1, 1}, {208, 0xADDE0000}, {256, 1}, {111, 65, 1}, {105, 1, 1}})
        EXPECT_TRUE(cParsed(With(volume, {fault})).IsPlain()) << fault.at;
}

TEST(Luks, Version2IsNotedOnTheVolumeItself)
{
    const cBytes volume = OpenImage("luks2")->Bytes();
    const cParsed parsed(volume);
    ASSERT_TRUE(parsed.IsEncryptedWith(u"LUKS"));
    EXPECT_EQ(parsed->GetFirstBlock(), 0u);
    EXPECT_EQ(parsed->Find<cLUKS2PartInfo>()->headerSize, 16384u);
    EXPECT_TRUE(cParsed(With(volume, {{15, 1, 1}})).IsPlain());
}

// --- BitLocker

constexpr size_t kCopies[] = {8192, 12288, 16384};

std::string Entry(char type, char valueType, const std::string &value)
{
    return std::string{char(8 + value.size()), 0, type, 0, valueType, 0, 1, 0} + value;
}

cBytes BitLockerVolume()
{
    cBytes header(48);
    Put(header, 0, {{0, 20480}, {44, 4096}});
    const std::string entries = Entry(7, 2, "P\0C\0"s) +
                                Entry(2, 8,
                                      std::string(16, 'I') + std::string(11, 0) + '\x20' +
                                          Entry(0, 3, "salt") + Entry(0, 5, "wrapped")) +
                                Entry(2, 8, "too short") + Entry(3, 5, "key") +
                                Entry(15, 15, std::string(cByteView(header).Text()));
    cBytes volume(65536);
    Put(volume, 0, "\xEB\x58\x90-FVE-FS-");
    Put(volume, 0, {{176, kCopies[0]}, {184, kCopies[1]}, {192, kCopies[2]}, {510, 0xAA55, 2}});
    Put(volume, 464, std::string(40, 'x')); // as the boot code's texts, it is no partition table
    for (const size_t at : kCopies) {
        Put(volume, at, "-FVE-FS-");
        Put(volume, at, {{10, 2, 2}, {16, volume.size()}, {64, 48 + entries.size()}, {68, 1}, {72, 48}});
        Put(volume, at + 112, entries);
    }
    return volume;
}

TEST(BitLocker, KeepsWhatTheFirstCopyWithASignatureSays)
{
    for (const cBytes &volume :
         {BitLockerVolume(), With(BitLockerVolume(), {{kCopies[0], 0}, {kCopies[1], 0}})}) {
        const cParsed parsed(volume, 64);
        ASSERT_TRUE(parsed.IsEncryptedWith(u"BitLocker"));
        const cBitLockerInfo &info = *parsed->Find<cBitLockerInfo>();
        ASSERT_EQ(info.protectors.size(), 1u);
        EXPECT_EQ(cByteView(info.protectors[0].keyId).Text(), std::string(16, 'I'));
        EXPECT_EQ(info.protectors[0].protection, 0x2000);
        EXPECT_EQ(cByteView(info.protectors[0].keyData).Text(), "salt");
        EXPECT_EQ(cByteView(info.protectors[0].encryptedKey).Text(), "wrapped");
        EXPECT_EQ(cByteView(info.volumeKey).Text(), "key");
        EXPECT_TRUE(info.description == u"PC");
        EXPECT_EQ(std::tuple(info.headerBlock, info.headerBlockCount, info.unitSize),
                  std::tuple(40u, 16u, 4096u));
        EXPECT_TRUE(info.encryptOnWrite.empty());
    }
    EXPECT_TRUE(cParsed(With(BitLockerVolume(), {{kCopies[0] + 68, 2}})).IsPlain());
}

TEST(BitLocker, IsKnownBehindTheBootSectorsOfToGoAndVista)
{
    cBytes toGo = With(BitLockerVolume(), {{440, kCopies[0]}, {448, kCopies[1]}, {456, kCopies[2]}});
    Put(toGo, 3, "MSWIN4.1");
    EXPECT_TRUE(cParsed(toGo).IsEncryptedWith(u"BitLocker"));
    EXPECT_TRUE(cParsed(With(toGo, {{456, 3584}})).IsPlain());
    EXPECT_TRUE(cParsed(With(BitLockerVolume(), {{1, 0x52, 1}, {11, 512, 2}, {13, 8, 1}, {56, 2}, {176, 0}}))
                    .IsEncryptedWith(u"BitLocker"));
}

TEST(BitLocker, ToGoIsKnownInADeletedPartitionToo)
{
    constexpr size_t kFirst = 2048, kSectors = 8192;
    cBytes toGo =
        With(BitLockerVolume(),
             {{11, 512, 2}, {32, kSectors}, {440, kCopies[0]}, {448, kCopies[1]}, {456, kCopies[2]}});
    Put(toGo, 3, "MSWIN4.1");
    Put(toGo, 82, "FAT32   ");
    cBytes disk((kFirst + kSectors) * kBlockSize);
    Put(disk, kFirst * kBlockSize, toGo);

    const cParsed found(disk);
    EXPECT_EQ(found->GetFirstBlock(), kFirst);
    EXPECT_TRUE(found->Find<cDeletedPartIndication>());
    EXPECT_TRUE(found.IsEncryptedWith(u"BitLocker"));
    EXPECT_TRUE(cParsed(With(disk, {{kFirst * kBlockSize + 440, 0}})).IsPlain());
}

TEST(BitLocker, TellsHowMuchOfAVolumeIsEncrypted)
{
    const auto listOf = [](const cBytes &volume) {
        return cParsed(volume)->Find<cBitLockerInfo>()->encryptOnWrite;
    };
    cBytes volume = With(BitLockerVolume(), {{kCopies[0] + 16, 32768}, {200, 24576}, {208, 28672}});
    EXPECT_EQ(listOf(volume), (std::vector<int64_t>{-1, 64}));

    Put(volume, 28672, "FVE-EOW");
    Put(volume, 28672, {{32, 100}, {56 + 8 * 99, 7}});
    ASSERT_EQ(listOf(volume).size(), 100u);
    EXPECT_EQ(listOf(volume).back(), 7);
    EXPECT_TRUE(cParsed(With(volume, {{28672 + 32, UINT32_MAX}})).IsPlain());
}

// --- Core Storage

constexpr size_t kUnit = 8192;

std::string Property(const std::string &key, const std::string &element, const std::string &value)
{
    return "<key>" + key + "</key>\n\t<" + element + " ID=\"1\">" + value + "</" + element + ">";
}

std::string Deflated(const std::string &text)
{
    cBytes packed(1024);
    uLongf size = packed.size();
    compress(packed.data(), &size, cByteView(text).Data(), text.size());
    return std::string(cByteView(packed).Sub(0, size).Text());
}

// Ten blocks, not yet encrypted.
cBytes CoreStorageArea(const std::string &size = "0x10000")
{
    cBytes area(10 * kUnit);
    size_t next = 0;
    const auto add = [&](uint64_t type, std::initializer_list<sField> fields, const std::string &text = {},
                         size_t at = 512) {
        Put(area, next * kUnit, {{10, type, 2}, {32, next}, {48, kUnit}});
        Put(area, next * kUnit, fields);
        Put(area, next++ * kUnit + at, text);
    };
    add(0x10, {{64, 3}, {376, 0xAA}, {248, 0xBB}});

    // "AQEB" is three bytes of 1, "AgIC" of 2.
    std::string ones, twos;
    for (int i = 0; i < 58; ++i)
        ones += "AQEB\n\t", twos += "Ag IC";
    const std::string context = "<dict>" + Property("PassphraseWrappedKEKStruct", "data", ones) +
                                Property("KEKWrappedVolumeKeyStruct", "data", "AAAA") +
                                Property("KEKWrappedVolumeKeyStruct", "data", twos);
    const std::string packed = Deflated(context);
    add(0x19, {{104, packed.size()}, {108, context.size()}, {112, 512}, {116, 20}}, packed.substr(0, 20));
    add(0x24, {{72, 20}}, packed.substr(20, 20), 80);
    add(0x24, {{72, packed.size() - 40}}, packed.substr(40), 80);
    add(0x19, {{0, cByteView("LVFwiped"s).U64(0), 8}, {104, 6}, {112, 512}, {116, 6}}, "<dict>");
    add(0x19, {{104, 100}, {112, 512}, {116, 6}}, "<dict>"); // its continuation is missing

    const std::string list =
        Property("com.apple.corestorage.lv.familyUUID", "string", "01020304-0506-0708-090A-0B0C0D0E0F10") +
        Property("com.apple.corestorage.lv.name", "string", "Home") +
        Property("com.apple.corestorage.lv.size", "integer", size);
    add(0x1A, {{128, 512}, {132, list.size()}}, list);

    // Table 2: logical 5 to 19 at 200, of volume 1; an entry that is none. Table 1: logical 0 to 9 at 100.
    add(0x405, {{16, 2},
                {64, 2},
                {72, 200},
                {78, 1, 2},
                {80, 15},
                {88, 9},
                {112, 5},
                {128, 1},
                {136, 12},
                {160, 50}});
    add(0x304, {{16, 1}, {64, 1}, {88, 10}, {104, 100}});
    add(0x304, {{32, 77}, {64, 1}, {80, 90}, {88, 1}}); // not where it says it is
    return area;
}

// The area lies in two extents, the second before the first.
cBytes CoreStorageVolume(cBytes area = CoreStorageArea())
{
    cBytes volume(64 * 4096);
    Put(volume, 0,
        {{4, UINT32_MAX},
         {8, 0x100001},
         {64, volume.size()},
         {88, 0x5343},
         {96, 4096},
         {100, 8192},
         {104, 1},
         {168, 16},
         {172, 2}});
    const std::string key = "the data key ...the volume's id.";
    Put(volume, 176, key.substr(0, 16));
    Put(volume, 304, key.substr(16));
    const std::string list = "<dict>" + Property("com.apple.corestorage.lvg.name", "string", "Group");
    Put(volume, 4096, {{4, UINT32_MAX}, {8, 0x110001}, {220, 4096}, {224, 4096 + 80}, {228, list.size()}});
    Put(volume, 8192, {{8, 5}, {24, 1}, {32, 40}, {40, 5}, {48, 15}, {64, 1}, {72, 10}});
    Put(volume, 8192 + 80, list);

    const cIODecryptTransform transform(key, 256, eCipher::Aes, eChaining::Xts, eSalt::Plain64);
    for (size_t unit = 0; unit < area.size() / kUnit; ++unit) {
        const std::span<uint8_t> bytes = std::span(area).subspan(unit * kUnit, kUnit);
        transform.GetCipherStack()->EncryptSector(bytes, bytes, unit);
    }
    Put(volume, 40 * 4096, cByteView(area).Sub(0, 5 * 4096));
    Put(volume, 10 * 4096, cByteView(area).Sub(5 * 4096));
    return volume;
}

TEST(CoreStorage, DecryptsItsMetadataAndDescribesTheLogicalVolume)
{
    const cParsed parsed(CoreStorageVolume(), 64);
    ASSERT_TRUE(parsed.IsEncryptedWith(u"FileVault"));
    EXPECT_TRUE(parsed->Find<cPartNameData>()->name == u"Group");
    EXPECT_EQ(cByteView(parsed->Find<cAppleCoreStorageComponetInfo>()->volumeId).Text(), "the volume's id.");

    const cAppleCoreStorageInfo &info = *parsed->Find<cAppleCoreStorageInfo>();
    EXPECT_EQ(std::tuple(info.name, info.size, info.blockSize, info.familyId[15]),
              std::tuple("Home", 65536u, 4096u, 16));
    EXPECT_EQ(info.segments, (cAppleCoreStorageInfo::cSegments{{0, {100, 10, 0, 0}}, {10, {205, 10, 1, 1}}}));
    EXPECT_TRUE(info.HasSegmentOfKind(1) && !info.HasSegmentOfKind(2));
    EXPECT_EQ(info.GetUsedPhysicalVolumes(), (std::set<uint16_t>{0, 1}));
    EXPECT_EQ(std::pair(info.physicalVolumes.at(3)[0], info.physicalVolumes.at(3)[16]),
              (std::pair<uint8_t, uint8_t>(0xAA, 0xBB)));
    ASSERT_EQ(info.keys.passphrases.size(), 1u);
    EXPECT_EQ(info.keys.passphrases[0].iterations, 0x01010101u);
    ASSERT_EQ(info.keys.volumeKeys.size(), 1u);
    EXPECT_EQ(info.keys.volumeKeys[0][23], 2);
}

TEST(CoreStorage, TellsTheKindOfASegmentByItsEntry)
{
    for (const auto &[entryType, kind] : {std::pair(9u, 1), {13u, 0}, {10u, 2}}) {
        const cBytes area = With(CoreStorageArea(), {{7 * kUnit + 88, entryType}});
        const cParsed parsed(CoreStorageVolume(area));
        EXPECT_TRUE(parsed->Find<cAppleCoreStorageInfo>()->segments.at(10).kind == kind) << entryType;
    }
}

TEST(CoreStorage, BelievesNoSizeAboveThePhysicalOneAndNoKeysThatAreNotThere)
{
    const cParsed parsed(CoreStorageVolume(With(CoreStorageArea("999999999"), {{kUnit + 10, 0, 2}})));
    EXPECT_TRUE(parsed.IsPlain());
    EXPECT_EQ(parsed->Find<cAppleCoreStorageInfo>()->size, 64u * 4096);
}

TEST(CoreStorage, TakesTheTables0305OnlyWhenThereAreNoOthers)
{
    const auto segmentsOf = [](const cBytes &area) {
        return cParsed(CoreStorageVolume(area))->Find<cAppleCoreStorageInfo>()->segments;
    };
    const cBytes area = With(CoreStorageArea(), {{8 * kUnit + 10, 0x305, 2}});
    EXPECT_EQ(segmentsOf(area), (cAppleCoreStorageInfo::cSegments{{5, {200, 15, 1, 1}}}));
    EXPECT_EQ(segmentsOf(With(area, {{7 * kUnit + 10, 0, 2}})),
              (cAppleCoreStorageInfo::cSegments{{0, {100, 10, 0, 0}}}));
}

TEST(CoreStorage, KnowsEncryptedDiskImages)
{
    cBytes image = With(cBytes(65536), {{11, 2, 1}, {27, 128, 1}, {54, 2, 1}});
    Put(image, 0, "encrcdsa");
    EXPECT_TRUE(cParsed(image).IsEncryptedWith(u"DMG"));
    EXPECT_TRUE(cParsed(With(image, {{27, 192, 1}})).IsPlain());
}

// --- All of them

// Changes bytes near those that are in use; small and huge numbers are likelier than others.
cBytes Damaged(cBytes bytes, std::mt19937 &random)
{
    for (auto faults = 1 + random() % 4; faults > 0;) {
        const size_t at = random() % (std::min<size_t>(bytes.size(), 10 * kUnit) - 16);
        if (bytes[at + random() % 8] == 0)
            continue;
        const uint64_t values[] = {0, UINT64_MAX, random() % 300, random()};
        Put(bytes, at, {{0, values[random() % 4], size_t{1} << random() % 4}});
        --faults;
    }
    return bytes;
}

TEST(EncryptedVolumes, SurviveRandomDamage)
{
    const int rounds = DamageRounds(60);
    cBytes luks = With(OpenImage("luks1")->Bytes(), {{106, 0x2000, 2}});
    luks.resize(65536);
    cBytes bitLocker = With(BitLockerVolume(), {{200, 24576}, {24576 + 32, 60}});
    Put(bitLocker, 24576, "FVE-EOW");
    const cBytes area = CoreStorageArea();
    cBytes coreStorage = CoreStorageVolume();
    std::fill_n(&coreStorage[10 * 4096], 15 * 4096, 0); // so that the faults go to the headers

    std::mt19937 random(1);
    int survivors = 0;
    for (int round = 0; round < rounds; ++round) {
        for (const cBytes &volume : {Damaged(luks, random), Damaged(bitLocker, random),
                                     Damaged(coreStorage, random), CoreStorageVolume(Damaged(area, random))})
            survivors += cParsed(volume).IsPlain() ? 0 : 1;
    }
    EXPECT_GT(survivors, rounds); // the faults were met behind the signatures
}

} // namespace
} // namespace tessaro
