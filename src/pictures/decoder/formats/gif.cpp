// GIF, by giflib. A page is a frame, drawn over what the frames before it have left.

#include "pictures/decoder/formats/colours.h"
#include "pictures/decoder/readers.h"

#include <memory>

#include <gif_lib.h>

namespace tessaro {
namespace {

// Goes through the file once, front to back, so an object serves for one Count or one Read.
// NextFrame stops behind the description of a frame, and its data must then be taken by DrawFrame
// or SkipFrame before NextFrame is called again.
class cGifReader {
public:
    // giflib hands the input back as UserData, so it must outlive gif_. That is null when the file
    // cannot be opened, which NextFrame checks.
    explicit cGifReader(cPictureInput &input)
        : gif_(DGifOpen(
              &input,
              [](GifFileType *gif, GifByteType *buffer, int length) {
                  return int(static_cast<cPictureInput *>(gif->UserData)->Read(buffer, size_t(length)));
              },
              nullptr))
    {
    }

    int Count()
    {
        int count = 0;
        while (count < kMostPages && NextFrame()) {
            ++count;
            SkipFrame();
        }
        return count;
    }

    void Read(int page, cRowSink &sink)
    {
        if (!NextFrame())
            return;
        // Some writers make the screen smaller than their first frame.
        const GifImageDesc &first = gif_->Image;
        // A screen 100 wide with a first frame of width 90 at 20 becomes 110 wide. The size then
        // stays, and later frames are cut to it by RowOfFrame.
        size_ = {std::max(gif_->SWidth, first.Left + first.Width),
                 std::max(gif_->SHeight, first.Top + first.Height)};
        if (!sink.Begin({size_}))
            return;
        // Begins as zeros, which are fully transparent pixels.
        screen_.resize(size_t(size_.Pixels()));
        // Earlier frames matter only for what they leave on the screen.
        for (int frame = 0; frame < page; ++frame) {
            PassFrame();
            if (!NextFrame())
                return;
        }
        if (DrawFrame() > 0)
            sink.PutAll(screen_);
    }

private:
    struct sClose {
        void operator()(GifFileType *gif) const { DGifCloseFile(gif, nullptr); }
    };

    bool NextFrame()
    {
        // The control block stands before its frame and holds for that one only, so nothing may
        // remain from the frame before.
        control_ = {DISPOSAL_UNSPECIFIED, false, 0, NO_TRANSPARENT_COLOR};
        GifRecordType type = UNDEFINED_RECORD_TYPE;
        while (gif_ && DGifGetRecordType(gif_.get(), &type) == GIF_OK && type != TERMINATE_RECORD_TYPE) {
            if (type == IMAGE_DESC_RECORD_TYPE)
                return DGifGetImageDesc(gif_.get()) == GIF_OK;
            if (!ReadExtension())
                break;
        }
        return false;
    }

    bool ReadExtension()
    {
        int code = 0;
        GifByteType *block = nullptr;
        bool isGood = DGifGetExtension(gif_.get(), &code, &block) == GIF_OK;
        // The first byte of a block is its length, and the data follows.
        if (isGood && block && code == GRAPHICS_EXT_FUNC_CODE)
            DGifExtensionToGCB(block[0], block + 1, &control_);
        // The remaining blocks must be read up to the null one, or the next record would begin in
        // their midst.
        while (isGood && block)
            isGood = DGifGetExtensionNext(gif_.get(), &block) == GIF_OK;
        return isGood;
    }

    void SkipFrame()
    {
        GifByteType *block = nullptr;
        // Takes the compressed blocks as they are, without decoding them.
        while (DGifGetCodeNext(gif_.get(), &block) == GIF_OK && block) {
        }
    }

    // Leaves of the frame what its disposal says.
    void PassFrame()
    {
        // Frames with either of these disposals are gone before the next is drawn, so they need no
        // decoding. The first clears its area, the second leaves the screen as it was.
        if (control_.DisposalMode != DISPOSE_BACKGROUND && control_.DisposalMode != DISPOSE_PREVIOUS) {
            DrawFrame();
            return;
        }
        SkipFrame();
        for (int y = 0; control_.DisposalMode == DISPOSE_BACKGROUND && y < gif_->Image.Height; ++y)
            std::ranges::fill(RowOfFrame(y), 0);
    }

    // As much of it as lies on the screen.
    std::span<uint32_t> RowOfFrame(int y)
    {
        const GifImageDesc &frame = gif_->Image;
        if (frame.Top + y >= size_.height || frame.Left >= size_.width)
            return {};
        // On a screen 100 wide, a frame of width 30 at 90 has rows of 10 pixels.
        return std::span(screen_).subspan(size_t(frame.Top + y) * size_t(size_.width) + size_t(frame.Left),
                                          size_t(std::min(frame.Width, size_.width - frame.Left)));
    }

    std::vector<int> GetRowOrder() const
    {
        using cPasses = std::vector<std::pair<int, int>>;
        std::vector<int> rows;
        // The rows in the order in which the file has them. Interlaced, a height of 10 gives 0, 8,
        // 4, 2, 6, 1, 3, 5, 7, 9.
        for (const auto &[first, step] :
             gif_->Image.Interlace ? cPasses{{0, 8}, {4, 8}, {2, 4}, {1, 2}} : cPasses{{0, 1}}) {
            for (int y = first; y < gif_->Image.Height; y += step)
                rows.push_back(y);
        }
        return rows;
    }

    std::vector<uint32_t> GetPalette() const
    {
        std::vector<uint32_t> palette;
        // The frame's own colours go before those of the screen. With neither, the palette is
        // empty and LookUp gives black.
        if (const ColorMapObject *map = gif_->Image.ColorMap ? gif_->Image.ColorMap : gif_->SColorMap) {
            for (const GifColorType &colour : std::span(map->Colors, size_t(map->ColorCount)))
                palette.push_back(PixelOf(colour.Red, colour.Green, colour.Blue));
        }
        return palette;
    }

    // Answers how many rows there were.
    int DrawFrame()
    {
        const std::vector<uint32_t> palette = GetPalette();
        std::vector<GifPixelType> line(size_t(gif_->Image.Width));
        int drawn = 0;
        bool isGood = !line.empty();
        for (const int y : GetRowOrder()) {
            // After the first bad line no more are read, and the rows that remain are marked as
            // missing. Lines are read at full width even where the row is cut, to keep in step
            // with the data.
            isGood = isGood && DGifGetLine(gif_.get(), line.data(), int(line.size())) == GIF_OK;
            drawn += isGood;
            const std::span<uint32_t> row = RowOfFrame(y);
            for (size_t x = 0; x < row.size(); ++x) {
                if (!isGood)
                    row[x] = kMissingPixel;
                else if (line[x] != control_.TransparentColor)
                    row[x] = LookUp(palette, line[x]);
            }
        }
        return drawn;
    }

    std::unique_ptr<GifFileType, sClose> gif_;
    GraphicsControlBlock control_{};
    sPageSize size_;
    std::vector<uint32_t> screen_;
};

} // namespace

int CountGifPages(cPictureInput &input) { return cGifReader(input).Count(); }

void ReadGif(cPictureInput &input, int page, cRowSink &sink) { cGifReader(input).Read(page, sink); }

} // namespace tessaro
