/*
 * Holds the pixels of a window in memory and sends parts of them to the X server. The constructor
 * tries memory shared with the server and falls back on its own, and surface_ draws straight into
 * the data of image_. Drawing has to go through ForDrawing after each Send, since the server may
 * still be reading shared pixels.
 */
#include "platform/desktop/window_pixels.h"

#include <sys/ipc.h>
#include <sys/shm.h>

namespace tessaro::platform {

cWindowPixels::cWindowPixels(cConnection &connection, sSize size) : connection_(connection)
{
    Display *display = connection_.Get();
    if (!Share(size)) {
        own_.resize(size_t(size.width) * size_t(size.height));
        image_ = XCreateImage(display, connection_.GetVisual(), unsigned(connection_.Depth()), ZPixmap, 0,
                              reinterpret_cast<char *>(own_.data()), unsigned(size.width),
                              unsigned(size.height), 32, 4 * size.width);
        // Tells Xlib how the pixels lie in memory, so that it can swap the bytes for a server with
        // another order.
        image_->byte_order = LSBFirst;
    }
    surface_ = std::make_unique<cSurface>(reinterpret_cast<uint32_t *>(image_->data), size);

    // A context belongs to windows of one depth, so it is made for a drawing that has it.
    const Pixmap sample = XCreatePixmap(display, connection_.Root(), 1, 1, unsigned(connection_.Depth()));
    context_ = XCreateGC(display, sample, 0, nullptr);
    XFreePixmap(display, sample);
}

// False when the server is on another machine, or may not read the memory.
bool cWindowPixels::Share(sSize size)
{
    Display *display = connection_.Get();
    if (!XShmQueryExtension(display))
        return false;
    image_ = XShmCreateImage(display, connection_.GetVisual(), unsigned(connection_.Depth()), ZPixmap,
                             nullptr, &segment_, unsigned(size.width), unsigned(size.height));
    if (!image_)
        return false;
    // The surface takes four bytes for each pixel and no gap between rows, so a width of 100 must
    // give 400 bytes a line, or sharing is given up.
    const int id =
        image_->bytes_per_line == 4 * size.width
            ? shmget(IPC_PRIVATE, size_t(image_->bytes_per_line) * size_t(size.height), IPC_CREAT | 0600)
            : -1;
    if (id >= 0) {
        void *memory = shmat(id, nullptr, 0);
        if (memory != reinterpret_cast<void *>(-1)) {
            segment_.shmid = id;
            segment_.shmaddr = image_->data = static_cast<char *>(memory);
            segment_.readOnly = true;
            // A failed XShmAttach shows only later, as an X error, so Refuses waits for the
            // server. The server has thus attached the segment, or refused it, before it is marked
            // for removal below.
            isShared_ = !connection_.Refuses([&] { XShmAttach(display, &segment_); });
            if (!isShared_)
                shmdt(memory);
        }
        shmctl(id, IPC_RMID, nullptr); // it goes when both have let go of it
    }
    if (!isShared_) {
        image_->data = nullptr;
        XDestroyImage(image_);
    }
    return isShared_;
}

cWindowPixels::~cWindowPixels()
{
    XFreeGC(connection_.Get(), context_);
    if (isShared_) {
        XShmDetach(connection_.Get(), &segment_);
        shmdt(segment_.shmaddr);
    }
    // XDestroyImage would free the data too, but these pixels belong to own_ or to the segment.
    image_->data = nullptr;
    XDestroyImage(image_);
}

cSurface &cWindowPixels::ForDrawing()
{
    // XSync returns once the server has carried out the earlier XShmPutImage. XPutImage needs no
    // such wait, since Xlib has taken the pixels from own_ when it returns.
    if (isBeingRead_ && !connection_.IsLost())
        XSync(connection_.Get(), false);
    isBeingRead_ = false;
    return *surface_;
}

// The rectangle must lie within the surface, as Send sees to by intersecting. 0x00336699 becomes
// 0xFF336699; with alpha 0 a compositor could let the windows behind show through.
void cWindowPixels::MakeOpaque(const sRect &rect)
{
    for (int y = rect.top; y < rect.bottom; ++y) {
        for (uint32_t &pixel : surface_->Row(y).subspan(size_t(rect.left), size_t(rect.Width())))
            pixel |= 0xFF000000;
    }
}

void cWindowPixels::Send(Window window, const cRegion &region)
{
    cRegion inside = region;
    inside.Intersect(surface_->Bounds());
    for (const sRect &rect : inside.Rects()) {
        if (connection_.Depth() == 32)
            MakeOpaque(rect);
        if (isShared_)
            XShmPutImage(connection_.Get(), window, context_, image_, rect.left, rect.top, rect.left,
                         rect.top, unsigned(rect.Width()), unsigned(rect.Height()), false);
        else
            XPutImage(connection_.Get(), window, context_, image_, rect.left, rect.top, rect.left, rect.top,
                      unsigned(rect.Width()), unsigned(rect.Height()));
        isBeingRead_ |= isShared_;
    }
}

} // namespace tessaro::platform
