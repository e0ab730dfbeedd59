/*
 * Copies the selection in one of six forms. CopySelection works out from the length alone how
 * large the result will be, so that too much is refused before a byte is read. ReadRange then
 * fetches the bytes through a clone of the source, and FormatBytes makes text of them unless they
 * go out raw.
 */
#include "viewers/hex/hex_clipboard.h"

#include "base/guards/aside.h"
#include "base/settings/keys.h"
#include "base/text/code_pages.h"
#include "base/text/utf8.h"
#include "gui/forms/custom_form.h"
#include "viewers/hex/hex_basics.h"

namespace tessaro {
namespace {

enum eText { kTooLarge = 23, kUnreadable };

// Characters, or bytes, that the clipboard gets.
uint64_t CountUnits(eCopyAs form, uint64_t bytes)
{
    switch (form) {
    case eCopyAs::Unicode:
        // 5 bytes give 2 characters and a single byte gives 0, for which CopySelection does
        // nothing.
        return bytes / 2;
    case eCopyAs::HexText:
        return bytes * 2;
    case eCopyAs::HexList:
        return bytes * 5;
    default:
        return bytes;
    }
}

_guardchar<char16_t> FormatDigits(cByteView bytes, bool isList)
{
    _guardchar<char16_t> text;
    // 4D 5A becomes 4D5A, or 0x4D,0x5A, as a list, with a comma after the last byte too. Byte 32
    // of a list ends its line.
    for (size_t count = 0; const uint8_t byte : bytes) {
        text += isList ? u"0x" : u"";
        text += {kHexDigits[byte / 16], kHexDigits[byte % 16]};
        if (isList)
            text += ++count % 32 == 0 ? u",\r\n" : u",";
    }
    return text;
}

_guardchar<char16_t> FormatBytes(eCopyAs form, cByteView bytes, int codePage)
{
    switch (form) {
    case eCopyAs::Text:
        return MultiByteToWideText(bytes.Text(), codePage);
    case eCopyAs::Unicode:
        return _guardchar<char16_t>(UpToZero(bytes.WideText()));
    case eCopyAs::Utf8:
        return Utf8ToWideText(UpToZero(bytes.Text()));
    default:
        return FormatDigits(bytes, form == eCopyAs::HexList);
    }
}

// Nothing unless every byte is there. Piece by piece: when one takes so long, the disk hangs.
std::optional<std::vector<uint8_t>> ReadRange(const cRawGridDataProvider &source, int64_t start,
                                              int64_t length)
{
    constexpr int64_t kPieceSize = 1 << 20;
    constexpr std::chrono::seconds kPatience{5};
    const std::shared_ptr<cRawGridDataProvider> clone = source.Clone();
    std::vector<uint8_t> bytes;
    while (clone && std::ssize(bytes) < length) {
        const int64_t done = std::ssize(bytes);
        // The read holds the clone and its numbers by value and needs nothing of this function's
        // frame, however long it runs.
        const auto read = [clone, from = start + done, size = std::min(kPieceSize, length - done)] {
            std::vector<uint8_t> piece(size_t(size), 0);
            return clone->ReadStrictly(from, piece) ? piece : std::vector<uint8_t>();
        };
        const std::optional<std::vector<uint8_t>> piece = CallAside(read, kPatience);
        // A piece has at least one byte here, so an empty one can only mean a failed read.
        if (!piece || piece->empty())
            return std::nullopt;
        bytes.insert(bytes.end(), piece->begin(), piece->end());
    }
    return clone ? std::optional(std::move(bytes)) : std::nullopt;
}

} // namespace

void CopySelection(cHexViewChild &view, eCopyAs form)
{
    const auto [start, length] = view.GetSelection();
    const uint64_t units = CountUnits(form, uint64_t(length));
    if (units == 0)
        return;
    const int64_t megabytes = GetHexSettings().GetNumber(settings::kHexMostClipboardMegabytes);
    // The limit counts units, not selected bytes: 1 megabyte allows 1048576 characters, which is
    // 524288 bytes as HexText. A setting of 0 refuses everything.
    if (units > uint64_t(std::clamp<int64_t>(megabytes, 0, 4095)) << 20)
        return cCustomForm::ShowError(view, HexText(kTooLarge));
    const std::optional<std::vector<uint8_t>> bytes = ReadRange(*view.GetSource(), start, length);
    if (!bytes)
        cCustomForm::ShowError(view, HexText(kUnreadable));
    else if (form == eCopyAs::Raw)
        view.CopyBytesToClipboard(*bytes);
    else
        view.CopyTextToClipboard(FormatBytes(form, *bytes, view.GetCodePage()));
}

} // namespace tessaro
