/*
 * Keeps the language packs of all modules and the sections of text loaded from them. Providers are
 * registered first, and SwitchUiLanguage then loads one pack of each into the shared sections,
 * where FindLangSection looks them up. Registering alone loads nothing.
 */
#include "gui/language/language.h"

#include "gui/language/embedded.h"

#include <algorithm>
#include <atomic>
#include <deque>

namespace tessaro {
namespace {

struct sUiTexts {
    // A deque, because adding at its end does not move the others, and FindLangProvider hands out
    // pointers to them.
    std::deque<cLibLang> providers;
    cLangSectionMap sections;
    std::atomic<int> language = kNoLanguage;
};

// Never destroyed: a thread may still read a text while the program ends.
sUiTexts &UiTexts()
{
    static sUiTexts &texts = *std::make_unique<sUiTexts>().release();
    return texts;
}

const embedded::sLanguage *FindLanguage(int id)
{
    const std::span<const embedded::sLanguage> languages = embedded::Languages();
    // The sign is tested before the cast, which would turn -1 into a huge index.
    return id >= 0 && static_cast<size_t>(id) < languages.size() ? &languages[static_cast<size_t>(id)]
                                                                 : nullptr;
}

} // namespace

std::u16string_view GetLanguageCode(int id)
{
    const embedded::sLanguage *language = FindLanguage(id);
    return language ? language->code : u"INV";
}

std::u16string_view GetLanguageShortCode(int id)
{
    const embedded::sLanguage *language = FindLanguage(id);
    return language ? language->shortCode : u"**";
}

std::u16string_view GetLanguageNativeName(int id)
{
    const embedded::sLanguage *language = FindLanguage(id);
    return language ? language->nativeName : std::u16string_view();
}

cByteView cLibLang::GetPack(int id) const
{
    // A missing pack gives an empty view, which is how HasLanguage tells.
    const auto found = std::ranges::find(packs_, id, &sPack::language);
    return found == packs_.end() ? cByteView() : found->bytes;
}

void CreateModuleLanguages()
{
    for (const cLibLang &module : embedded::Modules())
        RegisterLangProvider(module);
}

void RegisterLangProvider(const cLibLang &provider)
{
    // The first provider of a module stays and later ones are ignored, so CreateModuleLanguages
    // may run twice.
    if (!FindLangProvider(provider.GetModule()))
        UiTexts().providers.push_back(provider);
}

const cLibLang *FindLangProvider(std::string_view module)
{
    const std::deque<cLibLang> &providers = UiTexts().providers;
    const auto found = std::ranges::find(providers, module, &cLibLang::GetModule);
    return found == providers.end() ? nullptr : &*found;
}

bool SwitchUiLanguage(int id)
{
    bool allSwitched = true;
    for (const cLibLang &provider : UiTexts().providers) {
        // Each module chooses for itself: one with German and French, in that order, takes German
        // when Russian is asked for.
        const int chosen = provider.HasLanguage(id) ? id : provider.GetDefaultLanguage();
        // Unlike &&, this still loads the pack after an earlier module has failed.
        allSwitched &= LoadLanguagePack(provider.GetPack(chosen), UiTexts().sections);
    }
    // This is the language that was asked for, even where modules fell back to their own first
    // one.
    UiTexts().language = id;
    return allSwitched;
}

int GetUiLanguage() { return UiTexts().language; }

const cLangStringTable *FindLangSection(std::string_view name)
{
    return UiTexts().sections.FindSection(name);
}

} // namespace tessaro
