#include "base/text/format.h"
#include "base/text/utf8.h"
#include "fs/core/object_handle.h"
#include "fs/fat/dir_entry.h"
#include "fs/ntfs/mft.h"
#include "support/images.h"
#include "viewers/hex/data/data_source.h"
#include "viewers/templates/parser.h"
#include "viewers/templates/struct_binder.h"

#include <gtest/gtest.h>
#include <random>

namespace tessaro {
namespace {

constexpr std::string_view kMbr = R"(
struct Entry
  field flag type byte
  field from type chs
  field kind type byte color orange
  field to type chs
  field first type dword
  field count type dword
end
struct Mbr
  field code type byte [446] color grey
  field entries type Entry [4]
  field mark type word
  derives Mbr at (entries[1].first * 512) when (entries[1].kind == 5)
end)";

constexpr std::string_view kFatEntry = R"(
struct FatEntry
  field name type char [11]
  field rest type byte [11]
  field time type dostime
  field date type dosdate
  field cluster type word
  field size type dword
  autodetect ('DEEP       ') at 0 mod 32
end)";

constexpr std::string_view kNtfs = R"(
struct Attribute
  field kind type dword color blue
  field length type dword
  field isOutside type byte
  field rest type byte [7]
  field valueLength type dword when (isOutside == 0)
  field clusters type qword [4] when (isOutside)
  field size type qword when (isOutside)
  field body type byte repeat (length - 24) when (isOutside == 0)
  derived when (kind != 0xFFFFFFFF)
  derives Attribute at (length)
end
struct Record
  field magic type char [4] color green
  field update type byte [16]
  field firstAttribute type word
  field flags type word
  field used type dword
  autodetect ('FILE') at 0 mod 1024
  derives Attribute at (firstAttribute)
end)";

class StructBinder : public testing::Test {
protected:
    void Define(std::string_view text) { ASSERT_FALSE(ParseStructDefinitions(text, store)); }

    void Show(cByteView bytes)
    {
        source.AttachHandle(std::make_unique<cStoredObjectHandle>(std::vector(bytes.begin(), bytes.end())));
        layers.ClearLayersBelow500();
        binder.SetDataSource(&source);
    }

    bool Bind(std::string_view name, int64_t position)
    {
        return binder.BindWithDerivedAt(store.Find(name), position);
    }

    void AssignEverywhere()
    {
        std::vector<uint8_t> block(cRawGridDataProvider::kCachedBlockSize);
        for (int64_t start = 0; start < source.GetSize(); start += int64_t(block.size()))
            binder.AutoAssignStructures(start, {block.data(), source.Read(start, block)});
    }

    // "Name@start" for each.
    std::string ListBound() const
    {
        std::string list;
        for (int64_t at = 0; at < source.GetSize(); ++at)
            if (const auto bound = binder.FindStructureAt(at); bound && bound->start == at)
                list += FormatText("%s%s@%d", list.empty() ? "" : " ", bound->GetName(), at);
        return list;
    }

    std::vector<sStructRow> RowsAt(int64_t position) const
    {
        return binder.ListStructureRows(binder.FindStructureAt(position).value());
    }

    // "label=value" for each.
    std::string FieldsAt(int64_t position) const
    {
        std::u16string list;
        for (const sStructRow &row : RowsAt(position))
            list += (list.empty() ? u"" : u" ") + row.label + u'=' + row.value;
        return WideToHostText(list);
    }

    std::string ValueAt(int64_t position, std::u16string_view label) const
    {
        for (const sStructRow &row : RowsAt(position))
            if (row.label == label)
                return WideToHostText(row.value);
        return "none";
    }

    cStructDefinitionStore store;
    cRawVFSGridDataProvider source;
    cHexViewLayers layers;
    cStructBinder binder{layers, store};
};

using cBytes = std::vector<uint8_t>;

TEST_F(StructBinder, TakesTheLayoutFromTheData)
{
    Define(
        "struct Counted\nfield n type byte\nfield a type byte repeat (n)\nend\n"
        "struct S\nfield one type Counted\nfield two type Counted\nfield none type byte repeat (one.n - 3)\n"
        "field w type word descr \"Words\" repeat (2)\nfield alike type Counted [2]\nend");
    cBytes bytes(4090);
    bytes.insert(bytes.end(), {2, 0xAA, 0xBB, 3, 0x11, 0x22, 0x33, 1, 0, 2, 0, 1, 0xC, 9, 0xD});
    Show(bytes);
    ASSERT_TRUE(Bind("S", 4090));
    EXPECT_EQ(FieldsAt(4104), "one.n=0x02 one.a[2]=AABB two.n=0x03 two.a[3]=112233 w[0]=0x0001 w[1]=0x0002 "
                              "alike[0].n=0x01 alike[0].a=0x0C alike[1].n=0x09 alike[1].a=0x0D");
    const sStructRow row = RowsAt(4090)[5];
    EXPECT_EQ(std::tuple(row.hint, row.position, row.size), std::tuple(u"Words", 4099, 2));

    bytes.pop_back();
    Show(bytes);
    EXPECT_FALSE(Bind("S", 4090));
}

