// One scene in many formats: 64 x 48, red and green above blue and white. See tests/images/make_pictures.py.

#pragma once

#include "io/streams/mem_io_target.h"
#include "support/samples.h"

namespace tessaro {

inline const std::map<std::string, std::string> &PictureFiles()
{
    static const auto files = FilesOfImage("pictures");
    return files;
}
inline const std::string &PictureFile(const std::string &name) { return PictureFiles().at(name); }

inline std::shared_ptr<cFileIOTarget> StreamOf(const std::string &bytes)
{
    auto stream = std::make_shared<cMemIOTarget>();
    stream->Write(bytes);
    return stream;
}

// The letter of the colour that 0xRRGGBB is near: Red, Green, Blue, White or blacK; '-' for just the grey of
// what is missing, and '?' for any other.
inline char ColourLetter(uint32_t pixel)
{
    if ((pixel & 0xFFFFFF) == 0x808080)
        return '-';
    size_t index = 0;
    for (const int shift : {16, 8, 0}) {
        const uint32_t channel = pixel >> shift & 0xFF;
        if (channel > 90 && channel < 200)
            return '?';
        index = 2 * index + (channel >= 200);
    }
    return "KBG?R??W"[index];
}

} // namespace tessaro
