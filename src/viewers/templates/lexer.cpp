/*
 * Cuts the text of templates into tokens and keeps one token ahead of the reader. The constructor
 * reads the first token; Peek shows the one that waits, and Take hands it out and reads the next
 * from where it ended. Tokens are views into the text, and what was skipped between two of them
 * tells whether a new line began.
 */
#include "viewers/templates/lexer.h"

#include "base/text/letter_case.h"
#include "base/text/numbers.h"

#include <algorithm>
#include <utility>

namespace tessaro {
namespace {

constexpr size_t kMostNameLength = 255;

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsHexDigit(char c) { return IsDigit(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F'); }
bool IsLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_'; }

// How much of the text consists of letters and digits.
std::string_view WordAtStart(std::string_view text)
{
    return {text.begin(), std::ranges::find_if(text, [](char c) { return !IsLetter(c) && !IsDigit(c); })};
}

bool IsNumber(std::string_view word)
{
    if (word.size() > 2 && (word.starts_with("0x") || word.starts_with("0X")))
        return std::ranges::all_of(word.substr(2), IsHexDigit);
    // A bare 0x is too short for the test above, comes here and fails at its x.
    return !word.empty() && std::ranges::all_of(word, IsDigit);
}

sStructToken Wrong(eStructError error) { return {.kind = eToken::Wrong, .error = error}; }

// Nothing is escaped, and nothing nests.
sStructToken Enclosed(eToken kind, std::string_view text, char closing)
{
    // The search starts at 1, or a string would be closed by its own opening quote. In "ab" the
    // closing quote is at 3, so 4 characters are taken.
    const size_t end = text.find(closing, 1);
    return end == text.npos ? Wrong(eStructError::NotClosed) : sStructToken{kind, text.substr(0, end + 1)};
}

sStructToken TokenAtStart(std::string_view text)
{
    if (text.empty())
        return {};
    const char first = text[0];
    const auto isAnyOf = [first](std::string_view set) { return set.find(first) != set.npos; };
    const std::string_view word = WordAtStart(text);
    if (IsLetter(first))
        return word.size() <= kMostNameLength ? sStructToken{eToken::Identifier, word}
                                              : Wrong(eStructError::MalformedToken);
    // The whole word has to be the number, so 12ab is malformed and not 12 followed by ab.
    if (IsDigit(first))
        return IsNumber(word) ? sStructToken{eToken::Number, word} : Wrong(eStructError::MalformedToken);
    if (first == '"')
        return Enclosed(eToken::String, text, '"');
    if (first == '(')
        return Enclosed(eToken::Group, text, ')');
    if (first == '[')
        return Enclosed(eToken::Index, text, ']');
    if (isAnyOf(".&*+-/^|"))
        return {first == '.' ? eToken::Dot : eToken::Operator, text.substr(0, 1)};
    // Tried before the single characters, or <= would become < and a stray =.
    if (isAnyOf("=!<>") && text.substr(1).starts_with('='))
        return {eToken::Comparison, text.substr(0, 2)};
    if (isAnyOf("<>"))
        return {eToken::Comparison, text.substr(0, 1)};
    return Wrong(isAnyOf("=!") ? eStructError::MalformedToken : eStructError::UnexpectedToken);
}

} // namespace

bool sStructToken::Is(std::string_view keyword) const { return CompareTextNoCase(text, keyword) == 0; }

std::optional<uint64_t> sStructToken::Number() const
{
    const std::string_view digits = kind == eToken::Index ? TrimEnd(TrimStart(Inner())) : text;
    return IsNumber(digits) ? ParseUnsigned(digits) : std::nullopt;
}

sStructToken cStructLexer::Take()
{
    // The end and wrong tokens have no text to step over, so further calls give the same token
    // again.
    if (next_.text.empty())
        return next_;
    return std::exchange(next_, ReadStructToken(next_.position + next_.text.size()));
}

sStructToken cStructLexer::ReadStructToken(size_t from) const
{
    const std::string_view rest = TrimStart(text_.substr(from));
    sStructToken token = TokenAtStart(rest);
    // What is left is the tail of the text, so the difference of the sizes is where it starts: 100
    // - 88 = 12.
    token.position = text_.size() - rest.size();
    token.isOnNewLine = text_.substr(from, token.position - from).find_first_of("\r\n") != text_.npos;
    return token;
}

} // namespace tessaro
