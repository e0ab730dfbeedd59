/*
 * Drives a detector through sectors of made-up data and checks what it gathers: headers, sizes,
 * text runs and scanned runs. Scan feeds sectors and lets the findings pile up, while TypeOf asks
 * about a single sector. The tests on custom signatures fill the definitions first and then hand
 * them over with SetCustomSignatures, which numbers them by stage, from 4000, 5000 and 6000 up.
 */
#include "rawdetect/raw_detect.h"
#include "support/samples.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

using cHeaders = std::map<uint64_t, uint32_t>;

class cBytesAt : public cScanSignatureCondition {
public:
    cBytesAt(size_t at, std::string bytes, int kind = 1) : at_(at), bytes_(std::move(bytes)), kind_(kind) {}
    bool Match(cByteView data, size_t window) const override
    {
        return data.Sub(0, window).Sub(at_).StartsWith(bytes_);
    }
    int GetKind() const override { return kind_; }

private:
    size_t at_;
    std::string bytes_;
    int kind_;
};

class cAtStar : public cScanSignatureOffsetFinder {
    std::optional<uint32_t> FindOffset(cByteView data) const override
    {
        const size_t at = data.Text().find('*');
        return at == std::string::npos ? std::nullopt : std::optional(static_cast<uint32_t>(at));
    }
};

class RawDetect : public testing::Test {
protected:
    const sRawFindings &Scan(const std::string &chunk, uint64_t first = 0)
    {
        // Each call gets the bytes from its sector to the end of the chunk, not just 512, so a
        // kind can be told by what follows in later sectors.
        for (size_t at = 0; at < chunk.size(); at += 512)
            detector.DetectAtSector(cByteView(chunk).Sub(at), first + at / 512);
        return detector.GetFindings();
    }
    uint32_t TypeOf(const std::string &data, sRawDetectOptions options = {})
    {
        return detector.ReportAtSector(Sectors(data), 0, options);
    }
    cScanSignature &Define(cScanSignature *parent, std::u16string_view extension,
                           std::vector<cBytesAt> conditions)
    {
        cScanSignature &signature = definitions.InsertItem(parent, std::make_unique<cScanSignature>());
        signature.SetNames(u"Files", extension);
        for (const cBytesAt &condition : conditions)
            signature.conditions.push_back(std::make_shared<cBytesAt>(condition));
        return signature;
    }

    cIRawDetect detector;
    cScanSignatures definitions;
    const std::string words = std::string(511, 'a') + " ";
    // Built from words, which therefore has to be declared before it.
    const std::string script = Patched(words, {{0, "#!/bin/sh\n"}});
};

TEST_F(RawDetect, FollowsATextUntilItEnds)
{
    // Lengths count from the script at byte 512: in the first case 512 for it, 512 for words and 4
    // for end with its line feed, thus 1028. A sector with a control byte amid its text, or
    // without a blank, adds nothing, not even the part before the fault.
    const std::vector<std::pair<std::string, uint64_t>> cases = {
        {words + Sectors("end\n") + words, 1028},
        {Patched(words, {{300, "\7"}}), 512},
        {Patched(words, {{300, Literal("\0")}}), 512},
        {std::string(512, 'a'), 512},
        {Sectors(Sample("a.ps").substr(0, 512)), 512}, // a binary kind, though it is text
        {script, 1024},
    };
    for (const auto &[rest, length] : cases) {
        // Also empties the findings, so that the run of the case before does not remain.
        detector.NumberTypes();
        EXPECT_EQ(Scan(words + script + rest).textRuns, (cRunMap{{512, length}}));
    }
}

TEST_F(RawDetect, FollowsWideTextInTheByteOrderOfItsStart)
{
    const std::string bigEndian = Sectors(Sample("wide.xml"));
    // These 334 units make 668 bytes, hence two sectors, and the next header falls on sector 5.
    // The patch at 600 lies in the second sector of the last text, whose run therefore stops at
    // 512.
    const std::string registry = Wide(u"\uFEFFWindows Registry Editor Version 5" + std::u16string(300, u' '));
    const sRawFindings &found = Scan(bigEndian + Sectors(registry) + Patched(bigEndian, {{600, "\xFE\xFF"}}));
    EXPECT_EQ(found.headers, (cHeaders{{0, 1001}, {3, 1005}, {5, 1001}}));
    EXPECT_EQ(found.wideTextRuns,
              (cRunMap{{0, Sample("wide.xml").size()}, {1536, registry.size()}, {2560, 512}}));
}

