// A file of help documents. Numbers are little-endian, texts UTF-8, colours 0x00BBGGRR; a colour, style,
// picture or link with all bits set is none.
//
//   "VYMHDOCF"
//   documents   each: language u8, length u32, its boxes in zlib's wrapping; then FF
//   styles      length u32, in zlib's wrapping each: face u16, width u16, height u16, flags u8, spare u8
//   links       length u32, in zlib's wrapping each: length u16, text
//   pictures    length u32, each: length u32, picture
//
// Boxes follow each other up to a kind of FF:
//
//   all              kind u8, background u32, starts a line u8, margins 4 x u16 (left, right, top, bottom),
//                    width u16, height u16 (0 or FFFF: as its content)
//   0 text           colour u32, style u16, length u16, text
//   1 picture        picture u16
//   2 container      colour u32, style u16, alignment u8, its boxes, FF
//   3 link           colour u32, style u16, length u16, link u16, text
//   4 picture link   picture u16, link u16

#include "viewers/docs/doc_loader.h"

#include "base/codecs/decompress.h"
#include "base/text/utf8.h"
#include "gui/draw/fonts.h"

#include <utility>

namespace tessaro {
namespace {

constexpr std::string_view kMagic = "VYMHDOCF";
constexpr uint16_t kNone = 0xFFFF;
constexpr size_t kMostInflated = 16 << 20;
constexpr int kDeepest = 16;

enum eKind : uint8_t { kTextBox, kImageBox, kContainerBox, kLinkBox, kImageLinkBox, kEnd = 0xFF };

// Nothing packed stands for nothing.
std::optional<std::vector<uint8_t>> Inflated(cByteView packed)
{
    std::vector<uint8_t> bytes;
    if (!packed.IsEmpty() && (!cZDecompress().Decompress(packed, bytes, kMostInflated) || bytes.empty()))
        return std::nullopt;
    return bytes;
}

std::optional<uint32_t> Colour(uint32_t value)
{
    return value == UINT32_MAX ? std::nullopt : std::optional(value);
}

std::optional<int> Length(uint16_t value)
{
    return value == 0 || value == kNone ? std::nullopt : std::optional<int>(value);
}

} // namespace

// Takes one field after the other. Past the end they are zero, and it is not whole any more.
class cSiDocLoader::cReader {
public:
    explicit cReader(cByteView bytes) : rest_(bytes) {}

    cByteView Take(size_t count)
    {
        isWhole_ = isWhole_ && rest_.Has(0, count);
        return std::exchange(rest_, rest_.Sub(count)).Sub(0, count);
    }
    uint8_t U8() { return Take(1).U8(0); }
    uint16_t U16() { return Take(2).U16(0); }
    uint32_t U32() { return Take(4).U32(0); }
    cByteView TakeCounted() { return Take(U32()); }