TEST_F(StructBinder, SharesOnlyWhatIsLaidOutAlike)
{
    Define("struct S\nfield k type byte\nfield a type dword when (k == 1)\nfield t type unixtime when (k == "
           "2)\nend");
    const cBytes bytes{1, 7, 0, 0, 0, 2, 0, 0, 0, 0, 1, 8, 0, 0, 0};
    Show(bytes);
    ASSERT_TRUE(Bind("S", 0) && Bind("S", 5) && Bind("S", 10));
    EXPECT_EQ(FieldsAt(5), "k=0x02 t=01.01.1970 00:00:00");
    EXPECT_EQ(FieldsAt(10), "k=0x01 a=0x00000008");
    EXPECT_EQ(binder.FindStructureAt(0)->instance, binder.FindStructureAt(10)->instance);

    Show(bytes);
    ASSERT_TRUE(Bind("S", 0));
    store.Remove("S");
    Define("struct S\nfield corrected type byte [5]\nend");
    ASSERT_TRUE(Bind("S", 10));
    EXPECT_EQ(FieldsAt(0) + ' ' + FieldsAt(10), "k=0x01 a=0x00000007 corrected[5]=0108000000");
}

TEST_F(StructBinder, ColoursByTheHighestLevelAndListsTheLowest)
{
    Define("struct In\nfield plain type byte\nfield own type byte bgcolor 2\nend\n"
           "struct Low\nfield in type In [2] fgcolor 3 bgcolor 4\nfield none type byte\nfield rest type "
           "word\nend\n"
           "struct High\nlevel 2\nfield a type byte color vdark\nend");
    Show(cBytes(8));
    ASSERT_TRUE(Bind("High", 5) && Bind("Low", 0));
    const sByteColours expected[] = {{4, 3}, {2, 0}, {4, 3}, {2, 0}, {0xFFFFFF, 0}, {0x816236, 0xFFFFFF}};
    for (int at = 0; at < 6; ++at)
        EXPECT_EQ(layers.GetColors(at), expected[at]) << at;

    EXPECT_EQ(ListBound(), "Low@0");
    EXPECT_FALSE(binder.UnbindStructureAt(7));
    EXPECT_TRUE(binder.UnbindStructureAt(5));
    EXPECT_EQ(ListBound(), "High@5");
}

TEST_F(StructBinder, DerivesWhereOffsetsBasesAndConditionsSay)
{
    Define("struct T\nfield k type byte\nderived when (k == 7)\nderived when (k > 7) when (k < 9)\nend\n"
           "struct S\nfield back type sword\n"
           "derives T at (back)\nderives T at (1) base abs\nderives T at (1) base 5\nderives T at (3)\n"
           "derives T at (0) base 7\nderives T at (9) base abs\nderives T at (back * 2)\n"
           "derives T at (5) when (back == 0)\nend");
    Show(cBytes{7, 8, 7, 0xFD, 0xFF, 7, 9, 7, 7});
    EXPECT_TRUE(binder.BindStructureAt(store.Find("S"), 3));
    EXPECT_EQ(ListBound(), "S@3");
    EXPECT_TRUE(Bind("S", 3));
    EXPECT_EQ(ListBound(), "T@0 T@1 S@3");
}