TEST_F(RawDetect, WhatASearchRemembersChangesNoAnswer)
{
    const std::string from = Sectors("From: a\r\n"), mail = Sectors("From: a\r\nTo: b\r\n");
    // Sectors 4 and 7 have no To: line behind them in their own chunk, so they are no mail,
    // although earlier searches had found one.
    Scan(from + mail + from + mail + from);
    Scan(from + mail, 5);
    EXPECT_EQ(Scan(from, 7).headers,
              (cHeaders{{0, 2011}, {1, 2011}, {2, 2011}, {3, 2011}, {5, 2011}, {6, 2011}}));

    detector.NumberTypes();
    // The document at sector 0 stays 77 although the Illustrator mark follows in sector 2, because
    // another PDF header stands between them.
    const std::string document = Sectors("%PDF-1.5 "),
                      drawing = document + Sectors("/PieceInfo<</Illustrator 1 0 R>>");
    EXPECT_EQ(Scan(document + drawing + document + drawing).headers,
              (cHeaders{{0, 77}, {1, 78}, {3, 77}, {4, 78}}));
}

TEST_F(RawDetect, HandsWhatItSawToTheStorageThatResultsShare)
{
    detector.RecordScannedRuns(true);
    Scan(Sectors(Sample("a.sqlite")), 10);
    Scan(words, 12);
    Scan(words, 20);
    Scan(words, 11);
    // Answers without recording: sector 30 turns up neither among the scanned runs nor as a next
    // header.
    EXPECT_EQ(detector.ReportAtSector(script, 30), 2014u);
    EXPECT_EQ(detector.GetFindings().scannedRuns, (cRunMap{{10, 3}, {20, 1}}));
    EXPECT_EQ(detector.NextHeaderAfter(9), 10u);
    EXPECT_EQ(detector.NextHeaderAfter(10), std::nullopt);

    cRawFileHeaderMapStorageExtension extension;
    EXPECT_EQ(extension.CloneExtension(), nullptr);
    detector.ExportTypeTables(extension.CreateStorage());
    const std::unique_ptr<cPartExtension> clone = extension.CloneExtension();
    // Gives the original a new storage, while the clone keeps the one that received the tables.
    extension.CreateStorage();
    cIRawUniStorage &storage = *static_cast<cRawFileHeaderMapStorageExtension &>(*clone).GetStorage();

    using sHeader = cIRawUniStorage::sHeader;
    // The flag tells a scanned sector without a header, such as 12, from one that was not scanned,
    // such as 13.
    EXPECT_EQ(storage.GetHeaderType(10), (sHeader{115, true}));
    EXPECT_EQ(storage.GetHeaderType(12), (sHeader{0, true}));
    EXPECT_EQ(storage.GetHeaderType(13), (sHeader{0, false}));
    EXPECT_FALSE(storage.SetHeaderType(30, UINT32_MAX));
    EXPECT_EQ(storage.GetHeaderType(30), (sHeader{0, false}));
    EXPECT_TRUE(storage.SetHeaderType(30, 0));
    EXPECT_EQ(storage.GetHeaderType(30), (sHeader{0, true}));
    EXPECT_TRUE(storage.SetHeaderType(31, 1005));
    // Also of a kind whose extension stands for another one.
    EXPECT_EQ(storage.GetExtensionById(115), u"db");
    EXPECT_EQ(storage.TypeIdByExtension(u"db"), 30u);
}

// --- Custom signatures

