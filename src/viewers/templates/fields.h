// How a run of bytes is to be read: as one value, as an array, or as a structure of named members.
//
// A definition is what a template says; some of its members may depend on the data. Instantiate lays it over
// bytes and gives an instance, in which every member has its place and size. Neither holds values: those are
// decoded from the bytes when they are wanted (value_types.h). So a field does not change once it is built,
// and is shared by all that contain it.

#pragma once

#include "base/byte_pattern.h"
#include "viewers/hex/data/colour_layers.h"
#include "viewers/templates/expression.h"
#include "viewers/templates/value_types.h"

#include <map>
#include <memory>
#include <set>

namespace tessaro {

// Counts come from the disk, and a template may contain itself. No field goes beyond these.
constexpr int64_t kMostStructBytes = 1 << 20;
constexpr int64_t kMostStructMembers = 100'000; // those of inner structures included
constexpr int kMostStructDepth = 64;

class cRawDataStructField;
class cRawDataStructFieldArray;
using cFieldPtr = std::shared_ptr<const cRawDataStructField>;

// 0x00BBGGRR.
struct sFieldColours {
    static constexpr uint32_t kNotSet = 0xFFFFFFFF;

    uint32_t text = kNotSet;
    uint32_t back = kNotSet;

    bool IsAnySet() const { return text != kNotSet || back != kNotSet; }
};

// One laying of a definition over data.
struct sInstantiation {
    cStructData &data;
    // How often each member was taken, in the order in which they came up. Instances of one definition are
    // alike when these are equal.
    std::vector<uint32_t> counts{};
};

// A single value, and the base of the two others.
class cRawDataStructField : public std::enable_shared_from_this<cRawDataStructField> {
public:
    explicit cRawDataStructField(eStructType type) : type_(type) {}
    virtual ~cRawDataStructField() = default;

    eStructType GetType() const { return type_; }
    // Null when it is none.
    const cRawDataStructFieldArray *AsArray() const;
    const cRawDataStructFieldStruct *AsStruct() const;
    // Of a definition: with each member once.
    virtual int64_t GetSize() const { return static_cast<int64_t>(StructTypeWidth(type_)); }
    virtual int64_t CountMembers() const { return 0; }
    virtual int GetDepth() const { return 0; }

    // To be given other colours or another description.
    virtual std::shared_ptr<cRawDataStructField> Clone() const;
    // Null when it would reach beyond the data or the limits, or takes too many steps.
    virtual cFieldPtr Instantiate(sInstantiation &over, int64_t position) const;

    // An entry for each byte; black on white where no field has colours.
    std::vector<sByteColours> GetColorMap() const;
    // Its own colours, and over them those of its parts. The map is as long as the field.
    virtual void Paint(std::span<sByteColours> map) const;

    _guardchar<char16_t> description;
    sFieldColours colours;

private:
    eStructType type_;
};

// All elements are laid out like the first.
class cRawDataStructFieldArray : public cRawDataStructField {
public:
    // Null beyond the limits.
    static std::shared_ptr<cRawDataStructFieldArray> Make(cFieldPtr element, uint64_t count);
    cRawDataStructFieldArray(cFieldPtr element, int64_t count);

    const cRawDataStructField &GetElement() const { return *element_; }
    int64_t GetCount() const { return count_; }

    int64_t GetSize() const override { return element_->GetSize() * count_; }
    int64_t CountMembers() const override { return element_->CountMembers(); }
    int GetDepth() const override { return element_->GetDepth(); }
    std::shared_ptr<cRawDataStructField> Clone() const override;
    cFieldPtr Instantiate(sInstantiation &over, int64_t position) const override;
    void Paint(std::span<sByteColours> map) const override;

private:
    cFieldPtr element_;
    int64_t count_;
};

struct sStructMember {
    std::string name;
    cFieldPtr field;
    cStructConditions conditions{}; // these two only in a definition
    std::optional<cStructExpression> repeat{};
    int64_t offset = 0;
};

// Bytes by which a structure is recognised, and where they are looked for.
struct sStructPattern {
    std::shared_ptr<const cBytePattern> bytes;
    std::optional<uint64_t> position{}; // everywhere without one
    std::optional<uint64_t> modulus{};  // at each multiple of it, whatever the position
};

// Patterns for any place are tried first, then those for one position, then those for each multiple of one.
struct sTriedBefore {
    static int RankOf(const sStructPattern &of) { return of.position.has_value() + of.modulus.has_value(); }
    bool operator()(const sStructPattern &left, const sStructPattern &right) const
    {
        return RankOf(left) < RankOf(right);
    }
};
using cStructPatterns = std::multiset<sStructPattern, sTriedBefore>;

// A structure that another one leads to.
struct sStructDerivation {
    std::string name;
    std::optional<uint64_t> base{}; // without one, where the deriving structure begins
    cStructExpression offset{};
    cStructConditions conditions{};
};

class cRawDataStructFieldStruct : public cRawDataStructField {
public:
    cRawDataStructFieldStruct() : cRawDataStructField(eStructType::Structure) {}

    // Behind the others. False for a name that is taken, a field of size 0, and beyond the limits.
    bool AddMember(sStructMember member);
    const std::vector<sStructMember> &GetMembers() const { return members_; }
    const sStructMember *FindMember(std::string_view memberName) const;

    // One without a position takes the place of the last such.
    void AddPattern(sStructPattern pattern);
    const cStructPatterns &GetPatterns() const { return patterns_; }

    // The instance has the name, the look and the members; all else is asked of the definition.
    std::shared_ptr<const cRawDataStructFieldStruct> InstantiateStruct(sInstantiation &over,
                                                                       int64_t position) const;

    int64_t GetSize() const override { return size_; }
    int64_t CountMembers() const override { return memberCount_; }
    int GetDepth() const override { return depth_; }
    std::shared_ptr<cRawDataStructField> Clone() const override;
    cFieldPtr Instantiate(sInstantiation &over, int64_t position) const override;
    void Paint(std::span<sByteColours> map) const override;

    std::string name;
    uint32_t level = 1; // the layer of colours that it is shown in
    // Of its definition, if everything that it copies from others were written out. It tells how much memory
    // the definition takes.
    int64_t textSize = 0;
    // With any of these it is only derived where one of them holds.
    std::vector<cStructConditions> detectionGroups;
    std::vector<sStructDerivation> derivations;

private:
    std::vector<sStructMember> members_;
    std::map<std::string, size_t, std::less<>> byName_;
    cStructPatterns patterns_;
    int64_t size_ = 0;
    int64_t memberCount_ = 0;
    int depth_ = 1;
};

using cStructPtr = std::shared_ptr<const cRawDataStructFieldStruct>;

} // namespace tessaro
