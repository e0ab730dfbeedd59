// Kinds of files that are described by data instead of code. The settings of a scan may bring a forest of
// them: a child refines its parent, and a signature without conditions only groups its children.
//
// Conditions and offset finders look at the data from a sector on. The window is how much of it belongs to
// that sector, and is never longer than the data.

#pragma once

#include "base/byte_view.h"
#include "base/containers/item_tree.h"
#include "base/text/text.h"
#include "rawdetect/type_ids.h"

#include <memory>
#include <optional>
#include <vector>

namespace tessaro {

// Never changes, so a signature and its copies share it.
class cScanSignatureCondition {
public:
    // At the top of a tree these two are no tests: they say that the tree is for such text.
    static constexpr int kIsText = 4;
    static constexpr int kIsWideText = 5;

    virtual ~cScanSignatureCondition() = default;
    virtual bool Match(cByteView data, size_t window) const = 0;
    virtual int GetKind() const = 0;
};

// Says where in the data the conditions of a signature are to look; without an answer they look at its start.
class cScanSignatureOffsetFinder {
public:
    virtual ~cScanSignatureOffsetFinder() = default;
    virtual std::optional<uint32_t> FindOffset(cByteView data) const = 0;
};

// The size of the file: a field of its header, times a factor, plus an addend.
struct cScanSignatureSizeRule {
    static constexpr int kHeaderField = 1; // the only kind that a scan uses

    int kind = kHeaderField;
    uint32_t offset = 0;
    uint8_t width = 4; // 1 to 8
    bool isBigEndian = false;
    uint32_t factor = 1;
    uint32_t addend = 0;

    // Nothing when the field lies outside the data.
    std::optional<uint64_t> Evaluate(cByteView data) const;
};

class cScanSignature : public cTreeItem<cScanSignature> {
public:
    std::vector<std::shared_ptr<const cScanSignatureCondition>> conditions;
    bool needsAllConditions = true; // or any of them
    std::vector<cScanSignatureSizeRule> sizeRules;
    std::shared_ptr<const cScanSignatureOffsetFinder> offsetFinder;
    int level = 2; // the extension of one of level 0 does not stand for it

    // Also drops the conditions and the size rules.
    void SetNames(std::u16string_view description, std::u16string_view extension);
    std::u16string_view GetDescription() const { return description_; }
    std::u16string_view GetExtension() const { return extension_; }

    // The stage of detection that a tree with this signature at its top belongs to.
    eRawContent GetContent() const;
    // What a detector keeps of this definition; without its children.
    std::unique_ptr<cScanSignature> CopyAs(uint32_t id) const;
    uint32_t GetId() const { return id_; }

    // The size of the file, 0 when it is not known; nothing when the data is not of this kind.
    std::optional<uint64_t> Match(cByteView data, size_t window, uint64_t offset);
    // The byte of the source at which the conditions were last met.
    std::optional<uint64_t> GetFoundAt() const { return foundAt_; }

private:
    _guardchar<char16_t> description_;
    _guardchar<char16_t> extension_;
    uint32_t id_ = 0;
    std::optional<uint64_t> foundAt_;
};

class cScanSignatures : public cItemTree<cScanSignature> {};

// The first of the siblings that matches, or the first of its children that does too, and so on down.
sRawMatch MatchCustomSignatures(const std::vector<cItemPtr<cScanSignature>> &siblings, cByteView data,
                                size_t window, uint64_t offset);

} // namespace tessaro