TEST_F(RawDetect, NumbersCustomKindsByTheirStage)
{
    cScanSignature &group = Define(nullptr, u"", {});
    cScanSignature &parent = Define(&group, u"ONE", {{0, "AB"}});
    Define(&parent, u"png", {{2, "C"}});
    // No input holds the word never, so a condition of this kind is not compared but picks the
    // stage, here 5000 for wide text and below 6000 for text.
    Define(nullptr, u"one", {{0, "never", cScanSignatureCondition::kIsWideText}, {2, "w"}});
    Define(nullptr, u"low", {{0, "never", cScanSignatureCondition::kIsText}, {0, "t"}}).level = 0;
    detector.SetCustomSignatures(definitions);

    EXPECT_EQ(TypeOf("AB"), 4001u);
    EXPECT_EQ(TypeOf("ABC"), 4002u);
    EXPECT_EQ(TypeOf(Wide(u"\uFEFFwide text")), 5000u);
    EXPECT_EQ(TypeOf("text "), 6000u);
    EXPECT_EQ(TypeOf("text\1"), 0u);
    EXPECT_EQ(detector.GetCustomParentId(4002), 4001u);
    EXPECT_EQ(detector.GetCustomParentId(6000), kCustomFolderType);
    EXPECT_EQ(detector.TypeIdByExtension(u"one"), 4001u);
    EXPECT_EQ(detector.TypeIdByExtension(u"png"), 65u);
    EXPECT_EQ(detector.TypeIdByExtension(u"low"), 0u);
    cIRawUniStorage storage;
    detector.ExportTypeTables(storage);
    EXPECT_EQ(storage.GetExtensionById(4001), u"one");

    detector.ClearCustomSignatures();
    EXPECT_EQ(TypeOf("AB"), 0u);
    EXPECT_EQ(detector.TypeIdByExtension(u"one"), 0u);
}

TEST_F(RawDetect, GivesNoCustomKindTheIdOfAnotherStage)
{
    // These take 4000 to 4999. The next number, 5000, belongs to the wide stage, so b gets no id
    // and is not found.
    for (int i = 0; i < 1000; ++i)
        Define(nullptr, u"a", {{0, "A"}});
    Define(nullptr, u"b", {{0, "B"}});
    detector.SetCustomSignatures(definitions);
    EXPECT_EQ(TypeOf("B"), 0u);
    EXPECT_EQ(detector.GetExtensionById(5000), u"");
}

TEST_F(RawDetect, TriesBuiltInAndCustomKindsInTheOrderAskedFor)
{
    Define(nullptr, u"own", {{0, "Rar!"}});
    detector.SetCustomSignatures(definitions);
    EXPECT_EQ(TypeOf("Rar!"), 25u);
    EXPECT_EQ(TypeOf("Rar!", {.builtInFirst = false}), 4000u);
    EXPECT_EQ(TypeOf("GIF89a", {.builtInFirst = false}), 84u);
    EXPECT_EQ(TypeOf("GIF89a", {.builtInsEnabled = false}), 0u);
}

TEST_F(RawDetect, TakesTheSizeOfACustomKindFromWhereItWasFound)
{
    cScanSignature &shifted = Define(nullptr, u"a", {{0, "*A"}});
    shifted.offsetFinder = std::make_shared<cAtStar>();
    // The star is at 3, so the second rule reads the bytes 1 and 2 at offset 5: 258 * 10 + 3 =
    // 2583.
    shifted.sizeRules = {{.kind = 2},
                         {.offset = 2, .width = 2, .isBigEndian = true, .factor = 10, .addend = 3}};
    // Offset 9000 lies beyond the three sectors scanned. That costs b its header, whereas c, which
    // needs just one condition, keeps its header and goes without a size.
    Define(nullptr, u"b", {{0, "B"}}).sizeRules = {{.offset = 9000}};
    cScanSignature &any = Define(nullptr, u"c", {{0, "X"}, {0, "C"}});
    any.needsAllConditions = false;
    any.sizeRules = {{.offset = 9000}};
    detector.SetCustomSignatures(definitions);

    const sRawFindings &found = Scan(Sectors("B") + Sectors("C") + Sectors("...*A\1\2"));
    EXPECT_EQ(found.headers, (cHeaders{{1, 4002}, {2, 4000}}));
    EXPECT_EQ(found.sizes, (cRunMap{{2, 2583}}));
    EXPECT_TRUE(any.Match(Sectors("C"), 512, 1024));
    EXPECT_EQ(any.GetFoundAt(), 1024u);
}

} // namespace
} // namespace tessaro
