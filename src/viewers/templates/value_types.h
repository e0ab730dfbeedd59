// The kinds of values that bytes can be read as, by a template and by the data inspector: how wide each is,
// how it is shown, and how a text that was typed becomes its bytes.

#pragma once

#include "base/byte_view.h"
#include "base/date_time.h"

#include <optional>
#include <vector>

namespace tessaro {

// Little-endian, unless the name ends in Be.
enum class eStructType {
    None,
    Array,
    Structure,
    Byte,
    Word,
    DWord,
    QWord,
    Int16,
    Int32,
    Int64,
    WordBe,
    DWordBe,
    QWordBe,
    Int16Be,
    Int32Be,
    Int64Be,
    Char,
    WideChar,
    WideCharBe,
    UnixTime,
    LongUnixTime, // the seconds stand in the upper half
    UnixTimeBe,
    LongUnixTimeBe,
    WindowsTime,
    DosDate,
    DosTime,
    Chs,
    PackedTime, // has no keyword
};

// Characters are shown in code page 1250 then, and entered in that of the person.
constexpr int kDefaultStructCodePage = -1;

struct sStructValue {
    int64_t number = -1; // also of what has none
    _guardchar<char16_t> text{};
};

// 0 for what is no single value.
size_t StructTypeWidth(eStructType type);
std::u16string_view StructTypeName(eStructType type);
// By its keyword in templates, in upper or lower case.
std::optional<eStructType> FindStructType(std::string_view keyword);

// The value that the bytes begin with; nothing when they are too few.
std::optional<sStructValue> DecodeStructValue(eStructType type, cByteView bytes,
                                              int codePage = kDefaultStructCodePage);
// Nothing for a text that is no value of that type.
std::optional<std::vector<uint8_t>> ParseStructValue(eStructType type, std::u16string_view text,
                                                     int codePage = kDefaultStructCodePage);

// Arrays of bytes and of characters are shown and entered as one text.
bool IsShownAsOneText(eStructType element);
// Of all the bytes, characters up to the first zero; empty for other elements. The code page may be UTF-8.
_guardchar<char16_t> DecodeStructArray(eStructType element, cByteView bytes,
                                       int codePage = kDefaultStructCodePage);
// As many bytes as the text gives; 8-bit characters become UTF-8.
std::optional<std::vector<uint8_t>> ParseStructArray(eStructType element, std::u16string_view text);

// "29.02.2004 23:59:00". The day is not compared with the length of the month.
std::optional<cDateTime> ParseStructDateTime(std::u16string_view text);

} // namespace tessaro
