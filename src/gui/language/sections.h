// Sections of texts, and the packs that fill them.

#pragma once

#include "base/byte_view.h"
#include "base/text/text.h"

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

namespace tessaro {

// The texts of one section. Any thread may read them while another replaces them.
class cLangStringTable {
public:
    using cTexts = std::vector<std::optional<_guardchar<char16_t>>>;

    // Nothing, which is a view without data, for a number that has no text.
    std::u16string_view GetString(int n) const;
    int GetCount() const { return static_cast<int>(texts_.load()->size()); }

    // Whoever reads the texts that stood here before may go on.
    void Replace(cTexts texts);

private:
    static const cTexts kNone;

    std::atomic<const cTexts *> texts_{&kNone};
    std::vector<std::unique_ptr<const cTexts>> all_;
};

// Sections by name. They are only ever added, so a found one stays.
class cLangSectionMap {
public:
    const cLangStringTable *FindSection(std::string_view name) const;
    // Adds the section if need be.
    void ReplaceTexts(std::string_view name, cLangStringTable::cTexts texts);

private:
    mutable std::mutex mutex_;
    std::map<std::string, cLangStringTable, std::less<>> sections_;
};

// Replaces the texts of every section in the pack. False for a damaged one, which changes nothing.
bool LoadLanguagePack(cByteView pack, cLangSectionMap &store);

} // namespace tessaro
