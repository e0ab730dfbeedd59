// In this process, so that the sanitizers see what the readers do.

#include "pictures/decoder/readers.h"
#include "support/samples.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace tessaro {
namespace {

TEST(PictureReaders, OurOwnSurviveRandomDamage)
{
    using enum ePictureFormat;
    constexpr ePictureFormat kOwn[] = {Bmp, Dib, Ico, Icns, Dicom, Pcx, Tga, Pnm, Xpm, Gif};
    std::mt19937_64 random(1);
    for (const auto &[name, sound] : FilesOfImage("pictures")) {
        if (name == "icon.large.icns") // holds a JPEG 2000, on which that library does crash
            continue;
        // Taken from the sound bytes, so the same reader is tested even when the damage hits the
        // signature.
        const ePictureFormat format = RecognisePicture(sound).value();
        for (int round = DamageRounds(60); round > 0 && std::ranges::count(kOwn, format) > 0; --round) {
            const std::string bytes = Damaged(sound, random);
            sPageSize output;
            const auto ask = [&](const sStoredPage &page) {
                // Kept outside the lambda because the row check below compares with it, so it has
                // to be set before rows arrive. Pages of 100,000 pixels or more are declined.
                output = FitInto(page.size, {50, 50});
                return page.size.Pixels() < 100'000 ? std::optional(sPageCut{0, 0, page.size, output})
                                                    : std::nullopt;
            };
            cRowSink sink(ask, [&](int y, std::span<const uint32_t> row) {
                ASSERT_TRUE(y >= 0 && y < output.height && std::ssize(row) == output.width);
            });
            cPictureInput input(bytes);
            // Whether the page can be read is not checked, since damage may well prevent it; only
            // the rows that arrive must fit. A count of 0 still asks for page 0.
            ReadPage(format, input, std::max(CountPages(format, input) - 1, 0), sink);
        }
    }
}

} // namespace
} // namespace tessaro
