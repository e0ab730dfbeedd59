// Text in a stream: written piece by piece, or read line by line.

#pragma once

#include "base/text/format.h"
#include "base/text/text.h"
#include "io/streams/file_io.h"

#include <optional>
#include <vector>

namespace tessaro {

class cTextFile {
public:
    enum class eEncoding { Utf8, Utf16, Utf16BigEndian };
    static constexpr size_t kLongestLine = 4096; // bytes of UTF-8, units of UTF-16

    cTextFile() = default;
    // The text of a stream from a position on, behind its byte-order mark. The stream must live longer.
    cTextFile(cFileIOTarget &source, eEncoding encoding, uint64_t position)
        : source_(&source), encoding_(encoding), position_(position)
    {
    }
    cTextFile(const cTextFile &) = delete;
    cTextFile &operator=(const cTextFile &) = delete;

    // Makes a file in UTF-16 with its byte-order mark.
    bool CreateTextFile(std::u16string_view path);
    // The same in a file that was just made.
    bool CreateTextFile(cFileIO file);
    // False when something that was written may be lost.
    bool Close();

    // False when not everything was written; the next text then takes its place.
    bool WriteText(std::u16string_view text);
    template <class... Arguments>
    bool WriteFormatted(std::u16string_view pattern, const Arguments &...arguments)
    {
        return WriteText(FormatWideText(pattern, arguments...));
    }

    // The next line without its end, which is LF, CR, CR LF or a zero. Nothing at the end of the text, and in
    // the midst of a line that is too long.
    std::optional<_guardchar<char16_t>> ReadLine();

private:
    size_t UnitSize() const { return encoding_ == eEncoding::Utf8 ? 1 : 2; }
    // The unit at the position, which does not move.
    std::optional<char16_t> PeekUnit();

    cFileIO file_;
    cFileIOTarget *source_ = nullptr;
    eEncoding encoding_ = eEncoding::Utf16;
    uint64_t position_ = 0; // of the next line to read or the next text to write
    std::vector<uint8_t> window_;
    uint64_t windowStart_ = 0;
};

// Makes a file of the text, or puts it in the place of the one that is there. When that fails, everything
// stays as it was.
enum class eTextSaved { Whole, NotCreated, NotWritten };
eTextSaved SaveTextFile(std::u16string_view path, std::u16string_view text);

} // namespace tessaro
