#include "gui/language/language.h"

#include <gtest/gtest.h>
#include <thread>
#include <zlib.h>

namespace tessaro {
namespace {

using cBytes = std::vector<uint8_t>;

template <class Number> std::string Bytes(Number number)
{
    return {reinterpret_cast<const char *>(&number), sizeof(number)};
}

// A section whose texts are all present.
std::string Section(std::string_view name, const std::vector<std::string> &texts)
{
    std::string table = Bytes(uint16_t(texts.size()));
    for (const std::string &text : texts)
        table += Bytes(uint16_t(text.size()));
    for (const std::string &text : texts)
        table += text;
    return Bytes(uint32_t(name.size())) + std::string(name) + Bytes(uint32_t(table.size())) + table;
}

cBytes Pack(const std::string &sections, uint32_t extraSize = 0)
{
    const std::string body = "WYOMLANG" + sections;
    uLongf size = compressBound(body.size());
    std::string packed(size, '\0');
    compress(reinterpret_cast<Bytef *>(packed.data()), &size, reinterpret_cast<const Bytef *>(body.data()),
             body.size());
    const std::string pack =
        "WYOMLAFIanythingENG\x04Name" + Bytes(uint32_t(body.size()) + extraSize) + packed.substr(0, size);
    return {pack.begin(), pack.end()};
}

TEST(LanguagePack, GivesTheTextsOfItsSections)
{
    cLangSectionMap store;
    const std::string absent =
        Bytes(uint32_t{1}) + "b" + Bytes(uint32_t{6}) + std::string("\2\0\xFF\xFF\0\0", 6);
    ASSERT_TRUE(LoadLanguagePack(Pack(Section({"m::a\0\0\0\0", 8}, {"Да", "", "three"}) + absent), store));

    const cLangStringTable *section = store.FindSection("m::a");
    ASSERT_NE(section, nullptr);
    EXPECT_EQ(section->GetCount(), 3);
    EXPECT_EQ(section->GetString(0), u"Да");
    EXPECT_EQ(section->GetString(2), u"three");
    EXPECT_NE(section->GetString(1).data(), nullptr);
    for (const int outside : {-1, 3})
        EXPECT_EQ(section->GetString(outside).data(), nullptr);
    EXPECT_EQ(store.FindSection("b")->GetString(0).data(), nullptr);
    EXPECT_NE(store.FindSection("b")->GetString(1).data(), nullptr);
    EXPECT_EQ(store.FindSection("m::A"), nullptr);
}

TEST(LanguagePack, ChangesNothingWhenItIsDamaged)
{
    cLangSectionMap store;
    ASSERT_TRUE(LoadLanguagePack(Pack(Section("a", {"old"})), store));

    const std::string good = Section("a", {"new"});
    cBytes otherMagic = Pack(good);
    otherMagic[7] = 'X';
    cBytes cut = Pack(good);
    cut.resize(cut.size() - 12);
    const std::string noTexts = Bytes(uint32_t{1}) + "a" + Bytes(uint32_t{2}) + std::string(2, '\0');
    std::string longText = good;
    longText[11] = '\4';
    std::string longSection = good;
    longSection[5] = '\x7F';
    std::string longName = good;
    longName[3] = '\xFF';
    for (const cBytes &damaged :
         {cBytes{}, otherMagic, cut, Pack(""), Pack(good, 1), Pack(good, 0x400000), Pack(good + "x"),
          Pack(good + noTexts), Pack(good + longText), Pack(good + longSection), Pack(good + longName)}) {
        EXPECT_FALSE(LoadLanguagePack(damaged, store));
        EXPECT_EQ(store.FindSection("a")->GetString(0), u"old");
    }
}

TEST(Language, FallsBackToTheFirstOfAModule)
{
    CreateModuleLanguages();
    static const cBytes french = Pack(Section("test::a", {"Oui"}));
    static const cBytes german = Pack(Section("test::a", {"Ja"}) + Section("test::b", {"Nur hier"}));
    static const cLibLang::sPack packs[] = {{kFrench, french}, {kGerman, german}};
    RegisterLangProvider({"test", packs});

    EXPECT_TRUE(SwitchUiLanguage(kGerman));
    const cLangStringTable *section = FindLangSection("test::a");
    EXPECT_EQ(section->GetString(0), u"Ja");
    EXPECT_EQ(FindLangSection("wyom::messages")->GetString(1), u"Ja");

    EXPECT_TRUE(SwitchUiLanguage(kSpanish));
    EXPECT_EQ(GetUiLanguage(), kSpanish);
    EXPECT_EQ(section->GetString(0), u"Oui");
    EXPECT_EQ(FindLangSection("test::b")->GetString(0), u"Nur hier");
    EXPECT_EQ(FindLangSection("wyom::messages")->GetString(1), u"Sí");
}

TEST(Language, ModulesSpeakTheirLanguages)
{
    CreateModuleLanguages();
    for (int id = kEnglish; id < kNoLanguage; ++id) {
        EXPECT_TRUE(FindLangProvider("qrnl")->HasLanguage(id)) << id;
        EXPECT_EQ(FindLangProvider("wyhex")->HasLanguage(id), id != kTurkish) << id;
        EXPECT_EQ(FindLangProvider("viewer")->HasLanguage(id), id != kTurkish && id != kFrench) << id;
    }
    EXPECT_TRUE(SwitchUiLanguage(kFrench));
    EXPECT_EQ(FindLangSection("qrnl::copyfiles")->GetString(21), u"Fichier : ");
    EXPECT_EQ(FindLangSection("wyhex::hvfind")->GetString(1), u"Rechercher");
    EXPECT_EQ(FindLangSection("viewer::pwd")->GetString(6), u"Password");
}

TEST(Language, KnowsWhatItsLanguagesAreCalled)
{
    EXPECT_EQ(GetLanguageCode(kRussian), u"RUS");
    EXPECT_EQ(GetLanguageShortCode(kJapanese), u"JP");
    EXPECT_EQ(GetLanguageShortCode(kNoLanguage), u"**");
    EXPECT_EQ(GetLanguageNativeName(kPortuguese), u"Português");
    for (const int none : {-1, int{kNoLanguage}}) {
        EXPECT_EQ(GetLanguageCode(none), u"INV");
        EXPECT_EQ(GetLanguageNativeName(none), u"");
    }
}

TEST(ThreadsLanguage, ReadsTextsWhileTheLanguageIsSwitched)
{
    CreateModuleLanguages();
    ASSERT_TRUE(SwitchUiLanguage(kEnglish));
    const cLangStringTable *section = FindLangSection("wyom::messages");
    std::atomic<bool> isOver = false;
    const std::u16string_view kept = section->GetString(1);
    std::thread job([&] {
        while (!isOver)
            EXPECT_FALSE(section->GetString(3).empty() || FindLangSection("wyom::messages") != section);
        EXPECT_EQ(kept, u"Yes");
    });
    for (int i = 0; i < 50; ++i)
        SwitchUiLanguage(i % 2 ? kRussian : kJapanese);
    isOver = true;
    job.join();
}

} // namespace
} // namespace tessaro
