// What people read, in their language.
//
// Texts stand in sections, like "qrnl::log", and are known by their number there; resources/texts has them
// all. Each module of the program brings its sections in the languages that it knows.
//
// Texts may be read on any thread, and stay where they are until the program ends: when the language is
// switched, sections get new texts and keep the old ones. Switching is for the UI thread.

#pragma once

#include "gui/language/sections.h"

#include <span>

namespace tessaro {

enum eLanguage : int {
    kEnglish,
    kRussian,
    kGerman,
    kJapanese,
    kKorean,
    kFrench,
    kUkrainian,
    kSpanish,
    kSimplifiedChinese,
    kTraditionalChinese,
    kTurkish,
    kPortuguese,
    kNoLanguage, // chosen yet
};

// "ENG"; "INV" for what is no language.
std::u16string_view GetLanguageCode(int id);
// "EN"; "**" for what is no language.
std::u16string_view GetLanguageShortCode(int id);
// As its speakers call it. Nothing for what is no language.
std::u16string_view GetLanguageNativeName(int id);

// The texts of one module: a pack for each language that it knows.
class cLibLang {
public:
    struct sPack {
        int language;
        cByteView bytes; // see LoadLanguagePack; stay where they are
    };

    // The first language is the one for people whose own is missing.
    cLibLang(std::string_view module, std::span<const sPack> packs) : module_(module), packs_(packs) {}

    std::string_view GetModule() const { return module_; }
    bool HasLanguage(int id) const { return !GetPack(id).IsEmpty(); }
    cByteView GetPack(int id) const;
    int GetDefaultLanguage() const { return packs_.empty() ? int{kNoLanguage} : packs_.front().language; }

private:
    std::string_view module_;
    std::span<const sPack> packs_;
};

// Adds the texts that are built into the program, once: those of the wizard ("nvw"), the viewers ("viewer"),
// the copy and log screens ("qrnl"), the hex viewer ("wyhex") and the toolkit ("wyom").
void CreateModuleLanguages();
// Its texts come with the next switch.
void RegisterLangProvider(const cLibLang &provider);
// Null for a module that was not added.
const cLibLang *FindLangProvider(std::string_view module);

// Gives all sections their texts in a language, or in its module's first one. False when a module has
// neither; the others have switched all the same.
bool SwitchUiLanguage(int id);
int GetUiLanguage();

// A language may leave out some captions and questions; it writes "-" for them. Empty for such a text.
inline std::u16string_view OptionalText(std::u16string_view text)
{
    return text.starts_with(u'-') ? u"" : text;
}

// Null for a section that no pack has brought yet. It stays valid, and follows the language.
const cLangStringTable *FindLangSection(std::string_view name);

} // namespace tessaro
