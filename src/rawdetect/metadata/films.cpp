#include "rawdetect/metadata/films.h"

#include "base/text/code_pages.h"
#include "base/text/numbers.h"

#include <algorithm>
#include <utility>

namespace tessaro {
namespace {

bool IsAnyOf(std::string_view name, std::initializer_list<std::string_view> names)
{
    return std::ranges::find(names, name) != names.end();
}

// Which boxes belong to the film, by those that came before. What does not is the next file, or old data.
class cBoxOrder {
public:
    // A HEIC photo has its index in "meta".
    bool IsWhole() const { return (hasIndex_ || hasMeta_) && hasData_; }

    bool Takes(std::string_view name)
    {
        if (isOver_)
            return false;
        // A film that was written in fragments has an index and data for each.
        isInFragments_ |= name == "moof";
        if (isInFragments_ && IsAnyOf(name, {"moof", "mdat", "mfra", "sidx", "styp", "free", "skip"})) {
            hasData_ |= name == "mdat";
            return true;
        }
        if (IsAnyOf(name, {"free", "skip", "frea"})) {
            isOver_ = hasIndex_ && hasData_;
            return true;
        }
        hasMeta_ |= name == "meta";
        if (bool *const seen = name == "moov" ? &hasIndex_ : name == "mdat" ? &hasData_ : nullptr)
            return !std::exchange(*seen, true);
        return name == "ftyp" ? !std::exchange(hasType_, true)
                              : IsAnyOf(name, {"meta", "uuid", "wide", "thum"});
    }

private:
    bool hasType_ = false;
    bool hasIndex_ = false;
    bool hasMeta_ = false;
    bool hasData_ = false;
    bool isInFragments_ = false;
    bool isOver_ = false;
};

} // namespace

sIsoBoxes WalkIsoBoxes(cFileIOTarget &stream)
{
    cBoxOrder order;
    for (uint64_t at = 0, last = 0;;) {
        const std::vector<uint8_t> bytes = ReadUpTo(stream, at, 16);
        const cByteView box(bytes);
        const std::string_view name = box.Sub(4, 4).Text();
        const bool isLarge = box.U32Be(0) == 1;
        const uint64_t size = isLarge ? box.U64Be(8) : box.U32Be(0);
        if (size == 0 && name == "mdat") // it runs to the end of the file, wherever that is
            return {stream.GetSize(), false};
        if (size < (isLarge ? 16 : 8) || !order.Takes(name))
            return {at, order.IsWhole(), last};
        if (size > stream.GetSize() - at)
            return {stream.GetSize(), false};
        last = at;
        at += size;
    }
}

// Two digits for the number of the stream, "dc" or "db", and a length.
bool EndsWithAviFrameHead(cFileIOTarget &stream)
{
    const std::vector<uint8_t> bytes = ReadAllOf(stream, stream.GetSize() - 8, 4);
    const cByteView name(bytes);
    return name.U8(0) == '0' && IsAnyOf(name.Sub(2).Text(), {"dc", "db"});
}

bool cTransportWalk::Walk(cFileIOTarget &stream)
{
    constexpr size_t kPacket = 192;
    constexpr uint32_t kLongestPause = 27'000'000;

    while (stream.GetSize() - length_ >= kPacket) {
        const std::vector<uint8_t> bytes = ReadUpTo(stream, length_, 256 * kPacket);
        if (bytes.size() < kPacket)
            return false;
        for (cByteView packet(bytes); packet.Size() >= kPacket; packet = packet.Sub(kPacket)) {
            const uint32_t stamp = packet.U32Be(0) << 2;
            if (packet.U8(4) != 0x47 || (length_ > 0 && stamp - stamp_ > kLongestPause))
                return true;
            stamp_ = stamp;
            length_ += kPacket;
        }
    }
    return true;
}

// Behind a header whose length depends on three flags stand "REDT", a length, and entries: their length in 2
// bytes, a type, a tag, the value.
sContentName ReadRedClip(cByteView head)
{
    constexpr uint8_t kText = 16;

    const auto ifSet = [head](uint64_t flag, uint64_t bytes) { return head.U8(flag) != 0 ? bytes : 0; };
    const cByteView block = head.Sub(68 + ifSet(64, 24) + ifSet(65, 20) + ifSet(66, 12));
    if (head.Size() < 160 || head.U8(67) == 0 || !block.StartsWith("REDT"))
        return {};

    std::string_view date, clock, name;
    for (cByteView rest = block.Sub(6, block.U16Be(4)); date.empty() || clock.empty() || name.empty();) {
        const uint16_t length = rest.U16Be(0);
        if (length < 4 || length > rest.Size())
            break;
        const std::string_view value = rest.Sub(4, length - 4u).Text();
        const uint8_t tag = rest.U8(2) == kText ? rest.U8(3) : 0;
        if (tag == '0' && value.size() == 8)
            date = value;
        else if (tag == '1' && value.size() == 6)
            clock = value;
        else if (tag == 'V')
            name = value;
        rest = rest.Sub(length);
    }
    return {DecodeName(name.substr(0, name.rfind('.')), kUtf8CodePage),
            TimeFromFields(ScanText(_guardchar<char>(date).append(clock), "%04d%02d%02d%02d%02d%02d"))};
}

} // namespace tessaro
