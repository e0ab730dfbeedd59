/*
 * Reads template text into a definition store by recursive descent. ParseStructBlock creates the
 * definition in the store at once, and the statement functions fill it in through definition_.
 * token_ is the token taken last; a statement function finds its keyword there and takes the
 * operands after it. Take refuses to cross the end of a line, which keeps a statement on one line.
 * A false answer runs back up to Parse with failure_ set. room_ shrinks with the statements and
 * with what is copied, and the parse fails once it falls below 0.
 */
#include "viewers/templates/parser.h"

#include "base/text/utf8.h"
#include "io/streams/file_io.h"

#include <utility>

namespace tessaro {
namespace {

using enum eStructError;

constexpr uint64_t kMostFileBytes = 1 << 20;
constexpr int64_t kMostStoreBytes = 2 << 20;
constexpr size_t kMostDescriptionLength = 1000;

constexpr std::pair<std::string_view, sFieldColours> kStructColorNames[] = {
    {"grey", {0x8E7D61, 0xCDC0AF}},      {"altgrey", {0x8E7D61, 0xD7CBBA}}, {"yellow", {0x4C350C, 0xAFF5FF}},
    {"blue", {0x4C350C, 0xF8DBAD}},      {"orange", {0x4C350C, 0x93D1FD}},  {"green", {0x4C350C, 0xB6EBBB}},
    {"crimson", {0x4C350C, 0xF6CDF3}},   {"red", {0x4C350C, 0xB4B4F0}},     {"violet", {0x4C350C, 0xE8A9AF}},
    {"turquoise", {0x4C350C, 0xDBE3A4}}, {"brown", {0x4C350C, 0x9E9EBA}},   {"olive", {0x4C350C, 0xABD7CE}},
    {"metallic", {0x8E7D61, 0xE8DECF}},  {"dark", {0xCDC0AF, 0x98876D}},    {"vdark", {0xFFFFFF, 0x816236}},
};

// What the line of a field has said so far.
struct sFieldLine {
    sStructMember member;
    sFieldColours colours{};
    std::optional<_guardchar<char16_t>> description{};
};

// Its functions answer false after an error, which is about the token that was looked at last.
class cStructParser {
public:
    // The store may hold more than the limit already; then room_ starts below 0 and the first
    // TakeRoom fails.
    cStructParser(std::string_view text, cStructDefinitionStore &store)
        : lexer_(text), store_(store), room_(kMostStoreBytes - store.GetTextSize())
    {
    }

    std::optional<sStructFailure> Parse()
    {
        while (lexer_.Peek().kind != eToken::End) {
            token_ = lexer_.Take();
            if (!(token_.Is("struct") ? ParseStructBlock() : token_.Is("strdefs") || Fail(token_.error)))
                return failure_;
        }
        return {};
    }

private:
    bool Fail(eStructError code) { return FailAt(code, token_.position); }
    bool FailAt(eStructError code, size_t position)
    {
        failure_ = {code, position};
        return false;
    }

    bool IsAtLineEnd() const { return lexer_.Peek().isOnNewLine || lexer_.Peek().kind == eToken::End; }
    bool IsAtCutLine() const { return !lexer_.Peek().isOnNewLine && lexer_.Peek().kind == eToken::End; }

    // The next token of the line.
    bool Take(eToken kind, eStructError whenMissing = UnexpectedToken)
    {
        // Nothing is taken here, so the error points just behind the last token: if the text is
        // "field a type" and no more, type starts at 8 and has 4 characters, which gives 12.
        if (IsAtLineEnd())
            return FailAt(whenMissing, token_.position + token_.text.size());
        token_ = lexer_.Take();
        return token_.kind == kind || Fail(token_.error);
    }

    template <class Number> bool TakeNumber(Number &number, eStructError whenMissing = UnexpectedToken)
    {
        if (!Take(eToken::Number, whenMissing))
            return false;
        const std::optional<uint64_t> read = token_.Number();
        // Compared after the cast, so a value that does not fit is refused: in 32 bits 0x100000001
        // becomes 1, which differs from what was read. A number that could not be read equals
        // nothing.
        number = static_cast<Number>(read.value_or(0));
        return read == number || Fail(UnexpectedToken);
    }

