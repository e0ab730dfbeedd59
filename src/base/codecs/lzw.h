// LZW as GIF and TIFF pictures use it.

#pragma once

#include "base/codecs/decompress.h"

namespace tessaro {

// GIF fills bytes from their lowest bit and TIFF from the highest, and TIFF widens its codes one code
// earlier.
enum class eLZW { Gif, Tiff };

// An invalid code answers false with what came before it; input that ends without the end code is taken as
// whole.
class cLZWDecompress : public cDecompress {
public:
    // The width of the first codes, 1 to 9: for a GIF its "minimum code size" and one. Other widths count
    // as 9.
    explicit cLZWDecompress(eLZW format, int firstWidth = 9);

    bool Decompress(cByteView input, std::vector<uint8_t> &output, size_t limit = kMostOutput) override;

private:
    eLZW format_;
    uint32_t firstWidth_;
};

} // namespace tessaro
