// What stands between the parentheses of a template: a condition, a repeat count or an offset.
//
//   expression   sum [ comparison sum ]
//   sum          operand { & * + - / ^ | operand }      from left to right; ^ is OR too
//   operand      number | name { [N] | .name }
//
// All values are unsigned and wrap around. Evaluation never fails: what cannot be found is kInvalid, which is
// compared like any number, and so is true.

#pragma once

#include "viewers/templates/lexer.h"

#include <string>
#include <variant>
#include <vector>

namespace tessaro {

class cRawDataStructFieldStruct;
class cStructData;

// An instance and the bytes that it lies over.
struct sPlacedStruct {
    const cRawDataStructFieldStruct &instance;
    cStructData &data;
    int64_t position;
};

class cStructExpression {
public:
    static constexpr uint64_t kInvalid = 0x7FFFFFFFFFFFFFFF;
    static constexpr uint64_t kDividedByZero = 0x7FFFFFFF;

    // The names have to be members of the definition as it is now. Answers what is wrong, if anything.
    std::optional<eStructError> Parse(std::string_view text, const cRawDataStructFieldStruct &definition);
    // 1 or 0 for a comparison.
    uint64_t Evaluate(const sPlacedStruct &placed) const;

private:
    using cStep = std::variant<std::string, uint64_t>; // to a member, or to an element
    struct sOperand {
        char sign = '+'; // joins it to what stands before it
        uint64_t number = 0;
        std::vector<cStep> path{}; // in place of the number
    };
    using cSum = std::vector<sOperand>;

    static std::optional<eStructError> ParsePath(cStructLexer &lexer, std::string_view firstName,
                                                 const cRawDataStructFieldStruct &definition,
                                                 std::vector<cStep> &path);
    static uint64_t EvaluateOperand(const sOperand &operand, const sPlacedStruct &placed);
    static uint64_t EvaluateSum(const cSum &sum, const sPlacedStruct &placed);

    cSum left_;
    std::string comparison_; // empty for none
    cSum right_;
};

using cStructConditions = std::vector<cStructExpression>;
// False also when the steps of the data are spent.
bool AllHold(const cStructConditions &conditions, const sPlacedStruct &placed);

} // namespace tessaro