    bool TakeText(std::optional<_guardchar<char16_t>> &text)
    {
        if (!Take(eToken::String))
            return false;
        text = Utf8ToWideText(token_.Inner()).substr(0, kMostDescriptionLength);
        return true;
    }

    bool TakeExpression(cStructExpression &expression)
    {
        if (!Take(eToken::Group))
            return false;
        // The definition is passed as it is so far. A field is added after its line is read, so
        // its own conditions do not find it there yet. An error is reported at the opening
        // bracket, not inside the expression.
        const std::optional<eStructError> error = expression.Parse(token_.Inner(), *definition_);
        return !error || Fail(*error);
    }

    // Makes the current definition so much larger, unless the store has no room for that.
    bool TakeRoom(int64_t size)
    {
        // The sum of the definition grows too, since that is what an heir or a copy of it will be
        // charged.
        definition_->textSize += size;
        room_ -= size;
        return room_ >= 0 || Fail(ImpossibleSize);
    }

    // Only a structure has anything of its own to copy.
    std::shared_ptr<cRawDataStructField> Copy(const cRawDataStructField &field)
    {
        return !field.AsStruct() || TakeRoom(field.AsStruct()->textSize) ? field.Clone() : nullptr;
    }

    bool ParseStructBlock()
    {
        if (!Take(eToken::Identifier, MissingName))
            return false;
        definition_ = FindStructType(token_.text) ? nullptr : store_.Create(token_.text);
        if (!definition_)
            return Fail(TypeExists);
        if (!ParseHeader())
            return false;
        // Calls the lexer directly, as Take would refuse to cross the line. At the end of the text
        // the token is empty and so not "end"; ParseStatement then fails, which makes a block left
        // open an error.
        for (token_ = lexer_.Take(); !token_.Is("end"); token_ = lexer_.Take()) {
            const size_t start = token_.position;
            // Charges the statement from its keyword up to the next token, blanks included: 14
            // characters, a line break of 1 and 4 spaces make 19.
            if (!ParseStatement() || !TakeRoom(static_cast<int64_t>(lexer_.Peek().position - start)))
                return false;
        }
        return true;
    }

    bool ParseHeader()
    {
        bool hasBase = false;
        // Kept aside until the line is read, because ParseBase overwrites the whole definition and
        // descr may stand before inherits.
        std::optional<_guardchar<char16_t>> description;
        while (!IsAtLineEnd()) {
            token_ = lexer_.Take();
            if (token_.Is("inherits") && !std::exchange(hasBase, true)) {
                if (!ParseBase())
                    return false;
            } else if (token_.Is("descr") && !description) {
                if (!TakeText(description))
                    return false;
            } else {
                return Fail(MalformedBlock);
            }
        }
        if (description)
            definition_->description = *description;
        return true;
    }

    bool ParseBase()
    {
        if (IsAtLineEnd())
            return Fail(MalformedBlock);
        token_ = lexer_.Take();
        const cStructPtr base = store_.Find(token_.text);
        if (!base)
            return Fail(UnknownStructure);
        // Charged first, so that a base for which there is no room is not copied.
        if (!TakeRoom(base->textSize))
            return false;
        const std::string name = definition_->name;
        *definition_ = *base;
        definition_->name = name;
        return true;
    }

    bool ParseStatement()
    {
        constexpr std::pair<std::string_view, bool (cStructParser::*)()> kStatements[] = {
            {"field", &cStructParser::ParseFieldStatement},
            {"level", &cStructParser::ParseLevelStatement},
            {"derives", &cStructParser::ParseDerivesStatement},
            {"derived", &cStructParser::ParseDerivedStatement},
            {"autodetect", &cStructParser::ParseAutodetectStatement},
        };
        for (const auto &[keyword, parse] : kStatements)
            if (token_.Is(keyword))
                return (this->*parse)();
        return Fail(MalformedBlock);
    }

