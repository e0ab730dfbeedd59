// Where a format that the picture decoders do not know can join the preview and the viewer.

#pragma once

#include "pictures/pict_base.h"

namespace tessaro {

// Called from jobs, several at once, with the stream at its start.
class cPreviewProvider {
public:
    virtual ~cPreviewProvider() = default;

    // Done and Failed end the search; after any other answer the next provider is asked.
    virtual eThumbnail RenderThumbnail(cFileIOTarget &stream, sPixels &picture, sPageSize box) = 0;
    // Null for a file of another format.
    virtual std::unique_ptr<cPictBase> CreateDecoder(const std::shared_ptr<cFileIOTarget> &stream) = 0;
};

// Any thread, all of these. A provider replaces the one that had its priority.
void RegisterPreviewProvider(int priority, std::shared_ptr<cPreviewProvider> provider);
void ClearPreviewProviderRegistry();

// The picture decoders come first, then the providers from the lowest priority up.
eThumbnail RenderPreviewThumbnail(const std::shared_ptr<cFileIOTarget> &stream, sPixels &picture);
std::unique_ptr<cPictBase> CreatePreviewDecoder(const std::shared_ptr<cFileIOTarget> &stream);

} // namespace tessaro
