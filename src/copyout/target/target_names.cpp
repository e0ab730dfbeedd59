#include "copyout/target/target_names.h"

#include "base/host_files.h"
#include "base/text/format.h"
#include "base/text/unicode_composition.h"

#include <algorithm>

namespace tessaro {

_guardchar<char16_t> MakeTargetFileName(std::u16string_view name, uint64_t id)
{
    const _guardchar<char16_t> clean = ComposeUnicodeText(SanitizeFileName(name));
    return clean.empty() ? FormatWideText(u"object%08lld", id) : FitFileName(clean);
}

_guardchar<char16_t> NumberedName(std::u16string_view name, unsigned number, eNumberAt place)
{
    const _guardchar<char16_t> mark = FormatWideText(u"(%u)", number);
    _guardchar<char16_t> numbered = FitFileName(name, kMostFileNameBytes - mark.size());
    const size_t dot = place == eNumberAt::End ? numbered.npos : numbered.rfind(u'.');
    return numbered.insert(std::min(dot, numbered.size()), mark);
}

} // namespace tessaro
