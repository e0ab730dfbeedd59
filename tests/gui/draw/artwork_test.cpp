/*
 * Checks the sizes of some built-in pictures and that the signs for round buttons fit onto their
 * ring.
 */
#include "gui/draw/artwork.h"

#include <gtest/gtest.h>

namespace tessaro {
namespace {

TEST(Artwork, ComesUnderItsName)
{
    EXPECT_EQ(GetArtwork(eArt::Ring)->GetSize(), (sSize{48, 48}));
    EXPECT_EQ(GetArtwork(eArt::DropArrow)->GetSize(), (sSize{18, 18}));
    EXPECT_EQ(GetArtwork(eArt::ArrayOther)->GetSize(), (sSize{71, 96}));
    EXPECT_EQ(GetArtwork(eArt::Icon256)->GetSize(), (sSize{256, 256}));
    EXPECT_EQ(GetArtwork(eArt::Ring), GetArtwork(eArt::Ring));
}

// Round buttons put one on the other, pixel by pixel.
TEST(Artwork, HasSignsThatFitIntoTheRing)
{
    const auto ring = GetArtwork(eArt::Ring)->GetPixels();
    for (int art = int(eArt::ArrowLeft); art <= int(eArt::SegmentEnd); ++art) {
        const cPictureRef sign = GetArtwork(eArt(art));
        ASSERT_EQ(sign->GetSize(), (sSize{48, 48}));
        // Where a sign is not fully transparent, the ring beneath must be opaque white, so that no
        // sign covers the ring's own drawing.
        for (size_t i = 0; i < ring.size(); ++i)
            EXPECT_TRUE(sign->GetPixels()[i] >> 24 == 0 || ring[i] == 0xFFFFFFFF) << art;
    }
}

} // namespace
} // namespace tessaro
