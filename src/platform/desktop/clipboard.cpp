#include "platform/desktop/clipboard.h"

#include "base/text/utf8.h"

#include <X11/Xatom.h>
#include <algorithm>
#include <cstring>
#include <poll.h>

namespace tessaro::platform {
namespace {

using namespace std::chrono_literals;
using cClock = std::chrono::steady_clock;

constexpr auto kPatience = 2s;       // with a program that does not answer
constexpr auto kWholePatience = 10s; // with one that keeps sending small pieces
constexpr size_t kMostBytes = size_t{64} << 20;
constexpr size_t kPieceSize = size_t{128} << 10; // below what any server takes at once

std::vector<uint8_t> BytesOf(std::string_view text) { return {text.begin(), text.end()}; }

std::string_view TextOf(const std::vector<uint8_t> &bytes)
{
    return {reinterpret_cast<const char *>(bytes.data()), bytes.size()};
}

std::string ToLatin1(std::u16string_view text)
{
    std::string latin1;
    for (const char16_t c : text)
        latin1 += c < 0x100 ? char(c) : '?';
    return latin1;
}

std::u16string UpToTerminator(std::u16string text)
{
    text.resize(std::min(text.find(u'\0'), text.size()));
    return text;
}

bool WaitForEvent(Display *display, cClock::time_point until)
{
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(until - cClock::now());
    pollfd server{ConnectionNumber(display), POLLIN, 0};
    return left > 0ms && poll(&server, 1, int(left.count())) >= 0;
}

// A window that exists for one question, so that no late answer is taken for that to another one.
class cQuestion {
public:
    explicit cQuestion(const cConnection &connection)
        : connection_(connection), display_(connection.Get()),
          window_(XCreateSimpleWindow(display_, connection.Root(), 0, 0, 1, 1, 0, 0, 0))
    {
        XSelectInput(display_, window_, PropertyChangeMask);
    }
    cQuestion(const cQuestion &) = delete;
    cQuestion &operator=(const cQuestion &) = delete;
    ~cQuestion()
    {
        if (!connection_.IsLost())
            XDestroyWindow(display_, window_);
    }

    Window Get() const { return window_; }

    bool Wait(int type, cClock::time_point until, XEvent &event) const
    {
        while (!XCheckTypedWindowEvent(display_, window_, type, &event)) {
            if (connection_.IsLost() || !WaitForEvent(display_, until))
                return false;
        }
        return true;
    }

