// A pack holds the texts of one module in one language:
//
//   0     8  "WYOMLAFI"
//   8     8  kind: "WYOMBASE"
//   16    3  code of the language
//   19    1  N
//   20    N  name of the language, UTF-8
//   20+N  4  U: size of the body, at most 4 MiB
//   24+N     the body in zlib's wrapping
//
// The body is "WYOMLANG" and then, up to its end, sections:
//
//   4  L     L  name, ends at the first zero
//   4  S     S  texts: 2  C: how many, at least 1
//                  2 x C  length of each in bytes, 0xFFFF for a text that is absent
//                         the texts in UTF-8, one after another

#include "gui/language/sections.h"

#include "base/codecs/decompress.h"
#include "base/text/utf8.h"

#include <utility>

namespace tessaro {
namespace {

constexpr uint32_t kMostBody = 0x400000;
constexpr uint16_t kAbsent = 0xFFFF;

std::optional<cLangStringTable::cTexts> ReadTexts(cByteView table)
{
    const size_t count = table.U16(0);
    if (count == 0 || !table.Has(2, 2 * count))
        return std::nullopt;
    cLangStringTable::cTexts texts(count);
    uint64_t at = 2 + 2 * count;
    for (size_t i = 0; i < count; ++i) {
        const uint16_t length = table.U16(2 + 2 * i);
        if (length == kAbsent)
            continue;
        if (!table.Has(at, length))
            return std::nullopt;
        texts[i] = Utf8ToWideText(table.Sub(at, length).Text());
        at += length;
    }
    return texts;
}

} // namespace

const cLangStringTable::cTexts cLangStringTable::kNone;

std::u16string_view cLangStringTable::GetString(int n) const
{
    const cTexts &texts = *texts_.load();
    if (n < 0 || static_cast<size_t>(n) >= texts.size() || !texts[static_cast<size_t>(n)])
        return {};
    return *texts[static_cast<size_t>(n)];
}

void cLangStringTable::Replace(cTexts texts)
{
    all_.push_back(std::make_unique<const cTexts>(std::move(texts)));
    texts_ = all_.back().get();
}

const cLangStringTable *cLangSectionMap::FindSection(std::string_view name) const
{
    const std::lock_guard lock(mutex_);
    const auto found = sections_.find(name);
    return found == sections_.end() ? nullptr : &found->second;
}

void cLangSectionMap::ReplaceTexts(std::string_view name, cLangStringTable::cTexts texts)
{
    const std::lock_guard lock(mutex_);
    sections_[std::string(name)].Replace(std::move(texts));
}

bool LoadLanguagePack(cByteView pack, cLangSectionMap &store)
{
    const uint64_t packed = 20 + uint64_t{pack.U8(19)};
    const uint32_t size = pack.U32(packed);
    if (!pack.StartsWith("WYOMLAFI") || size == 0 || size > kMostBody)
        return false;
    std::vector<uint8_t> bytes(size);
    const cByteView body(bytes.data(), InflateAll(pack.Sub(packed + 4), bytes));
    if (body.Size() != size || !body.StartsWith("WYOMLANG"))
        return false;

    std::vector<std::pair<std::string_view, cLangStringTable::cTexts>> sections;
    for (uint64_t at = 8; at < size;) {
        const uint32_t nameLength = body.U32(at);
        const uint32_t tableSize = body.U32(at + 4 + nameLength);
        const uint64_t end = at + 8 + nameLength + tableSize;
        std::optional<cLangStringTable::cTexts> texts = ReadTexts(body.Sub(at + 8 + nameLength, tableSize));
        if (end > size || !texts)
            return false;
        sections.emplace_back(UpToZero(body.Sub(at + 4, nameLength).Text()), std::move(*texts));
        at = end;
    }
    for (auto &[name, texts] : sections)
        store.ReplaceTexts(name, std::move(texts));
    return !sections.empty();
}

} // namespace tessaro
