/*
 * Picks the bytes to inspect and formats them as values of many types or as strings. The caller
 * reads them once with ReadInspectedBytes and passes them to Format of the entries from
 * GetInspectorTypes that it wants to show.
 */
#include "viewers/hex/panels/data_inspector.h"

#include "base/text/code_pages.h"

namespace tessaro {

std::optional<_guardchar<char16_t>> sInspectorType::Format(cByteView bytes) const
{
    if (bytes.Size() < StructTypeWidth(type))
        return std::nullopt;
    if (isString)
        return DecodeStructArray(type, bytes, kUtf8CodePage);
    // Bytes that do not decode give the text of a default value; nullopt is kept for too few
    // bytes.
    return DecodeStructValue(type, bytes).value_or(sStructValue{}).text;
}

std::span<const sInspectorType> GetInspectorTypes()
{
    static const std::vector<sInspectorType> kTypes = [] {
        using enum eStructType;
        std::vector<sInspectorType> types;
        // The bit is the distance from Byte. Masks of these bits are stored in the settings, so a
        // type inserted in between would change what a stored mask selects.
        for (int type = int(Byte); type <= int(PackedTime); ++type)
            types.push_back({type - int(Byte), StructTypeName(eStructType(type)), eStructType(type)});
        types.push_back({32, u"UTF-8 string", Char, true});
        types.push_back({33, u"UTF-16 string", WideChar, true});
        types.push_back({34, u"Big endian UTF-16 string", WideCharBe, true});
        return types;
    }();
    return kTypes;
}

std::vector<uint8_t> ReadInspectedBytes(cRawGridDataProvider &source, const cGridCell::sSelection &selection,
                                        int64_t cursor)
{
    const bool isSelected = selection.length > 0;
    std::vector<uint8_t> bytes(isSelected ? size_t(std::min<int64_t>(selection.length, 256)) : 8);
    // From the cache: they are in sight as a rule, and a bad sector is not waited for at each step.
    int64_t position = isSelected ? selection.start : cursor;
    // With 100 bytes of data and the cursor at 97, 3 are left; a position past the end leaves
    // none.
    bytes.resize(size_t(std::clamp<int64_t>(source.GetSize() - position, 0, std::ssize(bytes))));
    for (size_t i = 0; i < bytes.size(); ++i) {
        const cRawGridDataProvider::sByte byte = source.GetByteMarked(position++);
        // Cutting the vector to i also ends the loop, so what comes back has no gaps.
        if (!byte.isKnown)
            bytes.resize(i);
        else
            bytes[i] = byte.value;
    }
    return bytes;
}

} // namespace tessaro