    bool ParseFieldStatement()
    {
        if (!Take(eToken::Identifier))
            return false;
        // Members taken over from a base count too, so an heir cannot redefine one.
        if (definition_->FindMember(token_.text))
            return Fail(MemberExists);
        sFieldLine line{{std::string(token_.text), nullptr}};
        while (!IsAtLineEnd())
            if (!Take(eToken::Identifier) || !ParseProperty(line))
                return false;
        if (!line.member.field)
            return Fail(UnknownFieldType);

        if (line.colours.IsAnySet() || line.description) {
            // The field may be shared with other members of the same type, so colours and
            // description go into a copy, which is charged if it is a structure. A line with just
            // a description replaces the colours too, by unset ones.
            const std::shared_ptr<cRawDataStructField> dressed = Copy(*line.member.field);
            if (!dressed)
                return false;
            dressed->colours = line.colours;
            dressed->description = line.description.value_or(dressed->description);
            line.member.field = dressed;
        }
        return definition_->AddMember(std::move(line.member)) || Fail(ImpossibleSize);
    }

    bool ParseProperty(sFieldLine &line)
    {
        if (token_.Is("type"))
            return ParseType(line.member.field);
        if (token_.Is("color"))
            return ParseColourName(line.colours);
        if (token_.Is("fgcolor"))
            return TakeNumber(line.colours.text);
        if (token_.Is("bgcolor"))
            return TakeNumber(line.colours.back);
        if (token_.Is("descr"))
            return TakeText(line.description);
        // Conditions pile up, one for each when, while a second repeat is refused.
        if (token_.Is("when"))
            return TakeExpression(line.member.conditions.emplace_back());
        if (token_.Is("repeat") && !line.member.repeat)
            return TakeExpression(line.member.repeat.emplace());
        return Fail(UnexpectedToken);
    }

    bool ParseType(cFieldPtr &field)
    {
        if (!Take(eToken::Identifier))
            return false;
        field = store_.ResolveStructTypeName(token_.text);
        if (!field)
            return Fail(UnknownFieldType);
        // Without the copy the structure would hold a pointer to itself and have no end. The copy
        // is charged: a definition at 100 goes to 200, plus the statement, so repeating such lines
        // soon reaches the limit.
        if (field == definition_) // it contains itself as it is so far
            field = Copy(*field);
        if (!field)
            return false;
        if (IsAtLineEnd() || lexer_.Peek().kind != eToken::Index)
            return true;

        token_ = lexer_.Take();
        if (!token_.Number())
            return Fail(UnexpectedToken);
        field = cRawDataStructFieldArray::Make(field, *token_.Number());
        return field || Fail(ImpossibleSize);
    }

    bool ParseColourName(sFieldColours &colours)
    {
        if (!Take(eToken::Identifier))
            return false;
        for (const auto &[name, named] : kStructColorNames) {
            if (token_.Is(name)) {
                // Sets the whole pair, and so undoes an fgcolor or bgcolor from earlier in the
                // line; later ones still change their half of it.
                colours = named;
                return true;
            }
        }
        return Fail(MissingName);
    }

    bool ParseLevelStatement()
    {
        if (!TakeNumber(definition_->level, EmptyStatement))
            return false;
        // Something has to follow on a new line, so a level cannot be the last thing in the text.
        const sStructToken &next = lexer_.Peek();
        return (next.isOnNewLine && next.kind != eToken::End) || FailAt(UnexpectedToken, next.position);
    }

    bool ParseDerivesStatement()
    {
        if (!Take(eToken::Identifier))
            return false;
        // Just the name is kept, and the binder looks it up again when it binds. The structure
        // itself qualifies, being in the store since its block began, which allows chains of
        // records.
        if (!store_.Find(token_.text))
            return Fail(UnknownStructure);
        sStructDerivation derivation{std::string(token_.text)};
        bool hasOffset = false;
        while (!IsAtLineEnd()) {
            if (!Take(eToken::Identifier))
                return false;
            hasOffset |= token_.Is("at");
            if (!ParseDerivesOption(derivation))
                return false;
        }
        if (!hasOffset)
            return Fail(IncompleteExpression);
        definition_->derivations.push_back(std::move(derivation));
        return true;
    }

