/*
 * Answers one question from the parent process, over a single channel. The input gets the file's
 * bytes by asking the parent through Fetch, and the sink asks for the cut and sends its rows the
 * same way. Since all share the channel, each request must take its whole reply before the next
 * message goes out.
 */
#include "pictures/decoder/serve.h"

#include "pictures/common/protocol.h"
#include "pictures/decoder/readers.h"
#include "platform/confined.h"

#include <algorithm>

namespace tessaro {
namespace {

using eKind = sDecoderMessage::eKind;
using platform::ReceiveFromParent;
using platform::SendToParent;

bool Say(sDecoderMessage message) { return SendToParent(BytesOfRecord(message)); }

size_t Fetch(uint64_t offset, std::span<uint8_t> buffer)
{
    size_t done = 0;
    while (done < buffer.size()) {
        const auto wanted = uint32_t(std::min<size_t>(buffer.size() - done, kLongestRead));
        uint32_t count = 0;
        // The reply is a count and then that many bytes. When the talk breaks off, what came
        // before still counts.
        if (!Say({eKind::Read, wanted, offset + done}) || !ReceiveFromParent(BytesOfRecord(count)) ||
            !ReceiveFromParent(buffer.subspan(done, count)))
            break;
        done += count;
        if (count < wanted)
            break;
    }
    return done;
}

std::optional<sPageCut> AskForCut(sStoredPage page)
{
    sPageCut cut;
    if (Say({eKind::Page}) && SendToParent(BytesOfRecord(page)) && ReceiveFromParent(BytesOfRecord(cut)))
        return cut;
    // Makes Begin answer false, so that the reader stops as if no pixels were wanted.
    return std::nullopt;
}

void SendRow(int y, std::span<const uint32_t> row)
{
    // The message names the row, and its pixels follow as raw bytes.
    if (Say({eKind::Row, uint32_t(y)}))
        SendToParent({reinterpret_cast<const uint8_t *>(row.data()), row.size_bytes()});
}

} // namespace

bool ServeOneQuestion()
{
    sQuestion question{};
    if (!platform::ConfineSelf() || !Say({eKind::Ready}) || !ReceiveFromParent(BytesOfRecord(question)))
        return false;

    cPictureInput input(question.fileSize, Fetch);
    cRowSink sink(AskForCut, SendRow, question.kind);
    try {
        if (question.kind == eQuestion::Count)
            return Say({eKind::Count, uint32_t(CountPages(question.format, input))});
        // Readers just return where a file fails, so true means that the reader ran to its end,
        // not that all rows came.
        ReadPage(question.format, input, int(question.page), sink);
        return true;
    } catch (const std::exception &) { // the file asks for more memory than the process may have
        return false;
    }
}

} // namespace tessaro