TEST_F(StructBinder, EndsChainsThatAreLongOrLeadInACircle)
{
    Define("struct Chain\nfield next type byte\nderives Chain at (next)\nend");
    Show(cBytes(1 << 20, 1));
    EXPECT_TRUE(Bind("Chain", 0));
    EXPECT_TRUE(binder.FindStructureAt(cStructBinder::kMostBindings - 1));
    EXPECT_FALSE(binder.FindStructureAt(cStructBinder::kMostBindings));

    std::string condition = "next";
    for (int i = 0; i < 10'000; ++i)
        condition += "+next";
    Define("struct Slow\nfield next type byte\nderives Slow at (next) when (" + condition + ")\nend");
    layers.ClearLayersBelow500();
    EXPECT_TRUE(Bind("Slow", 0));
    EXPECT_TRUE(binder.FindStructureAt(40));
    EXPECT_FALSE(binder.FindStructureAt(60));

    // A circle through two levels takes a template that was replaced.
    Define("struct A\nend\nstruct B\nfield x type byte\nderives A at (0 - 1)\nlevel 2\nend");
    store.Remove("A");
    Define("struct A\nfield x type byte\nderives B at (1)\nderives Chain at (5)\nend");
    Show(cBytes(8));
    EXPECT_TRUE(Bind("A", 1));
    EXPECT_EQ(ListBound(), "A@1 B@2 Chain@6");
}

TEST_F(StructBinder, AssignsByFreeAnchoredAndPeriodicPatterns)
{
    Define("struct Anchored\nfield a type byte\nautodetect (02) at 4097 at 4099\nend\n"
           "struct Empty\nfield a type byte when (0)\nautodetect (00)\nautodetect (00) at 0 mod 0\nend\n"
           "struct Free\nfield a type word\nautodetect (01)\nend\n"
           "struct Periodic\nfield a type byte\nautodetect (03) at 1 mod 5\nend");
    cBytes bytes(4094);
    bytes.insert(bytes.end(), {3, 1, 1, 2, 2, 3, 3, 1, 1, 1, 1, 3, 3});
    Show(bytes);
    AssignEverywhere();
    EXPECT_EQ(ListBound(), "Free@4095 Anchored@4097 Periodic@4100 Free@4101 Free@4103 Periodic@4105");
    EXPECT_FALSE(binder.AutoAssignStructures(4096, cByteView(bytes).Sub(4096)));
}

TEST_F(StructBinder, ReadsAPartitionTableAndAFatFolder)
{
    Define(kMbr);
    Show(OpenImage("mbr-logical")->Span());
    ASSERT_TRUE(Bind("Mbr", 0));
    EXPECT_EQ(ValueAt(0, u"entries[0].from"), "0/1/2");
    EXPECT_EQ(ValueAt(0, u"entries[1].first"), "0x00001000");
    EXPECT_EQ(ValueAt(0x1000 * 512, u"mark"), "0xAA55");

    Define(kFatEntry);
    const auto image = OpenImage("fat16");
    const cByteView head = cByteView(image->Span()).Sub(0, 1 << 18);
    Show(head);
    AssignEverywhere();
    const size_t at = head.Text().find("DEEP       ");
    EXPECT_EQ(ValueAt(int64_t(at), u"date") + ' ' + ValueAt(int64_t(at), u"time"),
              WideToHostText(FormatUnixTimeText(cFatDirEntry(head.Sub(at)).GetModified())));
}

TEST_F(StructBinder, ListsTheRecordsOfAnMftAsTheReaderDoes)
{
    const auto image = OpenImage("ntfs");
    const uint32_t clusterSize = cByteView(image->Span()).U16(11) * uint32_t{image->Span()[13]};
    cNtfsMft mft(image->Clone(), clusterSize, 1024);
    ASSERT_TRUE(mft.Open(cByteView(image->Span()).U64(48) * clusterSize, image->Span().size()));
    source.AttachHandle(mft.GetData().Clone());
    binder.SetDataSource(&source);
    Define(kNtfs);
    AssignEverywhere();

    int compared = 0;
    for (int64_t start = 0; start < source.GetSize(); start += 1024) {
        const cNtfsMftRecord *record = mft.GetRecord(uint64_t(start) / 1024);
        if (!record)
            continue;
        ASSERT_EQ(ValueAt(start, u"used"), FormatText("0x%08X", record->GetBytes().Size()));
        int64_t at = start + record->GetBytes().U16(20);
        for (const cNtfsAttribute &attribute : record->GetAttributes()) {
            if (at + 56 > start + 510) // on the disk a sector ends in a mark, in place of two of its bytes
                break;
            EXPECT_EQ(ValueAt(at, u"kind"), FormatText("0x%08X", uint32_t(attribute.GetType())));
            EXPECT_EQ(
                std::stoull(ValueAt(at, attribute.IsResident() ? u"valueLength" : u"size"), nullptr, 16),
                attribute.GetSize());
            at += std::stoll(ValueAt(at, u"length"), nullptr, 16);
            ++compared;
        }
    }
    EXPECT_GT(compared, 200);
}

TEST_F(StructBinder, StaysWithinItsLimitsOverAnyBytes)
{
    Define(kMbr);
    Define(kFatEntry);
    Define(kNtfs);
    Define("struct Greedy\nfield n type dword\nfield a type word repeat (n)\nend\n"
           "struct Growing\nfield n type word\nfield a type word repeat (n)\nderives Growing at (1)\nend");
    cBytes bytes(2 << 20, 0xFF);
    Show(bytes);
    EXPECT_FALSE(Bind("Greedy", 0));
    for (int pass = 0; pass < 2; ++pass) {
        for (const cStructPtr &definition : store.Enumerate())
            for (int64_t at = 0; at < 100 && definition->name != "Growing"; ++at)
                binder.BindWithDerivedAt(definition, at);
        AssignEverywhere();
        std::ranges::generate(bytes, [random = std::mt19937(16)]() mutable { return uint8_t(random()); });
        Show(bytes);
    }
    EXPECT_TRUE(Bind("Growing", 0));
    EXPECT_EQ(RowsAt(0).size(), cStructBinder::kMostRows);
    EXPECT_FALSE(layers.HasPlacementAt(1, 1000)) << "each of them has colours of its own";
}

} // namespace
} // namespace tessaro
