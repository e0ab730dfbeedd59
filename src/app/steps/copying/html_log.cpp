#include "app/steps/copying/html_log.h"

#include "base/date_time.h"
#include "base/text/format.h"
#include "gui/language/language.h"
#include "gui/views/simple_list_view_element.h"

namespace tessaro {
namespace {

enum eText { kTitle = 16, kCreatedWith, kDate };

constexpr std::u16string_view kHead =
    u"<html><header><style>body\n {\nfont-size:13px;\n font-family:verdana;\n color:#8689a0;\n}\n"
    "h3 {\n color:#31618a;\n}\nh4 {\n color:#31618a;\n}\n"
    "span.bok {\n color:#66b66e;\n}\nspan.berr {\n color:#da5c5c;\n}\nspan.bwa {\n color:#00ffff;\n}\n"
    "div.tab {\n margin:10px;\n}\n</style>"
    "<title>%s</title></header><body>\n<h3>%s</h3>\n<h4>%s&nbsp;%s<br>\n%s&nbsp;%s</h4><div class='tab'>\n";
constexpr std::u16string_view kBulletClasses[] = {u"bok", u"berr", u"bwa"}; // by the picture of the line

_guardchar<char16_t> Escaped(std::u16string_view text)
{
    _guardchar<char16_t> escaped;
    for (const char16_t character : text) {
        if (character == u'&')
            escaped += u"&amp;";
        else if (character == u'<')
            escaped += u"&lt;";
        else if (character == u'>')
            escaped += u"&gt;";
        else
            escaped += character;
    }
    return escaped;
}

} // namespace

_guardchar<char16_t> FormatHtmlLog(const cSimpleListViewElement &lines, std::u16string_view productName,
                                   uint32_t time)
{
    const auto text = [](eText number) {
        return Escaped(FindLangSection("nvw::copying")->GetString(number));
    };
    _guardchar<char16_t> page = FormatWideText(kHead, text(kTitle), text(kTitle), text(kCreatedWith),
                                               Escaped(productName), text(kDate), FormatUnixTimeText(time));
    for (int key = 0; const auto *line = lines.GetItem(key); ++key) {
        if (size_t(line->picture) < std::size(kBulletClasses))
            page += FormatWideText(u"<span class='%s'>&bullet;</span>&nbsp;&nbsp;",
                                   kBulletClasses[line->picture]);
        page += Escaped(line->text) + u"<br>\n";
    }
    return page + u"</div></body></html>\n";
}

} // namespace tessaro
