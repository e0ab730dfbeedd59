/*
 * Matches data against the rows of the table and descends to the finest kind. Detect tests the
 * marks first, then the check, which may state a size and hand on a digest, and then asks the
 * members in their order. Allows answers for a single byte, so that a kind can be ruled out before
 * Detect is called.
 */
#include "rawdetect/types/detect_type.h"

#include <algorithm>

namespace tessaro {

template <class Test> bool cRawMark::AnyChoice(const Test &test) const
{
    for (size_t from = 0; from < bytes_.size();) {
        const size_t end = std::min(bytes_.find('|', from), bytes_.size());
        if (test(bytes_.substr(from, end - from)))
            return true;
        from = end + 1;
    }
    return false;
}

bool cRawMark::IsIn(cByteView data) const
{
    return AnyChoice([there = data.Sub(at_)](std::string_view choice) { return there.StartsWith(choice); });
}

bool cRawMark::Allows(uint32_t place, uint8_t byte) const
{
    // Places outside the mark rule nothing out. With "09|12" at 4, place 5 allows '9' and '2', and
    // place 6 allows any byte.
    return place < at_ || AnyChoice([&](cByteView choice) {
               return !choice.Has(place - at_, 1) || choice.U8(place - at_) == byte;
           });
}

std::u16string_view cIRawDetectType::GetExtraExtension() const
{
    // The 1 steps over the space: "jpg thm" gives "thm". For "cab" that would be 4, behind the
    // end, where substr throws, so it is held to 3.
    return row_.extensions.substr(std::min(GetExtension().size() + 1, row_.extensions.size()));
}

int cIRawDetectType::GetTextWidth() const
{
    const eRawContent content = ContentOfType(row_.id);
    if (row_.group == 0 || content == eRawContent::Binary)
        return 0;
    return content == eRawContent::Text ? 1 : 2;
}

bool cIRawDetectType::Allows(uint32_t place, uint8_t byte) const
{
    return std::ranges::all_of(row_.marks, [&](const cRawMark &mark) { return mark.Allows(place, byte); });
}

bool cIRawDetectType::HasFirstMark(cByteView data) const
{
    return row_.marks.size() != 0 && row_.marks.begin()->IsIn(data);
}

sRawMatch cIRawDetectType::Detect(cByteView data, cChunkSearch &search) const
{
    if (!std::ranges::all_of(row_.marks, [data](const cRawMark &mark) { return mark.IsIn(data); }))
        return {};
    sRawProbe probe{data, search};
    if (row_.check != nullptr && !row_.check(probe))
        return {};
    for (const cIRawDetectType *member : members_) {
        const sRawMatch finer = member->Detect(probe.nested.empty() ? data : probe.nested, search);
        // A member without a size of its own takes the one found here, as "wav" does from the RIFF
        // header.
        if (finer.type != 0)
            return {finer.type, finer.size != 0 ? finer.size : probe.size};
    }
    return row_.extensions.empty() ? sRawMatch() : sRawMatch{row_.id, probe.size};
}

} // namespace tessaro
