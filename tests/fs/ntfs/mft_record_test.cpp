/*
 * Builds NTFS file records in memory, loads them and checks which attributes, names and cluster
 * runs come out. The builder keeps a record complete after each addition, so a test can load it at
 * any moment or first overwrite a field to damage it. Offsets in the tests are counted either from
 * the record or from the first attribute, which starts at 56.
 */
#include "fs/ntfs/mft_record.h"

#include "fs/ntfs/run_list.h"

#include <gtest/gtest.h>

#include <vector>

namespace tessaro {
namespace {

// Writes little-endian. at() throws if a test aims behind the end of the record.
void Put(std::vector<uint8_t> &bytes, size_t at, uint64_t value, size_t size)
{
    for (size_t i = 0; i < size; ++i)
        bytes.at(at + i) = static_cast<uint8_t>(value >> 8 * i);
}

// A record of 1024 bytes, to which attributes are added.
class cRecordBuilder {
public:
    cRecordBuilder()
    {
        std::copy_n("FILE", 4, bytes.begin());
        // The array with the sectors' last bytes starts at 48 and has 3 entries of two bytes, one
        // check number and one for each of two sectors. It ends at 54, so the attributes can start
        // at 56.
        Put(bytes, 4, 48, 2);
        Put(bytes, 6, 3, 2);
        Put(bytes, 20, 56, 2);
        Put(bytes, 28, 1024, 4);
        End();
    }

    // Adds an attribute whose value lies in the record, behind a head of 24 bytes. It overwrites
    // the end mark, which End then sets again behind the value.
    cRecordBuilder &Add(eNtfsAttribute type, const std::vector<uint8_t> &value)
    {
        Put(bytes, end, static_cast<uint32_t>(type), 4);
        Put(bytes, end + 4, 24 + value.size(), 4);
        Put(bytes, end + 16, value.size(), 4);
        Put(bytes, end + 20, 24, 2);
        std::ranges::copy(value, bytes.begin() + static_cast<ptrdiff_t>(end) + 24);
        end += 24 + value.size();
        End();
        return *this;
    }
    cRecordBuilder &AddName(std::u16string_view name, uint8_t nameSpace)
    {
        // The fixed part of a file name takes 66 bytes. Its last two are the length in characters,
        // not bytes, and the name space.
        std::vector<uint8_t> value(66 + 2 * name.size());
        value[64] = static_cast<uint8_t>(name.size());
        value[65] = nameSpace;
        for (size_t i = 0; i < name.size(); ++i)
            Put(value, 66 + 2 * i, name[i], 2);
        return Add(eNtfsAttribute::FileName, value);
    }

