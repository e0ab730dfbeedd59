#include "storage/parsers/volumes/lvm2_text.h"

#include <algorithm>
#include <charconv>

namespace tessaro {
namespace {

using cVal = cLVM2TextConfig::cVal;
using cArrVal = cLVM2TextConfig::cArrVal;
using cSubVal = cLVM2TextConfig::cSubVal;

constexpr int kMostLevels = 64;

class cLVM2TextReader {
public:
    explicit cLVM2TextReader(std::string_view text) : rest_(text) {}

    bool ParseSection(cSubVal &section, int level);
    // The text ended in a number, which may have had more digits. That is no fault, but the number is left
    // out.
    bool EndedInNumber() const { return endedInNumber_; }

private:
    bool ParseArray(cArrVal &array, int level);
    std::optional<cVal> ReadValue();
    std::optional<cVal> ReadQuoted();

    // These two answer whether any text is left.
    bool SkipBlanks();
    bool SkipBlanksAndComments();
    bool Take(char character);
    std::string_view Advance(size_t length);
    std::string_view ReadUntil(std::string_view ends) { return Advance(rest_.find_first_of(ends)); }

    std::string_view rest_;
    bool endedInNumber_ = false;
};

bool cLVM2TextReader::ParseSection(cSubVal &section, int level)
{
    while (SkipBlanksAndComments() && !Take('}')) {
        const std::string name(ReadUntil("\t\n\r ={"));
        SkipBlanks();
        std::optional<cVal> value;
        if (Take('{'))
            value = cVal{cSubVal{name, {}}};
        else if (Take('=') && SkipBlanks())
            value = ReadValue();
        if (!value || section.values.contains(name))
            return false;

        auto &stored = (section.values[name] = std::make_unique<cVal>(std::move(*value)))->value;
        if (auto *inner = std::get_if<cSubVal>(&stored);
            inner && (level == kMostLevels || !ParseSection(*inner, level + 1)))
            return false;
        if (auto *array = std::get_if<cArrVal>(&stored); array && !ParseArray(*array, level + 1))
            return false;
    }
    return true;
}

bool cLVM2TextReader::ParseArray(cArrVal &array, int level)
{
    while (level <= kMostLevels && SkipBlanksAndComments()) {
        if (Take(']'))
            return true;
        std::optional<cVal> value = ReadValue();
        if (!value)
            return false;
        auto *inner = std::get_if<cArrVal>(&array.emplace_back(std::move(*value)).value);
        if (inner && !ParseArray(*inner, level + 1))
            return false;
        SkipBlanksAndComments();
        if (!Take(','))
            return Take(']');
    }
    return false;
}

// Of an array only the opening bracket is read.
std::optional<cVal> cLVM2TextReader::ReadValue()
{
    if (Take('['))
        return cVal{cArrVal{}};
    if (Take('"'))
        return ReadQuoted();
    const bool isNegative = Take('-');
    const std::string_view digits = Advance(rest_.find_first_not_of("0123456789"));
    endedInNumber_ = !digits.empty() && rest_.empty();
    if (digits.empty() || endedInNumber_)
        return std::nullopt;
    int64_t number = INT64_MAX;
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    return cVal{isNegative ? -number : number};
}

// Behind the opening quote. Each text quotes the command that wrote it, which may have quotes of its own.
std::optional<cVal> cLVM2TextReader::ReadQuoted()
{
    std::string text(ReadUntil("\"\\"));
    while (Take('\\')) {
        text += Advance(1);
        text += ReadUntil("\"\\");
    }
    return Take('"') ? std::optional(cVal{std::move(text)}) : std::nullopt;
}

bool cLVM2TextReader::SkipBlanks()
{
    Advance(rest_.find_first_not_of(std::string_view("\0\t\n\f\r ", 6)));
    return !rest_.empty();
}

bool cLVM2TextReader::SkipBlanksAndComments()
{
    while (SkipBlanks() && Take('#'))
        ReadUntil("\r\n");
    return !rest_.empty();
}

bool cLVM2TextReader::Take(char character) { return rest_.starts_with(character) && !Advance(1).empty(); }

std::string_view cLVM2TextReader::Advance(size_t length)
{
    const std::string_view passed = rest_.substr(0, length);
    rest_.remove_prefix(passed.size());
    return passed;
}

} // namespace

const cVal *cLVM2TextConfig::cSubVal::FindValue(std::string_view key) const
{
    const auto found = values.find(key);
    return found != values.end() ? found->second.get() : nullptr;
}

std::vector<const cSubVal *> cLVM2TextConfig::cSubVal::GetSections() const
{
    std::vector<const cSubVal *> sections;
    for (const auto &[key, value] : values)
        if (const auto *section = value->As<cSubVal>())
            sections.push_back(section);
    return sections;
}

bool cLVM2TextConfig::Parse(std::string_view text)
{
    top_ = {};
    cLVM2TextReader reader(text);
    return !text.empty() && (reader.ParseSection(top_, 0) || reader.EndedInNumber());
}

} // namespace tessaro