    bool ParseDerivesOption(sStructDerivation &derivation)
    {
        if (token_.Is("at"))
            return TakeExpression(derivation.offset);
        if (token_.Is("when"))
            return TakeExpression(derivation.conditions.emplace_back());
        if (!token_.Is("base"))
            return Fail(UnexpectedToken);
        // These two words are matched in lower case only; ABS would go to TakeNumber and fail
        // there.
        if (lexer_.Peek().text != "abs" && lexer_.Peek().text != "this")
            return TakeNumber(derivation.base.emplace());
        // Without a value the offset counts from the place of the deriving structure; with abs it
        // counts from 0. This is set before Take, while Peek still shows the word.
        derivation.base = lexer_.Peek().text == "abs" ? std::optional<uint64_t>(0) : std::nullopt;
        return Take(eToken::Identifier);
    }

    bool ParseDerivedStatement()
    {
        cStructConditions group;
        // Goes on until a line break, so Take fails where the text stops right behind a condition.
        // The conditions of one line have to hold together, while further lines are alternatives.
        while (group.empty() || !lexer_.Peek().isOnNewLine) {
            if (!Take(eToken::Identifier, IsAtCutLine() ? EmptyStatement : UnexpectedToken))
                return false;
            if (!(token_.Is("when") ? TakeExpression(group.emplace_back()) : Fail(UnexpectedToken)))
                return false;
        }
        definition_->detectionGroups.push_back(std::move(group));
        return true;
    }

    bool ParseAutodetectStatement()
    {
        if (!Take(eToken::Group, EmptyStatement))
            return false;
        const auto bytes = std::make_shared<cBytePattern>();
        if (!bytes->Parse(Utf8ToWideText(token_.Inner())))
            return FailAt(WrongPattern, token_.position + 1);
        if (!TakeRoom(static_cast<int64_t>(bytes->GetLength())))
            return false;

        sStructPattern pattern{bytes};
        while (!lexer_.Peek().isOnNewLine) {
            if (!Take(eToken::Identifier))
                return false;
            const bool isAt = token_.text == "at";
            // Another at completes the pattern before it and starts a new one with the same bytes:
            // "at 0 at 4 mod 16" makes one pattern with position 0, and one with position 4 and
            // modulus 16.
            if (isAt && pattern.position)
                definition_->AddPattern(std::exchange(pattern, {bytes}));
            if (!isAt && (token_.text != "mod" || !pattern.position || pattern.modulus))
                return Fail(UnexpectedToken);
            if (!TakeNumber((isAt ? pattern.position : pattern.modulus).emplace()))
                return false;
        }
        definition_->AddPattern(std::move(pattern));
        return true;
    }

    cStructLexer lexer_;
    cStructDefinitionStore &store_;
    int64_t room_; // what the store may still take
    sStructToken token_;
    std::shared_ptr<cRawDataStructFieldStruct> definition_; // that of the block
    sStructFailure failure_{};
};

} // namespace

std::optional<sStructFailure> ParseStructDefinitions(std::string_view text, cStructDefinitionStore &store)
{
    return cStructParser(UpToZero(text), store).Parse();
}

std::optional<sStructFailure> LoadStructDefinitions(std::u16string_view path, cStructDefinitionStore &store)
{
    cFileIO file;
    if (GetPathKind(path) != ePathKind::File || !file.Open(path, cFileIO::eAccess::Read))
        return sStructFailure{UnreadableFile};
    const uint64_t size = file.GetSize();
    // Checked before the buffer is made, so a huge file costs no memory. A file of exactly 1 MiB
    // still passes.
    if (size > kMostFileBytes)
        return sStructFailure{FileTooLarge};
    std::vector<uint8_t> bytes(size);
    if (size == 0 || !file.ReadExact(bytes))
        return sStructFailure{UnreadableFile};

    constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";
    const std::string_view text = cByteView(bytes).Text();
    // The mark is cut off first, so positions do not count it: the byte at 13 in the file is at
    // position 10.
    return ParseStructDefinitions(text.substr(text.starts_with(kByteOrderMark) ? kByteOrderMark.size() : 0),
                                  store);
}

} // namespace tessaro