    std::vector<uint8_t> bytes = std::vector<uint8_t>(1024);
    size_t end = 56;

private:
    void End()
    {
        Put(bytes, end, 0xFFFFFFFF, 4);
        // The used size includes the end mark and reaches 8 bytes beyond its start.
        Put(bytes, 24, end + 8, 4);
    }
};

TEST(NtfsMftRecord, ChoosesTheNameForPeople)
{
    using eSpace = cNtfsFileName;
    const struct {
        std::vector<std::pair<std::u16string_view, uint8_t>> names;
        std::u16string_view best;
    } kCases[] = {
        {{{u"LONGNA~1", eSpace::Dos}, {u"long name", eSpace::Win32}}, u"long name"},
        {{{u"both", eSpace::Win32AndDos}}, u"both"},
        {{{u"first", eSpace::Win32}, {u"second", eSpace::Win32}}, u"first"},
        {{{u"windows", eSpace::Win32}, {u"posix", eSpace::Posix}}, u"posix"},
    };
    for (const auto &one : kCases) {
        cRecordBuilder builder;
        for (const auto &[name, nameSpace] : one.names)
            builder.AddName(name, nameSpace);
        cNtfsMftRecord record;
        ASSERT_TRUE(record.Load(builder.bytes));
        EXPECT_EQ(record.FindFileName()->GetName(), one.best);
    }
}

TEST(NtfsMftRecord, RestoresWhatBelongsAtTheSectorsEnds)
{
    std::vector<uint8_t> bytes =
        cRecordBuilder().Add(eNtfsAttribute::Data, std::vector<uint8_t>(600, 7)).bytes;
    Put(bytes, 6, 100, 2); // more entries than sectors
    // 50 is the first entry behind the check number, which belongs at bytes 510 and 511 of the
    // record. The value starts at 80, so they are expected at 430 within it.
    Put(bytes, 50, 0xAABB, 2);
    cNtfsMftRecord record;
    ASSERT_TRUE(record.Load(bytes));
    const cByteView data = record.Find(eNtfsAttribute::Data)->GetValue();
    EXPECT_EQ(data.U16(510 - 56 - 24), 0xAABB);
    EXPECT_EQ(data.U8(0), 7);

    // An array of 100 entries from 1020 on would leave the record. The failed load must also drop
    // what the earlier one had found.
    Put(bytes, 4, 1020, 2);
    EXPECT_FALSE(record.Load(bytes));
    EXPECT_FALSE(record.Find(eNtfsAttribute::Data));
}

// What comes before a damaged attribute is worth having; what it claims beyond the record is not there.
TEST(NtfsMftRecord, EndsAtADamagedAttribute)
{
    const cRecordBuilder good = [] {
        cRecordBuilder builder;
        builder.AddName(u"name", cNtfsFileName::Win32);
        return builder;
    }();
    const struct {
        size_t offset;
        uint64_t value;
        size_t size;
    } kDamages[] = {
        {4, 0, 4},        // no length
        {8, 2, 1},        // neither here nor in clusters
        {16, 1 << 20, 4}, // a value longer than the record
        {20, 60000, 2},   // a value behind it
    };
    for (const auto &damage : kDamages) {
        cRecordBuilder builder = good;
        // Remembers where the data attribute will start, as the damages are offsets within it. The
        // bitmap behind it is lost too, because the way there leads through the damaged attribute.
        const size_t data = builder.end;
        builder.Add(eNtfsAttribute::Data, {1, 2, 3, 4}).Add(eNtfsAttribute::Bitmap, {5});
        Put(builder.bytes, data + damage.offset, damage.value, damage.size);
        cNtfsMftRecord record;
        ASSERT_TRUE(record.Load(builder.bytes));
        EXPECT_TRUE(record.FindFileName());
        EXPECT_FALSE(record.Find(eNtfsAttribute::Data)) << damage.offset;
        EXPECT_FALSE(record.Find(eNtfsAttribute::Bitmap)) << damage.offset;
    }
}

TEST(NtfsRunList, DecodesRuns)
{
    using cRuns = std::vector<std::tuple<uint64_t, uint64_t, int64_t>>;
    // The lower half of a run's first byte is the size of its length, the upper half that of its
    // cluster, which counts from the previous run. In the second case 0xFFFF is -1 and gives 99
    // after 100; the sparse run between them does not move the base. In the last case the cluster
    // numbers of the file would overflow.
    const struct {
        std::vector<uint8_t> list;
        uint64_t firstVcn;
        bool isSound;
        cRuns runs;
    } kCases[] = {
        {{0x21, 0x18, 0x34, 0x56, 0}, 0, true, {{0, 0x18, 0x5634}}},
        {{0x11, 8, 100, 0x01, 4, 0x21, 2, 0xFF, 0xFF, 0},
         16,
         true,
         {{16, 8, 100}, {24, 4, kSparse}, {28, 2, 99}}},
        {{0}, 0, true, {}},
        {{0x10, 5}, 0, false, {}},                            // no length
        {{0x11, 0x80, 5}, 0, false, {}},                      // a negative one
        {{0x11, 8, 0x80}, 0, false, {}},                      // before the volume
        {{0x91, 8, 1, 1, 1, 1, 1, 1, 1, 1, 1}, 0, false, {}}, // a number of 9 bytes
        {{0x81, 8, 0, 0, 0, 0, 0, 0, 0, 0x70}, 0, false, {}}, // a cluster that no volume has
        {{0x41, 8, 1}, 0, false, {}},                         // half a run
        {{0x11, 8, 1, 0}, UINT64_MAX - 3, false, {}},
    };
    for (const auto &one : kCases) {
        cRecordBuilder builder;
        // Add writes 24 bytes of head, and 40 more make room for the longer head of an attribute
        // kept in clusters. The run list then starts at 64, and the fields that differ are
        // overwritten below.
        builder.Add(eNtfsAttribute::Data, std::vector<uint8_t>(40 + one.list.size()));
        Put(builder.bytes, 56 + 8, 1, 1);
        Put(builder.bytes, 56 + 16, one.firstVcn, 8);
        Put(builder.bytes, 56 + 32, 64, 2);
        std::ranges::copy(one.list, builder.bytes.begin() + 56 + 64);
        cNtfsMftRecord record;
        ASSERT_TRUE(record.Load(builder.bytes));

        // Starts with three leftover runs, so that the comparison also shows that they are
        // cleared, even when the list is unsound.
        std::vector<sNtfsRun> runs(3);
        EXPECT_EQ(DecodeNtfsRunList(*record.Find(eNtfsAttribute::Data, {}, one.firstVcn), runs), one.isSound);
        cRuns found;
        for (const sNtfsRun &run : runs)
            found.emplace_back(run.vcn, run.length, run.cluster);
        EXPECT_EQ(found, one.runs);
    }
}

} // namespace
} // namespace tessaro