    struct sProperty {
        Atom type = None;
        std::vector<uint8_t> bytes;
    };
    // Takes the property away, which tells the sender to go on. Nothing when it is too large.
    std::optional<sProperty> Take(Atom name) const
    {
        sProperty property;
        int format = 0;
        unsigned long count = 0;
        unsigned long rest = 0;
        unsigned char *data = nullptr;
        if (XGetWindowProperty(display_, window_, name, 0, long(kMostBytes / 4), true, AnyPropertyType,
                               &property.type, &format, &count, &rest, &data) != 0)
            return std::nullopt;
        if (data) {
            // Atoms arrive as `long`, which is how IsOffered reads them.
            const size_t unit = format == 32 ? sizeof(long) : size_t(format) / 8;
            property.bytes.assign(data, data + count * unit);
            XFree(data);
        }
        return rest == 0 ? std::optional(std::move(property)) : std::nullopt;
    }

private:
    const cConnection &connection_;
    Display *const display_;
    const Window window_;
};

} // namespace

cClipboard::cClipboard(cConnection &connection)
    : connection_(connection),
      window_(XCreateSimpleWindow(connection.Get(), connection.Root(), 0, 0, 1, 1, 0, 0, 0)),
      clipboard_(connection.Named("CLIPBOARD")), forms_(connection.Named("TARGETS")),
      utf8_(connection.Named("UTF8_STRING")), latin1_(XA_STRING), bytes_(connection.Named("WY Raw bytes"))
{
}

bool cClipboard::Promise()
{
    XSetSelectionOwner(connection_.Get(), clipboard_, window_, CurrentTime);
    return IsOwner();
}

bool cClipboard::IsOwner() const { return XGetSelectionOwner(connection_.Get(), clipboard_) == window_; }

bool cClipboard::CopyText(std::u16string_view text)
{
    text_ = std::make_shared<cBytes>(BytesOf(WideToHostText(text)));
    raw_.reset();
    return Promise();
}

bool cClipboard::CopyBytes(std::span<const uint8_t> bytes)
{
    raw_ = std::make_shared<cBytes>(bytes.begin(), bytes.end());
    text_.reset();
    return Promise();
}

std::optional<std::u16string> cClipboard::PasteText() { return AskForText(cClock::now() + kPatience); }

std::optional<std::u16string> cClipboard::AskForText(cTime until) const
{
    if (IsOwner())
        return text_ ? std::optional(UpToTerminator(HostToWideText(TextOf(*text_)))) : std::nullopt;
    if (const std::optional<cBytes> text = Ask(utf8_, until))
        return UpToTerminator(Utf8ToWideText(TextOf(*text)));
    if (const std::optional<cBytes> text = Ask(latin1_, until))
        return UpToTerminator({text->begin(), text->end()});
    return std::nullopt;
}

std::optional<std::vector<uint8_t>> cClipboard::PasteBytes()
{
    if (IsOwner() && raw_)
        return *raw_;
    // Some programs answer any question with a text, so the form is looked for first.
    const cTime until = cClock::now() + kPatience;
    if (!IsOwner() && IsOffered(bytes_, until))
        return Ask(bytes_, until);
    const std::optional<std::u16string> text = AskForText(until);
    if (!text)
        return std::nullopt;
    cBytes bytes;
    for (const char16_t c : *text + u'\0') {
        bytes.push_back(uint8_t(c));
        bytes.push_back(uint8_t(c >> 8));
    }
    return bytes;
}

bool cClipboard::CanPaste(bool isTextOnly) const
{
    if (IsOwner())
        return text_ || (!isTextOnly && raw_ && !raw_->empty());
    const cTime until = cClock::now() + kPatience;
    return IsOffered(utf8_, until) || IsOffered(latin1_, until) || (!isTextOnly && IsOffered(bytes_, until));
}

bool cClipboard::IsOffered(Atom form, cTime until) const
{
    const cBytes answer = Ask(forms_, until).value_or(cBytes{});
    for (size_t at = 0; at + sizeof(Atom) <= answer.size(); at += sizeof(Atom)) {
        Atom offered = None;
        std::memcpy(&offered, &answer[at], sizeof offered);
        if (offered == form)
            return true;
    }
    return false;
}

std::optional<cClipboard::cBytes> cClipboard::Ask(Atom form, cTime until) const
{
    Display *display = connection_.Get();
    if (XGetSelectionOwner(display, clipboard_) == None)
        return std::nullopt;
    const cQuestion question(connection_);
    const cClock::time_point end = cClock::now() + kWholePatience;
    XConvertSelection(display, clipboard_, form, clipboard_, question.Get(), CurrentTime);

    XEvent event;
    if (!question.Wait(SelectionNotify, until, event) || event.xselection.property == None)
        return std::nullopt;
    std::optional<cQuestion::sProperty> answer = question.Take(clipboard_);
    if (!answer || answer->type != connection_.Named("INCR"))
        return answer ? std::optional(std::move(answer->bytes)) : std::nullopt;

    // The pieces follow, each when the one before was taken, and an empty one last.
    cBytes all;
    while (question.Wait(PropertyNotify, std::min(end, cClock::now() + kPatience), event)) {
        if (event.xproperty.atom != clipboard_ || event.xproperty.state != PropertyNewValue)
            continue;
        const std::optional<cQuestion::sProperty> piece = question.Take(clipboard_);
        if (!piece || piece->bytes.size() > kMostBytes - all.size())
            return std::nullopt;
        if (piece->type == None) // taken already
            continue;
        if (piece->bytes.empty())
            return all;
        all.insert(all.end(), piece->bytes.begin(), piece->bytes.end());
    }
    return std::nullopt;
}

bool cClipboard::Handle(const XEvent &event)
{
    switch (event.type) {
    case SelectionRequest:
        Answer(event.xselectionrequest);
        return true;
    case SelectionClear:
    case SelectionNotify:
        return true;
    case PropertyNotify:
        ContinueDelivery(event.xproperty);
        return true;
    case DestroyNotify:
        std::erase_if(deliveries_, [&](const sDelivery &delivery) {
            return delivery.window == event.xdestroywindow.window;
        });
        return false;
    default:
        return false;
    }
}

void cClipboard::Answer(const XSelectionRequestEvent &request)
{
    // Old programs leave the property out.
    const Atom property = request.property != None ? request.property : request.target;
    bool isAnswered = false;
    if (request.target == forms_) {
        const std::vector<long> forms = text_ ? std::vector{long(forms_), long(utf8_), long(latin1_)}
                                              : std::vector{long(forms_), long(bytes_)};
        XChangeProperty(connection_.Get(), request.requestor, property, XA_ATOM, 32, PropModeReplace,
                        reinterpret_cast<const unsigned char *>(forms.data()), int(forms.size()));
        isAnswered = true;
    } else if (request.target == utf8_ && text_) {
        isAnswered = Deliver(request.requestor, property, utf8_, text_);
    } else if (request.target == latin1_ && text_) {
        const std::string latin1 = ToLatin1(HostToWideText(TextOf(*text_)));
        isAnswered = Deliver(request.requestor, property, latin1_, std::make_shared<cBytes>(BytesOf(latin1)));
    } else if (request.target == bytes_ && raw_) {
        isAnswered = Deliver(request.requestor, property, bytes_, raw_);
    }

    XEvent answer{};
    answer.xselection.type = SelectionNotify;
    answer.xselection.requestor = request.requestor;
    answer.xselection.selection = request.selection;
    answer.xselection.target = request.target;
    answer.xselection.property = isAnswered ? property : None;
    answer.xselection.time = request.time;
    XSendEvent(connection_.Get(), request.requestor, false, 0, &answer);
}

bool cClipboard::Deliver(Window window, Atom property, Atom type, const cData &data)
{
    Display *display = connection_.Get();
    if (data->size() <= kPieceSize) {
        XChangeProperty(display, window, property, type, 8, PropModeReplace, data->data(), int(data->size()));
        return true;
    }
    // From now on it tells us when it has taken a piece, or is gone.
    XSelectInput(display, window, PropertyChangeMask | StructureNotifyMask);
    connection_.SetNumbers(window, property, connection_.Named("INCR"), {long(data->size())});
    deliveries_.push_back({window, property, type, data});
    return true;
}

void cClipboard::ContinueDelivery(const XPropertyEvent &event)
{
    const auto delivery = std::ranges::find_if(deliveries_, [&](const sDelivery &candidate) {
        return candidate.window == event.window && candidate.property == event.atom;
    });
    if (delivery == deliveries_.end() || event.state != PropertyDelete)
        return;
    const size_t size = std::min(kPieceSize, delivery->data->size() - delivery->sent);
    XChangeProperty(connection_.Get(), delivery->window, delivery->property, delivery->type, 8,
                    PropModeReplace, delivery->data->data() + delivery->sent, int(size));
    delivery->sent += size;
    if (size == 0) // the empty piece that ends it
        deliveries_.erase(delivery);
}

} // namespace tessaro::platform