    bool IsAtEnd() const { return rest_.IsEmpty(); }
    bool IsWhole() const { return isWhole_; }

private:
    cByteView rest_;
    bool isWhole_ = true;
};

cSiDocLoader::cSiDocLoader(cPictureReader readPicture) : readPicture_(std::move(readPicture)) {}

bool cSiDocLoader::Load(cByteView file)
{
    documents_.clear();
    styles_.clear();
    links_.clear();
    pictures_.clear();

    cReader reader(file);
    if (reader.Take(kMagic.size()).Text() != kMagic)
        return false;
    std::map<int, cByteView> bodies;
    for (uint8_t language = reader.U8(); language != kEnd; language = reader.U8()) {
        const cByteView body = reader.TakeCounted();
        if (body.IsEmpty() || !bodies.emplace(language, body).second)
            return false;
    }
    const auto styles = Inflated(reader.TakeCounted());
    const auto links = Inflated(reader.TakeCounted());
    const cByteView pictures = reader.TakeCounted();
    if (bodies.empty() || !reader.IsWhole() || !styles || !links || !ReadStyleTable(*styles) ||
        !ReadLinkTable(*links) || !ReadPictureTable(pictures))
        return false;

    for (const auto &[language, packed] : bodies) {
        const auto body = Inflated(packed);
        if (!body)
            return false;
        cReader stream(*body);
        if (!ReadBoxes(documents_[language], stream, 0))
            return false;
    }
    return true;
}

const cSiDocContainer *cSiDocLoader::FindDocument(int language) const
{
    const auto found = documents_.find(language);
    return found == documents_.end() ? nullptr : &found->second;
}

const cFont *cSiDocLoader::GetFont(int style) const
{
    // The first is that of the interface.
    static constexpr std::u16string_view kFaces[] = {
        u"", u"Courier New", u"Malgun Gothic", u"Verdana", u"Lucida Sans", u"Microsoft YaHei", u"PMingLiU"};
    if (size_t(style) >= styles_.size() || styles_[size_t(style)].face >= std::size(kFaces))
        return nullptr;
    const sStyle &own = styles_[size_t(style)];
    return GetCachedFont({.face = own.face == 0 ? GetUiFontFace() : std::u16string(kFaces[own.face]),
                          .height = own.height,
                          .width = double(own.width),
                          .isBold = (own.flags & 1) != 0,
                          .isItalic = (own.flags & 4) != 0,
                          .isUnderlined = (own.flags & 2) != 0});
}

// --- The tables

bool cSiDocLoader::ReadStyleTable(cByteView table)
{
    cReader reader(table);
    while (!reader.IsAtEnd()) {
        const cByteView style = reader.Take(8);
        styles_.push_back({style.U16(0), style.U16(2), style.U16(4), style.U8(6)});
    }
    return reader.IsWhole();
}

bool cSiDocLoader::ReadLinkTable(cByteView table)
{
    cReader reader(table);
    while (!reader.IsAtEnd())
        links_.push_back(Utf8ToWideText(reader.Take(reader.U16()).Text()));
    return reader.IsWhole();
}

bool cSiDocLoader::ReadPictureTable(cByteView table)
{
    cReader reader(table);
    while (!reader.IsAtEnd()) {
        const cByteView bytes = reader.TakeCounted();
        if (!bytes.IsEmpty() && pictures_.emplace_back(readPicture_(bytes).MakeForScreen()).IsEmpty())
            return false;
    }
    return reader.IsWhole();
}

// --- The boxes

bool cSiDocLoader::ReadBoxes(cSiDocContainer &container, cReader &stream, int depth) const
{
    for (uint8_t kind = stream.U8(); kind != kEnd; kind = stream.U8()) {
        const cByteView head = stream.Take(17);
        std::unique_ptr<cSiDocBox> box = ReadBox(kind, stream, depth);
        if (!box || !stream.IsWhole())
            return false;
        box->background = Colour(head.U32(0));
        box->startsLine = head.U8(4) != 0;
        box->margins = {
            .left = head.U16(5), .top = head.U16(9), .right = head.U16(7), .bottom = head.U16(11)};
        box->width = Length(head.U16(13));
        box->height = Length(head.U16(15));
        container.children.push_back(std::move(box));
    }
    return true;
}

std::unique_ptr<cSiDocBox> cSiDocLoader::ReadBox(uint8_t kind, cReader &stream, int depth) const
{
    if (kind == kTextBox || kind == kLinkBox)
        return ReadText(kind == kLinkBox, stream);
    if (kind == kImageBox || kind == kImageLinkBox)
        return ReadImage(kind == kImageLinkBox, stream);
    if (kind != kContainerBox || depth == kDeepest)
        return nullptr;
    auto container = std::make_unique<cSiDocContainer>();
    container->look = ReadLook(stream);
    container->alignment = cSiDocContainer::eLines(stream.U8());
    return ReadBoxes(*container, stream, depth + 1) ? std::move(container) : nullptr;
}

std::unique_ptr<cSiDocBox> cSiDocLoader::ReadText(bool isLink, cReader &stream) const
{
    const sSiDocTextLook look = ReadLook(stream);
    const uint16_t length = stream.U16();
    auto box = std::make_unique<cSiDocText>();
    if (const uint16_t number = isLink ? stream.U16() : kNone; number != kNone) {
        if (number >= links_.size())
            return nullptr;
        auto link = std::make_unique<cSiDocLink>();
        link->link = &links_[number];
        box = std::move(link);
    }
    box->look = look;
    box->text = Utf8ToWideText(stream.Take(length).Text());
    return box;
}

std::unique_ptr<cSiDocBox> cSiDocLoader::ReadImage(bool isLink, cReader &stream) const
{
    const uint16_t picture = stream.U16();
    if (picture != kNone && picture >= pictures_.size())
        return nullptr;
    auto box = std::make_unique<cSiDocImage>();
    if (isLink) {
        const uint16_t number = stream.U16();
        if (number >= links_.size())
            return nullptr;
        auto link = std::make_unique<cSiDocImageLink>();
        link->link = &links_[number];
        box = std::move(link);
    }
    box->picture = picture == kNone ? nullptr : &pictures_[picture];
    return box;
}

sSiDocTextLook cSiDocLoader::ReadLook(cReader &stream) const
{
    const std::optional<uint32_t> colour = Colour(stream.U32());
    const uint16_t style = stream.U16();
    return {style == kNone ? nullptr : this, style, colour};
}

} // namespace tessaro
