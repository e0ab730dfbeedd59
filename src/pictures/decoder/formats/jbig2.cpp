// JBIG2, by jbig2dec. A page may use the symbols of those before it, so they are all decoded.

#include "pictures/decoder/formats/colours.h"
#include "pictures/decoder/readers.h"

#include <memory>

#include <jbig2.h>

namespace tessaro {
namespace {

class cJbig2Reader {
public:
    explicit cJbig2Reader(cPictureInput &input) : input_(input) {}
    cJbig2Reader(const cJbig2Reader &) = delete;
    cJbig2Reader &operator=(const cJbig2Reader &) = delete;
    ~cJbig2Reader() { ReleasePage(); }

    // Null behind the last. It lasts until the next one is asked for.
    const Jbig2Image *NextPage()
    {
        ReleasePage();
        while (context_ && !(page_ = jbig2_page_out(context_.get())) && !hasEnded_) {
            const cByteView bytes = input_.Take(4096);
            hasEnded_ = bytes.IsEmpty() || jbig2_data_in(context_.get(), bytes.Data(), bytes.Size()) < 0;
        }
        if (context_ && !page_ && !isCut_ && !IsAtLastPage()) {
            isCut_ = true;
            jbig2_complete_page(context_.get());
            page_ = jbig2_page_out(context_.get());
        }
        pages_ += page_ != nullptr;
        return page_;
    }

    // The current page had no end.
    bool IsCut() const { return isCut_; }

private:
    // The head of most files has the number of pages.
    bool IsAtLastPage()
    {
        const cByteView head = input_.Get(0, 13);
        return (head.U8(8) & 2) != 0 ? pages_ > 0 : pages_ >= head.U32Be(9);
    }

    void ReleasePage()
    {
        if (page_)
            jbig2_release_page(context_.get(), page_);
        page_ = nullptr;
    }

    cPictureInput &input_;
    std::unique_ptr<Jbig2Ctx, decltype(&jbig2_ctx_free)> context_{
        jbig2_ctx_new(
            nullptr, Jbig2Options{}, nullptr, [](void *, const char *, Jbig2Severity, uint32_t) {}, nullptr),
        jbig2_ctx_free};
    Jbig2Image *page_ = nullptr;
    uint32_t pages_ = 0;
    bool hasEnded_ = false;
    bool isCut_ = false;
};

} // namespace

int CountJbig2Pages(cPictureInput &input)
{
    cJbig2Reader reader(input);
    int count = 0;
    while (count < kMostPages && reader.NextPage())
        ++count;
    return count;
}

void ReadJbig2(cPictureInput &input, int page, cRowSink &sink)
{
    cJbig2Reader reader(input);
    const Jbig2Image *image = reader.NextPage();
    for (; image && page > 0; --page)
        image = reader.NextPage();
    if (!image || !sink.Begin({PageSizeOf(image->width, image->height)}))
        return;

    cByteView bits(image->data, size_t{image->stride} * image->height);
    // The blank paper below the last ink of a cut page is not known to be blank.
    if (reader.IsCut())
        bits = bits.Sub(0, bits.Text().find_last_not_of('\0') + 1);
    std::vector<uint32_t> row(image->width);
    for (size_t y = 0; y * image->stride < bits.Size(); ++y) {
        for (size_t x = 0; x < row.size(); ++x)
            row[x] = PackedAt(bits.Sub(y * image->stride), x, 1) ? kBlackPixel : kWhitePixel;
        sink.Put(int(y), row);
    }
}

} // namespace tessaro
