// XPM: an array of texts in C.
//
//   "16 16 2 1",        width, height, colours, characters for a pixel
//   ". c #FF0000",      for each colour its characters, and pairs of a kind of screen and a name or number
//   "....  ....  ....", the rows

#include "pictures/decoder/formats/colours.h"
#include "pictures/decoder/readers.h"

#include <charconv>
#include <sstream>
#include <unordered_map>

namespace tessaro {
namespace {

// Colours are 0xAARRGGBB, so "none" is fully transparent. Names must stand as ColourOf looks them
// up, in lower case, without blanks and with "gray" for "grey", or they are never found.
constexpr std::pair<std::string_view, uint32_t> kNamedColours[] = {{"none", 0},
                                                                   {"black", 0xFF000000},
                                                                   {"white", 0xFFFFFFFF},
                                                                   {"red", 0xFFFF0000},
                                                                   {"green", 0xFF00FF00},
                                                                   {"blue", 0xFF0000FF},
                                                                   {"yellow", 0xFFFFFF00},
                                                                   {"cyan", 0xFF00FFFF},
                                                                   {"magenta", 0xFFFF00FF},
                                                                   {"gray", 0xFFBEBEBE},
                                                                   {"lightgray", 0xFFD3D3D3},
                                                                   {"darkgray", 0xFFA9A9A9},
                                                                   {"dimgray", 0xFF696969},
                                                                   {"orange", 0xFFFFA500},
                                                                   {"brown", 0xFFA52A2A},
                                                                   {"navy", 0xFF000080},
                                                                   {"purple", 0xFFA020F0},
                                                                   {"pink", 0xFFFFC0CB},
                                                                   {"gold", 0xFFFFD700},
                                                                   {"gainsboro", 0xFFDCDCDC}};

// Nothing at the end of the file.
std::optional<std::string> NextText(cPictureInput &input)
{
    // Room for a row of kMostPictureSide pixels at 8 characters each, the longest key that ReadXpm
    // accepts.
    constexpr size_t kLongest = 8 * size_t{kMostPictureSide};
    bool isComment = false;
    // The last two characters tell where a comment opens or closes, so that a quotation mark
    // inside one does not begin a text.
    for (int last = 0, next = 0; (next = input.NextByte()) != '"' || isComment; last = next) {
        if (next == cPictureInput::kEnd)
            return std::nullopt;
        isComment = isComment ? !(last == '*' && next == '/') : last == '/' && next == '*';
    }
    std::string text;
    for (int next = 0; (next = input.NextByte()) != '"'; text += char(next)) {
        if (next == cPictureInput::kEnd || text.size() == kLongest)
            return std::nullopt;
    }
    return text;
}

// Stops at the first character that is no digit of the base. Without digits, or beyond 32 bits,
// the result is 0.
uint32_t NumberOf(std::string_view digits, int base)
{
    uint32_t number = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), number, base);
    return number;
}

// Of a name in lower case and without blanks. An unknown one is missing.
uint32_t ColourOf(std::string name)
{
    // The digits of one channel; the # is lost in the division: #FF0000 gives 7 / 3 = 2 and #F00
    // gives 4 / 3 = 1.
    if (const size_t digits = name.size() / 3; name.starts_with('#') && digits >= 1 && digits <= 4) {
        const auto at = [&](size_t i) {
            // The second argument is the largest number of so many digits: 15 for one, 255 for
            // two, 65535 for four.
            return ToByte(NumberOf(name.substr(1 + i * digits, digits), 16), (1 << 4 * digits) - 1);
        };
        return PixelOf(at(0), at(1), at(2));
    }
    // One spelling serves the table and the branch below: lightgrey becomes lightgray, grey50
    // becomes gray50.
    if (const size_t at = name.find("grey"); at != name.npos)
        name[at + 2] = 'a';
    // A number after the name is a percentage: gray50 passes 50 of 100. Plain gray goes on to the
    // table.
    if (name.starts_with("gray") && name.size() > 4)
        return GreyPixel(ToByte(NumberOf(name.substr(4), 10), 100));
    const auto known = std::ranges::find(kNamedColours, name, &std::pair<std::string_view, uint32_t>::first);
    return known != std::end(kNamedColours) ? known->second : kMissingPixel;
}

// The one for the best screen.
uint32_t ChooseColour(const std::string &pairs)
{
    // Best first. The map is keyed by pointers into this array, so it sorts in this order and its
    // first entry is the best kind present. Words before any kind get the end pointer as key and
    // come last.
    constexpr std::string_view kKinds[] = {"c", "g", "g4", "m", "s"};
    std::map<const std::string_view *, std::string> names;
    const std::string_view *kind = std::end(kKinds);
    std::istringstream words(pairs);
    for (std::string word; words >> word;) {
        // Words between two kinds are joined into one name: "m white c light gray" stores white
        // under m and lightgray under c, and c wins.
        if (const auto found = std::ranges::find(kKinds, word); found != std::end(kKinds))
            kind = found;
        else
            std::ranges::transform(word, std::back_inserter(names[kind]),
                                   [](uint8_t c) { return char(std::tolower(c)); });
    }
    return names.empty() ? kMissingPixel : ColourOf(names.begin()->second);
}

} // namespace

void ReadXpm(cPictureInput &input, cRowSink &sink)
{
    size_t width = 0, height = 0, colours = 0, keyLength = 0;
    // Numbers that are missing stay 0, so a header with fewer than four fails on keyLength before
    // the sink is asked.
    std::istringstream(NextText(input).value_or("")) >> width >> height >> colours >> keyLength;
    if (keyLength < 1 || keyLength > 8 || !sink.Begin({PageSizeOf(width, height)}))
        return;

    std::unordered_map<std::string, uint32_t> palette;
    // The count is only what the file claims; the loop ends early when the texts run out.
    for (; colours > 0; --colours) {
        const std::optional<std::string> text = NextText(input);
        if (!text || text->size() < keyLength)
            return;
        // Cut by length and not at blanks, since a blank can itself be a key. A key that comes
        // twice keeps its later colour.
        palette[text->substr(0, keyLength)] = ChooseColour(text->substr(keyLength));
    }
    std::vector<uint32_t> row(width);
    for (size_t y = 0; y < height; ++y) {
        const std::optional<std::string> text = NextText(input);
        // A missing or short row ends the picture, and the rows already put stay with the sink.
        // Characters beyond the width are ignored.
        if (!text || text->size() < width * keyLength)
            return;
        for (size_t x = 0; x < width; ++x) {
            const auto found = palette.find(text->substr(x * keyLength, keyLength));
            row[x] = found != palette.end() ? found->second : kMissingPixel;
        }
        sink.Put(int(y), row);
    }
}

} // namespace tessaro
