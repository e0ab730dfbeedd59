// The surface of a window, in memory that the X server reads too where it can.

#pragma once

#include "platform/desktop/connection.h"

#include <X11/extensions/XShm.h>

namespace tessaro::platform {

class cWindowPixels {
public:
    cWindowPixels(cConnection &connection, sSize size);
    cWindowPixels(const cWindowPixels &) = delete;
    cWindowPixels &operator=(const cWindowPixels &) = delete;
    ~cWindowPixels();

    // For drawing: waits until the server has read what was sent before.
    cSurface &ForDrawing();
    const cSurface &Get() const { return *surface_; }
    void Send(Window window, const cRegion &region);

private:
    bool Share(sSize size);
    void MakeOpaque(const sRect &rect); // a surface has no alpha, a visual may have

    cConnection &connection_;
    GC context_;
    XShmSegmentInfo segment_{};
    XImage *image_ = nullptr;
    bool isShared_ = false;
    bool isBeingRead_ = false;
    std::vector<uint32_t> own_; // when the server cannot read ours
    std::unique_ptr<cSurface> surface_;
};

} // namespace tessaro::platform
