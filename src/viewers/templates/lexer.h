// The tokens of the template language, for its statements and its expressions alike, and its errors.

#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace tessaro {

// People are shown these numbers.
enum class eStructError {
    IncompleteExpression,
    NotClosed,
    UnexpectedToken,
    MalformedToken,
    MissingName, // of a structure, or in the table of colours
    TypeExists,
    ImpossibleSize, // none, or more than an instance or the store may have
    MalformedBlock,
    EmptyStatement,
    UnknownFieldType,
    UnknownStructure,
    UnreadableFile,
    FileTooLarge,
    WrongPattern,
    NotAStructure,
    UnknownMember,
    NotAnArray,
    IndexTooLarge,
    MemberExists,
};

enum class eToken { End, Wrong, Identifier, Number, String, Group, Index, Dot, Operator, Comparison };

struct sStructToken {
    eToken kind = eToken::End;
    std::string_view text{};
    size_t position = 0;
    bool isOnNewLine = false;
    eStructError error = eStructError::UnexpectedToken; // of a wrong one

    // Upper and lower case are the same.
    bool Is(std::string_view keyword) const;
    // Without the quotes or brackets.
    std::string_view Inner() const { return text.substr(1, text.size() - 2); }
    // Of a number or an index.
    std::optional<uint64_t> Number() const;
};

// The text has to outlive it and its tokens.
class cStructLexer {
public:
    explicit cStructLexer(std::string_view text) : text_(text), next_(ReadStructToken(0)) {}

    const sStructToken &Peek() const { return next_; }
    sStructToken Take();

private:
    sStructToken ReadStructToken(size_t from) const;

    std::string_view text_;
    sStructToken next_;
};

} // namespace tessaro
