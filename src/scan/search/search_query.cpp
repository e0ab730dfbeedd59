#include "scan/search/search_query.h"

#include "base/text/letter_case.h"
#include "base/text/masks.h"
#include "base/text/unicode_composition.h"
#include "base/text/utf8.h"

#include <algorithm>
#include <charconv>
#include <chrono>

namespace tessaro {
namespace {

constexpr size_t kLongestName = 259;
constexpr size_t kLongestShortName = 12;
constexpr int kLastYear = 2105; // that 32 bits of Unix time can tell to its end

constexpr std::pair<std::string_view, uint64_t> kUnits[] = {
    {"", 1}, {"sec", 512}, {"kb", 1ull << 10}, {"mb", 1ull << 20}, {"gb", 1ull << 30}, {"tb", 1ull << 40},
};

uint64_t UtcOf(const cDateTime &local) { return UnixTimeLocalToUtc(DateTimeToUnixTime(local)); }

} // namespace

std::optional<uint64_t> ParseSearchSize(std::u16string_view text)
{
    const std::string narrow = WideToHostText(FoldWideText(TrimEnd(TrimStart(text))));
    const bool isHex = narrow.starts_with("0x");
    const char *end = narrow.data() + narrow.size();
    uint64_t number = 0;
    const auto [rest, error] = std::from_chars(narrow.data() + (isHex ? 2 : 0), end, number, isHex ? 16 : 10);
    if (error != std::errc())
        return std::nullopt;
    for (const auto &[unit, bytes] : kUnits) {
        if (TrimStart(std::string_view(rest, end)) == unit && number <= UINT64_MAX / bytes)
            return number * bytes;
    }
    return std::nullopt;
}

std::optional<sSearchPeriod> ParseSearchDateRange(std::u16string_view text)
{
    if (text.size() < 4 || text.find_first_not_of(u"0123456789") != text.npos)
        return std::nullopt;
    const auto pair = [text](size_t at, unsigned missing) {
        return uint8_t(at + 2 > text.size() ? missing : (text[at] - u'0') * 10u + (text[at + 1] - u'0'));
    };
    const auto year = uint16_t(pair(0, 0) * 100 + pair(2, 0));
    const cDateTime first{year, pair(4, 1), pair(6, 1), pair(8, 0), pair(10, 0), pair(12, 0)};
    const uint8_t lastMonth = pair(4, 12);
    if (year < 1970 || year > kLastYear || first.month < 1 || first.month > 12)
        return std::nullopt;
    const unsigned days{(std::chrono::year(year) / lastMonth / std::chrono::last).day()};
    if (first.day < 1 || first.day > days || first.hour > 23 || first.minute > 59 || first.second > 59)
        return std::nullopt;
    return sSearchPeriod{first, {year, lastMonth, pair(6, days), pair(8, 23), pair(10, 59), pair(12, 59)}};
}

cSearchQuery::cSearchQuery(std::u16string_view text)
{
    while (!(text = TrimStart(text)).empty()) {
        const std::u16string_view word(text.begin(), std::ranges::find_if(text, IsBlank));
        _guardchar<char16_t> unified(word);
        UnifyUnicodeText(unified);
        AddWord(FoldWideText(unified));
        text.remove_prefix(word.size());
    }
}

void cSearchQuery::AddWord(std::u16string_view word)
{
    const size_t colon = word.rfind(u':');
    if (word.find_first_of(u"*?") != word.npos)
        patterns_.emplace_back(word);
    else if (colon == word.npos)
        parts_.emplace_back(word);
    else if (colon + 1 < word.size())
        AddCondition(word.substr(0, colon), word.substr(colon + 1));
}

void cSearchQuery::AddCondition(std::u16string_view key, std::u16string_view value)
{
    const std::optional<uint64_t> size = ParseSearchSize(value);
    const std::optional<sSearchPeriod> period = ParseSearchDateRange(value);
    const uint64_t start = period ? UtcOf(period->first) : 0;
    if (key == u"ext")
        extensions_.emplace_back(value);
    else if (key == u"over" && size && *size <= sizes_.most)
        sizes_.least = *size;
    else if (key == u"below" && size && *size >= sizes_.least)
        sizes_.most = *size;
    else if (key == u"newer" && period && start <= times_.most)
        times_.least = start;
    else if (key == u"older" && period && start >= times_.least)
        times_.most = start;
    else if (key == u"dated" && period)
        times_ = {start, UtcOf(period->last)};
}

bool cSearchQuery::Matches(const cFSObject &file)
{
    if (!sizes_.Contains(file.size) || (file.modified != kNoTime && !times_.Contains(file.modified)))
        return false;
    if (!LooksAtNames())
        return true;
    folded_.assign(file.name, 0, kLongestName);
    UnifyUnicodeText(folded_); // Macs store "é" as two characters
    std::ranges::transform(folded_, folded_.begin(), FoldCharLower);
    return !folded_.empty() && MatchesName(folded_);
}

bool cSearchQuery::MatchesName(std::u16string_view name) const
{
    if (!extensions_.empty()) {
        const size_t stop = name.rfind(u'.');
        if (stop == name.npos || std::ranges::count(extensions_, name.substr(stop + 1)) == 0)
            return false;
    }
    // FAT has taken the first letter of a deleted file's short name, and "~" is listed in its place.
    const bool isCut = name.starts_with(u'~') && name.size() <= kLongestShortName;
    const auto isPart = [=](std::u16string_view part) {
        return name.find(part) != name.npos ||
               (isCut && part.size() > 1 && name.substr(1).starts_with(part.substr(1)));
    };
    const auto fits = [=](std::u16string_view pattern) {
        const size_t letter = pattern.find_first_not_of(u'*');
        return MatchMask(pattern, name, eCase::Exact) ||
               (isCut && MatchMask(pattern.substr(letter + 1), name.substr(1), eCase::Exact));
    };
    return (parts_.empty() && patterns_.empty()) || std::ranges::any_of(parts_, isPart) ||
           std::ranges::any_of(patterns_, fits);
}

} // namespace tessaro
