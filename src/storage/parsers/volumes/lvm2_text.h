// The text in which LVM2 describes a volume group, as a tree of values.
//
//   group {                      # a section
//       extent_size = 8192       # whole numbers, perhaps negative
//       id = "abc"               # a backslash keeps the next character from being special
//       stripes = ["pv0", 0]
//   }
//
// A name stands once in its section. Braces that are still open at the end of the text do no harm.

#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace tessaro {

class cLVM2TextConfig {
public:
    struct cVal;
    using cIntVal = int64_t; // a larger number is the largest
    using cStrVal = std::string;
    using cArrVal = std::vector<cVal>;

    // A section.
    struct cSubVal {
        const cVal *FindValue(std::string_view key) const;
        // Null also when the value is of another type.
        template <class Type> const Type *Find(std::string_view key) const;
        // The sections in it, in the order of their names' bytes.
        std::vector<const cSubVal *> GetSections() const;

        std::string name;
        std::map<std::string, std::unique_ptr<cVal>, std::less<>> values;
    };

    struct cVal {
        template <class Type> const Type *As() const { return std::get_if<Type>(&value); }

        std::variant<cIntVal, cStrVal, cArrVal, cSubVal> value;
    };

    // In place of what was there. What stands before a fault stays in the tree.
    bool Parse(std::string_view text);
    const cSubVal &GetTop() const { return top_; }

private:
    cSubVal top_;
};

template <class Type> const Type *cLVM2TextConfig::cSubVal::Find(std::string_view key) const
{
    const cVal *found = FindValue(key);
    return found ? found->As<Type>() : nullptr;
}

} // namespace tessaro
