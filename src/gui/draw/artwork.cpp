#include "gui/draw/artwork.h"

#include "gui/draw/embedded_pictures.h"

#include <map>
#include <mutex>

namespace tessaro {

cPictureRef GetArtwork(eArt art)
{
    static std::mutex mutex;
    static std::map<eArt, cPictureRef> unpacked;
    const std::lock_guard lock(mutex);
    cPictureRef &picture = unpacked[art];
    if (!picture) {
        const cPicture drawn = cPicture::LoadPacked(embedded::Artwork()[static_cast<size_t>(art)]);
        // Round buttons and bars make the signs smaller, and the desktop chooses among the icons by their
        // pixels.
        const bool isForScreen = art >= eArt::DiskUnknown && art < eArt::Icon16;
        picture = std::make_shared<const cPicture>(isForScreen ? drawn.MakeForScreen() : drawn);
    }
    return picture;
}

} // namespace tessaro
