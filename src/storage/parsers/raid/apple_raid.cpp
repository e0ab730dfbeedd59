// A member of an Apple software RAID set. Its data begins with the partition; the header lies in the last
// 4 KiB that the partition reaches into.
//
//     0  16   "AppleRAIDHeader"
//    16  36   the set's UUID as text
//   152  ...  a property list in XML, in which a value that stands twice refers to its first place:
//             <key>K</key><integer size="64" ID="2">0x80</integer> ... <key>L</key><integer IDREF="2"/>

#include "storage/parsers/raid/apple_raid.h"

#include "base/text/numbers.h"
#include "storage/parsers/bounds.h"
#include "storage/parsers/raid/member.h"

namespace tessaro {
namespace {

constexpr std::pair<std::string_view, eSoftRaidLevel> kLevels[] = {
    {"Stripe", eSoftRaidLevel::Stripe},
    {"Mirror", eSoftRaidLevel::Mirror},
    {"Concat", eSoftRaidLevel::Span},
};

// The text behind the first mark, and the text before it; empty when there is none.
std::string_view Behind(std::string_view text, std::string_view mark)
{
    const size_t at = text.find(mark);
    return at == text.npos ? std::string_view() : text.substr(at + mark.size());
}
std::string_view Before(std::string_view text, std::string_view mark)
{
    const size_t at = text.find(mark);
    return at == text.npos ? std::string_view() : text.substr(0, at);
}

// The list from inside the start tag of a key's value on.
std::string_view FindValue(std::string_view list, const std::string &key)
{
    return Behind(Behind(list, "<key>AppleRAID-" + key + "</key>"), "<");
}

std::optional<uint64_t> ReadAppleRAIDInteger(std::string_view list, const std::string &key)
{
    std::string_view value = FindValue(list, key);
    if (!value.starts_with("integer"))
        return std::nullopt;
    if (const std::string_view reference = Behind(Before(value, ">"), "IDREF=\""); !reference.empty())
        value = Behind(list, " ID=\"" + std::string(Before(reference, "\"")) + '"');
    const std::string_view number = Behind(value, ">");
    return number.empty() ? std::nullopt : ParseUnsigned(number);
}

uint32_t CountMembers(std::string_view list)
{
    uint32_t count = 0;
    std::string_view rest = Before(FindValue(list, "Members"), "</array>");
    while (!(rest = Behind(rest, "<string")).empty())
        ++count;
    return count;
}

uint64_t GetHeaderBlock(const sPartStart &start) { return (start.item.record.GetBlockCount() - 1) / 8 * 8; }

bool DetectAppleRAIDHeader(const sPartStart &start)
{
    return cByteView(start.ReadBlocks(GetHeaderBlock(start))).StartsWith({"AppleRAIDHeader", 16});
}

bool ParseAppleRaid(const sPartStart &start, cPartTreeBuilder &builder)
{
    const uint64_t place = GetHeaderBlock(start);
    const std::vector<uint8_t> header =
        start.ReadBlocks(place, static_cast<uint32_t>(start.item.record.GetBlockCount() - place));
    const std::string_view list = UpToZero(cByteView(header).Sub(152).Text());

    cPartSoftRAIDInfo info;
    info.metadata = eRaidMetadata::AppleRaid;
    info.arrayId = cByteView(header).Sub(16, 36).Text();
    info.arrayName = ReadArrayName(Before(Behind(FindValue(list, "SetName"), ">"), "<"));
    info.memberCount = CountMembers(list);
    for (const auto &[name, level] : kLevels)
        if (Behind(FindValue(list, "LevelName"), ">").starts_with(name))
            info.level = level;

    const uint64_t chunks = ReadAppleRAIDInteger(list, "ChunkCount").value_or(0);
    const uint64_t chunkBytes = ReadAppleRAIDInteger(list, "ChunkSize").value_or(0);
    const uint64_t index = ReadAppleRAIDInteger(list, "MemberIndex").value_or(UINT64_MAX);
    if (info.memberCount == 0 || info.level == eSoftRaidLevel::None || index > info.memberCount ||
        !IsBlockSize(chunkBytes) || chunkBytes > UINT32_MAX || chunks > UINT64_MAX / chunkBytes)
        return false;
    info.stripeBytes = static_cast<uint32_t>(chunkBytes);
    info.memberIndex = static_cast<uint32_t>(index);

    cPartTreeItem *member = AddMember(start, builder, 0, chunks * chunkBytes / kBlockSize, info);
    if (member && info.level == eSoftRaidLevel::Mirror)
        builder.BuildNestedContents(*member, true);
    return member != nullptr;
}

} // namespace

constinit const sPartFormat kAppleRaidFormat = {ePartParser::AppleRaid, DetectAppleRAIDHeader,
                                                ParseAppleRaid};

} // namespace tessaro
