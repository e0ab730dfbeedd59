// A kind of file, or a group of kinds: one row of the table in type_table.cpp.
//
// Data is of a kind when it has all the marks of the row and passes its check. The members of a group then
// refine it, and the first one that accepts decides. When none does, a group with an extension stands for
// itself ("zip"), and one without is passed over (a RIFF file of an unknown form).

#pragma once

#include "base/byte_view.h"
#include "rawdetect/type_ids.h"

#include <span>
#include <vector>

namespace tessaro {

class cChunkSearch;

// Bytes that stand at a fixed place. Where any of several may, a '|' stands between them.
class cRawMark {
public:
    constexpr cRawMark() = default;
    template <size_t Size>
    constexpr cRawMark(uint32_t at, const char (&bytes)[Size]) : at_(at), bytes_(bytes, Size - 1)
    {
    }

    bool IsIn(cByteView data) const;
    // Whether data with this byte at this place can have the mark.
    bool Allows(uint32_t place, uint8_t byte) const;

private:
    template <class Test> bool AnyChoice(const Test &test) const;

    uint32_t at_ = 0;
    std::string_view bytes_;
};

// What a check is given, and what it tells beside its answer.
struct sRawProbe {
    cByteView data;
    cChunkSearch &search;
    uint64_t size = 0;                // of the whole file, when the header states it
    std::vector<uint8_t> nested = {}; // a digest of the header that the members get in place of the data
};

class cIRawDetectType {
public:
    using cCheck = bool (*)(sRawProbe &probe);

    struct sRow {
        uint32_t id;
        uint32_t group;                 // the row that it refines; 0 for the top of a tree
        std::u16string_view extensions; // a second one stands behind a space
        std::u16string_view description;
        int namingCategory; // nothing in the program asks for it, so a new kind has 0
        std::initializer_list<cRawMark> marks;
        cCheck check = nullptr;
    };
    explicit cIRawDetectType(const sRow &row) : row_(row) {}
    void AddChild(const cIRawDetectType &member) { members_.push_back(&member); }

    uint32_t GetId() const { return row_.id; }
    // In lower case, without a dot; empty for a mere group.
    std::u16string_view GetExtension() const { return row_.extensions.substr(0, row_.extensions.find(u' ')); }
    // A further one that files of the kind may have, or none.
    std::u16string_view GetExtraExtension() const;
    // The name of the folder for such files.
    std::u16string_view GetDescription() const { return row_.description; }
    // The bytes of a character: 0 for binary files, and for the top of any tree.
    int GetTextWidth() const;
    int GetNamingCategory() const { return row_.namingCategory; }
    std::span<const cIRawDetectType *const> GetMembers() const { return members_; }

    bool Allows(uint32_t place, uint8_t byte) const;
    // Whether the data has the first of the marks, as all files of the kind do. Detect asks for more, since
    // it has no name to go by.
    bool HasFirstMark(cByteView data) const;
    // The finest kind, from this one down, that the data is of. Only the checks on the way there state a
    // size.
    sRawMatch Detect(cByteView data, cChunkSearch &search) const;

private:
    const sRow &row_;
    std::vector<const cIRawDetectType *> members_;
};

} // namespace tessaro
