#include "viewers/preview/preview_providers.h"

#include "gui/draw/canvas.h"
#include "viewers/picture/decoded.h"

#include <map>
#include <mutex>

namespace tessaro {
namespace {

using cProviders = std::map<int, std::shared_ptr<cPreviewProvider>>;

std::mutex registryMutex;
cProviders registry;

// A copy, so that nobody waits for the lock while a provider reads the disk.
cProviders GetProviders()
{
    const std::lock_guard lock(registryMutex);
    return registry;
}

} // namespace

void RegisterPreviewProvider(int priority, std::shared_ptr<cPreviewProvider> provider)
{
    const std::lock_guard lock(registryMutex);
    registry[priority] = std::move(provider);
}

void ClearPreviewProviderRegistry()
{
    const std::lock_guard lock(registryMutex);
    registry.clear();
}

eThumbnail RenderPreviewThumbnail(const std::shared_ptr<cFileIOTarget> &stream, sPixels &picture)
{
    const sPageSize box = PageSizeOf(cCanvas::GetScale().ToPixels(SizeOf(kPreviewBox)));
    if (const eThumbnail own = RenderPictureThumbnail(stream, picture, box); own != eThumbnail::UnknownFormat)
        return own;
    for (const auto &[priority, provider] : GetProviders()) {
        stream->Seek(0);
        const eThumbnail answer = provider->RenderThumbnail(*stream, picture, box);
        if (answer == eThumbnail::Done || answer == eThumbnail::Failed)
            return answer;
    }
    return eThumbnail::UnknownFormat;
}

std::unique_ptr<cPictBase> CreatePreviewDecoder(const std::shared_ptr<cFileIOTarget> &stream)
{
    if (std::unique_ptr<cPictBase> own = DetectPictureFormat(stream))
        return own;
    for (const auto &[priority, provider] : GetProviders()) {
        stream->Seek(0);
        if (std::unique_ptr<cPictBase> decoder = provider->CreateDecoder(stream))
            return decoder;
    }
    return nullptr;
}

} // namespace tessaro
