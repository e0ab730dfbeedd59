// Between the decoders' sizes and pixels and those of the toolkit.

#pragma once

#include "gui/draw/picture.h"
#include "pictures/pict_base.h"

namespace tessaro {

inline sSize SizeOf(sPageSize size) { return {size.width, size.height}; }
inline sPageSize PageSizeOf(sSize size) { return {size.width, size.height}; }

// Null without pixels.
inline cPictureRef PictureOf(sPixels decoded, const cScale &scale = cScale())
{
    if (decoded.pixels.empty())
        return nullptr;
    return std::make_shared<cPicture>(SizeOf(decoded.size), std::move(decoded.pixels), scale);
}

} // namespace tessaro
