#include "viewers/templates/expression.h"

#include "viewers/templates/fields.h"
#include "viewers/templates/struct_data.h"

#include <algorithm>

namespace tessaro {
namespace {

constexpr uint64_t kNoNumber = UINT64_MAX; // of arrays and structures

// For a token that cannot stand where an operand or a name has to.
eStructError ErrorInPlaceOfOperand(const sStructToken &token)
{
    return token.kind == eToken::End ? eStructError::IncompleteExpression : token.error;
}

uint64_t Apply(char sign, uint64_t left, uint64_t right)
{
    switch (sign) {
    case '&':
        return left & right;
    case '*':
        return left * right;
    case '+':
        return left + right;
    case '-':
        return left - right;
    case '/':
        return left / right;
    default:
        return left | right;
    }
}

} // namespace

std::optional<eStructError> cStructExpression::Parse(std::string_view text,
                                                     const cRawDataStructFieldStruct &definition)
{
    *this = {};
    cStructLexer lexer(text);
    for (char sign = '+';;) {
        sOperand operand{sign};
        const sStructToken first = lexer.Take();
        if (first.kind == eToken::Identifier) {
            if (const auto error = ParsePath(lexer, first.text, definition, operand.path))
                return error;
        } else if (first.kind == eToken::Number && first.Number()) {
            operand.number = *first.Number();
        } else {
            return ErrorInPlaceOfOperand(first);
        }
        (comparison_.empty() ? left_ : right_).push_back(std::move(operand));

        const sStructToken joint = lexer.Take();
        if (joint.kind == eToken::End)
            return {};
        if (joint.kind == eToken::Comparison && comparison_.empty())
            comparison_ = joint.text;
        else if (joint.kind != eToken::Operator)
            return joint.error;
        sign = joint.kind == eToken::Operator ? joint.text[0] : '+';
    }
}

std::optional<eStructError> cStructExpression::ParsePath(cStructLexer &lexer, std::string_view firstName,
                                                         const cRawDataStructFieldStruct &definition,
                                                         std::vector<cStep> &path)
{
    const cRawDataStructFieldStruct *holder = &definition;
    for (std::string_view name = firstName;;) {
        const sStructMember *member = holder->FindMember(name);
        if (!member)
            return eStructError::UnknownMember;
        path.emplace_back(std::string(name));
        const cRawDataStructField *reached = member->field.get();

        const bool hasIndex = lexer.Peek().kind == eToken::Index;
        if (hasIndex) {
            const std::optional<uint64_t> index = lexer.Take().Number();
            if (!reached->AsArray())
                return eStructError::NotAnArray;
            if (!index)
                return eStructError::UnexpectedToken;
            if (*index >= static_cast<uint64_t>(reached->AsArray()->GetCount()))
                return eStructError::IndexTooLarge;
            path.emplace_back(*index);
            reached = &reached->AsArray()->GetElement();
        }

        // Behind an index the dot may be left out.
        if (lexer.Peek().kind == eToken::Dot)
            lexer.Take();
        else if (!hasIndex || lexer.Peek().kind != eToken::Identifier)
            return {};
        holder = reached->AsStruct();
        if (!holder)
            return eStructError::NotAStructure;
        if (lexer.Peek().kind != eToken::Identifier)
            return ErrorInPlaceOfOperand(lexer.Peek());
        name = lexer.Take().text;
    }
}

// The instance may differ from the definition: a member may be missing, or repeated into an array.
uint64_t cStructExpression::EvaluateOperand(const sOperand &operand, const sPlacedStruct &placed)
{
    if (operand.path.empty())
        return operand.number;

    const cRawDataStructField *field = &placed.instance;
    int64_t position = placed.position;
    for (const cStep &step : operand.path) {
        if (const auto *index = std::get_if<uint64_t>(&step)) {
            if (!field->AsArray() || *index >= static_cast<uint64_t>(field->AsArray()->GetCount()))
                return kInvalid;
            field = &field->AsArray()->GetElement();
            position += static_cast<int64_t>(*index) * field->GetSize();
            continue;
        }
        if (!field->AsStruct())
            return kNoNumber;
        const sStructMember *member = field->AsStruct()->FindMember(std::get<std::string>(step));
        if (!member)
            return kInvalid;
        field = member->field.get();
        position += member->offset;
    }
    const size_t width = StructTypeWidth(field->GetType());
    const std::optional<sStructValue> value =
        DecodeStructValue(field->GetType(), placed.data.At(position, width));
    return value ? static_cast<uint64_t>(value->number) : kNoNumber;
}

uint64_t cStructExpression::EvaluateSum(const cSum &sum, const sPlacedStruct &placed)
{
    placed.data.AddSteps(sum.size());
    uint64_t result = 0;
    for (const sOperand &operand : sum) {
        const uint64_t value = EvaluateOperand(operand, placed);
        if (value == kInvalid)
            return kInvalid;
        if (operand.sign == '/' && value == 0)
            return kDividedByZero;
        result = Apply(operand.sign, result, value);
    }
    return result;
}

uint64_t cStructExpression::Evaluate(const sPlacedStruct &placed) const
{
    const uint64_t left = EvaluateSum(left_, placed);
    if (comparison_.empty())
        return left;
    const uint64_t right = EvaluateSum(right_, placed);
    if (comparison_ == "!=")
        return left != right;
    // "==", "<", "<=", ">" and ">=" each hold when they contain the sign of the outcome.
    return comparison_.find(left < right ? '<' : left > right ? '>' : '=') != comparison_.npos;
}

bool AllHold(const cStructConditions &conditions, const sPlacedStruct &placed)
{
    return std::ranges::all_of(conditions, [&](const cStructExpression &condition) {
        return condition.Evaluate(placed) != 0 && !placed.data.IsSpent();
    });
}

} // namespace tessaro
