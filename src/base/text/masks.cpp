#include "base/text/masks.h"

#include "base/text/letter_case.h"

namespace tessaro {

bool MatchMask(std::u16string_view mask, std::u16string_view name, eCase letters)
{
    const auto isSame = [letters](char16_t a, char16_t b) {
        return a == b || (letters == eCase::Ignore && FoldCharLower(a) == FoldCharLower(b));
    };

    // Only the last star met has to be tried again: what an earlier one could take, this one can take too.
    size_t m = 0;
    size_t star = std::u16string_view::npos;
    size_t starTakes = 0; // the name's character behind what the star has taken
    for (size_t n = 0; n < name.size();) {
        if (m < mask.size() && mask[m] == u'*') {
            star = m++;
            starTakes = n;
        } else if (m < mask.size() && (mask[m] == u'?' || isSame(mask[m], name[n]))) {
            ++m;
            ++n;
        } else if (star != std::u16string_view::npos) {
            m = star + 1;
            n = ++starTakes;
        } else {
            return false;
        }
    }
    return mask.find_first_not_of(u'*', m) == std::u16string_view::npos;
}

bool MatchMaskList(std::u16string_view masks, std::u16string_view name, eCase letters)
{
    if (masks.empty())
        return true;
    while (true) {
        const size_t end = masks.find(u';');
        if (MatchMask(masks.substr(0, end), name, letters))
            return true;
        if (end == std::u16string_view::npos)
            return false;
        masks.remove_prefix(end + 1);
    }
}

} // namespace tessaro
