/*
 * Tests the language of structure definitions: the parser that fills a store, the expressions
 * evaluated on data, and the loading of definition files. Parsing returns nothing on success, or
 * else a code and a position in the text, so a false result is the good one. Definitions read
 * before an error stay in the store. Several tests write their definitions in loops to reach the
 * limits on size, nesting and copying.
 */
#include "base/text/utf8.h"
#include "support/temporary_folder.h"
#include "viewers/templates/parser.h"
#include "viewers/templates/struct_data.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

namespace tessaro {
namespace {

TEST(StructLanguage, ReadsEveryStatement)
{
    cStructDefinitionStore store;
    // Keywords are written in mixed case and lines end in both ways, since the parser must accept
    // either.
    ASSERT_FALSE(ParseStructDefinitions("strdefs\r\n"
                                        "STRUCT Rec descr \"Запись\"\r\n"
                                        "FIELD kind Type BYTE color Blue\n"
                                        "field len type dword fgcolor 0x0000FF\n"
                                        "field body type char [8] when (kind == 1)\n"
                                        "field items type word repeat (len / 2)\n"
                                        "level 2\n"
                                        "autodetect (52 45 43) at 0 mod 16 at 512\n"
                                        "autodetect (01)\n"
                                        "autodetect (02 03)\n"
                                        "derives Rec at (len) base this when (kind != 0)\n"
                                        "end\n"
                                        "struct Rec2 inherits Rec\n"
                                        "derived when (kind == 2) when (len)\n"
                                        "end",
                                        store));
    const cStructPtr heir = store.Find("Rec2");
    EXPECT_EQ(heir->name, "Rec2");
    EXPECT_EQ(heir->description, u"Запись");
    EXPECT_EQ(heir->level, 2U);
    // One byte for kind, 4 for len, 8 for body and 2 for items make 15: the conditional field
    // counts in full, the repeated one once.
    EXPECT_EQ(heir->GetSize(), 15);
    EXPECT_EQ(heir->derivations.size(), 1U);
    // The two conditions of the one derived statement form a single group of two. Rec has no such
    // statement and so no group.
    EXPECT_EQ(heir->detectionGroups.at(0).size(), 2U);
    EXPECT_TRUE(store.Find("Rec")->detectionGroups.empty());

    const std::vector<sStructPattern> patterns(heir->GetPatterns().begin(), heir->GetPatterns().end());
    ASSERT_EQ(patterns.size(), 3U);
    // The patterns come in reverse order of writing: first 02 03, then the place at 512, then the
    // one with mod 16. The single byte 01 gives no pattern.
    EXPECT_EQ(patterns[0].bytes->GetLength(), 2U);
    EXPECT_EQ(patterns[1].position, 512U);
    EXPECT_EQ(patterns[2].modulus, 16U);
}

TEST(StructLanguage, TellsWhatIsWrongAndWhere)
{
    // S is left open on purpose, so the text of a case goes on inside it. A case that needs
    // another struct closes S with its own end.
    const std::string head =
        "struct P\nfield x type byte\nend\nstruct S\nfield a type byte\nfield v type word [4]\n"
        "field p type P\nfield ps type P [2]\n";
    // The error is where the @ stands.
    const std::pair<std::string, int> cases[] = {
        {"field b type byte when @()\n", 0},
        {"field b type byte when @(a +)\n", 0},
        {"field b type byte when @(p.)\n", 0},
        {"derives S base @abs\n", 0},
        {"field b type byte descr @\"open\n", 1},
        {"field b type byte when @((a) + 1)\n", 1},
        {"field b type byte @colour red\n", 2},
        {"field b type@\nbyte\n", 2},
        {"field b type byte @[x]\n", 2},
        {"field b type byte repeat (1) @repeat (2)\n", 2},
        {"field b type byte when @(a < 1 < 2)\n", 2},
        {"field b type byte when @(a a)\n", 2},
        {"field b type byte when @(v[0][0])\n", 2},
        {"derives S at (a) base @ABS\n", 2},
        {"derived@\n", 2},
        {"level 1 @end\n", 2},
        {"autodetect (55) @mod 2\n", 2},
        {"autodetect (55) at 1@", 2},
        {"end\n@; a comment\n", 2},
        {"level @12x\n", 3},
        {"field b type byte when @(a = 1)\n", 3},
        {"field b type byte color @pink\n", 4},
        {"end\nstruct@\n", 4},
        {"end\nstruct @P\n", 5},
        {"end\nstruct @DWord\n", 5},
        {"field b type byte @[0]\n", 6},
        {"field b type byte @[0xFFFFFFFF]\n", 6},
        {"field b type byte @[0x100000]\n", 6},
        {"field b type word\n@[4]\n", 7},
        {"end\nstruct T inherits P @inherits P\n", 7},
        {"@", 7},
        {"level@\n", 8},
        {"derived when (a)@", 8},
        {"autodetect@\n", 8},
        {"field b type @s\n", 9},
        {"field @b\n", 9},
        {"derives @T at (a)\n", 10},
        {"end\nstruct T inherits @U\n", 10},
        {"autodetect (@+)\n", 13},
        {"field b type byte when @(a.x)\n", 14},
        {"field b type byte when @(b)\n", 15},
        {"field b type byte when @(ps[1] y)\n", 15},
        {"field b type byte when @(a[0])\n", 16},
        {"field b type byte when @(v[4])\n", 17},
        {"end\nstruct T inherits P\nfield @x type byte\n", 18},
    };
    // Taken by value, because the mark is erased from the text below.
    for (auto [text, code] : cases) {
        SCOPED_TRACE(text);
        const size_t mark = text.find('@');
        cStructDefinitionStore store;
        const std::optional<sStructFailure> failure =
            ParseStructDefinitions(head + text.erase(mark, 1), store);
        ASSERT_TRUE(failure);
        EXPECT_EQ(int(failure->code), code);
        // Positions count from the start of the whole text, so the head is taken off. In "level
        // @12x" the mark is at 6, and the error must be at 6 behind the head.
        EXPECT_EQ(failure->position - head.size(), mark);
        // Even with an error inside S, the struct must be found in the store.
        EXPECT_TRUE(store.Find("S"));
    }
}

TEST(StructLanguage, RefusesDefinitionsThatDoubleOrNestWithoutEnd)
{
    std::string doubling = "struct S\nfield a type byte\n";
    std::string nesting = "struct S0\nfield a type byte\nend\n";
    for (int i = 0; i < 70; ++i) {
        const std::string number = std::to_string(i);
        // S is used within itself as it stands so far, so each such field doubles its size: 1, 2,
        // 4 and so on. 70 of them would reach 2 to the power of 70, more than 64 bits can hold.
        doubling += "field f" + number + " type S\n";
        // Here the size stays at one byte and only the depth grows, so this text is refused for
        // its nesting.
        nesting += "struct S" + std::to_string(i + 1) + "\nfield a type S" + number + "\nend\n";
    }
    for (const std::string &text : {doubling, nesting}) {
        cStructDefinitionStore store;
        EXPECT_EQ(ParseStructDefinitions(text, store).value().code, eStructError::ImpossibleSize);
    }
}

TEST(StructLanguage, RefusesDefinitionsThatCopyWithoutEnd)
{
    std::string base = "struct S\nfield a type byte\n";
    // One large definition to copy from: a hundred heirs would take over 500,000 derivations.
    for (int i = 0; i < 5000; ++i)
        base += "derives S at (a + 1)\n";
    for (const std::string_view copying :
         {"inherits S\n", "\nfield s type S color red\n", "\nautodetect (*16383**16383**16383**16383*)\n"}) {
        SCOPED_TRACE(copying);
        std::string copies;
        for (int i = 0; i < 100; ++i)
            copies += "struct S" + std::to_string(i) + ' ' + std::string(copying) + "end\n";
        cStructDefinitionStore store;
        EXPECT_EQ(ParseStructDefinitions(base + "end\n" + copies, store).value().code,
                  eStructError::ImpossibleSize);
        // S10 was reached before the refusal, so a few copies are allowed, and it is their sum
        // that goes too far.
        EXPECT_TRUE(store.Find("S10"));
    }
}

TEST(StructLanguage, EvaluatesFromLeftToRight)
{
    cStructDefinitionStore store;
    ASSERT_FALSE(ParseStructDefinitions(
        "struct P\nfield x type byte\nend\n"
        "struct S\nfield a type byte\nfield b type byte\nfield gone type byte when (0)\n"
        "field s type sword\nfield ps type P [2]\nfield r type P repeat (2)\nend",
        store));
    // The struct starts at offset 1, behind the 9. So a is 1 and b is 3, gone takes no bytes, s is
    // -1, ps holds 5 and 6, and r holds 7 and 8.
    cStructData data(std::vector<uint8_t>{9, 1, 3, 0xFF, 0xFF, 5, 6, 7, 8});
    sInstantiation over{data};
    const cStructPtr instance = store.Find("S")->InstantiateStruct(over, 1);
    ASSERT_TRUE(instance);

    // There is no precedence: a + b * 2 is (1 + 3) * 2 = 8. Values are unsigned 64-bit numbers, so
    // 1 - 2 wraps to the maximum, and s, being -1, counts as larger than 1. A member may follow
    // its struct with a dot or a space, as in 6 + 5 = 11. A whole array or a member of a repeated
    // field gives the maximum. A field that is absent makes a sum invalid, yet still compares as
    // greater than 5.
    const std::pair<std::string_view, uint64_t> cases[] = {
        {"a + b * 2", 8},
        {"6 ^ 3", 7},
        {"0xC | a & 5", 5},
        {"7 / b", 2},
        {"a / 0 + 1", 0x7FFFFFFF},
        {"a - 2", UINT64_MAX},
        {"s >= 1", 1},
        {"a + 2 == b", 1},
        {"a != 1", 0},
        {"a < 1", 0},
        {"a <= 1", 1},
        {"a > b", 0},
        {"ps[1].x + ps[0] x", 11},
        {"ps", UINT64_MAX},
        {"r.x", UINT64_MAX},
        {"1 + gone", cStructExpression::kInvalid},
        {"gone > 5", 1},
    };
    for (const auto &[text, value] : cases) {
        cStructExpression expression;
        // The names are resolved against the definition, while the values come from the instance
        // and its data at offset 1.
        ASSERT_FALSE(expression.Parse(text, *store.Find("S"))) << text;
        EXPECT_EQ(expression.Evaluate({*instance, data, 1}), value) << text;
    }
}

TEST(StructLanguage, LoadsOnlyRegularFilesOfAMebibyte)
{
    const cTemporaryFolder folder;
    cStructDefinitionStore store;
    const auto load = [&](const std::string &name) {
        return LoadStructDefinitions(HostToWideText(folder / name), store);
    };
    WriteContent(folder / "marked", "\xEF\xBB\xBFstruct S\nend");
    WriteContent(folder / "empty", "");
    // Exactly one mebibyte is still accepted, and one byte more is refused. Blanks alone are a
    // valid text without definitions.
    WriteContent(folder / "full", std::string(1 << 20, ' '));
    WriteContent(folder / "large", std::string((1 << 20) + 1, ' '));
    // Opening a pipe for reading normally waits for a writer, and there is none here, so the
    // loader must turn it down without getting stuck.
    ASSERT_EQ(mkfifo((folder / "pipe").c_str(), 0600), 0);

    EXPECT_FALSE(load("marked"));
    // The name stands 7 characters into "struct S", so the position does not count the three bytes
    // of the mark before it.
    EXPECT_EQ(load("marked"), (sStructFailure{eStructError::TypeExists, 7}));
    EXPECT_FALSE(load("full"));
    EXPECT_EQ(load("large"), sStructFailure{eStructError::FileTooLarge});
    for (const char *name : {"empty", "pipe", "missing"})
        EXPECT_EQ(load(name), sStructFailure{eStructError::UnreadableFile}) << name;
}

} // namespace
} // namespace tessaro
