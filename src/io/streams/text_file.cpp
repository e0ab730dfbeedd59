/*
 * Turns wide text into the bytes of one encoding and back, over a stream that is either the
 * object's own file_ or somebody else's. Reading and writing share position_, and the source is
 * sought to it before each access. ReadLine takes single units from PeekUnit, which refills
 * window_ when the unit is not wholly inside; WriteText drops the window, as it may hold what is
 * being overwritten.
 */
#include "io/streams/text_file.h"

#include "base/text/utf8.h"

#include <algorithm>

namespace tessaro {

bool cTextFile::CreateTextFile(std::u16string_view path)
{
    cFileIO file;
    return file.Create(path) && CreateTextFile(std::move(file));
}

bool cTextFile::CreateTextFile(cFileIO file)
{
    file_ = std::move(file);
    source_ = &file_;
    encoding_ = eEncoding::Utf16;
    position_ = 0;
    return WriteText(u"\uFEFF");
}

bool cTextFile::Close()
{
    source_ = nullptr;
    window_.clear();
    return file_.Close();
}

bool cTextFile::WriteText(std::u16string_view text)
{
    if (source_ == nullptr)
        return false;
    window_.clear();

    std::string bytes;
    if (encoding_ == eEncoding::Utf8) {
        bytes = WideToHostText(text);
    } else {
        // Takes the units as they lie in memory, low byte first on a little-endian host; only
        // big-endian text needs the swap.
        bytes.assign(reinterpret_cast<const char *>(text.data()), text.size() * 2);
        if (encoding_ == eEncoding::Utf16BigEndian)
            for (size_t at = 0; at < bytes.size(); at += 2)
                std::swap(bytes[at], bytes[at + 1]);
    }
    if (!source_->Seek(position_) || !source_->WriteExact(bytes))
        return false;
    position_ += bytes.size();
    return true;
}

eTextSaved SaveTextFile(std::u16string_view path, std::u16string_view text)
{
    const _guardchar<char16_t> partial = _guardchar<char16_t>(path) + u".partial";
    cFileIO made;
    if (!made.Create(partial))
        return eTextSaved::NotCreated;
    cTextFile file;
    const bool isWritten = file.CreateTextFile(std::move(made)) && file.WriteText(text);
    // Close comes first so that the file is closed even after a failed write; its own failure also
    // keeps the old file from being replaced.
    if (file.Close() && isWritten && !platform::Replace(HostPath(partial), HostPath(path)))
        return eTextSaved::Whole;
    platform::RemoveFile(HostPath(partial));
    return eTextSaved::NotWritten;
}

std::optional<_guardchar<char16_t>> cTextFile::ReadLine()
{
    // Tells the end of the text from an empty line: two line ends after "a" give "a", then an
    // empty line, then nothing.
    if (source_ == nullptr || !PeekUnit())
        return std::nullopt;

    _guardchar<char16_t> line;
    while (const std::optional<char16_t> unit = PeekUnit()) {
        position_ += UnitSize();
        if (*unit == u'\r' && PeekUnit() == u'\n')
            position_ += UnitSize();
        if (*unit == u'\r' || *unit == u'\n' || *unit == u'\0')
            break;
        if (line.size() == kLongestLine)
            return std::nullopt;
        line += *unit;
    }
    // In UTF-8 each unit held one byte, so characters of several bytes are decoded only now, when
    // the line is complete.
    return encoding_ == eEncoding::Utf8 ? Utf8ToWideText(std::string(line.begin(), line.end())) : line;
}

std::optional<char16_t> cTextFile::PeekUnit()
{
    if (position_ < windowStart_ || position_ - windowStart_ + UnitSize() > window_.size()) {
        window_.resize(kLongestLine * UnitSize());
        windowStart_ = position_;
        window_.resize(source_->Seek(position_) ? source_->Read(window_) : 0);
        // A single byte left at the end of UTF-16 is no unit and ends the text.
        if (window_.size() < UnitSize())
            return std::nullopt;
    }
    const cByteView unit = cByteView(window_).Sub(position_ - windowStart_);
    switch (encoding_) {
    case eEncoding::Utf8:
        return unit.U8(0);
    case eEncoding::Utf16:
        return unit.U16(0);
    case eEncoding::Utf16BigEndian:
        return unit.U16Be(0);
    }
    return std::nullopt;
}

} // namespace tessaro
