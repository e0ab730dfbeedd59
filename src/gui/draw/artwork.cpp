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
    if (!picture)
        picture = std::make_shared<const cPicture>(
            cPicture::LoadPacked(embedded::Artwork()[static_cast<size_t>(art)]));
    return picture;
}

} // namespace tessaro
